// Who is called when.
#include <gtest/gtest.h>

#include <semaphore>

#include "uidl/kit.h"

namespace uidl {
namespace {

// Has something to do after the pause, and once more whenever it is woken.
class Sleeper final : public Member {
 public:
  Sleeper(const std::shared_ptr<Kit>&, Clock::duration pause) : pause_(pause) {}

  bool Takes(const Message&) const override { return false; }
  void OnMessage(const Message&, const Peer&) override {}
  Clock::time_point OnTime(Clock::time_point now) override {
    ++calls;
    called.release();
    return now + pause_;
  }

  std::atomic<int> calls = 0;
  std::counting_semaphore<> called{0};

 private:
  const Clock::duration pause_;
};

TEST(AKit, CallsOnlyWhoIsDue) {
  Kit::Options options;
  options.masters = {};
  const auto kit = Kit::Start(options);
  const Joined<Sleeper> late(kit, std::chrono::hours(1));
  late->called.acquire();
  const Joined<Sleeper> busy(kit, milliseconds(1));
  for (int i = 0; i < 20; ++i) busy->called.acquire();
  EXPECT_EQ(late->calls, 1);
  kit->WakeAt(*late, Clock::now());
  late->called.acquire();
  EXPECT_EQ(late->calls, 2);
}

}  // namespace
}  // namespace uidl
