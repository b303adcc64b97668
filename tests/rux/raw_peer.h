// A peer without a protocol implementation: each test decides which packets it sends.
#pragma once

#include <sys/socket.h>

#include <map>
#include <optional>
#include <string>

#include "test_rux/ends.h"

namespace rux {

class RawPeer {
 public:
  // "to" is the endpoint under test, and "ip" is the address of this machine that the peer uses.
  RawPeer(Version version, const sockaddr_in& to, const char* ip = "127.0.0.1")
      : version_(version), to_(to) {
    const sockaddr_in own = *base::ParseIpv4(ip, 0);
    EXPECT_EQ(bind(socket_.fd(), reinterpret_cast<const sockaddr*>(&own), sizeof own), 0);
  }

  void Send(const Packet& packet) {
    const std::string datagram = WritePacket(packet, version_);
    sendto(socket_.fd(), datagram.data(), datagram.size(), 0,
           reinterpret_cast<const sockaddr*>(&to_), sizeof to_);
  }
  void SendData(uint16_t stream, uint16_t index, std::string_view payload) {
    Send({.type = Packet::kData,
          .stream = stream,
          .sequence = index,
          .index = index,
          .channel = 1,
          .payload = payload});
  }
  // Sends the handshake packet with this step number.
  void Say(uint16_t step, uint16_t stream, const Hello& hello) {
    const std::string payload = WriteHello(hello, step, false);
    Send({.type = Packet::kConnect, .stream = stream, .index = step, .payload = payload});
  }
  // Sends a handshake packet and returns the answer. For step 3, fills in the clock that the
  // endpoint has sent in step 2.
  Hello Ask(uint16_t step, uint16_t stream, Hello hello) {
    if (step == 3) hello.dialledClock = clocks_[stream];
    Say(step, stream, hello);
    const Packet packet = Receive();
    EXPECT_EQ(packet.stream, hello.stream);
    EXPECT_EQ(packet.index, step + 1);
    const Hello answer = ReadHello(packet).value();
    if (step == 1) clocks_[answer.stream] = answer.dialledClock;
    return answer;
  }
  // Connects a stream and returns the endpoint's number of it.
  uint16_t Connect(Hello hello) {
    const uint16_t stream = Ask(1, 0, hello).stream;
    hello.state = 1;
    Ask(3, stream, hello);
    return stream;
  }

  // Returns the next packet. Its payload is valid until the next call.
  Packet Receive() {
    EXPECT_TRUE(Take(std::chrono::seconds(30)));
    return ReadPacket(latest_, version_).value();
  }
  // Receives datagrams until none has arrived for this time. Returns their total size.
  size_t CountBytes(base::milliseconds silence) {
    size_t bytes = 0;
    while (Take(silence)) bytes += latest_.size();
    return bytes;
  }

 private:
  bool Take(base::milliseconds limit) {
    if (!base::WaitUntilReadable(socket_.fd(), limit)) return false;
    latest_.resize(1 << 16);
    latest_.resize(std::max<ssize_t>(0, recv(socket_.fd(), latest_.data(), latest_.size(), 0)));
    return true;
  }

  const Version version_;
  const sockaddr_in to_;
  const base::Socket socket_{socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)};
  std::map<uint16_t, uint32_t> clocks_;  // the endpoint's clocks, by its numbers of the streams
  std::string latest_;
};

}  // namespace rux
