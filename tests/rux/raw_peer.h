// An end of a stream that says whatever a test wants.
#pragma once

#include <sys/socket.h>

#include <optional>
#include <string>

#include "test_rux/ends.h"

namespace rux {

class RawPeer {
 public:
  // At an address of this machine.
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
  // One step of connecting.
  void Say(uint16_t step, uint16_t stream, const Hello& hello) {
    const std::string payload = WriteHello(hello, step, false);
    Send({.type = Packet::kConnect, .stream = stream, .index = step, .payload = payload});
  }
  // The answer to it.
  Hello Ask(uint16_t step, uint16_t stream, const Hello& hello) {
    Say(step, stream, hello);
    const Packet answer = Receive();
    EXPECT_EQ(answer.stream, hello.stream);
    EXPECT_EQ(answer.index, step + 1);
    return ReadHello(answer).value();
  }
  // Returns the other end's number of the stream.
  uint16_t Connect(Hello hello) {
    const uint16_t stream = Ask(1, 0, hello).stream;
    hello.state = 1;
    Ask(3, stream, hello);
    return stream;
  }

  // Good until the next one.
  Packet Receive() {
    EXPECT_TRUE(Take(std::chrono::seconds(30)));
    return ReadPacket(latest_, version_).value();
  }
  // Of all that comes until nothing has come for that time.
  size_t CountBytes(base::milliseconds silence) {
    size_t bytes = 0;
    while (Take(silence)) bytes += latest_.size();
    return bytes;
  }

 private:
  bool Take(base::milliseconds limit) {
    if (!base::WaitReadable(socket_.fd(), limit)) return false;
    latest_.resize(1 << 16);
    latest_.resize(std::max<ssize_t>(0, recv(socket_.fd(), latest_.data(), latest_.size(), 0)));
    return true;
  }

  const Version version_;
  const sockaddr_in to_;
  const base::Socket socket_{socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)};
  std::string latest_;
};

}  // namespace rux
