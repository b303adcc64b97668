// Tests when the endpoint calls its message handlers.
#include <gtest/gtest.h>

#include <semaphore>
#include <thread>

#include "uidl/endpoint.h"

namespace uidl {
namespace {

// A message handler that has to be called again after a pause. It counts its calls.
class Sleeper final : public MessageHandler {
 public:
  Sleeper(const std::shared_ptr<Endpoint>&, Clock::duration pause) : pause_(pause) {}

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
  const RegisteredHandler<Sleeper> late(endpoint, std::chrono::hours(1));
  late->called.acquire();
  const RegisteredHandler<Sleeper> busy(endpoint, milliseconds(1));
  for (int i = 0; i < 20; ++i) busy->called.acquire();
  EXPECT_EQ(late->calls, 1);
  endpoint->ScheduleHandler(*late, Clock::now());
  late->called.acquire();
  EXPECT_EQ(late->calls, 2);
}

// A message handler that blocks the endpoint's thread once. It counts the
// messages that it receives.
class Slow final : public MessageHandler {
 public:
  explicit Slow(const std::shared_ptr<Endpoint>&) {}

  bool AcceptsMessage(const Message&) const override { return true; }
  void OnMessage(const Message&, const Peer&) override { ++messages; }
  Clock::time_point RunDueTasks(Clock::time_point) override {
    begin.release();
    end.acquire();
    return Clock::time_point::max();
  }

  std::binary_semaphore begin{0};
  std::binary_semaphore end{0};
  std::atomic<int> messages = 0;
};

// Over a TCP connection, the peer can send any number of messages.
TEST(Endpoint, LimitsTheQueueOfUnhandledMessages) {
  constexpr int kMost = 50'000;
  Endpoint::Options options;
  options.masters = {};
  const auto endpoint = Endpoint::Start(options);
  const RegisteredHandler<Slow> slow(endpoint);
  slow->begin.acquire();
  for (int i = 0; i < 100'000; ++i)
    endpoint->QueueReceivedMessage({MSG_PROBE, kToPeer, kHeaderSize}, {});
  slow->end.release();
  const auto end = Clock::now() + std::chrono::seconds(20);
  while (slow->messages < kMost && Clock::now() < end) std::this_thread::yield();
  std::this_thread::sleep_for(milliseconds(20));
  EXPECT_EQ(slow->messages, kMost);
}

}  // namespace
}  // namespace uidl
