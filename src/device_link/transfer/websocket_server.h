// The server's half of a WebSocket connection's beginning (RFC 6455), for relays.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace device_link {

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

}  // namespace device_link
