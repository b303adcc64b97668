// A broker helps two clients behind routers to connect. When each of them has requested a
// connection to the other, the broker sends both clients the addresses of their peer.
#pragma once

#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "rux/core/version_rules.h"
#include "rux/endpoint/udp_socket.h"
#include "rux/services/p2p_messages.h"

namespace rux {

// All functions can be called from any thread.
class Broker {
 public:
  explicit Broker(Version version) : version_(version) {}

  void OnMessage(const P2pMessage& message, const std::shared_ptr<UdpSocket>& socket,
                 const sockaddr_in& from, Time now);
  // Removes the clients that have waited too long for their peer. Must be called regularly while
  // HasClients returns true.
  void RemoveExpiredClients(Time now);
  bool HasClients();

 private:
  // A client that wants to connect to a peer.
  struct Client {
    std::shared_ptr<UdpSocket> socket;  // the socket that received the client's first request
    sockaddr_in publicAddress{};
    // The client also sends requests to a second port of the broker. These requests can arrive from
    // a different public address, because some routers use a new port for each destination.
    std::optional<sockaddr_in> secondPublicAddress;
    sockaddr_in localAddress{};
    // When the client last received the addresses of its peer. Until it has received them, the time
    // of its first request.
    Time lastIntroduction;
    std::list<std::string>::iterator keyPosition;
  };

  void HandleConnectRequest(const P2pMessage& message, const std::shared_ptr<UdpSocket>& socket,
                            const sockaddr_in& from, Time now);
  void ExtendLifetime(Client& client, Time now);
  void RemoveClient(const std::string& key);
  void SendPeerAddress(const std::string& key, const Client& client, const Client& peer);

  const Version version_;

  std::mutex mutex_;
  // Guarded by mutex_:
  std::map<std::string, Client> clients_;
  std::list<std::string> keysByAge_;  // the keys of clients_, sorted by lastIntroduction
};

}  // namespace rux
