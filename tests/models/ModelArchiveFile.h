// Packs files into a model archive.
#pragma once

#include <string>

#include "tests/models/HandModel.h"

namespace test_models {

constexpr char description_path[] = "metadata/model-info.json";

// The bytes of a .zdat file. Every path needs a folder.
std::string model_archive(const ModelFiles& files, bool encrypted);

std::vector<uint8_t> bytes_of(const std::string& text);

}  // namespace test_models
