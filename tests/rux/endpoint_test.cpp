// Tests endpoints that connect to each other, or to a simulated peer, on this machine.
#include <gmock/gmock.h>

#include <random>
#include <thread>

#include "rux/core/connection.h"
#include "test_rux/raw_peer.h"

namespace rux {
namespace {

using std::chrono::seconds;
using testing::ElementsAreArray;

std::vector<std::string> MakeMessages() {
  std::vector<std::string> messages;
  for (size_t i = 0; i < 200; ++i) {
    const size_t size = i % 50 == 49 ? 300'000 : 1 + i * 37 % 5000;
    std::string message(size, '\0');
    for (size_t at = 0; at < size; ++at) message[at] = static_cast<char>(at * 31 + i);
    messages.push_back(std::move(message));
  }
  return messages;
}

class EndpointTest : public testing::TestWithParam<Version> {};

INSTANTIATE_TEST_SUITE_P(Versions, EndpointTest, testing::Values(Version::kOne, Version::kTwo),
                         VersionName);

TEST_P(EndpointTest, MessagesArriveInOrderOverALossyPath) {
  TestEndpoint server(GetParam()), client(GetParam());
  const LossyPath path(ntohs(server.address().sin_port));
  IRuxTcp* const stream = client.Connect(path.address());
  ASSERT_TRUE(stream->IsConnected());
  IRuxTcp* const accepted = server.WaitForStream();

  const std::vector<std::string> messages = MakeMessages();
  std::thread answerThread([&] {
    for (const std::string& message : messages) EXPECT_TRUE(SendWhenPossible(accepted, message));
  });
  for (const std::string& message : messages) EXPECT_TRUE(SendWhenPossible(stream, message));
  answerThread.join();
  EXPECT_THAT(server.WaitForData(messages.size()), ElementsAreArray(messages));
  EXPECT_THAT(client.WaitForData(messages.size()), ElementsAreArray(messages));
}

TEST_P(EndpointTest, ClosingTheEndpointDisconnectsThePeer) {
  TestEndpoint server(GetParam()), client(GetParam());
  IRuxTcp* const stream = client.Connect(server.address());
  ASSERT_TRUE(stream->IsConnected());
  EXPECT_TRUE(Send(server.WaitForStream(), "last words"));
  server->Dettach();
  client.WaitForBroken();
  EXPECT_THAT(client.WaitForData(1), testing::ElementsAre("last words"));
  EXPECT_FALSE(Send(stream, "late"));
  EXPECT_EQ(client.brokenCount(), 1);
  EXPECT_EQ(server.brokenCount(), 0);
}

TEST_P(EndpointTest, DataSentJustBeforeCloseArrives) {
  TestEndpoint server(GetParam()), client(GetParam());
  constexpr size_t kStreams = 20;
  for (size_t i = 0; i < kStreams; ++i) {
    IRuxTcp* const messageStream = client.Connect(server.address());
    SendMessage(messageStream, std::string(50'000, 'b'));
    messageStream->Close();
    IRuxTcp* const dataStream = client.Connect(server.address());
    Send(dataStream, std::string(50'000, 'e'));
    dataStream->Close();
  }
  server.WaitForMessages(kStreams);
  server.WaitForData(kStreams);
}

// The path is interrupted while a message fills the send buffer. A thread that waits for free space
// must be woken when the stream times out.
TEST_P(EndpointTest, TimeoutWakesThreadsThatWaitForSpace) {
  TestEndpoint server(GetParam()), client(GetParam());
  LossyPath path(ntohs(server.address().sin_port));
  IRuxTcp* const stream = client.Connect(path.address());
  ASSERT_TRUE(stream->IsConnected());
  stream->SetFloatDataSize(100);
  stream->SetTimeOut(0, 0, 2);
  path.Cut();
  EXPECT_TRUE(Send(stream, std::string(1000, 'x')));
  EXPECT_FALSE(Send(stream, "more"));
  EXPECT_TRUE(SendMessage(stream, "for which there is always room"));
  EXPECT_FALSE(SendWhenPossible(stream, "more"));
  client.WaitForBroken();
}

// Many small messages arrive in a few packets. The application needs longer for them than the
// time-out.
TEST_P(EndpointTest, SlowApplicationIsNotDisconnected) {
  struct Reader : TestEndpoint {
    using TestEndpoint::TestEndpoint;
    ~Reader() override { Destroy(); }
    void OnStreamRead(IRuxTcp* stream, unsigned char* data, int length) override {
      std::this_thread::sleep_for(std::chrono::milliseconds(3));
      TestEndpoint::OnStreamRead(stream, data, length);
    }
  } server(GetParam());
  TestEndpoint client(GetParam());
  IRuxTcp* const stream = client.Connect(server.address());
  stream->SetTimeOut(0, 0, 2);
  constexpr size_t kMessages = 1500;
  for (size_t i = 0; i < kMessages; ++i) EXPECT_TRUE(SendWhenPossible(stream, "m"));
  EXPECT_EQ(server.WaitForData(kMessages).size(), kMessages);
  EXPECT_EQ(client.brokenCount(), 0);
}

// One packet can complete many messages, for example if it was lost before and all later packets
// have already arrived. The application spends a long time on each message.
TEST_P(EndpointTest, SendsKeepAlivesBetweenTheMessagesOfOnePacket) {
  struct Reader : TestEndpoint {
    using TestEndpoint::TestEndpoint;
    ~Reader() override { Destroy(); }
    void OnStreamRead(IRuxTcp* stream, unsigned char* data, int length) override {
      stream->SetTimeOut(0, 1, 0);
      std::this_thread::sleep_for(std::chrono::milliseconds(600));
      TestEndpoint::OnStreamRead(stream, data, length);
    }
  } server(GetParam());
  RawPeer peer(GetParam(), server.address());
  const uint16_t stream = peer.Connect({.streamId = 5});
  peer.SendData(stream, 0, AddLengthPrefix("1"));
  server.WaitForData(1);
  peer.SendData(
      stream, 1,
      AddLengthPrefix("2") + AddLengthPrefix("3") + AddLengthPrefix("4") + AddLengthPrefix("5"));
  while (peer.Receive().type != Packet::kKeepAlive) {
  }
  EXPECT_LT(server.WaitForData(1).size(), 5u);
}

TEST_P(EndpointTest, ClosingEndsABlockingConnect) {
  TestEndpoint client(GetParam());
  const UdpListener silentPeer([](auto&, const auto&) {});
  std::thread connectThread([&] { client.Connect(silentPeer.address()); });
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  client->Dettach();
  connectThread.join();
  EXPECT_EQ(client.failedCount(), 0u);
}

TEST_P(EndpointTest, CanBeOpenedByTwoThreadsAtOnce) {
  TestEndpoint server(GetParam());
  char localhost[] = "127.0.0.1";
  std::atomic<bool> stop = false;
  std::thread bindingThread([&] {
    while (!stop) {
      server->AddBinding(localhost, 0);
      std::this_thread::sleep_for(std::chrono::microseconds(300));
    }
  });
  for (int i = 0; i < 200; ++i) {
    server->Dettach();
    server->Create(localhost, 0);
  }
  stop = true;
  bindingThread.join();
}

TEST_P(EndpointTest, RepeatsConnectRequestsUntilTheTimeout) {
  std::atomic<int> connectRequests = 0;
  const UdpListener silentPeer([&](auto&, const auto&) { ++connectRequests; });
  TestEndpoint client(GetParam());
  client->SetConnectTimeOut(1);
  const auto start = base::Clock::now();
  EXPECT_FALSE(client.Connect(silentPeer.address())->IsConnected());
  EXPECT_GE(base::Clock::now() - start, seconds(1));
  EXPECT_GE(connectRequests, 2);
  client.WaitForFailure();
}

TEST_P(EndpointTest, RejectsTooLongMessagesAndKeepsTheStream) {
  TestEndpoint server(GetParam()), client(GetParam());
  IRuxTcp* const stream = client.Connect(server.address());
  const std::string longMessage(17 << 20, 'm');
  EXPECT_TRUE(Send(stream, longMessage));
  EXPECT_FALSE(SendMessage(stream, std::string((64 << 20) + 1, 'm')));
  EXPECT_TRUE(SendMessage(stream, "next"));
  EXPECT_THAT(server.WaitForMessages(1), testing::ElementsAre("next"));
  EXPECT_EQ(server.WaitForData(1)[0].size(), longMessage.size());
}

TEST_P(EndpointTest, ConnectsIfThePeerAnswersFromAnotherAddress) {
  TestEndpoint server(GetParam()), client(GetParam());
  const sockaddr_in secondAddress = *base::ResolveIpv4("127.0.0.2", 0);
  const base::Socket answerSocket(socket(AF_INET, SOCK_DGRAM, 0));
  ASSERT_EQ(bind(answerSocket.fd(), reinterpret_cast<const sockaddr*>(&secondAddress),
                 sizeof secondAddress),
            0);
  sockaddr_in clientAddress{};
  const UdpListener path([&](base::UdpSocket& socket, const base::Datagram& datagram) {
    if (datagram.from.sin_port != server.address().sin_port) {
      clientAddress = datagram.from;
      socket.Send(datagram.data, server.address());
      return;
    }
    sendto(answerSocket.fd(), datagram.data.data(), datagram.data.size(), 0,
           reinterpret_cast<const sockaddr*>(&clientAddress), sizeof clientAddress);
  });
  IRuxTcp* const stream = client.Connect(path.address());
  ASSERT_TRUE(stream->IsConnected());
  const auto& peer = *reinterpret_cast<const sockaddr_in*>(stream->GetRemoteAddr());
  EXPECT_EQ(base::FormatIpAddress(peer), "127.0.0.2");
  EXPECT_EQ(peer.sin_port, path.address().sin_port);
}

// The endpoint must distinguish repeated requests to connect from new ones.
TEST_P(EndpointTest, RepeatedConnectRequestsCreateOnlyOneStream) {
  TestEndpoint server(GetParam());
  RawPeer peer(GetParam(), server.address());
  const uint16_t first = peer.ExchangeHandshake(1, 0, {.streamId = 5, .attemptId = 1}).streamId;
  EXPECT_EQ(peer.ExchangeHandshake(1, 0, {.streamId = 5, .attemptId = 1}).streamId, first);
  EXPECT_NE(peer.ExchangeHandshake(1, 0, {.streamId = 5, .attemptId = 2}).streamId, first);
  EXPECT_NE(peer.ExchangeHandshake(1, 0, {.streamId = 6, .attemptId = 1}).streamId, first);
  EXPECT_EQ(peer.ExchangeHandshake(3, first, {.streamId = 5, .initiatorClock = 77}).initiatorClock,
            77u);
  EXPECT_EQ(peer.ExchangeHandshake(3, first, {.streamId = 5, .initiatorClock = 78}).initiatorClock,
            78u);
  server.WaitForStream();
  EXPECT_EQ(server.connectedCount(), 1u);
}

TEST_P(EndpointTest, AcceptsManyStreamsAtOnce) {
  constexpr size_t kStreams = 1500;
  TestEndpoint server(GetParam()), client(GetParam());
  client->SetConnectTimeOut(100);  // long enough for a busy machine
  for (size_t i = 0; i < kStreams; ++i) client.Connect(server.address(), {}, false);
  while (client.connectedCount() + client.failedCount() < kStreams) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  EXPECT_EQ(client.connectedCount(), kStreams);
  EXPECT_EQ(server.connectedCount(), kStreams);
}

// In step 2 of the handshake, the endpoint sends its clock, which the peer must return in step 3.
// Some peers omit the clock when they repeat step 3. The endpoint must then repeat step 2.
TEST_P(EndpointTest, RepeatsItsClockIfThePeerOmitsIt) {
  TestEndpoint server(GetParam());
  RawPeer peer(GetParam(), server.address());
  const uint16_t stream = peer.ExchangeHandshake(1, 0, {.streamId = 5}).streamId;
  peer.SendHandshake(3, stream, {.streamId = 5, .state = 1});
  const Packet second = peer.Receive();
  EXPECT_EQ(second.index, 2);
  peer.SendHandshake(
      3, stream, {.streamId = 5, .responderClock = DecodeHandshakeMessage(second)->responderClock});
  EXPECT_EQ(peer.Receive().index, 4);
  server.WaitForStream();
}

// Tests with a RawPeer that is already connected to the endpoint.
class PeerTest : public EndpointTest {
 protected:
  void SetUp() override {
    stream_ = peer_.Connect({.streamId = 5, .attemptId = 1});
    server_.WaitForStream();
  }

  TestEndpoint server_{GetParam()};
  RawPeer peer_{GetParam(), server_.address()};
  uint16_t stream_ = 0;  // the id that the server has given the stream
};

INSTANTIATE_TEST_SUITE_P(Versions, PeerTest, testing::Values(Version::kOne, Version::kTwo),
                         VersionName);

TEST_P(PeerTest, CanSendLongDatagrams) {
  const std::string message(8000, 'm');
  const std::string payload = AddLengthPrefix(message);
  peer_.Send({.type = Packet::kData,
              .streamId = stream_,
              .transmissionNumber = 1,
              .channel = kData,
              .payload = payload});
  EXPECT_THAT(server_.WaitForData(1), testing::ElementsAre(message));
}

// Until a peer has received step 4 of the handshake, it repeats step 1 from time to time. Such a
// packet can arrive when the endpoint already considers the stream connected.
TEST_P(PeerTest, GetsStep4AsTheAnswerToALateStep1) {
  const std::string payload =
      EncodeHandshakeMessage({.streamId = 5, .state = 1, .attemptId = 1}, 1, false);
  peer_.Send({.type = Packet::kConnect, .index = 1, .payload = payload});
  EXPECT_EQ(peer_.Receive().index, 4);
}

// The application doesn't receive the messages that control file transfers. Without its consent,
// files are refused.
TEST_P(PeerTest, CannotSendFilesWithoutConsent) {
  std::string offer("\x00\x01\x77\x00\x01\x02\x03\x04", 8);
  for (const uint32_t word : {1, 50, 0, 0, 0, 294}) base::AppendBigEndian32(offer, word);
  std::string file("\x05\0\0\0\0\0\0\0name", 12);  // a FileOffer: the file's length and name
  file.resize(294);
  const std::string payload = AddLengthPrefix(offer + file);
  peer_.Send(
      {.type = Packet::kData, .streamId = stream_, .transmissionNumber = 1, .payload = payload});
  const std::string refusal("\x00\x01\x77\x00\x01\x02\x03\x04\0\0\0\x01\0\0\0\x36", 16);
  for (;;) {
    const Packet answer = peer_.Receive();
    if (answer.type != Packet::kData) continue;
    EXPECT_EQ(answer.payload.substr(4, 16), refusal);
    break;
  }
}

// The first packet arrives last. Together with the packets that have waited for it, it completes
// about a million empty messages.
TEST_P(PeerTest, CanCompleteManyMessagesWithOnePacket) {
  constexpr size_t kPackets = 4096, kPayloadSize = 1014;
  std::string data;
  while (data.size() < kPackets * kPayloadSize) data += AddLengthPrefix({});
  const auto send = [&](size_t index) {
    peer_.Send({.type = Packet::kData,
                .streamId = stream_,
                .transmissionNumber = static_cast<uint16_t>(index + 1),
                .index = static_cast<uint16_t>(index),
                .channel = kData,
                .payload = std::string_view(data).substr(index * kPayloadSize, kPayloadSize)});
  };
  for (size_t index = 1; index < kPackets; ++index) {
    send(index);
    if (index % 100 == 0) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  // Send the missing packet several times, because a full socket buffer can drop it.
  for (int i = 0; i < 3; ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    send(0);
  }
  server_.WaitForData(kPayloadSize / 4);
}

TEST_P(EndpointTest, SurvivesInvalidPackets) {
  TestEndpoint server(GetParam());
  RawPeer attacker(GetParam(), server.address());
  const uint16_t stream = attacker.Connect({.streamId = 5});
  EXPECT_TRUE(Send(server.WaitForStream(), std::string(20'000, 'x')));

  std::minstd_rand random(1);
  for (int i = 0; i < 20'000; ++i) {
    std::string payload(random() % 60, '\0');
    for (char& byte : payload) byte = static_cast<char>(random() >> 8);
    constexpr Packet::Type kTypes[] = {Packet::kKeepAlive, Packet::kAck, Packet::kAckRequest,
                                       Packet::kData};
    attacker.Send({.type = kTypes[random() % 4],
                   .streamId = stream,
                   .transmissionNumber = static_cast<uint16_t>(random() % 50),
                   .index = static_cast<uint16_t>(1 + random() % 10'000),
                   .channel = static_cast<uint8_t>(random() % 2),
                   .isShortAck = random() % 2 == 0,
                   .payload = payload});
  }
  EXPECT_EQ(server.brokenCount(), 0);
  // Announce a message that is too long. The socket may drop the first copies of this packet.
  const Packet tooLong{.type = Packet::kData,
                       .streamId = stream,
                       .transmissionNumber = 51,
                       .payload = "\xFF\xFF\xFF\xFF"};
  for (int i = 0; i < 1000 && server.brokenCount() == 0; ++i) {
    attacker.Send(tooLong);
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  server.WaitForBroken();

  TestEndpoint client(GetParam());
  EXPECT_TRUE(client.Connect(server.address())->IsConnected());
}

}  // namespace
}  // namespace rux
