// A peer without a protocol implementation: each test decides which packets it sends.
#pragma once

#include <sys/socket.h>

#include <map>
#include <optional>
#include <string>

#include "test_rux/test_endpoint.h"

namespace rux {

class RawPeer {
 public:
  // "endpoint" is the address of the endpoint under test, and "ip" is the address of this machine
  // that the peer uses.
  RawPeer(Version version, const sockaddr_in& endpoint, const char* ip = "127.0.0.1")
      : version_(version), endpoint_(endpoint) {
    const sockaddr_in ownAddress = *base::ParseIpv4(ip, 0);
    EXPECT_EQ(bind(socket_.fd(), reinterpret_cast<const sockaddr*>(&ownAddress), sizeof ownAddress),
              0);
  }

  void Send(const Packet& packet) {
    const std::string datagram = EncodePacket(packet, version_);
    sendto(socket_.fd(), datagram.data(), datagram.size(), 0,
           reinterpret_cast<const sockaddr*>(&endpoint_), sizeof endpoint_);
  }
  void SendData(uint16_t streamId, uint16_t index, std::string_view payload) {
    Send({.type = Packet::kData,
          .streamId = streamId,
          .transmissionNumber = index,
          .index = index,
          .channel = 1,
          .payload = payload});
  }
  // Sends the handshake packet with this step number.
  void SendHandshake(uint16_t step, uint16_t streamId, const HandshakeMessage& handshake) {
    const std::string payload = EncodeHandshakeMessage(handshake, step, false);
    Send({.type = Packet::kConnect, .streamId = streamId, .index = step, .payload = payload});
  }
  // Sends a handshake packet and returns the answer. For step 3, fills in the clock that the
  // endpoint has sent in step 2.
  HandshakeMessage ExchangeHandshake(uint16_t step, uint16_t streamId, HandshakeMessage handshake) {
    if (step == 3) handshake.responderClock = clocks_[streamId];
    SendHandshake(step, streamId, handshake);
    const Packet packet = Receive();
    EXPECT_EQ(packet.streamId, handshake.streamId);
    EXPECT_EQ(packet.index, step + 1);
    const HandshakeMessage answer = DecodeHandshakeMessage(packet).value();
    if (step == 1) clocks_[answer.streamId] = answer.responderClock;
    return answer;
  }
  // Connects a stream and returns the id that the endpoint has given it.
  uint16_t Connect(HandshakeMessage handshake) {
    const uint16_t streamId = ExchangeHandshake(1, 0, handshake).streamId;
    handshake.state = 1;
    ExchangeHandshake(3, streamId, handshake);
    return streamId;
  }

  // Returns the next packet. Its payload is valid until the next call.
  Packet Receive() {
    EXPECT_TRUE(ReceiveDatagram(std::chrono::seconds(30)));
    return DecodePacket(latestDatagram_, version_).value();
  }
  // Receives datagrams until none has arrived for this time. Returns their total size.
  size_t CountBytes(base::milliseconds timeout) {
    size_t bytes = 0;
    while (ReceiveDatagram(timeout)) bytes += latestDatagram_.size();
    return bytes;
  }

 private:
  bool ReceiveDatagram(base::milliseconds timeout) {
    if (!base::WaitUntilReadable(socket_.fd(), timeout)) return false;
    latestDatagram_.resize(1 << 16);
    latestDatagram_.resize(std::max<ssize_t>(
        0, recv(socket_.fd(), latestDatagram_.data(), latestDatagram_.size(), 0)));
    return true;
  }

  const Version version_;
  const sockaddr_in endpoint_;
  const base::Socket socket_{socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)};
  // The clocks that the endpoint has sent in step 2 of the handshakes, by stream id.
  std::map<uint16_t, uint32_t> clocks_;
  std::string latestDatagram_;
};

}  // namespace rux
