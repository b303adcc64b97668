#include "rux/services/p2p_messages.h"

#include <cstring>

#include "base/socket.h"

namespace rux {
namespace {

constexpr size_t kKeyOffset = 27, kKeySize = 51, kFieldsOffset = 78;
constexpr size_t kRequestLocalAddressOffset = 128, kPeerLocalAddressOffset = 94,
                 kSameNetworkOffset = 110;

constexpr struct {
  P2pMessage::Command command;
  int direction;
  size_t size;
} kCommands[] = {{P2pMessage::kRequest, 0, 144},
                 {P2pMessage::kRemoveClient, 0, 78},
                 {P2pMessage::kPeerAddress, 1, 111},
                 {P2pMessage::kPunch, 2, 79},
                 {P2pMessage::kConfirm, 2, 79}};

void PutAddress(std::string& datagram, size_t offset, const sockaddr_in& address) {
  datagram[offset] = static_cast<char>(sizeof address);
  datagram[offset + 1] = AF_INET;
  std::memcpy(&datagram[offset + 2], &address.sin_port, 2);
  std::memcpy(&datagram[offset + 4], &address.sin_addr, 4);
}

sockaddr_in GetAddress(std::string_view datagram, size_t offset) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  std::memcpy(&address.sin_port, &datagram[offset + 2], 2);
  std::memcpy(&address.sin_addr, &datagram[offset + 4], 4);
  return address;
}

}  // namespace

std::string EncodeP2pMessage(const P2pMessage& message, Version version) {
  std::string datagram = EncodePacket({.type = Packet::kP2pMessage}, version);
  for (const auto& [command, direction, size] : kCommands) {
    if (command != message.command) continue;
    datagram.resize(size);
    datagram[kHeaderSize] = static_cast<char>(command << 2 | direction);
  }
  message.key.copy(&datagram[kKeyOffset], kKeySize);
  if (message.command == P2pMessage::kRequest) {
    PutAddress(datagram, kRequestLocalAddressOffset, message.localAddress);
  } else if (message.command == P2pMessage::kPeerAddress) {
    PutAddress(datagram, kFieldsOffset, message.publicAddress);
    PutAddress(datagram, kPeerLocalAddressOffset, message.localAddress);
    datagram[kSameNetworkOffset] = static_cast<char>(message.isSameNetwork);
  } else if (message.command != P2pMessage::kRemoveClient) {
    datagram[kFieldsOffset] = static_cast<char>(message.step);
  }
  return datagram;
}

std::optional<P2pMessage> DecodeP2pMessage(std::string_view payload) {
  if (payload.empty()) return std::nullopt;
  const int number = static_cast<uint8_t>(payload[0]);
  for (const auto& [command, direction, size] : kCommands) {
    if (number != (command << 2 | direction)) continue;
    if (payload.size() + kHeaderSize < size) return std::nullopt;
    const std::string datagram = std::string(kHeaderSize, '\0') + std::string(payload);
    const std::string_view key = std::string_view(datagram).substr(kKeyOffset, kKeySize);
    P2pMessage message{.command = command, .key = std::string(key.substr(0, key.find('\0')))};
    if (command == P2pMessage::kRequest) {
      message.localAddress = GetAddress(datagram, kRequestLocalAddressOffset);
    } else if (command == P2pMessage::kPeerAddress) {
      message.publicAddress = GetAddress(datagram, kFieldsOffset);
      message.localAddress = GetAddress(datagram, kPeerLocalAddressOffset);
      message.isSameNetwork = datagram[kSameNetworkOffset] == 1;
    } else if (command != P2pMessage::kRemoveClient) {
      message.step = datagram[kFieldsOffset];
    }
    return message;
  }
  return std::nullopt;
}

bool IsForBroker(P2pMessage::Command command) {
  return command == P2pMessage::kRequest || command == P2pMessage::kRemoveClient;
}

std::string GetPeerKey(const std::string& key) {
  const size_t at = key.find('@');
  return at == key.npos ? "" : key.substr(at + 1) + '@' + key.substr(0, at);
}

std::string FormatAddress(const sockaddr_in& address, Version version) {
  const uint16_t port = ntohs(address.sin_port);
  const int number = version == Version::kOne ? static_cast<int16_t>(port) : port;
  return base::FormatIpAddress(address) + '-' + std::to_string(number);
}

}  // namespace rux
