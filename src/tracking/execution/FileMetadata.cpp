#include "tracking/execution/FileMetadata.h"

#include <stdexcept>
#include <string_view>
#include <unordered_map>

#include "tracking/execution/Tensor.h"

namespace zell {

namespace {

const std::unordered_map<std::string, float>& builtin_params() {
  static const std::unordered_map<std::string, float> params = {
      {"filter_finger_base", 0.08f},      {"filter_finger_half", 0.12f},
      {"filter_finger_vel", 1.5f},        {"filter_palm_base", 0.06f},
      {"filter_palm_half", 0.1f},         {"filter_palm_vel", 0.3f},
      {"filter_arm_base", 0.4f},          {"filter_arm_vel", 0.07f},
      {"filter_arm_half", 0.15f},         {"init_threshold_classifier", 0.55f},
      {"init_threshold_variance", 0.01f}, {"kill_threshold_classifier", 0.25f},
      {"kill_threshold_variance", 0.02f}};
  return params;
}

std::string cut_name(std::string_view name) {
  return std::string(name.substr(0, name.find(':')));
}

// The member, which must be there and be a string.
std::string require_text(const JsonValue& entry, const char* key) {
  const JsonValue* member = entry.Find(key);
  if (!member || !member->IsString()) throw std::exception();
  return member->AsString();
}

std::string text_of(const JsonValue& entry, const char* key) {
  const JsonValue* member = entry.Find(key);
  return member ? member->AsString() : std::string();
}

}  // namespace

FileMetadata::FileMetadata(const std::vector<uint8_t>& file, bool cut_names) {
  JsonValue::Parse({reinterpret_cast<const char*>(file.data()), file.size()}, document_);
  inputs_ = read_list("inputs", TensorDirection::Input, cut_names);
  outputs_ = read_list("outputs", TensorDirection::Output, cut_names);
}

FileMetadata::TensorList FileMetadata::read_list(const char* key, TensorDirection direction, bool cut_names) const {
  TensorList list;
  const JsonValue* entries = document_.Find(key);
  if (!entries) return list;
  list.is_array = entries->IsArray();
  if (!list.is_array) return list;
  for (const JsonValue& entry : entries->GetArray())
    list.identifiers.emplace_back(cut_name(text_of(entry, "name")),
                                  make_unique_identifier(text_of(entry, "class"), text_of(entry, "format")));
  try {
    for (const JsonValue& entry : entries->GetArray()) {
      if (!entry.Find("class")) continue;
      const std::string name = require_text(entry, "name");
      list.descriptions.push_back(
          {cut_names ? cut_name(name) : name, require_text(entry, "class"), require_text(entry, "format"), direction});
    }
  } catch (const std::exception&) {
    list.malformed = std::current_exception();
  }
  return list;
}

const std::vector<TensorDescription>& FileMetadata::GetTensorDescriptions(TensorDirection direction) const {
  const TensorList& list = direction == TensorDirection::Input ? inputs_ : outputs_;
  if (list.malformed) std::rethrow_exception(list.malformed);
  return list.descriptions;
}

float FileMetadata::GetParam(const std::string& name) const {
  const auto builtin = builtin_params().find(name);
  if (builtin != builtin_params().end()) return builtin->second;
  const JsonValue* params = document_.Find("arg_dict");
  if (!params || !params->IsHash()) throw std::runtime_error("Value is not a hash");
  const JsonValue* value = params->Find(name);
  return value ? value->AsFloat() : 0;
}

std::vector<std::string> FileMetadata::GetInputList(const std::string& key) const {
  std::vector<std::string> names;
  if (const JsonValue* entries = document_.Find(key))
    for (const JsonValue& entry : entries->GetArray()) names.push_back(require_text(entry, "input"));
  return names;
}

std::map<std::string, std::string> FileMetadata::GetInputValueMap(const std::string& key) const {
  std::map<std::string, std::string> names;
  if (const JsonValue* entries = document_.Find(key))
    for (const JsonValue& entry : entries->GetArray())
      names[require_text(entry, "input")] = require_text(entry, "value");
  return names;
}

std::string FileMetadata::GetUniqueIdentifier(const std::string& name) const {
  const std::string wanted = cut_name(name);
  for (const TensorList* list : {&inputs_, &outputs_}) {
    if (!list->is_array) throw std::exception();
    for (const auto& [candidate, identifier] : list->identifiers)
      if (candidate == wanted) return identifier;
  }
  return wanted;
}

}  // namespace zell
