// The server side of the WebSocket handshake (RFC 6455). Used by relays and devices.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace base {

struct WebSocketRequest {
  std::string resource;  // the requested path, such as "/index?yoraid=ABC"
  std::string host;
  std::string protocol;
  std::string key;
  std::string version;
};

// Parses the client's handshake request. Returns nullopt if the request is incomplete, or if it
// isn't a request for a WebSocket connection.
std::optional<WebSocketRequest> wsParseHandshake(std::string_view request);

// Returns the HTTP response that accepts the client's request and completes the handshake.
std::string wsGetHandshakeAnswer(const WebSocketRequest& request);

}  // namespace base
