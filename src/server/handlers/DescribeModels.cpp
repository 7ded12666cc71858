#include "server/handlers/DescribeModels.h"

#include "tracking/model/ModelInfo.h"

namespace zell {

JsonValue DescribeModels(const std::vector<Model>& models) {
  JsonValue::Array list;
  for (const Model& model : models) {
    const ModelInfo info = GetModelInfo(model);
    list.push_back(JsonValue::Hash{{"archive_name", info.archive_name},
                                   {"model_id", info.model_id},
                                   {"model_name", info.model_name},
                                   {"tags", JsonValue::Array(info.tags.begin(), info.tags.end())}});
  }
  return list;
}

}  // namespace zell
