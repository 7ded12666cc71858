// Writes the descriptions of model archives.
#pragma once

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <string>
#include <vector>

// The defaults name no particular arch or os, so a test fills in just the fields it is about.
// Texts enter the JSON unescaped, and a quote inside one would end its string early.
struct StageText {
  std::string engine = "tflite";
  std::string arch = "all";
  std::string os = "all";
  std::string more = {};  // members of the stage, each behind a comma
};

inline std::string stage_text(const StageText& stage) {
  // Doubled braces print as one.
  return fmt::format(R"({{"id": "s", "engine": {{"name": "{}"}}, "arch": {{"name": "{}"}}, "os": {{"name": "{}"}}{}}})",
                     stage.engine, stage.arch, stage.os, stage.more);
}

inline std::string model_text(const std::string& name, const std::vector<StageText>& stages,
                              const std::string& more = "") {
  // A stage list of `{{}}` gives one stage made of defaults. Like the stage's, this `more` has to
  // start with a comma, because it follows the closing bracket directly.
  std::vector<std::string> texts;
  for (const StageText& stage : stages) texts.push_back(stage_text(stage));
  return fmt::format(R"({{"id": "{}", "calibration_format": "flat", "stages": [{}]{}}})", name, fmt::join(texts, ", "),
                     more);
}

inline std::string description_text(const std::vector<std::string>& models, const std::string& modes = R"("hmd")") {
  return fmt::format(R"({{"version": 2, "hardware": ["all"], "tracking_modes": [{}], "models": [{}]}})", modes,
                     fmt::join(models, ", "));
}
