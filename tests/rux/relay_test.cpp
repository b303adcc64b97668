// Endpoints that reach each other through a relay only.
#include "test_rux/relay.h"

#include <gmock/gmock.h>

namespace rux {
namespace {

TEST(RelayedStream, CarriesMessagesBetweenTheEndsOfAChannel) {
  for (const Version version : {Version::kOne, Version::kTwo}) {
    const Relay relay(version);
    Ear clientEar, serverEar;
    Endpoint server(base::UdpSocket(), {.version = version, .accepts = true}, serverEar);
    Endpoint client(base::UdpSocket(), {.version = version}, clientEar);
    server.OpenChannel(relay.address(), "relay-channel-0001");
    client.OpenChannel(relay.address(), "relay-channel-0001");
    const StreamPtr stream = client.Connect(relay.address(), "relay-channel-0001");
    ASSERT_TRUE(stream);
    const StreamPtr accepted = serverEar.WaitForAccepted(1)[0];
    const std::string message(100'000, 'm');
    EXPECT_TRUE(client.Send(stream, base::AsBytes(message)));
    EXPECT_TRUE(server.Send(accepted, base::AsBytes("short"), kMessages));
    EXPECT_THAT(serverEar.WaitForMessages(1), testing::ElementsAre(message));
    EXPECT_THAT(clientEar.WaitForMessages(1), testing::ElementsAre("short"));
    EXPECT_GT(relay.passedOn(), 100);
    server.Close();
    clientEar.WaitForBroken();
  }
}

// Both ends and the relay have to know a channel by the same key.
TEST(RelayedStream, ChannelsAreRegisteredByTheirKeys) {
  for (const auto& [name, key] : {std::pair("abc", 2083u), {"relay-channel-0001", 1019310063u}}) {
    base::UdpSocket relay;
    Ear ear;
    Endpoint endpoint(base::UdpSocket(), {}, ear);
    endpoint.OpenChannel(Local(relay.port()), name);
    const std::string datagram =
        relay.Receive(base::Clock::now() + std::chrono::seconds(30)).value().data;
    ASSERT_EQ(datagram.size(), 14u);
    EXPECT_EQ(base::ReadBig32(base::AsBytes(datagram).data() + 10), key);
  }
}

}  // namespace
}  // namespace rux
