// The control channel from one start to its stop.
#pragma once

#include <memory>
#include <string>

class ControlDispatcher;

enum class Receivers { All, Images, FrameMetrics, Patches };

// Any thread may stop it, ask who listens, and send. What is sent with no thread in run() goes nowhere.
class ControlSession {
 public:
  static std::shared_ptr<ControlSession> Make(ControlDispatcher& dispatcher);
  virtual ~ControlSession() = default;

  // Serves on this thread until stop, which may also come first. Throws when it cannot listen.
  virtual void run(const std::string& ip, const std::string& port) = 0;
  virtual void stop() = 0;

  virtual bool has(Receivers receivers) const = 0;
  // A peer or a server that is behind misses these.
  virtual void send_binary(Receivers receivers, std::string frame) = 0;
  virtual void send_text(Receivers receivers, std::string text) = 0;
  virtual void notify(std::string text) = 0;  // reaches everybody
};
