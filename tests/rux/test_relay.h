// A simulated relay server. It forwards packets between two clients that have registered with the
// same relay key.
#pragma once

#include <map>
#include <string>

#include "test_rux/test_endpoint.h"

namespace rux {

// OnDatagram runs on the listener's thread. It stores a sender under its key, or rewrites the
// header and sends the packet to the key's other clients.
class TestRelay {
 public:
  // Drops one of every "dropInterval" datagrams. If it is 0, drops none.
  explicit TestRelay(Version version, int dropInterval = 0)
      : version_(version),
        dropInterval_(dropInterval),
        listener_([this](base::UdpSocket& socket, const auto& datagram) {
          OnDatagram(socket, datagram);
        }) {}

  sockaddr_in address() const { return listener_.address(); }
  int forwardedCount() const { return forwardedCount_; }
  int registrationCount() const { return registrationCount_; }

 private:
  void OnDatagram(base::UdpSocket& socket, const base::Datagram& datagram) {
    const bool isVersionOne = version_ == Version::kOne;
    const int relayFlags = isVersionOne ? 0x3000 : 0x81;
    std::string data = datagram.data;
    // Ten header bytes and the four-byte key at the end must fit, or the reads below would leave
    // the buffer.
    if (data.size() < 14) return;
    auto* bytes = reinterpret_cast<uint8_t*>(data.data());
    const int flags = base::ReadLittleEndian16(bytes + 6);
    if ((flags & relayFlags) != relayFlags) return;
    const uint32_t key = base::ReadBigEndian32(bytes + data.size() - 4);
    if ((isVersionOne ? flags & 0x3F : flags >> 8 & 0x3F) == 8) {
      ++registrationCount_;
      clientsByKey_[key].emplace(datagram.from.sin_port, datagram.from);
      return;
    }
    // Change the flags from "for a relay" to "forwarded by a relay".
    const int newFlags = flags ^ (isVersionOne ? 0x6000 : 0xC0);
    // The XOR turned 0x3000 into 0x5000 for version one, or 0x81 into 0x41 for version two.
    bytes[6] = static_cast<uint8_t>(newFlags);
    bytes[7] = static_cast<uint8_t>(newFlags >> 8);
    // The checksum field must be zero during the sum. The modulo folds carries back in: 0x12345
    // becomes 0x2346, and its complement 0xDCB9 is stored.
    bytes[8] = bytes[9] = 0;
    uint32_t sum = 0;
    for (int at = 0; at < 10; at += 2) sum += base::ReadLittleEndian16(bytes + at);
    const uint32_t checksum = ~(sum % 0xFFFF);
    bytes[8] = static_cast<uint8_t>(checksum);
    bytes[9] = static_cast<uint8_t>(checksum >> 8);
    // Registrations have returned already, so they are neither counted nor dropped here.
    if (dropInterval_ != 0 && ++receivedCount_ % dropInterval_ == 0) return;
    for (const auto& [port, address] : clientsByKey_[key]) {
      if (port == datagram.from.sin_port) continue;
      socket.Send(data, address);
      ++forwardedCount_;
    }
  }

  const Version version_;
  const int dropInterval_;
  int receivedCount_ = 0;
  std::map<uint32_t, std::map<in_port_t, sockaddr_in>> clientsByKey_;
  std::atomic<int> forwardedCount_ = 0, registrationCount_ = 0;
  // Must stay the last member: its thread uses the members above as soon as it starts, and is
  // joined before they are destroyed.
  UdpListener listener_;
};

}  // namespace rux
