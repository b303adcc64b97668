#include "rux/services/relay_channels.h"

#include <algorithm>

#include "base/socket.h"
#include "rux/library.h"

namespace rux {

CRuxTransSessionM::CRuxTransSessionM(Version version, SendDatagramFunction sendDatagram,
                                     std::function<bool(const sockaddr_in& address)> isOwnAddress,
                                     std::function<void()> onChannelOpened)
    : version_(version),
      sendDatagram_(std::move(sendDatagram)),
      isOwnAddress_(std::move(isOwnAddress)),
      onChannelOpened_(std::move(onChannelOpened)) {}

void CRuxTransSessionM::OpenChannel(char* ip, unsigned short port, char* name) {
  if (!ip || !name) return;
  const auto address = base::ResolveIpv4(ip, port);
  if (!address) return;
  if (isOwnAddress_(*address)) {
    const bool isLoopback = address->sin_addr.s_addr == htonl(INADDR_LOOPBACK);
    return Log(version_, isLoopback ? "can't send self2\n" : "can't send self1\n");
  }
  const uint32_t key = HashRelayChannelName(name, version_);
  {
    const std::lock_guard lock(mutex_);
    channels_.push_back({.name = name, .relay = {*address, key}});
  }
  Log(version_, "%p OpenChanel %s - %u\n", static_cast<void*>(this), name, key);
  onChannelOpened_();
}

void CRuxTransSessionM::CloseChannel(char*, unsigned short, char* name) {
  if (name) CloseChannel(HashRelayChannelName(name, version_));
}

void CRuxTransSessionM::CloseChannel(uint32_t relayKey) {
  const std::lock_guard lock(mutex_);
  const auto oldest =
      std::ranges::find(channels_, relayKey, [](const Channel& one) { return one.relay.key; });
  if (oldest != channels_.end()) channels_.erase(oldest);
}

void CRuxTransSessionM::CloseAllChannels() {
  const std::lock_guard lock(mutex_);
  channels_.clear();
}

std::optional<RelayRoute> CRuxTransSessionM::FindRelay(const std::string& name) {
  const std::lock_guard lock(mutex_);
  const auto found = std::ranges::find(channels_, name, &Channel::name);
  if (found == channels_.end()) return std::nullopt;
  return found->relay;
}

void CRuxTransSessionM::RegisterChannelsAtRelays() {
  const std::lock_guard lock(mutex_);
  for (Channel& channel : channels_) {
    const Packet packet{.type = Packet::kRegisterAtRelay, .relayKey = channel.relay.key};
    sendDatagram_(EncodePacket(packet, version_), channel.relay.address);
    --channel.registrationsLeft;
  }
  std::erase_if(channels_, [](const Channel& one) { return one.registrationsLeft <= 0; });
}

bool CRuxTransSessionM::HasChannels() {
  const std::lock_guard lock(mutex_);
  return !channels_.empty();
}

}  // namespace rux
