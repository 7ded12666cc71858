#include "tracking/model/Model.h"

#include "foundation/json/FromString.h"

namespace zell {

ModelStage::ModelStage(std::shared_ptr<const IModelFiles> files, StageDescription description)
    : files_(std::move(files)), description_(std::move(description)) {
  if (description_.arch_name == "aarch64") description_.arch_name = "arm64";
  if (description_.os_name == "darwin") description_.os_name = "macos";
}

std::vector<uint8_t> ModelStage::read(const std::optional<std::string>& path) const {
  return path ? files_->Read(*path) : std::vector<uint8_t>();
}

int32_t ModelIdFromArchiveName(const std::string& archive_name) {
  constexpr int32_t none = -1;
  const size_t dash = archive_name.find('-');
  if (dash == std::string::npos) return none;
  const size_t dot = archive_name.find('.', dash);
  if (dot == std::string::npos) return none;

  return find_leading_number(std::string_view(archive_name).substr(dash + 1, dot - dash - 1)).value_or(none);
}

Model::Model(std::string archive_name, int32_t model_id, std::string name, int32_t camera_count,
             Resolution image_resolution, std::string calibration_format, bool frame_subtraction, bool dsp,
             std::optional<int32_t> thread_count)
    : archive_name_(std::move(archive_name)),
      model_id_(model_id),
      image_resolution_(image_resolution),
      calibration_format_(std::move(calibration_format)),
      frame_subtraction_(frame_subtraction),
      camera_count_(camera_count),
      name_(std::move(name)),
      dsp_(dsp),
      thread_count_(thread_count) {}

void Model::AddStage(ModelStage stage) {
  dsp_ = dsp_ || stage.GetEngineName() == "snpe";
  stages_.push_back(std::move(stage));
}

bool Model::Matches(const std::pair<std::string, std::string>& archive_and_name) const {
  return archive_name_ == archive_and_name.first && name_ == archive_and_name.second;
}

}  // namespace zell
