// SOUP to devices behind routers, through a punched hole or over a relay. A cloud server brings the
// two ends together and tells whether RUX or reliable UDP carries the messages.
#pragma once

#include <atomic>

#include "device_link/cloud/hole_and_relay.h"
#include "device_link/protocol/soup_session.h"
#include "device_link/transfer/rudp_path.h"

namespace device_link {

// Where the cloud can only arrange something between this client and the device.
class CloudSession : public SoupSession {
 public:
  void setYoraServer(const sockaddr_in& server) override { server_ = server; }
  void Close() override;

 protected:
  using SoupSession::SoupSession;

  int ConnectOverRudp(std::unique_ptr<RudpPath> path, const cloud::Peer& peer,
                      const std::string& id);
  int ConnectOverRux(base::UdpSocket socket, const cloud::Peer& peer, const std::string& id,
                     const std::string& channelName = {});

  sockaddr_in server_{};
  std::atomic<bool> closing_ = false;
  const uint32_t key_ = static_cast<uint32_t>(base::RandomNumber());  // the session's
};

// Straight to the device, once both ends have punched a hole into their routers. A device whose
// address is given, on the local network, is reached over RUX without that.
class ProtocolHole final : public CloudSession {
 public:
  explicit ProtocolHole(ProtocolSink& sink) : CloudSession(sink) {}
  ~ProtocolHole() override { Close(); }

  const char* ProtoName() const override { return "hole"; }
  int ConnectToServer(const std::string& ip, uint16_t port, const std::string& id) override;
};

// Through a relay.
class ProtocolTurn final : public CloudSession {
 public:
  explicit ProtocolTurn(ProtocolSink& sink) : CloudSession(sink) {}
  ~ProtocolTurn() override { Close(); }

  const char* ProtoName() const override { return "turn"; }
  int ConnectToServer(const std::string& ip, uint16_t port, const std::string& id) override;
};

}  // namespace device_link
