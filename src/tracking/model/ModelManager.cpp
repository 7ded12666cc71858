#include "tracking/model/ModelManager.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <exception>
#include <string>
#include <utility>

#include "foundation/log/Logger.h"
#include "tracking/model/ArchiveLoader.h"
#include "tracking/model/ModelInfo.h"

namespace zell {

namespace {

void log_model_archive(const ModelArchive& archive) {
  ZELL_LOG(console, debug, "archive \"{}\"", archive.GetName());
  for (const Model& model : archive.GetModels()) {
    const size_t count = model.GetStages().size();
    ZELL_LOG(console, debug, "  model \"{}\" ({} stage{})", model.GetName(), count, count == 1 ? "" : "s");
    for (const ModelStage& stage : model.GetStages())
      ZELL_LOG(console, debug, "    stage \"{}\": engine {}/{}, os {}, arch {}", stage.GetId(), stage.GetEngineName(),
               stage.GetEngineMinVersion(), stage.GetOsName(), stage.GetArchName());
  }
}

// These say why a model is left out, and nothing when it isn't.
std::string misfit(const Model& model, const ModelRequirements& required) {
  const std::string name = model.GetName();
  if (required.match_device && name.find(required.device_name) == std::string::npos)
    return fmt::format("Model {} is not compatible with {} device", name, required.device_name);
  if (required.calibration_format && *required.calibration_format != model.GetCalibrationFormat())
    return fmt::format("Model {} does not support calibration {}", name, *required.calibration_format);
  if (required.camera_count && *required.camera_count != model.GetCameraCount())
    return fmt::format("Model {} does not support camera_count {} (it expects {})", name, *required.camera_count,
                       model.GetCameraCount());
  return {};
}

std::string misfit(const Model& model, const Platform& platform) {
  const std::string archive = model.GetArchiveName();
  const auto& engines = platform.engines;
  for (const ModelStage& stage : model.GetStages()) {
    if (!stage.MatchesOs(platform.os))
      return fmt::format("Archive {} does not support os {} or os_api_ver {}", archive, platform.os,
                         platform.os_api_version);
    std::vector<std::string> missing;
    if (!stage.MatchesArch(platform.arch, platform.extensions, &missing)) {
      for (std::string& extension : missing) extension = '"' + extension + '"';
      return fmt::format(
          "Archive {} does not support arch {} - you are missing hardware support for the following extensions: "
          "{{{}}}",
          archive, platform.arch, fmt::join(missing, ", "));
    }
    if (std::find(engines.begin(), engines.end(), stage.GetEngineName()) == engines.end())
      return fmt::format("Engine stage {} in archive {}", stage.GetEngineName(), archive);
  }
  return {};
}

// Says in the log why a model is left out.
bool is_usable(const Model& model, const ModelRequirements& required, const Platform& platform) {
  std::string reason = misfit(model, required);
  if (reason.empty()) {
    for (const std::string& feature : model.GetFeatures())
      ZELL_LOG(console, info, "Model {} contains feature: {}", model.GetName(), feature);
    reason = misfit(model, platform);
  }
  if (!reason.empty()) ZELL_LOG(console, info, "{}", reason);
  return reason.empty();
}

}  // namespace

ModelManager::ModelManager(const IResourceManager& resources, Platform platform) : platform_(std::move(platform)) {
  const auto names = resources.List("", "zdat", ResourceLocation::Packages);
  const bool is_custom = resources.Reserved();
  ZELL_LOG(console, info, "Found {} ZDATS in {}", names.size(), resources.GetDirectory(ResourceLocation::Packages));
  if (is_custom) ZELL_LOG(console, info, "Custom ZDAT directory, ignoring tracking mode");

  for (const std::string& name : names) {
    ZELL_LOG(console, info, "ZDAT name: {}", name);
    try {
      ModelArchive archive = ModelArchive::create(CreateArchiveLoader(resources, name), name, is_custom);
      if (archive.IsLoaded()) {
        log_model_archive(archive);
        archives_.push_back(std::move(archive));
      } else {
        ZELL_LOG(console, debug, "WARNING: failed to load model archive for {}", name);
      }
    } catch (const std::exception& error) {
      ZELL_LOG(console, warning, "{}", error.what());
    }
  }
}

std::vector<Model> ModelManager::getPlatformModels(const ModelRequirements& requirements) const {
  const std::optional<TrackingMode> mode = requirements.tracking_mode;
  ZELL_LOG(console, info, "Looking for cal: {} cams: {} tracking mode: {}",
           requirements.calibration_format.value_or("any"),
           requirements.camera_count ? std::to_string(*requirements.camera_count) : "any", to_string(mode));

  std::vector<Model> viable, of_other_modes;
  for (const ModelArchive& archive : archives_) {
    for (const Model& model : archive.GetModels()) {
      if (!is_usable(model, requirements, platform_)) continue;
      if (!mode || archive.GetTrackingModes().Intersects(*mode)) {
        ZELL_LOG(console, info, "model {} in {} is viable", model.GetName(), archive.GetName());
        viable.push_back(model);
      } else {
        ZELL_LOG(console, debug, "Archive {} does not support tracking mode {}", archive.GetName(), to_string(mode));
        of_other_modes.push_back(model);
      }
    }
  }
  if (viable.empty() && of_other_modes.size() == 1) return of_other_modes;
  std::stable_sort(viable.begin(), viable.end(),
                   [](const Model& a, const Model& b) { return a.GetModelId() > b.GetModelId(); });
  return viable;
}

}  // namespace zell
