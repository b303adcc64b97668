#include "rux/services/broker.h"

#include "rux/library.h"
#include "rux/tools.h"

namespace rux {
namespace {

constexpr size_t kMaxClients = 10'000;

// Returns whether two clients are behind the same router and in the same /24 network.
bool AreInSameNetwork(const sockaddr_in& publicOne, const sockaddr_in& localOne,
                      const sockaddr_in& publicTwo, const sockaddr_in& localTwo) {
  return publicOne.sin_addr.s_addr == publicTwo.sin_addr.s_addr &&
         ntohl(localOne.sin_addr.s_addr) >> 8 == ntohl(localTwo.sin_addr.s_addr) >> 8;
}

}  // namespace

void Broker::OnMessage(const P2pMessage& message, const std::shared_ptr<UdpSocket>& socket,
                       const sockaddr_in& from, Time now) {
  const std::lock_guard lock(mutex_);
  if (message.command == P2pMessage::kRequest) {
    HandleConnectRequest(message, socket, from, now);
  } else if (clients_.contains(message.key)) {
    Log(version_, "Remove key %s\r\n", ReplaceControlCharacters(message.key).c_str());
    RemoveClient(message.key);
  }
}

void Broker::HandleConnectRequest(const P2pMessage& message,
                                  const std::shared_ptr<UdpSocket>& socket, const sockaddr_in& from,
                                  Time now) {
  socket->Send("1", from);
  const auto existing = clients_.find(message.key);
  if (existing == clients_.end()) {
    if (clients_.size() >= kMaxClients) RemoveClient(keysByAge_.front());
    clients_[message.key] = {.socket = socket,
                             .publicAddress = from,
                             .secondPublicAddress = {},
                             .localAddress = message.localAddress,
                             .lastIntroduction = now,
                             .keyPosition = keysByAge_.insert(keysByAge_.end(), message.key)};
    Log(version_, "new client sid:%s-W:%s-L:%s\r\n", ReplaceControlCharacters(message.key).c_str(),
        FormatAddress(from, version_).c_str(),
        FormatAddress(message.localAddress, version_).c_str());
  } else {
    Client& client = existing->second;
    client.localAddress = message.localAddress;
    if (client.socket == socket) {
      client.publicAddress = from;
    } else {
      client.secondPublicAddress = from;
    }
  }
  const std::string peerKey = GetPeerKey(message.key);
  const auto peer = clients_.find(peerKey);
  if (peer == clients_.end()) return;
  Client& client = clients_[message.key];
  SendPeerAddress(message.key, client, peer->second);
  SendPeerAddress(peerKey, peer->second, client);
  ExtendLifetime(client, now);
  ExtendLifetime(peer->second, now);
}

void Broker::ExtendLifetime(Client& client, Time now) {
  keysByAge_.splice(keysByAge_.end(), keysByAge_, client.keyPosition);
  client.lastIntroduction = now;
}

void Broker::RemoveClient(const std::string& key) {
  const auto client = clients_.find(key);
  keysByAge_.erase(client->second.keyPosition);
  clients_.erase(client);
}

// Sends a client the addresses of its peer. If the client has a second public address, also sends
// the peer's second public address there.
void Broker::SendPeerAddress(const std::string& key, const Client& client, const Client& peer) {
  P2pMessage message{.command = P2pMessage::kPeerAddress,
                     .key = key,
                     .publicAddress = peer.publicAddress,
                     .localAddress = peer.localAddress,
                     .isSameNetwork = AreInSameNetwork(client.publicAddress, client.localAddress,
                                                       peer.publicAddress, peer.localAddress)};
  client.socket->Send(EncodeP2pMessage(message, version_), client.publicAddress);
  if (!client.secondPublicAddress) return;
  message.publicAddress = peer.secondPublicAddress.value_or(sockaddr_in{});
  client.socket->Send(EncodeP2pMessage(message, version_), *client.secondPublicAddress);
}

void Broker::RemoveExpiredClients(Time now) {
  constexpr std::chrono::seconds kLifetime{5};
  const std::lock_guard lock(mutex_);
  while (!keysByAge_.empty() && now - clients_[keysByAge_.front()].lastIntroduction >= kLifetime) {
    Log(version_, "Remove time out %s\r\n", ReplaceControlCharacters(keysByAge_.front()).c_str());
    RemoveClient(keysByAge_.front());
  }
}

bool Broker::HasClients() {
  const std::lock_guard lock(mutex_);
  return !clients_.empty();
}

}  // namespace rux
