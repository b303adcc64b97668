// SOUP, spoken straight to a device: over TCP, or by its id for devices of the UIDL kit.
#pragma once

#include "device_link/protocol/soup_session.h"

namespace device_link {

class ProtocolSoupOverTcp final : public SoupSession {
 public:
  explicit ProtocolSoupOverTcp(ProtocolSink& sink) : SoupSession(sink) {}
  ~ProtocolSoupOverTcp() override { Close(); }

  const char* ProtoName() const override { return "stcp"; }
  int ConnectToServer(const std::string& ip, uint16_t port, const std::string& id) override;
};

}  // namespace device_link
