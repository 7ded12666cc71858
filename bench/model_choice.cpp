// What the server does each time it chooses a model: it opens every archive, lists the models and asks the hints.
// Beside it, merely opening the same packages. Log lines are left out. The time should grow with the number of archives
// only.
#include <benchmark/benchmark.h>

#include <cstdlib>

#include "tests/TemporaryDirectory.h"
#include "tests/models/ModelArchiveFile.h"
#include "tests/tracking/model/ModelDescriptions.h"
#include "tracking/model/HintResolver.h"
#include "tracking/model/ModelManager.h"

namespace {

const int quiet = setenv("LIBVESK_LOG_LEVEL", "warning", 1);

// Archives of three models with two stages each.
class Archives {
 public:
  explicit Archives(int64_t count) {
    const StageText stage{"tflite", "all", "all", R"(, "model_path": "networks/one")"};
    std::vector<std::string> models;
    for (const char* name : {"near", "far", "top"}) models.push_back(model_text(name, {stage, stage}));
    const std::string archive =
        test_models::model_archive({{test_models::description_path, test_models::bytes_of(description_text(models))},
                                    {"networks/one", std::vector<uint8_t>(1'000'000)}},
                                   true);
    for (int64_t i = 0; i < count; ++i) directory.write("hands-" + std::to_string(i) + ".zdat", archive);
    setenv("LIBVESK_ZDAT_DIR", directory.path().c_str(), 1);
  }

  TemporaryDirectory directory;
};

void opening_the_packages(benchmark::State& state) {
  const Archives archives(state.range(0));
  const auto directories = std::make_shared<std::vector<std::string>>(1, archives.directory.path());
  for (auto _ : state) benchmark::DoNotOptimize(ZellResourceLoader(directories).GetResource("networks/one"));
}
BENCHMARK(opening_the_packages)->Arg(5)->Arg(20)->Arg(80)->Unit(benchmark::kMillisecond);

void choosing_a_model(benchmark::State& state) {
  const Archives archives(state.range(0));
  for (auto _ : state) {
    const zell::ModelManager manager(*zell::GetResourceManager());
    std::vector<zell::ModelInfo> candidates;
    for (const zell::Model& model : manager.getPlatformModels({"", zell::TrackingMode::Hmd, "flat", 2, false}))
      candidates.push_back(zell::GetModelInfo(model));
    std::vector<std::string> hints = {"microgestures", "fast_hand_motion", "model_tag:model_name:far"};
    zell::SelectionAttributes attributes;
    if (!zell::HintResolver::resolveHints(candidates, hints, attributes)) state.SkipWithError("no model");
  }
}
BENCHMARK(choosing_a_model)->Arg(5)->Arg(20)->Arg(80)->Unit(benchmark::kMillisecond);

}  // namespace
