// Tests reliable UDP with peers that behave in unusual ways.
#include "device_link/transfer/rudp.h"

#include <gmock/gmock.h>

#include <atomic>

#include "base/bytes.h"
#include "test_devices/udp_peer.h"
#include "test_devices/wire.h"
#include "transfer_peers.h"

namespace device_link {
namespace {

using namespace std::string_literals;
using test_devices::ReadLittle32;
using test_devices::UdpPeer;

constexpr uint32_t kKey = 77;

TEST(RudpTransfer, ConnectsAfterAReplyWithAWrongKey) {
  uint32_t session = 0;
  const UdpPeer device([&](const std::string& request) -> std::string {
    const auto packet = rudp::ReadPacket(request);
    if (packet->command != rudp::kNewSession) return {};
    EXPECT_EQ(packet->session, rudp::kNoSession);
    ++session;
    return rudp::MakePacket(session, 0, rudp::kSessionReply, {session == 1 ? kKey + 1 : kKey});
  });
  Receiver receiver;
  TransferRudp transfer(receiver, std::make_unique<RudpPath>(base::UdpSocket()), kKey);
  EXPECT_EQ(transfer.Connect("127.0.0.1", device.port(), ""), -1);
  EXPECT_EQ(transfer.Connect("127.0.0.1", device.port(), ""), 0);
}

TEST(RudpTransfer, IgnoresPacketsFromOtherHosts) {
  constexpr uint32_t kSession = 5;
  const UdpPeer device([&](const std::string& datagram) -> std::string {
    const auto packet = rudp::ReadPacket(datagram);
    if (packet->command == rudp::kNewSession) {
      return rudp::MakePacket(kSession, 0, rudp::kSessionReply, {kKey});
    }
    if (packet->command != rudp::kFragment) return {};
    return rudp::MakePacket(kSession, 1, rudp::kAcknowledgement,
                            {packet->ReadBodyWord(0), packet->ReadBodyWord(1)});
  });
  base::UdpSocket socket;
  const sockaddr_in client = *base::ParseIpv4("127.0.0.1", socket.port());
  Receiver receiver;
  TransferRudp transfer(receiver, std::make_unique<RudpPath>(std::move(socket)), kKey);
  ASSERT_EQ(transfer.Connect("127.0.0.1", device.port(), ""), 0);
  base::UdpSocket unknownHost;
  unknownHost.Send(rudp::MakePacket(kSession, 0, rudp::kError, {rudp::kSessionIsOver}), client);
  std::this_thread::sleep_for(base::milliseconds(300));
  EXPECT_EQ(transfer.SendData(base::AsBytes("hello")), 0);
}

// The device doesn't acknowledge messages, but sends heartbeats. The session ends only after the
// heartbeats have stopped, too.
TEST(RudpTransfer, HeartbeatsKeepASessionWhoseMessagesFail) {
  constexpr uint32_t kSession = 5;
  std::atomic<int> heartbeats = 0;
  std::atomic<bool> isAlive = true;
  const UdpPeer device([&](const std::string& datagram) -> std::string {
    const auto packet = rudp::ReadPacket(datagram);
    if (packet->command == rudp::kNewSession) {
      return rudp::MakePacket(kSession, 0, rudp::kSessionReply, {kKey});
    }
    if (packet->command != rudp::kHeartbeat || !isAlive) return {};
    ++heartbeats;
    return rudp::MakePacket(kSession, 1, rudp::kHeartbeat);
  });
  Receiver receiver;
  TransferRudp transfer(receiver, std::make_unique<RudpPath>(base::UdpSocket()), kKey,
                        {.heartbeatInterval = base::milliseconds(50),
                         .receiveTimeout = base::milliseconds(1000),
                         .sendTimeout = base::milliseconds(1500)});
  ASSERT_EQ(transfer.Connect("127.0.0.1", device.port(), ""), 0);
  EXPECT_EQ(transfer.SendData(base::AsBytes("hello")), -1);
  EXPECT_GT(heartbeats, 2);
  EXPECT_EQ(receiver.CountDisconnects(), 0);
  isAlive = false;
  receiver.WaitForDisconnect();
  EXPECT_EQ(transfer.SendData(base::AsBytes("late")), -1);
}

// The relay assigns a token when the client connects, and later replaces it. The device then
// acknowledges only messages with the new token.
TEST(RudpTransfer, UsesTheRelaysLatestToken) {
  const auto makeTokenMessage = [](const std::string& token) {
    return "\x4E\x52\x55\x54\x01\x40\0\0...."s + token;
  };
  const UdpPeer relay([&](const std::string& datagram) -> std::string {
    if (ReadLittle32(datagram, 4) == 0x3001) return makeTokenMessage("oldwords");
    const auto packet = rudp::ReadPacket(std::string_view(datagram).substr(32));
    const std::string token = datagram.substr(12, 8);
    if (packet->command == rudp::kNewSession) {
      return rudp::MakePacket(5, 0, rudp::kSessionReply, {packet->ReadBodyWord(0)});
    }
    if (packet->command != rudp::kFragment) return {};
    return token == "newwords"
               ? rudp::MakePacket(5, 1, rudp::kAcknowledgement,
                                  {packet->ReadBodyWord(0), packet->ReadBodyWord(1)})
               : makeTokenMessage("newwords");
  });
  Receiver receiver;
  TransferRudp transfer(receiver,
                        std::make_unique<RudpRelayPath>(base::UdpSocket(), kKey, "SIMDEV01"), kKey);
  ASSERT_EQ(transfer.Connect("127.0.0.1", relay.port(), ""), 0);
  EXPECT_EQ(transfer.SendData(base::AsBytes("hello")), 0);
}

}  // namespace
}  // namespace device_link
