// SOUP, spoken straight to a device.
#pragma once

#include "device_link/protocol/soup_session.h"

namespace device_link {

class ProtocolSoupOverTcp final : public SoupSession {
 public:
  explicit ProtocolSoupOverTcp(ProtocolSink& sink) : SoupSession(sink) {}
  ~ProtocolSoupOverTcp() override { Close(); }

  const char* ProtoName() const override { return "stcp"; }
  // Devices without an address are those that the UIDL kit finds by their id.
  int ConnectToServer(const std::string& ip, uint16_t port, const std::string& id) override {
    if (!ip.empty()) return ConnectOver(Transfer::kTcp, ip, port, id);
    EndWithNetwork();
    return ConnectOver(Transfer::kRdt, ip, port, id);
  }
};

}  // namespace device_link
