// What the handlers of control requests share.
#pragma once

#include <exception>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <type_traits>
#include <utility>

#include "server/control_server/MessageHandlers.h"
#include "server/control_server/Replies.h"

namespace zell {

// Ends the answer to a request: the reply repeats the request and carries this error.
class Refusal : public std::exception {
 public:
  explicit Refusal(std::string text) : text_(std::move(text)) {}
  const char* what() const noexcept override { return text_.c_str(); }

 private:
  std::string text_;
};

inline void RefuseUnless(bool done, const char* text) {
  if (!done) throw Refusal(text);
}

template <typename Value>
Value ValueOrRefuse(std::optional<Value> value, const char* text) {
  RefuseUnless(value.has_value(), text);
  return *std::move(value);
}

template <typename Value>
std::optional<Value> GetOptional(const JsonValue& payload, const char* key) {
  const JsonValue* member = payload.Find(key);
  return member ? std::optional(member->As<Value>()) : std::nullopt;
}

// Answers the request types that the constructor of the derived class gives to on(). It has no other state, so a
// handler is little more than that constructor.
class RequestHandler : public IMessageHandler {
 public:
  std::optional<DiagnosticMessage> HandleMessage(const DiagnosticMessage& request) final;

 protected:
  // The name stands in the log before every request that is offered; without one nothing is logged.
  explicit RequestHandler(const char* name = nullptr) : name_(name) {}

  // The function takes nothing, or the payload, which the request must have then, or the whole request. It returns the
  // payload of the reply; one that returns nothing makes the reply repeat the request.
  template <typename Function>
  void on(const char* type, Function answer) {
    answers_[type] = [answer](const DiagnosticMessage& request) {
      const auto call = [&] {
        if constexpr (std::is_invocable_v<Function>) {
          return answer();
        } else if constexpr (std::is_invocable_v<Function, const DiagnosticMessage&>) {
          return answer(request);
        } else {
          return answer(request.GetPayload());
        }
      };
      if constexpr (std::is_void_v<decltype(call())>) {
        call();
        return request;
      } else {
        return ReplyWithPayload(request, call());
      }
    };
  }

 private:
  const char* name_;
  std::map<std::string, std::function<DiagnosticMessage(const DiagnosticMessage&)>, std::less<>> answers_;
};

}  // namespace zell
