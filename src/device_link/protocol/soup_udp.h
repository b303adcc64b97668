// SOUP over UDP, for devices behind routers. A cloud server helps the client and the device to
// connect, either directly or through a relay. The server also decides whether the messages are
// transmitted with RUX or with reliable UDP.
#pragma once

#include <atomic>

#include "device_link/cloud/hole_and_relay.h"
#include "device_link/protocol/soup_session.h"
#include "device_link/transfer/rudp_path.h"

namespace device_link {

// The base class of the two protocols that need a cloud server to connect to a device.
class CloudAssistedSession : public SoupSession {
 public:
  void setYoraServer(const sockaddr_in& server) override { cloudServer_ = server; }
  void Close() override;

 protected:
  using SoupSession::SoupSession;

  int ConnectOverRudp(std::unique_ptr<RudpPath> path, const cloud::Peer& peer,
                      const std::string& id);
  int ConnectOverRux(base::UdpSocket socket, const cloud::Peer& peer, const std::string& id,
                     const std::string& channelName = {});

  sockaddr_in cloudServer_{};
  std::atomic<bool> closing_ = false;
  // Identifies this session to the device and the relay.
  const uint32_t sessionKey_ = static_cast<uint32_t>(base::RandomNumber());
};

// Connects directly to a device behind a router, using hole punching. If the address of a device on
// the local network is given, ConnectToServer connects over RUX without hole punching.
class ProtocolHole final : public CloudAssistedSession {
 public:
  explicit ProtocolHole(ProtocolSink& sink) : CloudAssistedSession(sink) {}
  ~ProtocolHole() override { Close(); }

  const char* ProtoName() const override { return "hole"; }
  int ConnectToServer(const std::string& ip, uint16_t port, const std::string& id) override;
};

// Connects to a device through a relay that the cloud server assigns.
class ProtocolTurn final : public CloudAssistedSession {
 public:
  explicit ProtocolTurn(ProtocolSink& sink) : CloudAssistedSession(sink) {}
  ~ProtocolTurn() override { Close(); }

  const char* ProtoName() const override { return "turn"; }
  int ConnectToServer(const std::string& ip, uint16_t port, const std::string& id) override;
};

}  // namespace device_link
