// Tests the packets that two connections exchange during the handshake, byte by byte.
#include <gmock/gmock.h>

#include "test_rux/test_endpoint.h"

#include "rux/core/connection.h"

namespace rux {
namespace {

using base::milliseconds;

// One side of a handshake. Stores the latest packet that its connection has sent.
class HandshakePeer final : public ConnectionOwner {
 public:
  HandshakePeer(Version version, uint16_t id, uint32_t key, uint32_t clock)
      : now(milliseconds(clock)), connection(GetVersionRules(version), *this, id, key, now) {}

  // Passes a datagram to the connection and returns the connection's answer, or an empty string.
  std::string GetAnswer(const std::string& datagram, const sockaddr_in& from, Version version) {
    latestDatagram.clear();
    connection.OnPacket(DecodePacket(datagram, version).value(), from, now);
    return latestDatagram;
  }

  std::string latestDatagram;
  bool isConnected = false;
  const Time now;
  Connection connection;

 private:
  void SendDatagram(std::string_view datagram, const sockaddr_in&) override {
    latestDatagram = datagram;
  }
  void OnConnected() override { isConnected = true; }
  void OnConnectTimedOut() override {}
  void OnDisconnected(bool) override {}
  void OnMessageReceived(Channel, std::string_view) override {}
  void OnMessageDelivered(Channel, std::string_view) override {}
  void OnDataAcknowledged() override {}
  void OnKeepAlive() override {}
  void OnRelayRegistrationUnneeded(uint32_t) override {}
};

TEST(Handshake, PacketsHaveTheExpectedBytes) {
  const sockaddr_in clientAddress = LocalhostAddress(5000), serverAddress = LocalhostAddress(9000);
  const std::string zeros(16, '0');
  const std::string payloads[] = {
      "000223287f000001" + zeros +
          "0102000000000000000000000"
          "00a0b0c0d0000000000",
      "100213887f000001" + zeros + "04030000000000001122334401000000000000000000",
      "100223287f000001" + zeros + "02010000556677881122334400000000000000000000",
      "100213887f000001" + zeros + "04030000556677880000000001000000000000000000"};
  const std::string repeatedThirdPayload = "000223287f000001" + zeros +
                                           "01020000000000001122334404"
                                           "0a0b0c0d0000000000";
  const struct {
    Version version;
    const char* headers[4];
  } kCases[] = {{Version::kOne,
                 {"0000000000010300fcfe", "0102000000020300fbfb", "0304000000030300f9f8",
                  "0102000000040300fbf9"}},
                {Version::kTwo,
                 {"0000000000010003fffb", "0102000000020003fef8", "0304000000030003fcf5",
                  "0102000000040003fef6"}}};
  for (const auto& [version, headers] : kCases) {
    HandshakePeer client(version, 0x0102, 0x0A0B0C0D, 0x55667788),
        server(version, 0x0304, 0, 0x11223344);
    client.connection.StartConnecting(serverAddress, {}, client.now);
    const std::string first = client.latestDatagram;
    const std::string second = server.GetAnswer(first, clientAddress, version);
    const std::string third = client.GetAnswer(second, serverAddress, version);
    client.connection.RunTimersAndSendData(client.now + milliseconds(200));
    const std::string repeatedThird = client.latestDatagram;
    const std::string fourth = server.GetAnswer(third, clientAddress, version);
    EXPECT_EQ(ToHex(first), headers[0] + payloads[0]);
    EXPECT_EQ(ToHex(second), headers[1] + payloads[1]);
    EXPECT_EQ(ToHex(third), headers[2] + payloads[2]);
    EXPECT_EQ(ToHex(repeatedThird), headers[2] + repeatedThirdPayload);
    EXPECT_EQ(ToHex(fourth), headers[3] + payloads[3]);
    client.GetAnswer(fourth, serverAddress, version);
    EXPECT_TRUE(client.isConnected && server.isConnected);
  }
}

// A relay with several addresses can answer from a different address than the one that the client
// has connected to.
TEST(Handshake, AcceptsARelayThatAnswersFromItsSecondAddress) {
  constexpr Version kVersion = Version::kOne;
  const sockaddr_in relay = LocalhostAddress(9000),
                    secondAddress = *base::ResolveIpv4("127.0.0.2", 9000);
  HandshakePeer client(kVersion, 1, 0, 1000), server(kVersion, 2, 0, 1000);
  client.connection.StartConnecting(relay, RelayRoute{relay, 7}, client.now);
  const std::string answer = server.GetAnswer(client.latestDatagram, relay, kVersion);
  const std::string lastAnswer =
      server.GetAnswer(client.GetAnswer(answer, secondAddress, kVersion), relay, kVersion);
  client.GetAnswer(lastAnswer, secondAddress, kVersion);
  ASSERT_TRUE(client.isConnected && server.isConnected);
  const std::string keepAlive =
      EncodePacket({.type = Packet::kKeepAlive, .streamId = 1, .relayKey = 7}, kVersion);
  EXPECT_NE(client.GetAnswer(keepAlive, secondAddress, kVersion), "");
  EXPECT_EQ(client.GetAnswer(keepAlive, *base::ResolveIpv4("127.0.0.3", 9000), kVersion), "");
}

}  // namespace
}  // namespace rux
