// A tracking runner among stubs.
#pragma once

#include "ScriptedDevice.h"
#include "StubTracking.h"
#include "tests/StubRegistry.h"
#include "tests/cameras/UserDirectory.h"

class RunnerTest : public UserDirectoryTest {
 protected:
  using Type = zell::tracking_runner::MessageType;

  ~RunnerTest() override { runner_.reset(); }

  // In place of the stubs.
  void use(std::shared_ptr<zell::CaptureDevice> camera,
           std::shared_ptr<zell::TrackingRunner::ResourceCreator> creator) {
    camera_ = std::move(camera);
    used_creator_ = std::move(creator);
  }

  // For tests whose stubs use variables of the test: declared behind these, it ends the runner before they go.
  struct EndsRunner {
    explicit EndsRunner(RunnerTest& test_) : test(test_) {}
    ~EndsRunner() { test.runner_.reset(); }
    RunnerTest& test;
  };

  // Settings are JSON members: "low_power": {}
  void make_runner(const std::string& settings = "") {
    write("settings.json", "{" + settings + "}");
    zell::Config config(directory() / "settings.json");
    runner_ = std::make_unique<zell::TrackingRunner>(config, reports_, 1, camera_, zell::CameraOrientation::FixedNormal,
                                                     zell::MaskConfig{}, registry_, used_creator_);
  }
  // Idles when the settings are in place.
  void start_runner(const std::string& settings = "") {
    make_runner(settings);
    runner_->start();
  }
  void start_tracking(const std::string& settings = "") {
    start_runner(settings);
    post<Type::Start>();
    ASSERT_TRUE(reports_.wait_for("status 1 2"));
  }

  template <Type type>
  void post() {
    runner_->postMessage(std::make_shared<zell::tracking_runner::ControlMessage<type>>());
  }
  template <typename Message, typename... Values>
  void post(Values&&... values) {
    runner_->postMessage(std::make_shared<Message>(std::forward<Values>(values)...));
  }
  // Waits until everything posted before is done, a change of the model, too.
  [[nodiscard]] bool settle() {
    post<zell::tracking_runner::ImagesOnMessage>(true);
    return reports_.wait_for("status 1 6", ++settled_);
  }
  void reload(std::optional<std::vector<std::string>> hints, bool force = false) {
    auto message = std::make_shared<zell::tracking_runner::ReloadMessage>();
    message->hints = std::move(hints);
    message->force = force;
    runner_->postMessage(std::move(message));
  }
  std::string running_archive() const {
    const auto models = runner_->getModelInfo();
    return models.empty() ? "" : models.front().GetArchiveName();
  }

  const std::shared_ptr<ScriptedDevice> device_ = std::make_shared<ScriptedDevice>();
  const std::shared_ptr<StubCreator> creator_ = std::make_shared<StubCreator>();
  ReportLog reports_;
  std::unique_ptr<zell::TrackingRunner> runner_;

 private:
  std::shared_ptr<zell::CaptureDevice> camera_ = device_;
  std::shared_ptr<zell::TrackingRunner::ResourceCreator> used_creator_ = creator_;
  long settled_ = 0;
  StubRegistry registry_;
};
