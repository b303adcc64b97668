// What strangers can do to an endpoint that listens, and to others through it: little.
#include <gmock/gmock.h>
#include <malloc.h>

#include <future>

#include "rux/core/messages.h"
#include "test_rux/raw_peer.h"

namespace rux {
namespace {

using std::chrono::milliseconds;

constexpr char kStranger[] = "127.0.0.77";

class Strangers : public testing::TestWithParam<Version> {};

INSTANTIATE_TEST_SUITE_P(Versions, Strangers, testing::Values(Version::kOne, Version::kTwo),
                         VersionName);

// Who forges the sender hears no answer, but hits the stream's number some time, and knows what the
// endpoint has told to itself.
TEST_P(Strangers, DontAimEndpointsAtOthers) {
  struct Talker : End {
    using End::End;
    ~Talker() override { Destroy(); }
    void OnStreamConnect(IRuxTcp* stream, int result) override {
      SendMessage(stream, std::string(50'000, 't'));
      End::OnStreamConnect(stream, result);
    }
  } server(GetParam());
  RawPeer stranger(GetParam(), server.address(), kStranger);
  RawPeer forged(GetParam(), server.address(), "127.0.0.66");
  const uint32_t clock = stranger.Ask(1, 0, {.stream = 1, .key = 1}).dialledClock;
  const uint16_t number = forged.Ask(1, 0, {.stream = 2, .key = 2}).stream;
  const uint32_t guesses[] = {0, clock, clock + 1, clock + 2};
  for (const uint32_t guess : guesses) {
    forged.Say(3, number, {.stream = 2, .dialledClock = guess, .key = 2});
  }
  constexpr size_t kHello = 48;
  EXPECT_LE(forged.CountBytes(milliseconds(300)), 3 * kHello * std::size(guesses));
}

constexpr uint32_t kSlots = 5000;  // unanswered connection requests that an endpoint keeps

// Its peer has heard the answer, but can't go on before others take its place.
TEST_P(Strangers, KeepNobodyOutWhoseStreamMadeRoom) {
  End server(GetParam()), client(GetParam());
  std::atomic<bool> isCut = true;
  std::atomic<int> thirdSteps = 0;
  sockaddr_in dialler{};
  const Station path([&](base::UdpSocket& socket, const base::Datagram& datagram) {
    const bool isAnswer = datagram.from.sin_port == server.address().sin_port;
    if (!isAnswer) dialler = datagram.from;
    const bool isThird = ReadPacket(datagram.data, GetParam())->index == 3;
    if (isThird) ++thirdSteps;
    if (!isThird || !isCut) socket.Send(datagram.data, isAnswer ? dialler : server.address());
  });
  client->SetConnectTimeOut(60);
  client.Connect(path.address(), {}, false);
  while (thirdSteps == 0) std::this_thread::sleep_for(milliseconds(1));
  RawPeer stranger(GetParam(), server.address(), kStranger);
  for (uint32_t key = 1; key < kSlots; ++key) stranger.Ask(1, 0, {.stream = 5, .key = key});
  do {
    stranger.Say(1, 0, {.stream = 5, .key = kSlots});
  } while (stranger.CountBytes(milliseconds(50)) == 0);
  isCut = false;
  EXPECT_NE(client.WaitForStream(), nullptr);
}

TEST_P(Strangers, WhoOnlySayHelloMakeRoomForOthers) {
  End server(GetParam()), client(GetParam());
  IRuxTcp* const before = client.Connect(server.address());
  RawPeer stranger(GetParam(), server.address(), kStranger), honest(GetParam(), server.address());
  for (uint32_t key = 1; key < kSlots; ++key) stranger.Ask(1, 0, {.stream = 5, .key = key});
  const Hello own{.stream = 1, .state = 1};
  const auto start = base::Clock::now();
  const uint16_t stream = honest.Ask(1, 0, own).stream;
  for (uint32_t key = kSlots; key <= 2 * kSlots + 100; ++key) {
    stranger.Say(1, 0, {.stream = 5, .key = key});
    if (key % 20 == 0) std::this_thread::sleep_for(milliseconds(1));
  }
  EXPECT_TRUE(Send(before, "still there"));
  EXPECT_THAT(server.WaitForData(1), testing::ElementsAre("still there"));
  // All have been heard by now. Its place is kept for that long.
  if (base::Clock::now() - start < milliseconds(400)) honest.Ask(3, stream, own);
  stranger.Say(1, 0, {.stream = 5, .key = 3 * kSlots});
  EXPECT_TRUE(client.Connect(server.address())->IsConnected());
  const auto end = base::Clock::now() + std::chrono::seconds(30);
  while (server->GetClientsCount() > static_cast<int>(kSlots) + 3 && base::Clock::now() < end) {
    std::this_thread::sleep_for(milliseconds(5));
  }
  EXPECT_LE(server->GetClientsCount(), static_cast<int>(kSlots) + 3);
}

// An event keeps it from closing, and all of its other streams from reading on.
TEST_P(Strangers, FillNoMemoryWhileAnEndpointCloses) {
  struct Sleeper : End {
    using End::End;
    ~Sleeper() override { Destroy(); }
    void OnStreamMsgRead(IRuxTcp*, unsigned char*, int) override {
      sleeps.set_value();
      wakesUp.get_future().wait();
    }
    std::promise<void> sleeps, wakesUp;
  } server(GetParam());
  End client(GetParam());
  IRuxTcp* const stream = client.Connect(server.address());
  RawPeer stranger(GetParam(), server.address(), kStranger);
  const uint16_t number = stranger.Connect({.stream = 5});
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

// Each of their requests is answered at once, and so is the client's. Both versions count alike.
TEST(StrangersOfVersionTwo, DelayNobodyWithThousandsOfRequests) {
  End server(Version::kTwo), client(Version::kTwo);
  RawPeer stranger(Version::kTwo, server.address(), kStranger);
  for (uint32_t key = 1; key < kSlots && !testing::Test::HasFailure(); ++key) {
    stranger.Ask(1, 0, {.stream = 5, .key = key});
  }
  EXPECT_TRUE(client.Connect(server.address())->IsConnected());
}

// The host whose messages never end loses a stream; another one's message gets its end. Both versions
// count alike.
TEST(StrangersOfVersionTwo, FillNoMemory) {
  constexpr Version kVersion = Version::kTwo;
  constexpr size_t kPayload = 60'000;
  constexpr uint16_t kPackets = 1000, kStreams = 5;
  struct PatientEnd : End {
    using End::End;
    ~PatientEnd() override { Destroy(); }
    void OnStreamConnect(IRuxTcp* stream, int result) override {
      stream->SetTimeOut(0, 0, 600);  // however busy the machine is
      End::OnStreamConnect(stream, result);
    }
  } server(kVersion);
  const std::string message(kPayload, 'm'), frame = "\x04" + std::string(3, '\0') + message;
  RawPeer honest(kVersion, server.address());
  const uint16_t own = honest.Connect({.stream = 1});
  const std::string whole = Frame(message);
  honest.SendData(own, 0, std::string_view(whole).substr(0, kPayload / 2));

  RawPeer stranger(kVersion, server.address(), kStranger);
  std::vector<uint16_t> streams;
  for (uint32_t key = 1; key <= kStreams; ++key) {
    streams.push_back(stranger.Connect({.stream = 5, .key = key}));
  }
  // What found no room in the socket comes again.
  for (int round = 0; round < 100 && server.broken() == 0; ++round) {
    for (const uint16_t stream : streams) {
      for (uint16_t index = 0; index < kPackets && server.broken() == 0; ++index) {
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
