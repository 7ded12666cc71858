// The one message of the control channel: every request, reply and notification is one of these, as one JSON text.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "foundation/json/JsonValue.h"

// A handler makes its reply as a copy of the request and replaces the payload, sets an error, or both. The first error
// of a message is the one that stays.
class DiagnosticMessage {
 public:
  explicit DiagnosticMessage(std::string type) : type_(std::move(type)) {}

  const std::string& GetType() const { return type_; }

  void SetPayload(zell::JsonValue payload) { payload_ = std::make_shared<zell::JsonValue>(std::move(payload)); }
  bool HasPayload() const { return payload_ != nullptr; }  // a JSON null counts
  zell::JsonValue GetPayload() const;                      // throws when there is none
  std::optional<zell::JsonValue> GetOptionalPayload() const {
    return payload_ ? std::optional(*payload_) : std::nullopt;
  }

  void SetError(std::string error);
  bool HasError() const { return status_ != 0; }
  std::string GetError() const { return error_; }

  std::string ToJson() const;
  // Throws std::invalid_argument when the text is no JSON object with a "type".
  static DiagnosticMessage FromJson(std::string_view text);

 private:
  int32_t status_ = 0;  // 0 success, 1 error
  std::string type_;
  std::string error_;                               // empty while status_ is 0
  std::shared_ptr<const zell::JsonValue> payload_;  // shared by the copies of a message; payloads can be large
};
