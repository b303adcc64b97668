// The server's half of a WebSocket connection's beginning (RFC 6455), for relays and devices.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace base {

struct WebSocketRequest {
  std::string resource;  // "/index?yoraid=ABC"
  std::string host;
  std::string protocol;
  std::string key;
  std::string version;
};

// The client's request, up to its empty line. Nothing when it asks for something else.
std::optional<WebSocketRequest> wsParseHandshake(std::string_view request);

// Accepts it.
std::string wsGetHandshakeAnswer(const WebSocketRequest& request);

}  // namespace base
