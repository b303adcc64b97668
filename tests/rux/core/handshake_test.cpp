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
  const sockaddr_in dialler = LocalhostAddress(5000), dialled = LocalhostAddress(9000);
  const std::string zeros(16, '0');
  const std::string steps[] = {
      "000223287f000001" + zeros +
          "0102000000000000000000000"
          "00a0b0c0d0000000000",
      "100213887f000001" + zeros + "04030000000000001122334401000000000000000000",
      "100223287f000001" + zeros + "02010000556677881122334400000000000000000000",
      "100213887f000001" + zeros + "04030000556677880000000001000000000000000000"};
  const std::string repeatedThird = "000223287f000001" + zeros +
                                    "01020000000000001122334404"
                                    "0a0b0c0d0000000000";
  const struct {
    Version version;
    const char* heads[4];
  } kCases[] = {{Version::kOne,
                 {"0000000000010300fcfe", "0102000000020300fbfb", "0304000000030300f9f8",
                  "0102000000040300fbf9"}},
                {Version::kTwo,
                 {"0000000000010003fffb", "0102000000020003fef8", "0304000000030003fcf5",
                  "0102000000040003fef6"}}};
  for (const auto& [version, heads] : kCases) {
    HandshakePeer a(version, 0x0102, 0x0A0B0C0D, 0x55667788), b(version, 0x0304, 0, 0x11223344);
    a.connection.StartConnecting(dialled, {}, a.now);
    const std::string first = a.latestDatagram;
    const std::string second = b.GetAnswer(first, dialler, version);
    const std::string third = a.GetAnswer(second, dialled, version);
    a.connection.RunTimersAndSendData(a.now + milliseconds(200));
    const std::string thirdAgain = a.latestDatagram;
    const std::string fourth = b.GetAnswer(third, dialler, version);
    EXPECT_EQ(ToHex(first), heads[0] + steps[0]);
    EXPECT_EQ(ToHex(second), heads[1] + steps[1]);
    EXPECT_EQ(ToHex(third), heads[2] + steps[2]);
    EXPECT_EQ(ToHex(thirdAgain), heads[2] + repeatedThird);
    EXPECT_EQ(ToHex(fourth), heads[3] + steps[3]);
    a.GetAnswer(fourth, dialled, version);
    EXPECT_TRUE(a.isConnected && b.isConnected);
  }
}

// A relay with several addresses can answer from a different address than the one that the client
// has connected to.
TEST(Handshake, AcceptsARelayThatAnswersFromItsSecondAddress) {
  constexpr Version kVersion = Version::kOne;
  const sockaddr_in relay = LocalhostAddress(9000), second = *base::ResolveIpv4("127.0.0.2", 9000);
  HandshakePeer a(kVersion, 1, 0, 1000), b(kVersion, 2, 0, 1000);
  a.connection.StartConnecting(relay, RelayRoute{relay, 7}, a.now);
  const std::string answer = b.GetAnswer(a.latestDatagram, relay, kVersion);
  const std::string last = b.GetAnswer(a.GetAnswer(answer, second, kVersion), relay, kVersion);
  a.GetAnswer(last, second, kVersion);
  ASSERT_TRUE(a.isConnected && b.isConnected);
  const std::string tick =
      EncodePacket({.type = Packet::kKeepAlive, .streamId = 1, .relayKey = 7}, kVersion);
  EXPECT_NE(a.GetAnswer(tick, second, kVersion), "");
  EXPECT_EQ(a.GetAnswer(tick, *base::ResolveIpv4("127.0.0.3", 9000), kVersion), "");
}

}  // namespace
}  // namespace rux
