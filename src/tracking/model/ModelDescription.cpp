#include "tracking/model/ModelDescription.h"

#include <rapidjson/memorystream.h>
#include <rapidjson/prettywriter.h>
#include <rapidjson/schema.h>
#include <rapidjson/stringbuffer.h>

#include <optional>
#include <stdexcept>

namespace zell {

namespace {

using rapidjson::Value;

constexpr char schema_text[] = R"({
  "$schema": "http://json-schema.org/draft-04/schema#",
  "type": "object",
  "required": ["version", "hardware", "tracking_modes", "models"],
  "properties": {
    "version": {"type": "number"},
    "baseline": {"type": "number"},
    "hardware": {"type": "array", "items": {"type": "string"}},
    "tracking_modes": {"type": "array", "items": {"type": "string"}},
    "models": {
      "type": "array",
      "items": {
        "type": "object",
        "required": ["id", "stages", "calibration_format"],
        "properties": {
          "id": {"type": "string"},
          "calibration_format": {"type": "string"},
          "image_resolution": {"type": "array", "items": {"type": "number"}},
          "stages": {
            "type": "array",
            "items": {
              "type": "object",
              "required": ["id", "engine", "arch", "os"],
              "properties": {
                "id": {"type": "string"},
                "metadata_path": {"type": "string"},
                "model_path": {"type": "string"},
                "engine": {
                  "type": "object",
                  "required": ["name"],
                  "properties": {"name": {"type": "string"}, "min_version": {"type": "string"}}
                },
                "arch": {
                  "type": "object",
                  "required": ["name"],
                  "properties": {
                    "name": {"type": "string"},
                    "extensions": {"type": "array", "items": {"type": "string"}}
                  }
                },
                "os": {
                  "type": "object",
                  "required": ["name"],
                  "properties": {"name": {"type": "string"}, "api_version": {"type": "string"}}
                }
              }
            }
          }
        }
      }
    }
  }
})";

constexpr unsigned parse_flags = rapidjson::kParseStopWhenDoneFlag;

// Refuses documents in which the parser and the schema check would recurse too far for a thread's stack.
struct DepthLimit : rapidjson::BaseReaderHandler<rapidjson::UTF8<>, DepthLimit> {
  static constexpr int deepest = 512;
  bool StartObject() { return ++depth <= deepest; }
  bool StartArray() { return ++depth <= deepest; }
  bool EndObject(rapidjson::SizeType) { return --depth >= 0; }
  bool EndArray(rapidjson::SizeType) { return --depth >= 0; }
  int depth = 0;
};

rapidjson::Document parse(const std::vector<uint8_t>& text) {
  // This stream, unlike others, takes a byte-order mark for the error that it is.
  const rapidjson::MemoryStream stream(reinterpret_cast<const char*>(text.data()), text.size());
  rapidjson::MemoryStream first_pass = stream, second_pass = stream;
  DepthLimit limit;
  if (rapidjson::Reader().Parse<parse_flags>(first_pass, limit).IsError())
    throw std::runtime_error("model archive's model_info.json was present but invalid JSON");
  rapidjson::Document document;
  document.ParseStream<parse_flags>(second_pass);
  return document;
}

std::string to_text(const Value& value) {
  rapidjson::StringBuffer buffer;
  rapidjson::Writer<rapidjson::StringBuffer> writer(buffer);
  value.Accept(writer);
  return buffer.GetString();
}

void check_version(const rapidjson::Document& document) {
  if (!document.IsObject() || !document.HasMember("version") || !document["version"].IsNumber())
    throw std::runtime_error("missing or invalid model_info JSON");
  const Value& version = document["version"];
  const int32_t format = version.IsInt() ? version.GetInt() : 0;
  if (format == 1) throw std::runtime_error("Rejecting unsupported V1 models");
  if (format != 2) throw std::runtime_error("unknown model_info version " + to_text(version));
}

void check_schema(const rapidjson::Document& document) {
  static const rapidjson::SchemaDocument schema = [] {
    rapidjson::Document parsed;
    parsed.Parse(schema_text);
    return rapidjson::SchemaDocument(parsed);
  }();
  rapidjson::SchemaValidator validator(schema);
  if (document.Accept(validator)) return;
  rapidjson::StringBuffer place;
  validator.GetInvalidDocumentPointer().StringifyUriFragment(place);
  throw std::runtime_error(std::string("model_info validation error: failed schema validation (") + place.GetString() +
                           ")");
}

