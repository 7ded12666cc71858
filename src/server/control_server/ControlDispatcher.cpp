#include "server/control_server/ControlDispatcher.h"

#include <fmt/format.h>

#include <algorithm>
#include <optional>

#include "foundation/log/Logger.h"
#include "server/control_server/Replies.h"

using zell::ReplyWithError;

namespace {

template <typename Handler>
void remove_first(std::vector<std::shared_ptr<Handler>>& handlers, const std::shared_ptr<Handler>& handler) {
  const auto found = std::find(handlers.begin(), handlers.end(), handler);
  if (found != handlers.end()) handlers.erase(found);
}

}  // namespace

void ControlDispatcher::Register(std::shared_ptr<IMessageHandler> handler) {
  const zell::MutexLock lock(mutex_);
  handlers_.push_back(std::move(handler));
}

void ControlDispatcher::Register(std::shared_ptr<IRawMessageHandler> handler) {
  const zell::MutexLock lock(mutex_);
  raw_handlers_.push_back(std::move(handler));
}

void ControlDispatcher::Unregister(const std::shared_ptr<IMessageHandler>& handler) {
  const zell::MutexLock lock(mutex_);
  remove_first(handlers_, handler);
}

void ControlDispatcher::Unregister(const std::shared_ptr<IRawMessageHandler>& handler) {
  const zell::MutexLock lock(mutex_);
  remove_first(raw_handlers_, handler);
}

std::vector<std::shared_ptr<IMessageHandler>> ControlDispatcher::handlers() {
  const zell::MutexLock lock(mutex_);
  return handlers_;
}

std::vector<std::shared_ptr<IRawMessageHandler>> ControlDispatcher::raw_handlers() {
  const zell::MutexLock lock(mutex_);
  return raw_handlers_;
}

std::string ControlDispatcher::Reply(const std::string& text, const std::function<void(Stream)>& subscribe) {
  if (text.empty() || text.front() != '{') {
    if (const std::optional<std::string> reply = raw_reply(text)) return *reply;
  }
  std::optional<DiagnosticMessage> request;
  try {
    request = DiagnosticMessage::FromJson(text);
  } catch (const std::exception& error) {
    return ReplyWithError(DiagnosticMessage("missing"), fmt::format("Failed to parse request: {}", error.what()))
        .ToJson();
  }
  try {
    return reply_to(*request, subscribe).ToJson();
  } catch (const std::exception& error) {
    return ReplyWithError(*request, fmt::format("Exception occurred during message handling: {}", error.what()))
        .ToJson();
  } catch (...) {
    return ReplyWithError(*request, "Unknown Error").ToJson();
  }
}

std::optional<std::string> ControlDispatcher::raw_reply(const std::string& text) try {
  for (const auto& handler : raw_handlers()) {
    if (auto reply = handler->HandleMessage(text)) return reply;
  }
  return std::nullopt;
} catch (const std::exception& error) {
  return fmt::format("Exception occurred during v2 message handling: {}", error.what());
} catch (...) {
  return "Exception occurred during v2 message handling: Unknown Error";
}

DiagnosticMessage ControlDispatcher::reply_to(const DiagnosticMessage& request,
                                              const std::function<void(Stream)>& subscribe) {
  const std::string& type = request.GetType();
  if (type == "SubscribeImageStreaming") {
    ZELL_LOG(console, debug, "Client subscribing to image streaming");
    subscribe(Stream::Images);
    return request;
  }
  if (type == "SubscribeFrameMetrics") {
    ZELL_LOG(console, debug, "Client subscribing to frame metrics");
    subscribe(Stream::FrameMetrics);
    return request;
  }
  if (type == "SubscribePatchData") {
    ZELL_LOG(console, debug, "Client cannot subscribe to patches because patch streaming is disabled");
    return ReplyWithError(request, "Cannot subscribe to patches because patch streaming is disabled");
  }
  for (const auto& handler : handlers()) {
    if (auto reply = handler->HandleMessage(request)) return *reply;
  }
  return ReplyWithError(request, "Unexpected request");
}
