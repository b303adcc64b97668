// The client side of a WebSocket connection (RFC 6455), without encryption. A frame consists of
// these fields:
//
//   u8   type of the frame, plus 0x80 if this is the last frame of a message
//   u8   length of the payload, plus 0x80 if the frame has a mask
//        length of the payload in 2 or 8 bytes, only if the previous field contains 126 or 127
//        mask, 4 bytes, only if the frame has one
//        payload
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
  std::string host;  // a host name, or an IPv4 or IPv6 address
  uint16_t port = 0;
};

// The result of a handshake. Both members are empty if the handshake has failed.
struct WebSocketHandshake {
  base::Socket socket;                   // the connection to the relay
  std::optional<RelayAddress> redirect;  // another relay that the client must use instead
};

// Connects to a relay and requests a resource, such as "index?yoraid=ABC". The timeout applies to
// each step of the handshake. Returns soon after "stop" has become true.
WebSocketHandshake WebSocketConnect(const RelayAddress& relay, const std::string& resource,
                                    std::chrono::seconds timeout, const std::atomic<bool>& stop);

// Returns a complete frame in the form that a server sends, without a mask.
std::string wsMakeFrame(wsFrameType type, std::span<const uint8_t> payload);
// Returns a complete frame in the form that a client sends, with a mask.
std::string wsMakeFrame2(wsFrameType type, std::span<const uint8_t> payload);

// Waits for the next frame and returns its payload, which is stored in the buffer. The payload is
// empty if the type of the frame isn't supported. Returns nullopt if the connection has ended, or
// if the frame is invalid or too long.
std::optional<std::span<const uint8_t>> WebSocketRecv(const ReceiveAll& receiveAll,
                                                      std::vector<uint8_t>& buffer);

}  // namespace device_link
