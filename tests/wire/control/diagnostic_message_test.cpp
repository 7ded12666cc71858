/*
 * Feeds literal JSON to DiagnosticMessage and compares the exact text that comes back, so the
 * order of keys, the escaping and the spacing are all pinned down. Refusals are checked by the
 * text of the std::invalid_argument, and the error state on a message built without JSON.
 */
#include <gtest/gtest.h>

#include "wire/control/DiagnosticMessage.h"

namespace {

TEST(DiagnosticMessage, ReadsLenientlyAndWritesOneForm) {
  const struct {
    const char* received;
    const char* written;
  } cases[] = {
      {R"(  {"type":"X"} trailing)", R"({"status":0,"type":"X"})"},
      {R"({"type":"A","status":3})", R"({"error":"Unknown Error","status":1,"type":"A"})"},
      {R"({"type":"A","status":"2","error":"bad"})", R"({"error":"bad","status":1,"type":"A"})"},
      {R"({"type":"A","status":0,"error":"bad"})", R"({"status":0,"type":"A"})"},
      {R"({"type":"A","status":null})", R"({"status":0,"type":"A"})"},
      {R"({"type":7,"payload":null})", R"({"payload":null,"status":0,"type":"7"})"},
      {R"({"type":"A","payload":{"path":"a/b","b":[1,true]}})",
       R"({"payload":{"b":[1,true],"path":"a\/b"},"status":0,"type":"A"})"},
  };
  // Keys come out sorted and without spaces. A nonzero status becomes 1, whether it came as 3 or
  // as "2", and an error text beside status 0 is dropped.
  for (const auto& [received, written] : cases) EXPECT_EQ(DiagnosticMessage::FromJson(received).ToJson(), written);
}

TEST(DiagnosticMessage, RefusalsQuoteWhatCameIn) {
  const struct {
    const char* received;
    const char* error;
  } cases[] = {
      {"", "Malformed request, invalid JSON: ''"},
      {"[1,2]", "Malformed request, invalid JSON: '[1,2]'"},
      {R"({ "b/c" : 1 })", R"(Malformed request, could not find 'type' in message: '{"b\/c":1}')"},
  };
  for (const auto& [received, error] : cases) {
    try {
      DiagnosticMessage::FromJson(received);
      // Reached only if nothing was thrown; without it, input accepted by mistake would pass.
      ADD_FAILURE() << received;
    } catch (const std::invalid_argument& refusal) {
      EXPECT_STREQ(refusal.what(), error);
    }
  }
}

TEST(DiagnosticMessage, TheFirstErrorStays) {
  DiagnosticMessage message("Type");
  EXPECT_THROW(message.GetPayload(), std::runtime_error);
  message.SetError("first");
  message.SetError("second");
  EXPECT_EQ(message.GetError(), "first");
}

}  // namespace
