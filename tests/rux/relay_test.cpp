// Streams between endpoints that are connected only through a relay.
#include "test_rux/test_relay.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "rux/services/relay_table.h"

namespace rux {
namespace {

using std::chrono::seconds;

char kChannel[] = "relay-channel-0001";

void OpenChannel(TestEndpoint& endpoint, const sockaddr_in& relay) {
  std::string ip = base::FormatIpAddress(relay);
  endpoint->GetRuxTrans()->OpenChannel(ip.data(), ntohs(relay.sin_port), kChannel);
}

class RelayedStream : public testing::TestWithParam<Version> {
 protected:
  // Connects a stream over the relay, sends data in both directions and closes the stream.
  void ExpectStreamOver(const sockaddr_in& relay) {
    TestEndpoint server(GetParam()), client(GetParam());
    OpenChannel(server, relay);
    OpenChannel(client, relay);
    IRuxTcp* const stream = client.Connect(relay, kChannel, false);
    stream->AddLife();
    EXPECT_TRUE(stream->IsTransLink());
    const auto& address = *reinterpret_cast<const sockaddr_in*>(stream->GetTransServerAddr());
    EXPECT_EQ(address.sin_port, relay.sin_port);
    ASSERT_EQ(client.WaitForStream(), stream);
    EXPECT_TRUE(stream->IsTransLink());
    IRuxTcp* const accepted = server.WaitForStream();
    EXPECT_TRUE(accepted->IsTransLink());
    const std::string message(100'000, 'm');
    EXPECT_TRUE(Send(stream, message));
    EXPECT_TRUE(SendMessage(accepted, "short"));
    EXPECT_THAT(server.WaitForData(1), testing::ElementsAre(message));
    EXPECT_THAT(client.WaitForMessages(1), testing::ElementsAre("short"));
    server.Destroy();
    client.WaitForBroken();
    EXPECT_FALSE(stream->IsTransLink());
    stream->ReleaseLife();
  }
};

INSTANTIATE_TEST_SUITE_P(Versions, RelayedStream, testing::Values(Version::kOne, Version::kTwo),
                         VersionName);

TEST_P(RelayedStream, RunsOverARelay) {
  const TestRelay relay(GetParam());
  ExpectStreamOver(relay.address());
  EXPECT_GT(relay.forwardedCount(), 100);
}

TEST_P(RelayedStream, ConnectsWithoutTheAddressOfThePeer) {
  const TestRelay relay(GetParam());
  TestEndpoint server(GetParam()), client(GetParam());
  OpenChannel(server, relay.address());
  OpenChannel(client, relay.address());
  EXPECT_TRUE(client->Connect(nullptr, 0, 1, 0, 0, 50, kChannel, nullptr, nullptr)->IsConnected());
}

TEST_P(RelayedStream, CanUseAnotherEndpointAsRelay) {
  const TestEndpoint relay(GetParam());
  ExpectStreamOver(relay.address());
}

// In version 1, the endpoints send registrations for 15 seconds.
TEST(RelayedStreamOfVersionTwo, SendsNoRegistrationsOnceConnected) {
  const TestRelay relay(Version::kTwo);
  TestEndpoint server(Version::kTwo), client(Version::kTwo);
  OpenChannel(server, relay.address());
  OpenChannel(client, relay.address());
  ASSERT_TRUE(client.Connect(relay.address(), kChannel)->IsConnected());
  server.WaitForStream();
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  const int before = relay.registrationCount();
  std::this_thread::sleep_for(std::chrono::milliseconds(500));
  EXPECT_EQ(relay.registrationCount(), before);
}

// The key of a channel is calculated from its name. All programs must calculate the same key.
TEST_P(RelayedStream, RegistersWithTheKeyOfTheChannelName) {
  const bool isVersionOne = GetParam() == Version::kOne;
  for (const auto& [name, key] :
       {std::pair("abc", 2083u), {kChannel, isVersionOne ? 1019310063u : 1019409384u}}) {
    base::UdpSocket relay;
    TestEndpoint endpoint(GetParam());
    char localhost[] = "127.0.0.1";
    endpoint->GetRuxTrans()->OpenChannel(localhost, relay.port(), std::string(name).data());
    const std::string datagram = relay.Receive(base::Clock::now() + seconds(30)).value().data;
    ASSERT_EQ(datagram.size(), 14u);
    EXPECT_EQ(base::ReadBigEndian32(base::AsBytes(datagram).data() + 10), key);
  }
}

// A client can try to connect long before its peer registers. Many other clients do the same.
TEST_P(RelayedStream, RelayKeepsClientsThatWaitForTheirPeer) {
  RelayTable table(GetParam());
  const auto socket = UdpSocket::Bind("127.0.0.1", 0);
  base::UdpSocket first, second;
  const auto timeout = GetVersionRules(GetParam()).relayPairTimeout;
  const std::string hello = EncodePacket({.type = Packet::kConnect, .relayKey = 7}, GetParam());
  Time now = base::Clock::now();
  for (uint32_t key = 100; key < 5000; ++key)
    table.RegisterClient(key, socket, LocalhostAddress(1), now);
  table.RegisterClient(7, socket, LocalhostAddress(first.port()), now);
  table.ForwardDatagram(7, hello, LocalhostAddress(first.port()), now += timeout / 2);
  table.RemoveExpiredPairs(now += timeout * 3 / 4);
  table.RegisterClient(7, socket, LocalhostAddress(second.port()), now);
  table.ForwardDatagram(7, hello, LocalhostAddress(first.port()), now);
  EXPECT_EQ(second.Receive(base::Clock::now() + seconds(5)).value_or(base::Datagram{}).data.size(),
            hello.size());
}

// A third client knows the key of the channel, but hasn't registered.
TEST_P(RelayedStream, RelayDropsDatagramsOfOtherClients) {
  RelayTable table(GetParam());
  const auto socket = UdpSocket::Bind("127.0.0.1", 0);
  base::UdpSocket clients[2], thirdClient;
  const Time now = base::Clock::now();
  for (const auto& client : clients)
    table.RegisterClient(7, socket, LocalhostAddress(client.port()), now);
  const auto forward = [&](const base::UdpSocket& from, std::string_view text) {
    table.ForwardDatagram(
        7, EncodePacket({.type = Packet::kData, .relayKey = 7, .payload = text}, GetParam()),
        LocalhostAddress(from.port()), now);
  };
  forward(thirdClient, "stranger");
  for (const int i : {0, 1}) {
    forward(clients[1 - i], "end");
    const auto first = clients[i].Receive(base::Clock::now() + seconds(5));
    EXPECT_THAT(first.value_or(base::Datagram{}).data, testing::HasSubstr("end"));
  }
}

// One host registers with as many keys as the relay can store, first from one port and then from
// two.
TEST_P(RelayedStream, FullRelayAcceptsNewClients) {
  RelayTable table(GetParam());
  const auto socket = UdpSocket::Bind("127.0.0.1", 0);
  base::UdpSocket clients[2];
  Time now = base::Clock::now();
  for (const uint16_t portCount : {1, 2}) {
    const uint32_t firstKey = 1'000'000 * portCount;
    for (uint32_t key = 0; key < 100'000; ++key) {
      for (uint16_t port = 1; port <= portCount; ++port) {
        table.RegisterClient(firstKey + key, socket, *base::ParseIpv4("127.0.0.77", port), now);
      }
    }
    for (const auto& client : clients)
      table.RegisterClient(portCount, socket, LocalhostAddress(client.port()), now);
    const std::string hello =
        EncodePacket({.type = Packet::kConnect, .relayKey = portCount}, GetParam());
    table.ForwardDatagram(portCount, hello, LocalhostAddress(clients[0].port()), now);
    EXPECT_TRUE(clients[1].Receive(base::Clock::now() + seconds(5)));
  }
}

// Returns how often the service threads of all endpoints have gone to sleep.
int CountWaits() {
  int count = 0;
  for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
    std::string name, word;
    std::getline(std::ifstream(thread.path() / "comm"), name);
    std::ifstream status(thread.path() / "status");
    while (name == "rux_services" && status >> word) {
      if (word == "voluntary_ctxt_switches:" && status >> word) count += std::stoi(word);
    }
  }
  return count;
}

TEST_P(RelayedStream, ServiceThreadSleepsWhenAllChannelsAreClosed) {
  const TestRelay relay(GetParam());
  TestEndpoint endpoint(GetParam());
  const auto becomesTrue = [](const auto& condition) {
    const auto deadline = base::Clock::now() + seconds(10);
    while (!condition() && base::Clock::now() < deadline) {
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    return condition();
  };
  const auto isServiceThreadAsleep = [] {
    const int before = CountWaits();
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    return CountWaits() == before;
  };
  for (int round = 0; round < 2; ++round) {
    const int before = relay.registrationCount();
    OpenChannel(endpoint, relay.address());
    EXPECT_TRUE(becomesTrue([&] { return relay.registrationCount() > before; }));
    endpoint->GetRuxTrans()->CloseAllChannels();
    EXPECT_TRUE(becomesTrue(isServiceThreadAsleep));
  }
}

TEST_P(RelayedStream, FailsIfTheChannelIsNotOpen) {
  const TestRelay relay(GetParam());
  TestEndpoint client(GetParam());
  EXPECT_FALSE(client.Connect(relay.address(), kChannel)->IsConnected());
  EXPECT_EQ(client.failedCount(), 1u);
  EXPECT_EQ(relay.forwardedCount(), 0);
}

}  // namespace
}  // namespace rux
