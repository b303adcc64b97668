#include "device_link/protocol/protocol.h"

#include "base/log.h"
#include "device_link/protocol/bubble.h"
#include "device_link/protocol/soup_tcp.h"
#include "device_link/protocol/soup_websocket.h"
#include "device_link/protocol/unavailable.h"

namespace device_link {

int UnavailableProtocol::ConnectToServer(const std::string&, uint16_t, const std::string&) {
  base::deviceLog(base::kLogResult, "%s connect: not available", name_);
  return -1;
}

std::unique_ptr<Protocol> Protocol::CreateProtocolIns(_enProtocolType type, ProtocolSink& sink) {
  switch (type) {
    case kBubble:
      return std::make_unique<ProtocolBubble>(sink);
    case kHole:
      return std::make_unique<UnavailableProtocol>("hole");
    case kTurn:
      return std::make_unique<UnavailableProtocol>("turn");
    case kSoupOverTcp:
      return std::make_unique<ProtocolSoupOverTcp>(sink);
    case kSoupOverWebSocket:
      return std::make_unique<ProtocolSoupOverWebSocket>(sink);
  }
  return nullptr;
}

int Protocol::ResetTransfer() {
  return 0;
}

}  // namespace device_link
