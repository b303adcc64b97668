// The client's half of a WebSocket connection (RFC 6455), over plain TCP. A frame:
//
//   0  bit 7: a message ends with it  bits 0 to 3: its type
//   1  bit 7: masked  bits 0 to 6: the length up to 125; 126: it follows in 2 bytes, 127: in 8
//      the mask, 4 bytes, if there is one; the payload
//
// Numbers are big-endian.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/socket.h"
#include "device_link/transfer/transfer.h"

namespace device_link {

enum wsFrameType : uint8_t { kWsText = 1, kWsBinary = 2, kWsClose = 8, kWsPing = 9, kWsPong = 10 };

struct RelayAddress {
  std::string host;  // a name, or an IPv4 or IPv6 address
  uint16_t port = 0;
};

// Has neither when the handshake failed.
struct WebSocketHandshake {
  base::Socket socket;                   // connected
  std::optional<RelayAddress> redirect;  // the relay to go to instead
};

// Asks a relay for a resource, such as "index?yoraid=ABC". Each step gets the limit; ends soon
// after stop has become true.
WebSocketHandshake WebSocketConnect(const RelayAddress& relay, const std::string& resource,
                                    std::chrono::seconds limit, const std::atomic<bool>& stop);

// One frame: of a server, and masked, of a client.
std::string wsMakeFrame(wsFrameType type, std::span<const uint8_t> payload);
std::string wsMakeFrame2(wsFrameType type, std::span<const uint8_t> payload);

// Waits for the next frame and answers its payload, which lies in the buffer; empty for one that
// has none or is of a form not used here, such as a piece of a message. Nothing when the connection
// has ended or something else comes than frames of up to kLongestIncoming.
std::optional<std::span<const uint8_t>> WebSocketRecv(const ReceiveAll& receiveAll,
                                                      std::vector<uint8_t>& buffer);

}  // namespace device_link
