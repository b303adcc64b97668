// SOUP, spoken straight to a device.
#pragma once

#include "device_link/protocol/soup_session.h"
#include "device_link/transfer/rdt.h"
#include "device_link/transfer/tcp.h"

namespace device_link {

class ProtocolSoupOverTcp final : public SoupSession {
 public:
  explicit ProtocolSoupOverTcp(ProtocolSink& sink) : SoupSession(sink) {}
  ~ProtocolSoupOverTcp() override { Close(); }

  const char* ProtoName() const override { return "stcp"; }
  // Devices without an address are those that the UIDL kit finds by their id.
  int ConnectToServer(const std::string& ip, uint16_t port, const std::string& id) override {
    TransferSink& sink = *this;
    if (!ip.empty()) return ConnectOver(std::make_shared<TransferTcp>(sink), ip, port, id);
    EndWithNetwork();
    return ConnectOver(std::make_shared<TransferRdt>(sink), ip, port, id);
  }
};

}  // namespace device_link
