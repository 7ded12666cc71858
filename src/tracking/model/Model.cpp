#include "tracking/model/Model.h"

#include <algorithm>

#include "foundation/json/FromString.h"
#include "foundation/json/LowerCase.h"

namespace zell {

namespace {

bool fits(const std::string& wanted, const std::string& offered) {
  const std::string name = lower_case(wanted);
  return name == "all" || name == lower_case(offered);
}

const ModelStage& no_stage() {
  static const ModelStage stage(nullptr, {});
  return stage;
}

}  // namespace

ModelStage::ModelStage(std::shared_ptr<const IModelFiles> files, StageDescription description)
    : files_(std::move(files)), description_(std::move(description)) {
  if (description_.arch_name == "aarch64") description_.arch_name = "arm64";
  if (description_.os_name == "darwin") description_.os_name = "macos";
}

std::vector<uint8_t> ModelStage::read(const std::optional<std::string>& path) const {
  return path ? files_->Read(*path) : std::vector<uint8_t>();
}

bool ModelStage::MatchesOs(const std::string& os) const {
  return fits(description_.os_name, os);
}

bool ModelStage::MatchesArch(const std::string& arch, const std::vector<std::string>& offered_extensions,
                             std::vector<std::string>* missing) const {
  if (!fits(description_.arch_name, arch)) return false;
  bool has_all = true;
  for (const std::string& extension : description_.arch_extensions) {
    if (std::find(offered_extensions.begin(), offered_extensions.end(), extension) != offered_extensions.end())
      continue;
    has_all = false;
    if (missing) missing->push_back(extension);
  }
  return has_all;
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

const ModelStage& Model::GetStage(const std::string& id) const {
  const auto stage =
      std::find_if(stages_.begin(), stages_.end(), [&id](const ModelStage& stage) { return stage.GetId() == id; });
  return stage == stages_.end() ? no_stage() : *stage;
}

const ModelStage& Model::GetStage(size_t position) const {
  return position < stages_.size() ? stages_[position] : no_stage();
}

bool Model::Matches(const std::pair<std::string, std::string>& archive_and_name) const {
  return archive_name_ == archive_and_name.first && name_ == archive_and_name.second;
}

}  // namespace zell
