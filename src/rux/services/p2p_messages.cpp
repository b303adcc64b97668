#include "rux/services/p2p_messages.h"

#include <cstring>

#include "base/socket.h"

namespace rux {
namespace {

constexpr size_t kKeyPlace = 27, kKeySize = 51, kFields = 78;
constexpr size_t kLocalOfRequest = 128, kLocalOfPeer = 94, kSameNetwork = 110;

constexpr struct {
  P2pMessage::Command command;
  int direction;
  size_t size;
} kCommands[] = {{P2pMessage::kRequest, 0, 144},
                 {P2pMessage::kForget, 0, 78},
                 {P2pMessage::kPeer, 1, 111},
                 {P2pMessage::kPunch, 2, 79},
                 {P2pMessage::kConfirm, 2, 79}};

void PutAddress(std::string& datagram, size_t place, const sockaddr_in& address) {
  datagram[place] = static_cast<char>(sizeof address);
  datagram[place + 1] = AF_INET;
  std::memcpy(&datagram[place + 2], &address.sin_port, 2);
  std::memcpy(&datagram[place + 4], &address.sin_addr, 4);
}

sockaddr_in GetAddress(std::string_view datagram, size_t place) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  std::memcpy(&address.sin_port, &datagram[place + 2], 2);
  std::memcpy(&address.sin_addr, &datagram[place + 4], 4);
  return address;
}

}  // namespace

std::string WriteP2pMessage(const P2pMessage& message, Version version) {
  std::string datagram = WritePacket({.type = Packet::kForeign}, version);
  for (const auto& [command, direction, size] : kCommands) {
    if (command != message.command) continue;
    datagram.resize(size);
    datagram[kHeadSize] = static_cast<char>(command << 2 | direction);
  }
  message.key.copy(&datagram[kKeyPlace], kKeySize);
  if (message.command == P2pMessage::kRequest) {
    PutAddress(datagram, kLocalOfRequest, message.localAddress);
  } else if (message.command == P2pMessage::kPeer) {
    PutAddress(datagram, kFields, message.publicAddress);
    PutAddress(datagram, kLocalOfPeer, message.localAddress);
    datagram[kSameNetwork] = static_cast<char>(message.isSameNetwork);
  } else if (message.command != P2pMessage::kForget) {
    datagram[kFields] = static_cast<char>(message.step);
  }
  return datagram;
}

std::optional<P2pMessage> ReadP2pMessage(std::string_view payload) {
  if (payload.empty()) return std::nullopt;
  const int number = static_cast<uint8_t>(payload[0]);
  for (const auto& [command, direction, size] : kCommands) {
    if (number != (command << 2 | direction)) continue;
    if (payload.size() + kHeadSize < size) return std::nullopt;
    const std::string datagram = std::string(kHeadSize, '\0') + std::string(payload);
    const std::string_view key = std::string_view(datagram).substr(kKeyPlace, kKeySize);
    P2pMessage message{.command = command, .key = std::string(key.substr(0, key.find('\0')))};
    if (command == P2pMessage::kRequest) {
      message.localAddress = GetAddress(datagram, kLocalOfRequest);
    } else if (command == P2pMessage::kPeer) {
      message.publicAddress = GetAddress(datagram, kFields);
      message.localAddress = GetAddress(datagram, kLocalOfPeer);
      message.isSameNetwork = datagram[kSameNetwork] == 1;
    } else if (command != P2pMessage::kForget) {
      message.step = datagram[kFields];
    }
    return message;
  }
  return std::nullopt;
}

bool IsForBroker(P2pMessage::Command command) {
  return command == P2pMessage::kRequest || command == P2pMessage::kForget;
}

std::string MirroredKey(const std::string& key) {
  const size_t at = key.find('@');
  return at == key.npos ? "" : key.substr(at + 1) + '@' + key.substr(0, at);
}

std::string AddressAndPort(const sockaddr_in& address, Version version) {
  const uint16_t port = ntohs(address.sin_port);
  const int number = version == Version::kOne ? static_cast<int16_t>(port) : port;
  return base::AddressText(address) + '-' + std::to_string(number);
}

}  // namespace rux
