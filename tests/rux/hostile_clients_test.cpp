// Tests that hostile clients can't disturb an endpoint or its other clients, and can't use it to
// attack other machines.
#include <gmock/gmock.h>
#include <malloc.h>

#include <future>

#include "rux/core/message_buffer.h"
#include "test_rux/raw_peer.h"

namespace rux {
namespace {

using std::chrono::milliseconds;

constexpr char kAttackerIp[] = "127.0.0.77";

class HostileClients : public testing::TestWithParam<Version> {};

INSTANTIATE_TEST_SUITE_P(Versions, HostileClients, testing::Values(Version::kOne, Version::kTwo),
                         VersionName);

// A client that forges its sender address doesn't receive the endpoint's answers. It can guess the
// number of the stream, and it knows the endpoint's clock from a request with its real address.
// Even so, it must not be able to complete the handshake, or the endpoint would send data to the
// forged address.
TEST_P(HostileClients, CannotMakeAnEndpointSendDataToOthers) {
  struct SendingServer : TestEndpoint {
    using TestEndpoint::TestEndpoint;
    ~SendingServer() override { Destroy(); }
    void OnStreamConnect(IRuxTcp* stream, int result) override {
      SendMessage(stream, std::string(50'000, 't'));
      TestEndpoint::OnStreamConnect(stream, result);
    }
  } server(GetParam());
  RawPeer attacker(GetParam(), server.address(), kAttackerIp);
  RawPeer forgedSender(GetParam(), server.address(), "127.0.0.66");
  const uint32_t clock =
      attacker.ExchangeHandshake(1, 0, {.streamId = 1, .attemptId = 1}).responderClock;
  const uint16_t streamId =
      forgedSender.ExchangeHandshake(1, 0, {.streamId = 2, .attemptId = 2}).streamId;
  const uint32_t guesses[] = {0, clock, clock + 1, clock + 2};
  for (const uint32_t guess : guesses) {
    forgedSender.SendHandshake(3, streamId,
                               {.streamId = 2, .responderClock = guess, .attemptId = 2});
  }
  constexpr size_t kHandshakePacketSize = 48;
  EXPECT_LE(forgedSender.CountBytes(milliseconds(300)),
            3 * kHandshakePacketSize * std::size(guesses));
}

constexpr uint32_t kMaxUnfinishedHandshakes = 5000;  // the same limit as in the library

// The client has received the answer to its first packet. Before it can continue, its stream is
// evicted, because the endpoint has too many half-open streams. The client must connect
// nevertheless.
TEST_P(HostileClients, DoNotKeepOutAClientWhoseStreamWasEvicted) {
  TestEndpoint server(GetParam()), client(GetParam());
  std::atomic<bool> isCut = true;
  std::atomic<int> thirdStepCount = 0;
  sockaddr_in clientAddress{};
  const UdpListener path([&](base::UdpSocket& socket, const base::Datagram& datagram) {
    const bool isAnswer = datagram.from.sin_port == server.address().sin_port;
    if (!isAnswer) clientAddress = datagram.from;
    const bool isThirdStep = DecodePacket(datagram.data, GetParam())->index == 3;
    if (isThirdStep) ++thirdStepCount;
    if (!isThirdStep || !isCut)
      socket.Send(datagram.data, isAnswer ? clientAddress : server.address());
  });
  client->SetConnectTimeOut(60);
  client.Connect(path.address(), {}, false);
  while (thirdStepCount == 0) std::this_thread::sleep_for(milliseconds(1));
  RawPeer attacker(GetParam(), server.address(), kAttackerIp);
  for (uint32_t attemptId = 1; attemptId < kMaxUnfinishedHandshakes; ++attemptId)
    attacker.ExchangeHandshake(1, 0, {.streamId = 5, .attemptId = attemptId});
  do {
    attacker.SendHandshake(1, 0, {.streamId = 5, .attemptId = kMaxUnfinishedHandshakes});
  } while (attacker.CountBytes(milliseconds(50)) == 0);
  isCut = false;
  EXPECT_NE(client.WaitForStream(), nullptr);
}

TEST_P(HostileClients, DoNotBlockOthersWithUnfinishedHandshakes) {
  TestEndpoint server(GetParam()), client(GetParam());
  IRuxTcp* const earlierStream = client.Connect(server.address());
  RawPeer attacker(GetParam(), server.address(), kAttackerIp),
      honestPeer(GetParam(), server.address());
  for (uint32_t attemptId = 1; attemptId < kMaxUnfinishedHandshakes; ++attemptId)
    attacker.ExchangeHandshake(1, 0, {.streamId = 5, .attemptId = attemptId});
  const HandshakeMessage honestHandshake{.streamId = 1, .state = 1};
  const auto start = base::Clock::now();
  const uint16_t honestStreamId = honestPeer.ExchangeHandshake(1, 0, honestHandshake).streamId;
  for (uint32_t attemptId = kMaxUnfinishedHandshakes;
       attemptId <= 2 * kMaxUnfinishedHandshakes + 100; ++attemptId) {
    attacker.SendHandshake(1, 0, {.streamId = 5, .attemptId = attemptId});
    if (attemptId % 20 == 0) std::this_thread::sleep_for(milliseconds(1));
  }
  EXPECT_TRUE(Send(earlierStream, "still there"));
  EXPECT_THAT(server.WaitForData(1), testing::ElementsAre("still there"));
  // The endpoint has handled all requests by now. It keeps a half-open stream for two seconds, so
  // the honest client can still continue.
  if (base::Clock::now() - start < milliseconds(400))
    honestPeer.ExchangeHandshake(3, honestStreamId, honestHandshake);
  attacker.SendHandshake(1, 0, {.streamId = 5, .attemptId = 3 * kMaxUnfinishedHandshakes});
  EXPECT_TRUE(client.Connect(server.address())->IsConnected());
  const auto end = base::Clock::now() + std::chrono::seconds(30);
  while (server->GetClientsCount() > static_cast<int>(kMaxUnfinishedHandshakes) + 3 &&
         base::Clock::now() < end) {
    std::this_thread::sleep_for(milliseconds(5));
  }
  EXPECT_LE(server->GetClientsCount(), static_cast<int>(kMaxUnfinishedHandshakes) + 3);
}

// The endpoint can't finish closing until a running event has returned. Meanwhile, data still
// arrives, but the endpoint's streams no longer handle it.
TEST_P(HostileClients, CannotFillTheMemoryWhileAnEndpointCloses) {
  struct BlockingServer : TestEndpoint {
    using TestEndpoint::TestEndpoint;
    ~BlockingServer() override { Destroy(); }
    void OnStreamMsgRead(IRuxTcp*, unsigned char*, int) override {
      eventStarted.set_value();
      eventMayEnd.get_future().wait();
    }
    std::promise<void> eventStarted, eventMayEnd;
  } server(GetParam());
  TestEndpoint client(GetParam());
  IRuxTcp* const stream = client.Connect(server.address());
  RawPeer attacker(GetParam(), server.address(), kAttackerIp);
  const uint16_t streamId = attacker.Connect({.streamId = 5});
  SendMessage(stream, "sleep");
  server.eventStarted.get_future().wait();
  std::thread closer([&] { server->Dettach(); });
  const auto getUsedMemory = [] {
    const struct mallinfo2 memory = mallinfo2();
    return memory.uordblks + memory.hblkhd;
  };
  const size_t before = getUsedMemory();
  const std::string data(60'000, 'd');
  for (int i = 0; i < 4000; ++i) {
    attacker.SendData(streamId, 5, data);
    if (i % 20 == 0) std::this_thread::sleep_for(milliseconds(1));
  }
  EXPECT_LT(getUsedMemory(), before + 100'000'000);
  server.eventMayEnd.set_value();
  closer.join();
}

// A hostile client begins thousands of handshakes and completes none of them. The endpoint must
// still answer every request quickly, including that of another client. Version 1 has the same
// limits, so one version is enough.
TEST(HostileClientsOfVersionTwo, DoNotDelayOthersWithThousandsOfRequests) {
  TestEndpoint server(Version::kTwo), client(Version::kTwo);
  RawPeer attacker(Version::kTwo, server.address(), kAttackerIp);
  for (uint32_t attemptId = 1; attemptId < kMaxUnfinishedHandshakes && !testing::Test::HasFailure();
       ++attemptId) {
    attacker.ExchangeHandshake(1, 0, {.streamId = 5, .attemptId = attemptId});
  }
  EXPECT_TRUE(client.Connect(server.address())->IsConnected());
}

// A client sends long messages that it never completes. The endpoint must close one of this
// client's streams, and another client's message must still arrive. Version 1 has the same limits,
// so one version is enough.
TEST(HostileClientsOfVersionTwo, CannotFillTheMemoryWithIncompleteMessages) {
  constexpr Version kVersion = Version::kTwo;
  constexpr size_t kPayload = 60'000;
  constexpr uint16_t kPackets = 1000, kStreams = 5;
  struct PatientServer : TestEndpoint {
    using TestEndpoint::TestEndpoint;
    ~PatientServer() override { Destroy(); }
    void OnStreamConnect(IRuxTcp* stream, int result) override {
      stream->SetTimeOut(0, 0, 600);  // long enough for a busy machine
      TestEndpoint::OnStreamConnect(stream, result);
    }
  } server(kVersion);
  const std::string message(kPayload, 'm'), firstPart = "\x04" + std::string(3, '\0') + message;
  RawPeer honestPeer(kVersion, server.address());
  const uint16_t honestStreamId = honestPeer.Connect({.streamId = 1});
  const std::string completeMessage = AddLengthPrefix(message);
  honestPeer.SendData(honestStreamId, 0, std::string_view(completeMessage).substr(0, kPayload / 2));

  RawPeer attacker(kVersion, server.address(), kAttackerIp);
  std::vector<uint16_t> streamIds;
  for (uint32_t attemptId = 1; attemptId <= kStreams; ++attemptId) {
    streamIds.push_back(attacker.Connect({.streamId = 5, .attemptId = attemptId}));
  }
  // Repeat everything, because the socket may have dropped some of the packets.
  for (int round = 0; round < 100 && server.brokenCount() == 0; ++round) {
    for (const uint16_t streamId : streamIds) {
      for (uint16_t index = 0; index < kPackets && server.brokenCount() == 0; ++index) {
        attacker.SendData(streamId, index, index == 0 ? firstPart : message);
        if (index % 20 == 0) std::this_thread::sleep_for(milliseconds(1));
      }
    }
  }
  server.WaitForBroken();
  honestPeer.SendData(honestStreamId, 1, std::string_view(completeMessage).substr(kPayload / 2));
  EXPECT_EQ(server.WaitForData(1)[0], message);
}

}  // namespace
}  // namespace rux
