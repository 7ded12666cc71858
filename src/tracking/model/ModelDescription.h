// The description in a model archive: a JSON document that lists the archive's models.
#pragma once

#include <rapidjson/document.h>

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "tracking/model/Model.h"

namespace zell {

class ModelDescription {
 public:
  // Checks the whole document. Throws std::runtime_error when it isn't a description of the known format.
  explicit ModelDescription(const std::vector<uint8_t>& text);

  int32_t version() const { return document_["version"].GetInt(); }
  std::vector<std::string> hardware() const;
  std::vector<std::string> tracking_modes() const;
  // Throws std::runtime_error for values that can't be used.
  std::vector<Model> models(const std::string& archive_name, const std::shared_ptr<const IModelFiles>& files) const;
  std::string text() const;  // indented

 private:
  rapidjson::Document document_;
};

}  // namespace zell
