#include "p2p_link/link/connection.h"

#include <gtest/gtest.h>

namespace {

class TestConnection final : public p2p_link::Connection {
 public:
  TestConnection() : Connection(kOpens, {}, 1, kMaxMessageToDevice) {}

  void OnOpened() { SetState(State::kOpen); }

  bool HasSendQueueSpace() override { return true; }
  bool WaitForSendQueueSpace() override { return true; }
  bool Send(std::span<const uint8_t>) override { return true; }
  bool HasSentEverything() override { return true; }
  void CloseGracefully(bool) override {}
};

// One thread closes the connection while another thread reads the answer to the open request.
TEST(Connection, StaysClosedWhenTheOpenAnswerArrivesLate) {
  TestConnection connection;
  connection.CloseNow();
  connection.OnOpened();
  EXPECT_TRUE(connection.isClosed());
}

}  // namespace
