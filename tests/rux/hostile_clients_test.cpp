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

constexpr char kStranger[] = "127.0.0.77";

class HostileClients : public testing::TestWithParam<Version> {};

INSTANTIATE_TEST_SUITE_P(Versions, HostileClients, testing::Values(Version::kOne, Version::kTwo),
                         VersionName);

// A client that forges its sender address doesn't receive the endpoint's answers. It can guess the
// number of the stream, and it knows the endpoint's clock from a request with its real address.
// Even so, it must not be able to complete the handshake, or the endpoint would send data to the
// forged address.
TEST_P(HostileClients, CannotMakeAnEndpointSendDataToOthers) {
  struct Talker : TestEndpoint {
    using TestEndpoint::TestEndpoint;
    ~Talker() override { Destroy(); }
    void OnStreamConnect(IRuxTcp* stream, int result) override {
      SendMessage(stream, std::string(50'000, 't'));
      TestEndpoint::OnStreamConnect(stream, result);
    }
  } server(GetParam());
  RawPeer stranger(GetParam(), server.address(), kStranger);
  RawPeer forged(GetParam(), server.address(), "127.0.0.66");
  const uint32_t clock =
      stranger.ExchangeHandshake(1, 0, {.streamId = 1, .attemptId = 1}).responderClock;
  const uint16_t number = forged.ExchangeHandshake(1, 0, {.streamId = 2, .attemptId = 2}).streamId;
  const uint32_t guesses[] = {0, clock, clock + 1, clock + 2};
  for (const uint32_t guess : guesses) {
    forged.SendHandshake(3, number, {.streamId = 2, .responderClock = guess, .attemptId = 2});
  }
  constexpr size_t kHello = 48;
  EXPECT_LE(forged.CountBytes(milliseconds(300)), 3 * kHello * std::size(guesses));
}

constexpr uint32_t kSlots = 5000;  // how many unfinished handshakes an endpoint allows

// The client has received the answer to its first packet. Before it can continue, its stream is
// evicted, because the endpoint has too many half-open streams. The client must connect
// nevertheless.
TEST_P(HostileClients, DoNotKeepOutAClientWhoseStreamWasEvicted) {
  TestEndpoint server(GetParam()), client(GetParam());
  std::atomic<bool> isCut = true;
  std::atomic<int> thirdSteps = 0;
  sockaddr_in dialler{};
  const UdpListener path([&](base::UdpSocket& socket, const base::Datagram& datagram) {
    const bool isAnswer = datagram.from.sin_port == server.address().sin_port;
    if (!isAnswer) dialler = datagram.from;
    const bool isThird = DecodePacket(datagram.data, GetParam())->index == 3;
    if (isThird) ++thirdSteps;
    if (!isThird || !isCut) socket.Send(datagram.data, isAnswer ? dialler : server.address());
  });
  client->SetConnectTimeOut(60);
  client.Connect(path.address(), {}, false);
  while (thirdSteps == 0) std::this_thread::sleep_for(milliseconds(1));
  RawPeer stranger(GetParam(), server.address(), kStranger);
  for (uint32_t key = 1; key < kSlots; ++key)
    stranger.ExchangeHandshake(1, 0, {.streamId = 5, .attemptId = key});
  do {
    stranger.SendHandshake(1, 0, {.streamId = 5, .attemptId = kSlots});
  } while (stranger.CountBytes(milliseconds(50)) == 0);
  isCut = false;
  EXPECT_NE(client.WaitForStream(), nullptr);
}

TEST_P(HostileClients, DoNotBlockOthersWithUnfinishedHandshakes) {
  TestEndpoint server(GetParam()), client(GetParam());
  IRuxTcp* const before = client.Connect(server.address());
  RawPeer stranger(GetParam(), server.address(), kStranger), honest(GetParam(), server.address());
  for (uint32_t key = 1; key < kSlots; ++key)
    stranger.ExchangeHandshake(1, 0, {.streamId = 5, .attemptId = key});
  const HandshakeMessage own{.streamId = 1, .state = 1};
  const auto start = base::Clock::now();
  const uint16_t stream = honest.ExchangeHandshake(1, 0, own).streamId;
  for (uint32_t key = kSlots; key <= 2 * kSlots + 100; ++key) {
    stranger.SendHandshake(1, 0, {.streamId = 5, .attemptId = key});
    if (key % 20 == 0) std::this_thread::sleep_for(milliseconds(1));
  }
  EXPECT_TRUE(Send(before, "still there"));
  EXPECT_THAT(server.WaitForData(1), testing::ElementsAre("still there"));
  // The endpoint has handled all requests by now. It keeps a half-open stream for two seconds, so
  // the honest client can still continue.
  if (base::Clock::now() - start < milliseconds(400)) honest.ExchangeHandshake(3, stream, own);
  stranger.SendHandshake(1, 0, {.streamId = 5, .attemptId = 3 * kSlots});
  EXPECT_TRUE(client.Connect(server.address())->IsConnected());
  const auto end = base::Clock::now() + std::chrono::seconds(30);
  while (server->GetClientsCount() > static_cast<int>(kSlots) + 3 && base::Clock::now() < end) {
    std::this_thread::sleep_for(milliseconds(5));
  }
  EXPECT_LE(server->GetClientsCount(), static_cast<int>(kSlots) + 3);
}

// The endpoint can't finish closing until a running event has returned. Meanwhile, data still
// arrives, but the endpoint's streams no longer handle it.
TEST_P(HostileClients, CannotFillTheMemoryWhileAnEndpointCloses) {
  struct Sleeper : TestEndpoint {
    using TestEndpoint::TestEndpoint;
    ~Sleeper() override { Destroy(); }
    void OnStreamMsgRead(IRuxTcp*, unsigned char*, int) override {
      sleeps.set_value();
      wakesUp.get_future().wait();
    }
    std::promise<void> sleeps, wakesUp;
  } server(GetParam());
  TestEndpoint client(GetParam());
  IRuxTcp* const stream = client.Connect(server.address());
  RawPeer stranger(GetParam(), server.address(), kStranger);
  const uint16_t number = stranger.Connect({.streamId = 5});
  SendMessage(stream, "sleep");
  server.sleeps.get_future().wait();
  std::thread closer([&] { server->Dettach(); });
  const auto used = [] {
    const struct mallinfo2 memory = mallinfo2();
    return memory.uordblks + memory.hblkhd;
  };
  const size_t before = used();
  const std::string data(60'000, 'd');
  for (int i = 0; i < 4000; ++i) {
    stranger.SendData(number, 5, data);
    if (i % 20 == 0) std::this_thread::sleep_for(milliseconds(1));
  }
  EXPECT_LT(used(), before + 100'000'000);
  server.wakesUp.set_value();
  closer.join();
}

// A hostile client begins thousands of handshakes and completes none of them. The endpoint must
// still answer every request quickly, including that of another client. Version 1 has the same
// limits, so one version is enough.
TEST(HostileClientsOfVersionTwo, DoNotDelayOthersWithThousandsOfRequests) {
  TestEndpoint server(Version::kTwo), client(Version::kTwo);
  RawPeer stranger(Version::kTwo, server.address(), kStranger);
  for (uint32_t key = 1; key < kSlots && !testing::Test::HasFailure(); ++key) {
    stranger.ExchangeHandshake(1, 0, {.streamId = 5, .attemptId = key});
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
  struct PatientEnd : TestEndpoint {
    using TestEndpoint::TestEndpoint;
    ~PatientEnd() override { Destroy(); }
    void OnStreamConnect(IRuxTcp* stream, int result) override {
      stream->SetTimeOut(0, 0, 600);  // long enough for a busy machine
      TestEndpoint::OnStreamConnect(stream, result);
    }
  } server(kVersion);
  const std::string message(kPayload, 'm'), frame = "\x04" + std::string(3, '\0') + message;
  RawPeer honest(kVersion, server.address());
  const uint16_t own = honest.Connect({.streamId = 1});
  const std::string whole = AddLengthPrefix(message);
  honest.SendData(own, 0, std::string_view(whole).substr(0, kPayload / 2));

  RawPeer stranger(kVersion, server.address(), kStranger);
  std::vector<uint16_t> streams;
  for (uint32_t key = 1; key <= kStreams; ++key) {
    streams.push_back(stranger.Connect({.streamId = 5, .attemptId = key}));
  }
  // Repeat everything, because the socket may have dropped some of the packets.
  for (int round = 0; round < 100 && server.brokenCount() == 0; ++round) {
    for (const uint16_t stream : streams) {
      for (uint16_t index = 0; index < kPackets && server.brokenCount() == 0; ++index) {
        stranger.SendData(stream, index, index == 0 ? frame : message);
        if (index % 20 == 0) std::this_thread::sleep_for(milliseconds(1));
      }
    }
  }
  server.WaitForBroken();
  honest.SendData(own, 1, std::string_view(whole).substr(kPayload / 2));
  EXPECT_EQ(server.WaitForData(1)[0], message);
}

}  // namespace
}  // namespace rux
