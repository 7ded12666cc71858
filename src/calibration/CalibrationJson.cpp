#include "calibration/CalibrationJson.h"

#include <fmt/format.h>

#include <stdexcept>

namespace zell {

std::string MemberText(const JsonValue& json, std::string_view key) {
  const JsonValue* member = json.Find(key);
  if (!member) return "null";
  return member->IsString() ? member->AsString() : member->ToString();
}

void RequireModelName(const JsonValue& json, std::string_view class_name, std::string_view model_name) {
  const std::string name = MemberText(json, "name");
  if (name != model_name) throw std::runtime_error(fmt::format("{} cannot be deserialised from: {}", class_name, name));
}

const JsonValue::Hash& RequireHashMember(const JsonValue& json, std::string_view key) {
  const JsonValue* member = json.Find(key);
  if (!member) throw std::exception();
  return member->GetHash();
}

}  // namespace zell
