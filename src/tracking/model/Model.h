// What a model archive says about one of its models and the model's stages.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace zell {

// Where a stage's files come from: a model archive. Any thread may read.
class IModelFiles {
 public:
  virtual ~IModelFiles() = default;
  // All bytes of the file; none when there is no such file.
  virtual std::vector<uint8_t> Read(const std::string& path) const = 0;
};

// A stage as its archive describes it.
struct StageDescription {
  std::string id;
  std::optional<std::string> model_path;  // of the file that the engine runs
  std::optional<std::string> metadata_path;
  std::string engine_name = "aot";
  std::string engine_min_version;
  std::string arch_name;
  std::vector<std::string> arch_extensions;
  std::string os_name;
  std::string os_api_version;
};

// One processing stage of a model. A value that never changes; its copies share the archive's files.
class ModelStage {
 public:
  ModelStage(std::shared_ptr<const IModelFiles> files, StageDescription description);

  std::string GetId() const { return description_.id; }
  std::string GetEngineName() const { return description_.engine_name; }
  std::string GetEngineMinVersion() const { return description_.engine_min_version; }
  std::string GetArchName() const { return description_.arch_name; }  // "arm64", never "aarch64"
  std::vector<std::string> GetArchExtensions() const { return description_.arch_extensions; }
  std::string GetOsName() const { return description_.os_name; }  // "macos", never "darwin"
  std::string GetOsApiVersion() const { return description_.os_api_version; }

  bool HasModel() const { return description_.model_path.has_value(); }
  std::string GetModelPath() const { return description_.model_path.value_or(""); }
  std::vector<uint8_t> GetModelBytes() const { return read(description_.model_path); }
  bool HasMetadata() const { return description_.metadata_path.has_value(); }
  std::string GetMetadataPath() const { return description_.metadata_path.value_or(""); }
  std::vector<uint8_t> GetMetadata() const { return read(description_.metadata_path); }

  // "all" runs everywhere; letter case doesn't matter.
  bool MatchesOs(const std::string& os) const;
  // The extensions are compared as they are written. Those that aren't offered are added to `missing`, unless the
  // architecture itself doesn't fit.
  bool MatchesArch(const std::string& arch, const std::vector<std::string>& offered_extensions,
                   std::vector<std::string>* missing = nullptr) const;

 private:
  std::vector<uint8_t> read(const std::optional<std::string>& path) const;

  std::shared_ptr<const IModelFiles> files_;
  StageDescription description_;
};

// The number between the first '-' and the next '.' of an archive's name, as in "hands-1234.zdat"; -1 without one.
int32_t ModelIdFromArchiveName(const std::string& archive_name);

// A model: copied freely and never changed once its archive has filled it in.
class Model {
 public:
  using Resolution = std::pair<uint64_t, uint64_t>;  // width and height of one camera's image; 0 x 0 when unknown

  Model(std::string archive_name, int32_t model_id, std::string name, int32_t camera_count, Resolution image_resolution,
        std::string calibration_format, bool frame_subtraction, bool dsp, std::optional<int32_t> thread_count);

  void AddFeature(std::string feature) { features_.push_back(std::move(feature)); }
  void AddStage(ModelStage stage);

  std::string GetName() const { return name_; }
  std::string GetArchiveName() const { return archive_name_; }
  int32_t GetModelId() const { return model_id_; }  // the same for all models of an archive
  const std::vector<std::string>& GetFeatures() const { return features_; }
  const std::vector<ModelStage>& GetStages() const { return stages_; }
  // One without files and names when there is none.
  const ModelStage& GetStage(const std::string& id) const;
  const ModelStage& GetStage(size_t position) const;
  Resolution GetImageResolution() const { return image_resolution_; }
  std::string GetCalibrationFormat() const { return calibration_format_; }
  int32_t GetCameraCount() const { return camera_count_; }
  bool UsesFrameSubtraction() const { return frame_subtraction_; }
  bool UsesDsp() const { return dsp_; }
  std::optional<int32_t> GetThreadCount() const { return thread_count_; }

  // Whether this is the model with that archive name and name.
  bool Matches(const std::pair<std::string, std::string>& archive_and_name) const;

 private:
  std::string archive_name_;
  int32_t model_id_;
  Resolution image_resolution_;
  std::string calibration_format_;
  bool frame_subtraction_;
  int32_t camera_count_;
  std::string name_;
  std::vector<std::string> features_;
  std::vector<ModelStage> stages_;
  bool dsp_;
  std::optional<int32_t> thread_count_;
};

}  // namespace zell
