#include "wire/control/DiagnosticMessage.h"

#include <fmt/format.h>

#include <stdexcept>

using zell::JsonValue;

JsonValue DiagnosticMessage::GetPayload() const {
  if (!payload_) throw std::runtime_error(fmt::format("Requested payload for '{}' but payload was not set", type_));
  return *payload_;
}

void DiagnosticMessage::SetError(std::string error) {
  if (HasError()) return;
  status_ = 1;
  error_ = std::move(error);
}

// Written member by member, in the order of their names, since an object of all would need a copy of the payload.
std::string DiagnosticMessage::ToJson() const {
  std::string text = "{";
  if (HasError()) text += "\"error\":" + JsonValue(error_).ToString() + ",";
  if (payload_) text += "\"payload\":" + payload_->ToString() + ",";
  text += fmt::format("\"status\":{},\"type\":{}}}", status_, JsonValue(type_).ToString());
  return text;
}

DiagnosticMessage DiagnosticMessage::FromJson(std::string_view text) {
  JsonValue json;
  JsonValue::Parse(text, json);
  if (!json.IsHash()) throw std::invalid_argument(fmt::format("Malformed request, invalid JSON: '{}'", text));

  const JsonValue* type = json.Find("type");
  if (!type)
    throw std::invalid_argument(
        fmt::format("Malformed request, could not find 'type' in message: '{}'", json.ToString()));

  DiagnosticMessage message(type->AsString());
  // Kinds that hold no number read as 0, which is success.
  if (const JsonValue* status = json.Find("status"); status && status->AsInt32() != 0) {
    const JsonValue* error = json.Find("error");
    message.SetError(error ? error->AsString() : "Unknown Error");
  }
  if (json.Find("payload")) message.SetPayload(std::move(json["payload"]));
  return message;
}
