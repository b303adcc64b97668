#include "device_link/protocol/protocol.h"

#include "device_link/protocol/bubble.h"
#include "device_link/protocol/network_change_listener.h"
#include "device_link/protocol/soup_tcp.h"
#include "device_link/protocol/soup_udp.h"
#include "device_link/protocol/soup_websocket.h"
#include "device_link/transfer/rdt.h"
#include "discovery/retrieve_addr_info.h"

namespace device_link {

std::unique_ptr<Protocol> Protocol::CreateProtocolIns(_enProtocolType type, ProtocolSink& sink) {
  switch (type) {
    case kBubble:
      return std::make_unique<ProtocolBubble>(sink);
    case kHole:
      return std::make_unique<ProtocolHole>(sink);
    case kTurn:
      return std::make_unique<ProtocolTurn>(sink);
    case kSoupOverTcp:
      return std::make_unique<ProtocolSoupOverTcp>(sink);
    case kSoupOverWebSocket:
      return std::make_unique<ProtocolSoupOverWebSocket>(sink);
  }
  return nullptr;
}

int Protocol::ResetTransfer() {
  NetworkChangeListener::NotifyOfNetworkChange();
  TransferRdt::ReopenUdpSocket();
  RetrieveAddrInfo::singleton().ClearCaches();
  return 0;
}

}  // namespace device_link
