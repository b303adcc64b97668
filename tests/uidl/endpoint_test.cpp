// Tests when the endpoint calls its message handlers.
#include <gtest/gtest.h>

#include <semaphore>
#include <thread>

#include "uidl/endpoint.h"

namespace uidl {
namespace {

// A message handler that has to be called again after a pause. It counts its calls.
class RepeatedHandler final : public MessageHandler {
 public:
  RepeatedHandler(const std::shared_ptr<Endpoint>&, Clock::duration pause) : pause_(pause) {}

  bool AcceptsMessage(const Message&) const override { return false; }
  void OnMessage(const Message&, const Peer&) override {}
  Clock::time_point RunDueTasks(Clock::time_point now) override {
    ++calls;
    called.release();
    return now + pause_;
  }

  std::atomic<int> calls = 0;
  std::counting_semaphore<> called{0};

 private:
  const Clock::duration pause_;
};

TEST(Endpoint, CallsOnlyHandlersThatAreDue) {
  Endpoint::Options options;
  options.masters = {};
  const auto endpoint = Endpoint::Start(options);
  const RegisteredHandler<RepeatedHandler> idle(endpoint, std::chrono::hours(1));
  idle->called.acquire();
  const RegisteredHandler<RepeatedHandler> busy(endpoint, milliseconds(1));
  for (int i = 0; i < 20; ++i) busy->called.acquire();
  EXPECT_EQ(idle->calls, 1);
  endpoint->ScheduleHandler(*idle, Clock::now());
  idle->called.acquire();
  EXPECT_EQ(idle->calls, 2);
}

// A message handler that blocks the endpoint's thread once. It counts the
// messages that it receives.
class BlockingHandler final : public MessageHandler {
 public:
  explicit BlockingHandler(const std::shared_ptr<Endpoint>&) {}

  bool AcceptsMessage(const Message&) const override { return true; }
  void OnMessage(const Message&, const Peer&) override { ++messages; }
  Clock::time_point RunDueTasks(Clock::time_point) override {
    blocked.release();
    unblocked.acquire();
    return Clock::time_point::max();
  }

  std::binary_semaphore blocked{0};
  std::binary_semaphore unblocked{0};
  std::atomic<int> messages = 0;
};

// Over a TCP connection, the peer can send any number of messages.
TEST(Endpoint, LimitsTheQueueOfUnhandledMessages) {
  constexpr int kMaxQueued = 50'000;
  Endpoint::Options options;
  options.masters = {};
  const auto endpoint = Endpoint::Start(options);
  const RegisteredHandler<BlockingHandler> blocker(endpoint);
  blocker->blocked.acquire();
  for (int i = 0; i < 100'000; ++i)
    endpoint->QueueReceivedMessage({MSG_PROBE, kToPeer, kHeaderSize}, {});
  blocker->unblocked.release();
  const auto end = Clock::now() + std::chrono::seconds(20);
  while (blocker->messages < kMaxQueued && Clock::now() < end) std::this_thread::yield();
  std::this_thread::sleep_for(milliseconds(20));
  EXPECT_EQ(blocker->messages, kMaxQueued);
}

}  // namespace
}  // namespace uidl