// The schema says nothing of some keys: their values are checked where they are read.
[[noreturn]] void refuse(const char* key) {
  throw std::runtime_error(std::string("model_info has an invalid ") + key);
}

const Value* find(const Value& object, const char* key) {
  const auto member = object.FindMember(key);
  return member == object.MemberEnd() ? nullptr : &member->value;
}

std::string string_of(const Value& value) {
  return {value.GetString(), value.GetStringLength()};
}

std::optional<std::string> find_string(const Value& object, const char* key) {
  const Value* value = find(object, key);
  return value ? std::optional(string_of(*value)) : std::nullopt;
}

std::vector<std::string> find_strings(const Value& object, const char* key) {
  const Value* list = find(object, key);
  if (!list) return {};
  if (!list->IsArray()) refuse(key);
  std::vector<std::string> strings;
  for (const Value& value : list->GetArray()) {
    if (!value.IsString()) refuse(key);
    strings.push_back(string_of(value));
  }
  return strings;
}

std::optional<int32_t> find_integer(const Value& object, const char* key) {
  const Value* value = find(object, key);
  if (!value) return std::nullopt;
  if (!value->IsInt()) refuse(key);
  return value->GetInt();
}

Model::Resolution read_resolution(const Value& model) {
  static constexpr char key[] = "image_resolution";
  const Value* list = find(model, key);
  if (!list) return {0, 0};
  if (list->Size() < 2) refuse(key);
  const auto length = [](const Value& value) {
    if (!value.IsInt() || value.GetInt() < 0) refuse(key);
    return static_cast<uint64_t>(value.GetInt());
  };
  return {length((*list)[0]), length((*list)[1])};
}

StageDescription read_stage(const Value& stage) {
  const Value &engine = stage["engine"], &arch = stage["arch"], &os = stage["os"];
  StageDescription description;
  description.id = string_of(stage["id"]);
  description.model_path = find_string(stage, "model_path");
  description.metadata_path = find_string(stage, "metadata_path");
  description.engine_name = string_of(engine["name"]);
  description.engine_min_version = find_string(engine, "min_version").value_or("");
  description.arch_name = string_of(arch["name"]);
  description.arch_extensions = find_strings(arch, "extensions");
  description.os_name = string_of(os["name"]);
  description.os_api_version = find_string(os, "api_version").value_or("");
  return description;
}

Model read_model(const Value& description, const std::string& archive_name,
                 const std::shared_ptr<const IModelFiles>& files) {
  const Value* frame_subtraction = find(description, "frame_subtraction");
  Model model(archive_name, ModelIdFromArchiveName(archive_name), string_of(description["id"]),
              find_integer(description, "camera_count").value_or(2), read_resolution(description),
              string_of(description["calibration_format"]), frame_subtraction && frame_subtraction->IsTrue(), false,
              find_integer(description, "thread_count"));
  for (std::string& feature : find_strings(description, "features")) model.AddFeature(std::move(feature));
  for (const Value& stage : description["stages"].GetArray()) model.AddStage({files, read_stage(stage)});
  return model;
}

}  // namespace

ModelDescription::ModelDescription(const std::vector<uint8_t>& text) : document_(parse(text)) {
  check_version(document_);
  check_schema(document_);
}

std::vector<std::string> ModelDescription::hardware() const {
  return find_strings(document_, "hardware");
}

std::vector<std::string> ModelDescription::tracking_modes() const {
  return find_strings(document_, "tracking_modes");
}

std::vector<Model> ModelDescription::models(const std::string& archive_name,
                                            const std::shared_ptr<const IModelFiles>& files) const {
  std::vector<Model> models;
  for (const Value& model : document_["models"].GetArray()) models.push_back(read_model(model, archive_name, files));
  return models;
}

std::string ModelDescription::text() const {
  rapidjson::StringBuffer buffer;
  rapidjson::PrettyWriter<rapidjson::StringBuffer> writer(buffer);
  document_.Accept(writer);
  return buffer.GetString();
}

}  // namespace zell
