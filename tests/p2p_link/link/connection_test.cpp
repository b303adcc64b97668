#include "p2p_link/link/connection.h"

#include <gtest/gtest.h>

namespace {

class Conversation final : public p2p_link::Connection {
 public:
  Conversation() : Connection(kOpens, {}, 1, kMaxMessageToDevice) {}

  void OnOpened() { SetState(State::kOpen); }

  bool HasSendQueueSpace() override { return true; }
  bool WaitForSendQueueSpace() override { return true; }
  bool Send(std::span<const uint8_t>) override { return true; }
  bool HasSentEverything() override { return true; }
  void CloseGracefully(bool) override {}
};

// One thread closes the connection while another thread reads the answer to the open request.
TEST(Connection, StaysClosedWhenTheOpenAnswerArrivesLate) {
  Conversation conversation;
  conversation.CloseNow();
  conversation.OnOpened();
  EXPECT_TRUE(conversation.isClosed());
}

}  // namespace
