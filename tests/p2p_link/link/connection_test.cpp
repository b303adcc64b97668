#include "p2p_link/link/connection.h"

#include <gtest/gtest.h>

namespace {

class Conversation final : public p2p_link::Connection {
 public:
  Conversation() : Connection(kOpens, {}, 1, kMostForDevices) {}

  void OnOpened() { SetState(State::kOpen); }

  bool HasRoom() override { return true; }
  bool WaitForRoom() override { return true; }
  bool Send(std::span<const uint8_t>) override { return true; }
  bool IsAllSent() override { return true; }
  void Leave(bool) override {}
};

// One thread closes the connection while another thread reads the answer to the open request.
TEST(Connection, StaysClosedWhenTheOpenAnswerArrivesLate) {
  Conversation conversation;
  conversation.End();
  conversation.OnOpened();
  EXPECT_TRUE(conversation.hasEnded());
}

}  // namespace
