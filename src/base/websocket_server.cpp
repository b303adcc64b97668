#include "base/websocket_server.h"

#include <algorithm>

#include "base/digest.h"
#include "base/text_codec.h"
#include "base/text_format.h"

namespace base {
namespace {

// Returns the value of a header, or "" if the request doesn't contain it. "header" must be in lower
// case and begin with a line break, for example "\r\nhost:".
std::string_view GetHeaderValue(std::string_view request, const char* header) {
  const size_t at = ToLowerCase(request).find(header);
  if (at == request.npos) return {};
  request.remove_prefix(at + std::string_view(header).size());
  request = request.substr(0, request.find("\r\n"));
  request.remove_prefix(std::min(request.find_first_not_of(" \t"), request.size()));
  return request.substr(0, request.find_last_not_of(" \t") + 1);
}

}  // namespace

std::optional<WebSocketRequest> wsParseHandshake(std::string_view request) {
  constexpr std::string_view kGet = "GET ";
  const size_t end = request.find("\r\n\r\n");
  const std::string_view line = request.substr(0, request.find("\r\n"));
  const size_t version = line.rfind(" HTTP/1.1");
  if (end == request.npos || !line.starts_with(kGet) || version == line.npos ||
      version <= kGet.size()) {
    return std::nullopt;
  }
  const std::string_view head = request.substr(0, end + 2);
  const bool isUpgrade =
      ToLowerCase(GetHeaderValue(head, "\r\nconnection:")).find("upgrade") != std::string::npos &&
      ToLowerCase(GetHeaderValue(head, "\r\nupgrade:")).starts_with("websocket");
  WebSocketRequest handshake{
      .resource = std::string(line.substr(kGet.size(), version - kGet.size())),
      .host = std::string(GetHeaderValue(head, "\r\nhost:")),
      .protocol = std::string(GetHeaderValue(head, "\r\nsec-websocket-protocol:")),
      .key = std::string(GetHeaderValue(head, "\r\nsec-websocket-key:")),
      .version = std::string(GetHeaderValue(head, "\r\nsec-websocket-version:"))};
  if (!isUpgrade || handshake.host.empty() || handshake.key.empty()) return std::nullopt;
  return handshake;
}

std::string wsGetHandshakeAnswer(const WebSocketRequest& request) {
  const auto digest = Sha1(request.key + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11");
  return "HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n"
         "Sec-WebSocket-Accept: " +
         BASE64_encode({reinterpret_cast<const char*>(digest.data()), digest.size()}) + "\r\n\r\n";
}

}  // namespace base
