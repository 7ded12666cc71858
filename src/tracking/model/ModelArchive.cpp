#include "tracking/model/ModelArchive.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

#include "foundation/json/LowerCase.h"
#include "foundation/log/Logger.h"
#include "tracking/model/ArchiveEntry.h"
#include "tracking/model/ModelDescription.h"

namespace zell {

namespace {

class ArchiveFiles : public IModelFiles {
 public:
  explicit ArchiveFiles(std::shared_ptr<const IZellResourceLoader> loader) : loader_(std::move(loader)) {}
  std::vector<uint8_t> Read(const std::string& path) const override { return ReadArchiveEntry(*loader_, path); }

 private:
  std::shared_ptr<const IZellResourceLoader> loader_;
};

}  // namespace

ModelArchive ModelArchive::create(std::shared_ptr<const IZellResourceLoader> loader, std::string name,
                                  bool all_tracking_modes) {
  try {
    const auto text = ReadArchiveEntry(*loader, "metadata/model-info.json");
    if (text.empty()) throw std::runtime_error("Empty model info json was found in this model.");
    return {std::move(loader), std::make_shared<ModelDescription>(text), std::move(name), all_tracking_modes};
  } catch (const std::exception& error) {
    ZELL_LOG(console, warning, "{}", error.what());
    return {};
  }
}

ModelArchive::ModelArchive(std::shared_ptr<const IZellResourceLoader> loader,
                           std::shared_ptr<const ModelDescription> description, std::string name,
                           bool all_tracking_modes)
    : description_(std::move(description)),
      models_(description_->models(name, std::make_shared<ArchiveFiles>(std::move(loader)))),
      name_(std::move(name)),
      tracking_modes_(all_tracking_modes ? std::vector<std::string>{"HMD", "Desktop", "Screentop"}
                                         : description_->tracking_modes()) {}

const Model& ModelArchive::GetModel(const std::string& name) const {
  static const Model none("", 0, "", 0, {0, 0}, "", false, false, std::nullopt);
  const auto model =
      std::find_if(models_.begin(), models_.end(), [&name](const Model& model) { return model.GetName() == name; });
  return model == models_.end() ? none : *model;
}

int32_t ModelArchive::GetVersion() const {
  return description_ ? description_->version() : -1;
}

std::string ModelArchive::GetDescriptionText() const {
  return description_ ? description_->text() : "";
}

std::vector<std::string> ModelArchive::GetHardware() const {
  return description_ ? description_->hardware() : std::vector<std::string>();
}

bool ModelArchive::SupportsHardware(const std::string& hardware) const {
  const auto entries = GetHardware();
  return std::any_of(entries.begin(), entries.end(), [wanted = lower_case(hardware)](const std::string& entry) {
    const std::string offered = lower_case(entry);
    const auto has = [&offered](const std::string& part) { return offered.find(part) != std::string::npos; };
    return has("all") || has(wanted) || has("unknown");
  });
}

}  // namespace zell
