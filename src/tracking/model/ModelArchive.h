// A resource package with networks and a description of the models that they make up.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "data/TrackingMode.h"
#include "foundation/packages/ZellResourceLoader.h"
#include "tracking/model/Model.h"

namespace zell {

class ModelDescription;

// Never changes once it is made. Its models keep the package open to them after the archive is gone.
class ModelArchive {
 public:
  // An empty archive, which isn't loaded.
  ModelArchive() = default;

  // Reads the description in the package that the loader holds. Never throws: when the description can't be used, one
  // warning says why and the result is an empty archive. With `all_tracking_modes` the archive serves every mode,
  // whatever it says itself.
  static ModelArchive create(std::shared_ptr<const IZellResourceLoader> loader, std::string name,
                             bool all_tracking_modes);

  bool IsLoaded() const { return description_ != nullptr; }
  const std::string& GetName() const { return name_; }
  const std::vector<Model>& GetModels() const { return models_; }
  // The first model with that name; one without name, features and stages when there is none.
  const Model& GetModel(const std::string& name) const;
  TrackingModeSet GetTrackingModes() const { return tracking_modes_; }

  int32_t GetVersion() const;              // of the description's format; -1 without one
  std::string GetDescriptionText() const;  // indented JSON
  std::vector<std::string> GetHardware() const;
  // Whether the archive is meant for that hardware. An entry needs only to contain the name, in any letter case.
  bool SupportsHardware(const std::string& hardware) const;

 private:
  ModelArchive(std::shared_ptr<const IZellResourceLoader> loader, std::shared_ptr<const ModelDescription> description,
               std::string name, bool all_tracking_modes);

  std::shared_ptr<const ModelDescription> description_;
  std::vector<Model> models_;
  std::string name_;
  TrackingModeSet tracking_modes_ = TrackingMode::Hmd;
};

}  // namespace zell
