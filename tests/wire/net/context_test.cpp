/*
 * Drives an AsioContext from outside its own thread and checks what callers may rely on around
 * start and stop. Work reaches that thread through run or a plain post to the io_context, and the
 * tests look at repeated calls, exceptions and the release of the last reference. The last test
 * makes blocking connection calls while a second thread keeps starting and stopping the same
 * context.
 */
#include "tests/wire/net/Support.h"

namespace vek::net {
namespace {

TEST(AsioContext, StartsAndStopsAnyNumberOfTimes) {
  const auto context = std::make_shared<AsioContext>();
  EXPECT_EQ(context->threadId(), std::thread::id());
  for (int i = 0; i < 200; ++i) {
    EXPECT_TRUE(context->start());
    EXPECT_FALSE(context->start());
    // Odd rounds skip run, so they stop the context without first waiting for its thread to
    // execute anything.
    if (i % 2 == 0) {
      EXPECT_EQ(context->run([] { return std::this_thread::get_id(); }), context->threadId());
    }
    context->stop();
    context->stop();
  }
}

TEST(AsioContext, SurvivesHandlersThatThrow) {
  const auto context = startedContext();
  for (int i = 0; i < 3; ++i) asio::post(context->ioContext(), [] { throw std::runtime_error("lost"); });
  EXPECT_EQ(context->run([] { return 5; }), 5);
  EXPECT_THROW(context->run([]() -> int { throw std::invalid_argument("told"); }), std::invalid_argument);
}

TEST(AsioContext, MayLoseItsLastOwnerOnItsOwnThread) {
  for (int i = 0; i < 100; ++i) {
    auto context = startedContext();
    std::promise<std::shared_ptr<AsioContext>> last_owner;
    // Shared because the waiting test may wake and move on while set_value is still returning on
    // the other thread; the handler's copy keeps the promise alive.
    const auto released = std::make_shared<std::promise<void>>();
    asio::post(context->ioContext(), [released, &last_owner] {
      last_owner.get_future().get().reset();
      released->set_value();
    });
    last_owner.set_value(std::move(context));
    released->get_future().wait();
  }
  EXPECT_TRUE(eventually([] { return entriesOf("/proc/self/task") <= 2; }));  // a sanitizer may have one of its own
}

// Whoever waits does the work when the thread is not there, or ends meanwhile.
TEST(AsioContext, NobodyWaitsForAThreadThatDoesNotRun) {
  const auto context = std::make_shared<AsioContext>();
  Local transport(context);
  Host host;
  transport.server->addListener(&host);
  transport.server->start();
  const auto client = std::make_shared<LocalAsioConnection>(context);
  EXPECT_TRUE(client->connectBlocking(Local::address()));
  EXPECT_TRUE(client->sendBlocking(1, view("by myself")));

  std::atomic<bool> done{false};
  std::jthread switcher([&] {
    while (!done) {
      context->start();
      context->stop();  // closes the client
    }
  });
  Recorder recorder;
  for (int i = 0; i < 300; ++i) {
    client->connectBlocking(Local::address());
    // The result is ignored, since a stop in the switcher can close the client between connecting
    // and sending.
    client->sendTimed(1, view("whoever"), 10'000);
    EXPECT_TRUE(client->addMessageObserver(1, &recorder));
    EXPECT_TRUE(client->removeMessageObserver(1, &recorder));
  }
  done = true;
  switcher.join();
  client->close();
  transport.server->removeListener(&host);
  transport.server->stop();
}

}  // namespace
}  // namespace vek::net
