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

std::string DiagnosticMessage::ToJson() const {
  JsonValue::Hash message{{"type", type_}, {"status", status_}};
  if (payload_) message.emplace("payload", *payload_);
  if (HasError()) message.emplace("error", error_);
  return JsonValue(std::move(message)).ToString();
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
  if (const JsonValue* payload = json.Find("payload")) message.SetPayload(*payload);
  return message;
}
