#include "device_link/protocol/soup_cloud.h"

#include "base/digest.h"
#include "device_link/cloud/requests.h"
#include "device_link/transfer/rudp.h"

namespace device_link {

void CloudSession::Close() {
  closing_ = true;
  SoupSession::Close();
}

int CloudSession::ConnectBy(std::unique_ptr<RudpPath> path, const sockaddr_in& peer,
                            const std::string& id) {
  TransferSink& sink = *this;
  return ConnectOver(std::make_unique<TransferRudp>(sink, std::move(path), key_),
                     base::AddressText(peer), ntohs(peer.sin_port), id);
}

int ProtocolHole::ConnectToServer(const std::string&, uint16_t, const std::string& id) {
  base::UdpSocket socket;
  sockaddr_in device{};
  const int result = cloud::HoleReq(socket, server_, id, closing_, device);
  if (result != 0) return result;
  return ConnectBy(std::make_unique<RudpPath>(std::move(socket)), device, id);
}

int ProtocolTurn::ConnectToServer(const std::string&, uint16_t, const std::string& id) {
  // Both ends know the channel by its name, which differs from connection to connection.
  const std::string channelName = base::Md5Text(id + "_" + std::to_string(key_)).substr(0, 16);
  base::UdpSocket socket;
  sockaddr_in relay{};
  const int result = cloud::TurnReq(socket, server_, id, channelName, closing_, relay);
  if (result != 0) return result;
  // The device needs a moment to reach the relay.
  const auto start = base::Clock::now() + std::chrono::seconds(1);
  while (socket.Receive(start, &closing_)) {
  }
  return ConnectBy(std::make_unique<RudpRelayPath>(std::move(socket), key_, id), relay, id);
}

}  // namespace device_link
