#include "device_link/protocol/soup_udp.h"

#include "base/digest.h"
#include "device_link/transfer/rudp.h"
#include "device_link/transfer/rux.h"

namespace device_link {

void CloudAssistedSession::Close() {
  closing_ = true;
  SoupSession::Close();
}

int CloudAssistedSession::ConnectOverRudp(std::unique_ptr<RudpPath> path, const cloud::Peer& peer,
                                          const std::string& id) {
  TransferSink& sink = *this;
  return ConnectThrough(std::make_unique<TransferRudp>(sink, std::move(path), sessionKey_),
                        base::FormatIpAddress(peer.address), ntohs(peer.address.sin_port), id);
}

int CloudAssistedSession::ConnectOverRux(base::UdpSocket socket, const cloud::Peer& peer,
                                         const std::string& id, const std::string& channelName) {
  CloseOnNetworkChange();
  TransferSink& sink = *this;
  const auto version = peer.method == cloud::kRux ? rux::Version::kOne : rux::Version::kTwo;
  return ConnectThrough(
      std::make_unique<TransferRux>(sink, std::move(socket), version, channelName),
      base::FormatIpAddress(peer.address), ntohs(peer.address.sin_port), id);
}

int ProtocolHole::ConnectToServer(const std::string& ip, uint16_t port, const std::string& id) {
  if (port != 0) {
    const auto address = base::ParseIpv4(ip, port);
    return address ? ConnectOverRux(base::UdpSocket(), {*address, cloud::kRux}, id) : -1;
  }
  base::UdpSocket socket;
  cloud::Peer device;
  const int result = cloud::HoleReq(socket, cloudServer_, id, closing_, device);
  if (result != 0) return result;
  if (device.method != cloud::kReliableUdp) return ConnectOverRux(std::move(socket), device, id);
  return ConnectOverRudp(std::make_unique<RudpPath>(std::move(socket)), device, id);
}

int ProtocolTurn::ConnectToServer(const std::string&, uint16_t, const std::string& id) {
  // The client and the device give the relay the same channel name, which is different for each
  // connection. The relay then connects them.
  const std::string channelName =
      base::Md5Hex(id + "_" + std::to_string(sessionKey_)).substr(0, 16);
  base::UdpSocket socket;
  cloud::Peer relay;
  const int result = cloud::TurnReq(socket, cloudServer_, id, channelName, closing_, relay);
  if (result != 0) return result;
  if (relay.method != cloud::kReliableUdp) {
    return ConnectOverRux(std::move(socket), relay, id, channelName);
  }
  // Give the device a second to connect to the relay.
  const auto start = base::Clock::now() + std::chrono::seconds(1);
  while (socket.Receive(start, &closing_)) {
  }
  return ConnectOverRudp(std::make_unique<RudpRelayPath>(std::move(socket), sessionKey_, id), relay,
                         id);
}

}  // namespace device_link
