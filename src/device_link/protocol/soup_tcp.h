// Connects to a device with the SOUP protocol: over TCP if the device's IP address is known,
// otherwise through the UIDL library, which finds the device by its 20-character id.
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
  // If "ip" is empty, the UIDL library finds the device by its id.
  int ConnectToServer(const std::string& ip, uint16_t port, const std::string& id) override {
    TransferSink& sink = *this;
    if (!ip.empty()) return ConnectThrough(std::make_shared<TransferTcp>(sink), ip, port, id);
    CloseOnNetworkChange();
    return ConnectThrough(std::make_shared<TransferRdt>(sink), ip, port, id);
  }
};

}  // namespace device_link
