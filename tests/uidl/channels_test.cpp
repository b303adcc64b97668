// Tests the channels of both sides of a session, with simulated time.
#include "uidl/link/channels.h"

#include <gtest/gtest.h>

#include <random>

#include "base/bytes.h"
#include "uidl.h"

namespace uidl {
namespace {

using namespace std::chrono_literals;

constexpr uint8_t kChannel = 3;

// Joins a sender and a receiver by hand, without sockets. Messages and answers move, and time
// passes, only in SendDueMessages, so a run is the same each time.
class ConnectedChannels : public testing::Test {
 protected:
  ConnectedChannels() {
    for (Channels* side : {&sender_, &receiver_}) side->TurnOnChannel(kChannel);
  }

  // Sends the messages that are due after 50 ms. If lossRate isn't 0, one in lossRate messages is
  // lost in each direction, and some arrive twice.
  void SendDueMessages(unsigned lossRate = 0) {
    const auto isLost = [&] { return lossRate != 0 && random_() % lossRate == 0; };
    now_ += 50ms;
    for (const ReliableMessage& message : sender_.GetReliableMessagesToSend(true, now_)) {
      // A second draw decides about a duplicate. With a lossRate of 2, about half the messages are
      // lost and a quarter arrive twice. With 0, each arrives once.
      for (int copies = isLost() ? 0 : 1 + isLost(); copies > 0; --copies) {
        const auto answer = receiver_.AnswerReliableMessage(message);
        if (answer && !isLost()) sender_.AnswerReliableMessage(*answer);
      }
    }
  }
  // Returns 0 if the message was queued. Another result means that it has to be written again
  // later.
  int Write(std::string_view text) {
    return sender_.QueueReliableMessage(kChannel, base::AsBytes(text), now_);
  }
  // An empty string means that no message is waiting, so the tests must not send empty ones.
  std::string Read() {
    const auto received = receiver_.inbox(kChannel).TakeNextMessage();
    return received ? std::string(received->data.begin(), received->data.end()) : "";
  }

  // Ends loops that make no progress, after two simulated hours or 144,000 steps of 50 ms.
  bool isLate() const { return now_ > Channels::Time(3h); }

  std::minstd_rand random_{1};
  Channels::Time now_{1h};
  Channels sender_;
  Channels receiver_;
};

TEST_F(ConnectedChannels, DeliverReliableMessagesOnceAndInOrderDespiteLosses) {
  for (const unsigned lossRate : {0, 20, 2}) {
    int written = 0, read = 0;
    while (read < 1000 && !isLate()) {
      while (written < 1000 && Write(std::to_string(written)) == 0) ++written;
      SendDueMessages(lossRate);
      for (auto text = Read(); !text.empty(); text = Read())
        ASSERT_EQ(text, std::to_string(read++));
    }
    while (!sender_.AreReliableMessagesDelivered(kChannel) && !isLate()) SendDueMessages(lossRate);
    EXPECT_EQ(Read(), "");
    EXPECT_FALSE(isLate());
  }
}

// When the receiver's inbox is full, reliable messages stay in the sender's queue until the
// receiver reads.
TEST_F(ConnectedChannels, StoreAtMostOneMegabyteOfUnreadMessages) {
  constexpr size_t kMegabyte = 1 << 20;
  constexpr int kReliableCount = 200;
  const std::vector<uint8_t> data(ReliableQueue::kMaxMessageSize, 'x');
  // Unreliable messages beyond the limit are dropped, although the result is the same for them.
  for (size_t sent = 0; sent < 3 * kMegabyte; sent += data.size()) {
    EXPECT_EQ(receiver_.ReceiveMessage(kChannel, data, 0, now_), Channels::Recipient::kReader);
  }
  // "written" lives in the lambda, so each call continues where the queue last refused a message.
  auto writeAndSend = [&, written = 0]() mutable {
    for (; written < kReliableCount; ++written) {
      // std::stoi stops at the space, before the zero bytes that fill the message up.
      std::string text = std::to_string(written) + ' ';
      text.resize(ReliableQueue::kMaxMessageSize);
      if (Write(text) != 0) break;
    }
    SendDueMessages();
    return written;
  };
  for (int i = 0; i < kReliableCount; ++i) writeAndSend();
  // Nobody has read yet, so the sender's queue must be full as well.
  EXPECT_LT(writeAndSend(), kReliableCount);
  size_t unreliableBytes = 0;
  int next = 0;
  for (; next < kReliableCount && !isLate(); writeAndSend()) {
    const std::string text = Read();
    // Reliable messages start with a digit, so an x marks an unreliable one.
    if (text.starts_with('x')) {
      unreliableBytes += text.size();
    } else if (!text.empty()) {
      ASSERT_EQ(std::stoi(text), next++);
    }
  }
  EXPECT_EQ(next, kReliableCount);
  EXPECT_GT(unreliableBytes, kMegabyte / 2);
  EXPECT_LE(unreliableBytes, kMegabyte);
}

}  // namespace
}  // namespace uidl
