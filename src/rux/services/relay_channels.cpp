#include "rux/services/relay_channels.h"

#include <algorithm>

#include "base/socket.h"
#include "rux/kit.h"

namespace rux {

CRuxTransSessionM::CRuxTransSessionM(Version version, SendRaw send,
                                     std::function<bool(const sockaddr_in& address)> isSelf,
                                     std::function<void()> onOpen)
    : version_(version),
      send_(std::move(send)),
      isSelf_(std::move(isSelf)),
      onOpen_(std::move(onOpen)) {}

void CRuxTransSessionM::OpenChannel(char* ip, unsigned short port, char* name) {
  if (!ip || !name) return;
  const auto address = base::ResolveIpv4(ip, port);
  if (!address) return;
  if (isSelf_(*address)) {
    const bool isLoopback = address->sin_addr.s_addr == htonl(INADDR_LOOPBACK);
    return Log(version_, isLoopback ? "can't send self2\n" : "can't send self1\n");
  }
  const uint32_t key = ChannelKey(name, version_);
  {
    const std::lock_guard lock(mutex_);
    channels_.push_back({.name = name, .relay = {*address, key}});
  }
  Log(version_, "%p OpenChanel %s - %u\n", static_cast<void*>(this), name, key);
  onOpen_();
}

void CRuxTransSessionM::CloseChannel(char*, unsigned short, char* name) {
  if (name) CloseChannel(ChannelKey(name, version_));
}

void CRuxTransSessionM::CloseChannel(uint32_t key) {
  const std::lock_guard lock(mutex_);
  const auto oldest =
      std::ranges::find(channels_, key, [](const Channel& one) { return one.relay.key; });
  if (oldest != channels_.end()) channels_.erase(oldest);
}

void CRuxTransSessionM::CloseAllChannels() {
  const std::lock_guard lock(mutex_);
  channels_.clear();
}

std::optional<Relay> CRuxTransSessionM::Find(const std::string& name) {
  const std::lock_guard lock(mutex_);
  const auto found = std::ranges::find(channels_, name, &Channel::name);
  if (found == channels_.end()) return std::nullopt;
  return found->relay;
}

void CRuxTransSessionM::Register() {
  const std::lock_guard lock(mutex_);
  for (Channel& channel : channels_) {
    const Packet packet{.type = Packet::kRegister, .relayKey = channel.relay.key};
    send_(WritePacket(packet, version_), channel.relay.address);
    --channel.left;
  }
  std::erase_if(channels_, [](const Channel& one) { return one.left <= 0; });
}

bool CRuxTransSessionM::HasWork() {
  const std::lock_guard lock(mutex_);
  return !channels_.empty();
}

}  // namespace rux
