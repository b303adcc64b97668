// Tests the connection and its rate control over simulated links of all kinds. The tests run in
// virtual time, so that long transfers take only moments.
#include <gmock/gmock.h>

#include "test_rux/test_endpoint.h"
#include "test_rux/virtual_link.h"

namespace rux {
namespace {

using std::chrono::seconds;

class ConnectionTest : public testing::TestWithParam<Version> {};

INSTANTIATE_TEST_SUITE_P(Versions, ConnectionTest, testing::Values(Version::kOne, Version::kTwo),
                         VersionName);

std::string MakeMessage(size_t number, size_t size) {
  std::string message(size, '\0');
  for (size_t at = 0; at < size; ++at) message[at] = static_cast<char>(at * 31 + number);
  return message;
}

TEST_P(ConnectionTest, MessagesArriveOnceAndInOrderOverALossyLink) {
  for (unsigned seed = 1; seed <= 1000; ++seed) {
    SCOPED_TRACE(seed);
    std::minstd_rand random(seed);
    const double loss = random() % 31 / 100.0;
    VirtualLink link(GetParam(),
                     {.loss = loss,
                      .duplicates = random() % 10 / 100.0,
                      .minDelay = milliseconds(1 + random() % 50),
                      .maxDelay = milliseconds(51 + random() % 150)},
                     seed);
    ASSERT_TRUE(link.Connect());
    std::vector<std::string> messages;
    for (size_t i = 0; i < 12; ++i) messages.push_back(MakeMessage(i, random() % 6000));
    for (const std::string& message : messages) {
      for (const Channel channel : {kMessages, kData}) {
        link.client.Send(message, channel);
        link.server.Send(message, channel);
      }
    }
    const auto isDone = [&] {
      return link.client.deliveredMessages + link.server.deliveredMessages == 4 * messages.size();
    };
    ASSERT_TRUE(link.RunUntil(isDone, seconds(200)));
    for (const Channel channel : {kMessages, kData}) {
      ASSERT_EQ(link.client.receivedMessages[channel], messages);
      ASSERT_EQ(link.server.receivedMessages[channel], messages);
    }
  }
}

// Each packet of the handshake is lost once. If it is the last one, the server is already connected
// and sends data.
TEST_P(ConnectionTest, ConnectsIfAHandshakePacketIsLost) {
  for (uint16_t step = 1; step <= 4; ++step) {
    SCOPED_TRACE(step);
    VirtualLink link(GetParam(),
                     {.delivers = [&, isLost = false](const Packet& packet, bool) mutable {
                       if (packet.type != Packet::kConnect || packet.index != step) return true;
                       return std::exchange(isLost, true);
                     }});
    link.StartConnecting();
    ASSERT_TRUE(link.RunUntil([&] { return link.server.connectedCount == 1; }, seconds(5)));
    link.server.Send("early");
    ASSERT_TRUE(
        link.RunUntil([&] { return !link.client.receivedMessages[kData].empty(); }, seconds(5)));
    EXPECT_EQ(link.client.connectedCount, 1);
    EXPECT_EQ(link.server.connectedCount, 1);
  }
}

// Unauthenticated clients can send any number of first packets. Their connections must disappear
// again, and the application must not notice them.
TEST_P(ConnectionTest, ServerClosesSilentlyIfTheHandshakeIsNotCompleted) {
  VirtualLink link(GetParam(),
                   {.delivers = [](const Packet&, bool isAnswer) { return !isAnswer; }});
  link.StartConnecting();
  link.Run(seconds(21));
  EXPECT_EQ(link.client.timedOutCount, 1);
  EXPECT_EQ(link.server.connection.state(), Connection::State::kClosed);
  EXPECT_EQ(link.server.timedOutCount + link.server.disconnectedCount, 0);
}

TEST_P(ConnectionTest, PacketNumbersContinueAfter65535) {
  VirtualLink link(GetParam(), {.loss = 0.01});
  ASSERT_TRUE(link.Connect());
  link.client.connection.options.config.maxDatagramSize = 30;
  link.client.connection.options.config.fixedRate = 2'000'000;
  link.server.keepsMessages = false;
  const std::string message = MakeMessage(1, 70'000 * 20);
  link.client.Send(message);
  link.client.Send("end");
  EXPECT_TRUE(link.RunUntil([&] { return link.server.receivedDataBytes == message.size() + 3; },
                            seconds(200)));
}

// After 40,000 packets, the numbers of the first packets look newer than the current ones, because
// packet numbers repeat.
TEST_P(ConnectionTest, IgnoresVeryLatePackets) {
  VirtualLink link(GetParam(), {});
  ASSERT_TRUE(link.Connect());
  link.client.connection.options.config.maxDatagramSize = 30;
  link.client.connection.options.config.fixedRate = 2'000'000;
  link.client.Send(std::string(40'000 * 20, 'm'));
  ASSERT_TRUE(link.RunUntil([&] { return link.client.deliveredMessages == 1; }, seconds(200)));
  link.server.connection.OnPacket({.type = Packet::kData,
                                   .transmissionNumber = 1,
                                   .index = 1,
                                   .channel = kData,
                                   .payload = "late"},
                                  link.client.address, link.now);
  link.server.connection.OnPacket(
      {.type = Packet::kAckRequest, .transmissionNumber = 1, .channel = kData}, link.client.address,
      link.now);
  link.properties.loss = 1;
  link.client.Send("lost");
  link.client.connection.OnPacket({.type = Packet::kAck, .index = 1, .channel = kData},
                                  link.server.address, link.now);
  link.properties.loss = 0.05;
  for (int i = 0; i < 300; ++i) link.client.Send("more");
  EXPECT_TRUE(link.RunUntil([&] { return link.server.receivedMessages[kData].size() == 302; },
                            seconds(10)));
}

// The client sends up to 4000 packets after a lost one. The server must store them, although its
// own window for messages is smaller.
TEST_P(ConnectionTest, AcceptsALargerMessageWindowOfThePeer) {
  VirtualLink link(GetParam(), {.loss = 0.05});
  ASSERT_TRUE(link.Connect());
  link.client.connection.options.config.msgWindowSize = 4000;
  link.client.connection.options.config.fixedRate = 50'000'000;
  const std::string message = MakeMessage(1, 4'000'000);
  link.client.Send(message, kMessages);
  EXPECT_TRUE(link.RunUntil([&] { return link.client.deliveredMessages == 1; }, seconds(20)));
  EXPECT_EQ(link.server.receivedMessages[kMessages][0], message);
}

// Packets that arrive after a lost packet must wait for it. Here, they are so large that the server
// can't store all of them. The client must send the others again.
TEST_P(ConnectionTest, PacketsAfterALostOneUseLimitedMemory) {
  VirtualLink link(GetParam(), {.delivers = [copies = 0](const Packet& packet, bool) mutable {
                     return packet.type != Packet::kData || packet.index != 3 || ++copies > 20;
                   }});
  ASSERT_TRUE(link.Connect());
  link.client.connection.options.config.maxDatagramSize = 60'000;
  link.client.connection.options.config.fixedRate = 500'000'000;
  const std::string message = MakeMessage(1, 25'000'000);
  link.client.Send(message);
  const ReceiveChannel& channel = link.server.connection.receiveChannel(kData);
  size_t maxBufferedBytes = 0;
  const auto isDone = [&] {
    maxBufferedBytes =
        std::max(maxBufferedBytes, channel.bufferedBytes() - channel.messages.unreadBytes());
    return link.server.receivedDataBytes > 0;
  };
  EXPECT_TRUE(link.RunUntil(isDone, seconds(60)));
  EXPECT_EQ(link.server.receivedMessages[kData], std::vector{message});
  EXPECT_GT(maxBufferedBytes, 15u << 20);
  EXPECT_LE(maxBufferedBytes, 16u << 20);
  EXPECT_EQ(channel.bufferedBytes(), 0u);
}

// When a connection is closed, short messages in the queue are still sent, even if the rate is very
// low. Long data in the queue is discarded.
TEST_P(ConnectionTest, CloseSendsShortQueuedMessagesAtOnce) {
  VirtualLink link(GetParam(), {});
  ASSERT_TRUE(link.Connect());
  link.client.connection.options.config.fixedRate = 1000;
  const std::string message = MakeMessage(1, 50'000);
  link.client.connection.QueueMessage(AddLengthPrefix(message), kMessages);
  link.client.connection.QueueMessage(AddLengthPrefix(MakeMessage(2, 1'000'000)), kData);
  const size_t before = link.clientSentBytes;
  link.client.connection.Close(link.now);
  EXPECT_TRUE(link.RunUntil([&] { return link.server.disconnectedCount == 1; }, seconds(1)));
  EXPECT_TRUE(link.server.receivedMessages[kMessages] == std::vector{message});
  EXPECT_LT(link.clientSentBytes - before, 70'000u);
}

// The peer must receive the close packet and the last message quickly, although much data is still
// queued.
TEST_P(ConnectionTest, CloseArrivesQuicklyOverASlowLine) {
  VirtualLink link(GetParam(), {.bytesPerSecond = 500'000});
  ASSERT_TRUE(link.Connect());
  link.client.connection.options.config.fixedRate = 400'000;
  link.client.Send(std::string(1'000'000, 'm'));
  link.Run(milliseconds(500));
  link.client.connection.QueueMessage(AddLengthPrefix("bye"), kMessages);
  link.client.connection.Close(link.now);
  EXPECT_TRUE(link.RunUntil([&] { return link.server.disconnectedCount == 1; }, seconds(1)));
  EXPECT_EQ(link.server.receivedMessages[kMessages], std::vector<std::string>{"bye"});
}

// If the connection sent the rest of the message before closing, the line's queue would be full and
// would drop the close packets.
TEST_P(ConnectionTest, CloseArrivesOverACongestedLine) {
  VirtualLink link(GetParam(), {.bytesPerSecond = 500'000});
  ASSERT_TRUE(link.Connect());
  link.client.connection.options.config.fixedRate = 800'000;
  link.client.Send(std::string(170'000, 'm'));
  link.Run(milliseconds(150));
  const size_t queuedBytes = link.client.connection.sendChannel(kData).queuedBytes();
  ASSERT_GT(queuedBytes, 40'000u);
  ASSERT_LT(queuedBytes, 64'000u);
  link.client.connection.Close(link.now);
  EXPECT_TRUE(link.RunUntil([&] { return link.server.disconnectedCount == 1; }, seconds(1)));
}

// Only the first part of the reply has been sent when the stream closes. On the line with the long
// delay, packets have already waited for their acks for a while. This must not be taken for
// congestion.
TEST_P(ConnectionTest, ReplySentJustBeforeCloseArrivesCompletely) {
  for (const milliseconds delay : {milliseconds(10), milliseconds(150)}) {
    VirtualLink link(GetParam(), {.minDelay = delay, .maxDelay = delay});
    ASSERT_TRUE(link.Connect());
    link.client.connection.options.config.fixedRate = 500'000;
    link.Run(seconds(1));
    const std::string reply = MakeMessage(1, 60'000);
    link.client.Send(reply);
    link.Run(std::min(delay, milliseconds(70)));
    ASSERT_GT(link.client.connection.sendChannel(kData).queuedBytes(), 0u);
    link.client.connection.Close(link.now);
    EXPECT_TRUE(link.RunUntil([&] { return link.server.disconnectedCount == 1; }, seconds(1)));
    EXPECT_TRUE(link.server.receivedMessages[kData] == std::vector{reply});
  }
}

TEST_P(ConnectionTest, CountsDuplicatePacketsAsDuplicates) {
  VirtualLink link(GetParam(), {.duplicates = 1});
  ASSERT_TRUE(link.Connect());
  link.client.Send("twice");
  ASSERT_TRUE(link.RunUntil([&] { return link.client.deliveredMessages == 1; }, seconds(10)));
  link.Run(seconds(1));
  EXPECT_GE(link.server.connection.receiveChannel(kData).counts.duplicates, 1);
  EXPECT_EQ(link.server.connection.receiveChannel(kData).counts.outOfWindow, 0);
}

TEST_P(ConnectionTest, BothSidesTimeOutTenSecondsAfterTheLastPacket) {
  VirtualLink link(GetParam(), {});
  ASSERT_TRUE(link.Connect());
  link.Run(seconds(100));  // keep-alive packets prevent a time-out
  EXPECT_EQ(link.client.disconnectedCount + link.server.disconnectedCount, 0);
  link.properties.loss = 1;
  link.Run(milliseconds(6'900));
  EXPECT_EQ(link.client.disconnectedCount + link.server.disconnectedCount, 0);
  link.Run(seconds(4));
  EXPECT_EQ(link.client.disconnectedCount, 1);
  EXPECT_EQ(link.server.disconnectedCount, 1);
}

// While an application spends 11 seconds in an event, packets arrive but aren't handled. The
// connection must not time out before it has handled them.
TEST_P(ConnectionTest, DoesNotTimeOutBeforeWaitingPacketsAreHandled) {
  VirtualLink link(GetParam(), {});
  ASSERT_TRUE(link.Connect());
  link.now += seconds(11);
  link.client.Send("waits");
  link.server.connection.RunTimersAndSendData(link.now);
  EXPECT_TRUE(link.RunUntil([&] { return link.server.receivedDataBytes == 5; }, seconds(1)));
  EXPECT_EQ(link.server.disconnectedCount + link.client.disconnectedCount, 0);
}

// Idle acks tell the peer that no data arrives, so that it reduces its rate. An ack that only
// answers a request must not be marked as idle.
TEST_P(ConnectionTest, AnswersToAckRequestsAreNotMarkedAsIdle) {
  int answers = 0, idleAcks = 0;
  VirtualLink link(GetParam(), {.delivers = [&](const Packet& packet, bool isAnswer) {
                     if (packet.type == Packet::kAck && packet.requestsAck) ++answers;
                     if (packet.requestsAck && packet.isIdleAck) ++idleAcks;
                     return isAnswer || packet.type != Packet::kData;
                   }});
  ASSERT_TRUE(link.Connect());
  link.client.Send("lost");
  link.Run(seconds(1));
  EXPECT_EQ(answers > 0, GetParam() == Version::kTwo);
  EXPECT_EQ(idleAcks, 0);
}

TEST_P(ConnectionTest, SendsAtTheFixedRate) {
  VirtualLink link(GetParam(), {.minDelay = milliseconds(20), .maxDelay = milliseconds(20)});
  link.client.connection.options.config.fixedRate = 100'000;
  ASSERT_TRUE(link.Connect());
  link.client.Send(std::string(3'000'000, 'm'));
  link.Run(seconds(1));
  const size_t before = link.clientSentBytes;
  link.Run(seconds(10));
  EXPECT_NEAR(static_cast<double>(link.clientSentBytes - before), 1e6, 5e4);
}

// Version 2 limits the delay between acks itself, so that maxAckDelay can't make it longer.
TEST_P(ConnectionTest, OnlyVersionOneDelaysAcksUpToMaxAckDelay) {
  int acks = 0;
  VirtualLink link(GetParam(), {.delivers = [&](const Packet& packet, bool isAnswer) {
                     if (isAnswer && packet.type == Packet::kAck) ++acks;
                     return true;
                   }});
  link.server.connection.options.config.maxAckDelay = 200;
  ASSERT_TRUE(link.Connect());
  link.client.Send("one");
  link.Run(seconds(1));
  EXPECT_EQ(acks < 6, GetParam() == Version::kOne) << acks;
}

// Acks must not be repeated for ever while a packet is missing. Otherwise, a client could forge a
// sender's address and have many acks sent there.
TEST_P(ConnectionTest, RepeatsAcksOnlyAFewTimes) {
  constexpr int kMaxAcks = 12;
  int acks = 0;
  VirtualLink link(GetParam(), {.delivers = [&](const Packet& packet, bool isAnswer) {
                     if (isAnswer && packet.type == Packet::kAck) ++acks;
                     return true;
                   }});
  ASSERT_TRUE(link.Connect());
  for (const uint16_t index : {1, 3}) {
    link.server.connection.OnPacket({.type = Packet::kData,
                                     .transmissionNumber = index,
                                     .index = index,
                                     .channel = kData,
                                     .payload = "x"},
                                    link.client.address, link.now);
    link.Run(seconds(30));
    EXPECT_GT(acks, 5);
    EXPECT_LE(std::exchange(acks, 0), kMaxAcks);
  }
}

// Returns how many bytes per second arrive at the server while there is always more to send.
double MeasureBytesPerSecond(VirtualLink& link, std::chrono::duration<double> duration) {
  const size_t before = link.server.receivedDataBytes;
  const Time end = link.now + std::chrono::duration_cast<milliseconds>(duration);
  while (link.now < end) {
    if (link.client.connection.sendChannel(kData).queuedBytes() < 1'000'000) {
      for (int i = 0; i < 1000; ++i) link.client.Send(std::string(1000, 'm'));
    }
    link.Run(milliseconds(5));
  }
  return static_cast<double>(link.server.receivedDataBytes - before) / duration.count();
}

using RateControlTest = ConnectionTest;

INSTANTIATE_TEST_SUITE_P(Versions, RateControlTest, testing::Values(Version::kOne, Version::kTwo),
                         VersionName);

// The rate must not exceed the link's speed by much, and it must grow when the link gets faster.
TEST_P(RateControlTest, FollowsTheSpeedOfTheLink) {
  VirtualLink link(GetParam(), {.minDelay = milliseconds(10), .maxDelay = milliseconds(10)});
  link.properties.bytesPerSecond = 200'000;
  link.server.keepsMessages = false;
  ASSERT_TRUE(link.Connect());
  MeasureBytesPerSecond(link, seconds(10));
  const size_t before = link.clientSentBytes;
  EXPECT_GT(MeasureBytesPerSecond(link, seconds(5)), 140'000);
  EXPECT_LT((link.clientSentBytes - before) / 5, 280'000u);
  link.properties.bytesPerSecond = 1'000'000;
  MeasureBytesPerSecond(link, seconds(10));
  EXPECT_GT(MeasureBytesPerSecond(link, seconds(5)), 500'000);
}

// Many packets and their retransmissions are lost until the rate is low enough.
TEST_P(RateControlTest, SlowsDownWhenTheLinkBecomesSlower) {
  VirtualLink link(GetParam(), {});
  link.properties.bytesPerSecond = 50'000'000;
  link.server.keepsMessages = false;
  ASSERT_TRUE(link.Connect());
  for (int i = 0; i < 1000; ++i) link.client.Send(std::string(10'000, 'm'));
  link.Run(milliseconds(250));
  link.properties.bytesPerSecond = 500'000;
  MeasureBytesPerSecond(link, seconds(4));
  const size_t before = link.clientSentBytes;
  EXPECT_GT(MeasureBytesPerSecond(link, seconds(5)), 250'000);
  EXPECT_LT((link.clientSentBytes - before) / 5, 1'000'000u);
}

// So many packets are sent before the first one gets through that their 16-bit transmission numbers
// repeat.
TEST_P(RateControlTest, RecoversAfterTheLinkLostNearlyAllPackets) {
  VirtualLink link(GetParam(), {.minDelay = milliseconds(5), .maxDelay = milliseconds(5)});
  link.properties.bytesPerSecond = 20'000'000;
  link.server.keepsMessages = false;
  ASSERT_TRUE(link.Connect());
  MeasureBytesPerSecond(link, seconds(10));
  link.properties.bytesPerSecond = 400'000;
  MeasureBytesPerSecond(link, seconds(5));
  link.properties.bytesPerSecond = 20'000'000;
  MeasureBytesPerSecond(link, seconds(2));
  EXPECT_GT(MeasureBytesPerSecond(link, seconds(3)), 2'000'000);
}

// Messages are sent before data, but they need only a part of the link's speed.
TEST_P(RateControlTest, DataUsesTheSpeedThatMessagesLeave) {
  VirtualLink link(GetParam(), {.minDelay = milliseconds(10), .maxDelay = milliseconds(10)});
  link.properties.bytesPerSecond = 5'000'000;
  link.server.keepsMessages = false;
  ASSERT_TRUE(link.Connect());
  double dataBytes = 0;
  for (int second = 0; second < 20; ++second) {
    link.client.Send(std::string(1'500'000, 'm'), kMessages);
    dataBytes += MeasureBytesPerSecond(link, seconds(1));
  }
  EXPECT_GT(dataBytes / 20, 2'000'000);
}

// Messages are sent before data, even before data that was lost and must be sent again. While
// messages are waiting, no data arrives, but this must not reduce the rate.
TEST_P(RateControlTest, MessagesStayFastWhileLostDataWaits) {
  VirtualLink link(GetParam(), {.minDelay = milliseconds(15), .maxDelay = milliseconds(15)});
  link.properties.bytesPerSecond = 500'000;
  link.server.keepsMessages = false;
  ASSERT_TRUE(link.Connect());
  link.client.Send(std::string(200'000, 'm'));
  link.Run(milliseconds(100));
  for (int i = 0; i < 5000; ++i) link.client.Send(std::string(1000, 'm'), kMessages);
  EXPECT_TRUE(link.RunUntil([&] { return link.client.deliveredMessages == 5000; }, seconds(15)));
}

TEST_P(RateControlTest, StaysFastWhileDataOftenWaitsForMessages) {
  VirtualLink link(GetParam(), {.minDelay = milliseconds(23), .maxDelay = milliseconds(23)});
  link.properties.bytesPerSecond = 150'000;
  link.server.keepsMessages = false;
  ASSERT_TRUE(link.Connect());
  for (int i = 0; i < 600; ++i) link.client.Send(std::string(1000, 'm'));
  for (int i = 0; i < 100; ++i) {
    link.client.Send(std::string(20'000, 'm'), kMessages);
    link.Run(milliseconds(200));
  }
  EXPECT_GT(link.client.deliveredMessages, 600u);
}

TEST_P(RateControlTest, FewMessagesDoNotReduceTheRate) {
  VirtualLink link(GetParam(), {.minDelay = milliseconds(10), .maxDelay = milliseconds(10)});
  link.properties.bytesPerSecond = 5'000'000;
  link.server.keepsMessages = false;
  ASSERT_TRUE(link.Connect());
  for (int second = 0; second < 20; ++second) {
    link.client.Send(std::string(5000, 'm'), kMessages);
    link.Run(seconds(1));
  }
  EXPECT_GT(MeasureBytesPerSecond(link, seconds(1)), 1'500'000);
}

TEST_P(RateControlTest, IsFastOverALinkWithALongDelay) {
  VirtualLink link(GetParam(), {.minDelay = milliseconds(400), .maxDelay = milliseconds(400)});
  link.properties.bytesPerSecond = 1'000'000;
  link.server.keepsMessages = false;
  ASSERT_TRUE(link.Connect());
  MeasureBytesPerSecond(link, seconds(20));
  EXPECT_GT(MeasureBytesPerSecond(link, seconds(5)), 200'000);
}

TEST_P(RateControlTest, SendsAMegabyteInTenSecondsOverALossyLink) {
  for (unsigned seed = 1; seed <= 10; ++seed) {
    VirtualLink link(GetParam(),
                     {.loss = 0.05, .minDelay = milliseconds(20), .maxDelay = milliseconds(20)},
                     seed);
    link.server.keepsMessages = false;
    ASSERT_TRUE(link.Connect());
    for (int i = 0; i < 128; ++i) link.client.Send(std::string(8192, 'm'));
    EXPECT_TRUE(
        link.RunUntil([&] { return link.server.receivedDataBytes == 1 << 20; }, seconds(10)))
        << seed;
  }
}

// A server may send answers with pauses between them. Version 1 reduces its rate when acks are
// late, but it must not mistake a pause for a late ack. Otherwise, the next answer would be sent
// slowly.
TEST(RateControlOfVersionOne, KeepsTheRateDuringPauses) {
  VirtualLink link(Version::kOne, {.minDelay = milliseconds(50), .maxDelay = milliseconds(50)});
  link.server.keepsMessages = false;
  ASSERT_TRUE(link.Connect());
  for (int answer = 0; answer < 20; ++answer) {
    const size_t expectedBytes = link.server.receivedDataBytes + 200'000;
    link.client.Send(std::string(200'000, 'm'));
    const auto limit = milliseconds(answer < 10 ? 2000 : 150);
    ASSERT_TRUE(
        link.RunUntil([&] { return link.server.receivedDataBytes == expectedBytes; }, limit))
        << answer;
    link.Run(milliseconds(600));
  }
}

// The simulated link has an unlimited queue: packets are delayed, but never lost. The rate control
// must notice the delay.
TEST(RateControlOfVersionOne, KeepsTheQueueOfTheLinkShort) {
  constexpr int64_t kLinkSpeed = 500'000;  // bytes per second
  VirtualLink link(Version::kOne, {.minDelay = milliseconds(20), .maxDelay = milliseconds(20)});
  link.server.keepsMessages = false;
  ASSERT_TRUE(link.Connect());
  int64_t queuedBytes = 0, maxQueuedBytes = 0;
  for (int i = 0; i < 3000; ++i) {
    const size_t before = link.clientSentBytes;
    MeasureBytesPerSecond(link, milliseconds(10));
    queuedBytes =
        std::max<int64_t>(0, queuedBytes + (link.clientSentBytes - before) - kLinkSpeed / 100);
    link.properties.minDelay = link.properties.maxDelay =
        milliseconds(20 + 1000 * queuedBytes / kLinkSpeed);
    maxQueuedBytes = std::max(maxQueuedBytes, queuedBytes);
  }
  EXPECT_LT(1000 * maxQueuedBytes / kLinkSpeed, 4000) << "milliseconds";
}

// Sends a file after a megabyte of other data, and after a time with little to send. Neither a lost
// packet nor an idle line must stop the growth of the rate too early.
TEST(RateControlOfVersionTwo, QuicklyReachesTheSpeedOfTheLine) {
  struct Line {
    int64_t bytesPerSecond;
    int roundTripMs;
    double loss;
    double maxTimeFactor;  // the time limit, as a multiple of the shortest possible time
  };
  for (const auto& [bytesPerSecond, roundTripMs, loss, maxTimeFactor] :
       {Line{1'000'000, 40, 0, 1.2},
        {1'000'000, 200, 0.01, 1.5},
        {16'000'000, 20, 0, 1.5},
        {16'000'000, 40, 0.03, 2.5},
        {16'000'000, 100, 0.01, 3}}) {
    for (const int bytesBefore : {1'200'000, 7'500}) {
      SCOPED_TRACE(testing::Message()
                   << bytesPerSecond << " bytes/s, " << roundTripMs << " ms, " << loss);
      const milliseconds delay(roundTripMs / 2);
      VirtualLink link(Version::kTwo, {.loss = loss, .minDelay = delay, .maxDelay = delay});
      link.properties.bytesPerSecond = bytesPerSecond;
      link.server.keepsMessages = false;
      ASSERT_TRUE(link.Connect());
      for (int i = 0; i < 20; ++i) {
        link.client.Send(std::string(bytesBefore / 20, 'm'));
        link.Run(milliseconds(150));
      }
      const size_t before = link.server.receivedDataBytes;
      for (int i = 0; i < 2000; ++i) link.client.Send(std::string(10'000, 'f'));
      const milliseconds shortestTime(20'000'000'000 / bytesPerSecond);
      const auto limit = std::chrono::duration_cast<milliseconds>(shortestTime * maxTimeFactor);
      EXPECT_TRUE(link.RunUntil(
          [&] { return link.server.receivedDataBytes >= before + 20'000'000; }, limit))
          << link.server.receivedDataBytes - before;
    }
  }
}

TEST(RateControlOfVersionTwo, StaysBelowTheMaximumRate) {
  VirtualLink link(Version::kTwo, {.minDelay = milliseconds(20), .maxDelay = milliseconds(20)});
  link.server.keepsMessages = false;
  link.client.connection.options.config.maxRate = 1'000'000;
  ASSERT_TRUE(link.Connect());
  EXPECT_LT(MeasureBytesPerSecond(link, seconds(10)), 1'100'000);
}

// The link loses all packets that contain data, but transmits the acks and all other packets.
TEST(RateControlOfVersionTwo, SendsVeryLittleWhileNoDataArrives) {
  VirtualLink link(Version::kTwo, {.minDelay = milliseconds(20), .maxDelay = milliseconds(20)});
  link.properties.bytesPerSecond = 2'000'000;
  link.server.keepsMessages = false;
  ASSERT_TRUE(link.Connect());
  MeasureBytesPerSecond(link, seconds(10));
  size_t lostBytes = 0;
  link.properties.delivers = [&](const Packet& packet, bool) {
    if (packet.type != Packet::kData) return true;
    lostBytes += packet.payload.size();
    return false;
  };
  MeasureBytesPerSecond(link, seconds(2));
  lostBytes = 0;
  MeasureBytesPerSecond(link, seconds(3));
  EXPECT_LT(lostBytes, 100'000u);
}

TEST(RateControlOfVersionTwo, LogsThatTheRateStartsAgain) {
  struct LogRecorder : IRuxLogSink {
    void OnLog(const char* line) override { text += line; }
    std::string text;
  } recorder;
  VirtualLink link(Version::kTwo, {});
  ASSERT_TRUE(link.Connect());
  link.client.connection.options.config.maxRate = 5000;  // less than RateControl::kMinRate
  link.client.Send(std::string(1'000'000, 'm'));
  RUX2::GetRuxGlobalCfg()->logSink = &recorder;
  link.Run(seconds(10));
  RUX2::GetRuxGlobalCfg()->logSink = nullptr;
  EXPECT_THAT(recorder.text, testing::StartsWith("rux** ****Restart Wnd***** 1 - 10240\n"));
}

}  // namespace
}  // namespace rux
