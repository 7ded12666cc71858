#include "server/handlers/ModelInfoMessageHandler.h"

#include "server/handlers/DescribeModels.h"

namespace zell {

ModelInfoMessageHandler::ModelInfoMessageHandler(ICoreLayer* core) {
  on("GetModelInfo", [=](const JsonValue& payload) {
    const int32_t id = payload.Get("device_id", 0);
    return JsonValue::Hash{{"active_models", DescribeModels(core->getModelInfo(id))}, {"device_id", id}};
  });
}

}  // namespace zell
