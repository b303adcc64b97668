#include "device_link/transfer/websocket_client.h"

#include <sys/socket.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <cstdlib>
#include <string_view>
#include <utility>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/log.h"
#include "base/text_format.h"
#include "device_link/device_types.h"

namespace device_link {
namespace {

using base::Clock;
using base::deviceLog;
using base::kLogDetail;
using base::kLogResult;

// The key doesn't protect anything: relays accept any key, and the client doesn't check the relay's
// answer to the key.
constexpr char kHandshakeKey[] = "dGhlIHNhbXBsZSBub25jZQ==";

std::string MakeHandshakeRequest(const RelayAddress& relay, const std::string& resource) {
  const bool isIpv6 = relay.host.find(':') != relay.host.npos;
  return base::Format(
      "GET /%s HTTP/1.1\r\nHost: %s:%u\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n"
      "Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: %s\r\n\r\n",
      resource.c_str(), (isIpv6 ? "[" + relay.host + "]" : relay.host).c_str(), relay.port,
      kHandshakeKey);
}

// Reads the response up to the empty line after its headers. Doesn't read any further, because
// frames can follow immediately. Returns an empty string if the response is too long or doesn't
// arrive in time.
std::string ReadHandshakeResponse(int fd, Clock::time_point deadline,
                                  const std::atomic<bool>& stop) {
  constexpr base::milliseconds kCheckInterval{50};
  constexpr size_t kMaxSize = 4096;
  std::string response;
  while (!response.ends_with("\r\n\r\n")) {
    if (stop || Clock::now() >= deadline || response.size() == kMaxSize) return {};
    if (!base::WaitUntilReadable(fd, kCheckInterval)) continue;
    char next = 0;
    if (recv(fd, &next, 1, 0) != 1) return {};
    response += next;
  }
  return response;
}

// Returns the value that follows a name such as "type:".
std::string_view GetValue(std::string_view response, std::string_view name) {
  const size_t at = response.find(name);
  if (at == response.npos) return {};
  response.remove_prefix(at + name.size());
  response.remove_prefix(std::min(response.find_first_not_of(" \t"), response.size()));
  return response.substr(0, response.find_first_of(" \t\r\n"));
}

std::optional<RelayAddress> parseRedirectInfo(std::string_view response) {
  RelayAddress relay{.host = std::string(GetValue(response, "turnserver-ip:"))};
  const std::string_view port = GetValue(response, "turnserver-port:");
  std::from_chars(port.data(), port.data() + port.size(), relay.port);
  if (relay.host.empty() || relay.port == 0) return std::nullopt;
  return relay;
}

std::string MakeFrameHeader(wsFrameType type, uint64_t length, bool isMasked) {
  constexpr int kFinalFragment = 0x80;
  const int mask = isMasked ? 0x80 : 0;
  std::string head(1, static_cast<char>(kFinalFragment | type));
  if (length <= 125) {
    head += static_cast<char>(mask | static_cast<int>(length));
  } else if (length <= 0xFFFF) {
    head += static_cast<char>(mask | 126);
    base::AppendBigEndian16(head, static_cast<uint16_t>(length));
  } else {
    head += static_cast<char>(mask | 127);
    base::AppendBigEndian32(head, static_cast<uint32_t>(length >> 32));
    base::AppendBigEndian32(head, static_cast<uint32_t>(length));
  }
  return head;
}

}  // namespace

WebSocketHandshake WebSocketConnect(const RelayAddress& relay, const std::string& resource,
                                    std::chrono::seconds timeout, const std::atomic<bool>& stop) {
  base::Socket socket = base::ConnectTcp(relay.host, relay.port, timeout, &stop);
  const std::string request = MakeHandshakeRequest(relay, resource);
  std::string response;
  if (socket && base::SendAll(socket.fd(), request.data(), request.size(), timeout)) {
    response = ReadHandshakeResponse(socket.fd(), Clock::now() + timeout, stop);
  }
  constexpr int kSwitchingProtocols = 101;
  const int status = std::atoi(response.c_str() + std::min(response.find(' '), response.size()));
  if (status != kSwitchingProtocols) {
    deviceLog(kLogResult, "websocket connect to [%s:%u] failed: %s, status %d", relay.host.c_str(),
              relay.port, socket ? "refused or no answer" : "can't be reached", status);
    return {};
  }
  const auto redirect = parseRedirectInfo(response);
  const std::string_view type = GetValue(response, "type:");
  if (redirect && type == "tcp") return {.socket = {}, .redirect = redirect};
  if (redirect && type == "rux") {
    deviceLog(kLogResult, "websocket connect: redirect to >> rux: not available");
    return {};
  }
  return {.socket = std::move(socket), .redirect = {}};
}

std::string wsMakeFrame(wsFrameType type, std::span<const uint8_t> payload) {
  return MakeFrameHeader(type, payload.size(), false).append(payload.begin(), payload.end());
}

std::string wsMakeFrame2(wsFrameType type, std::span<const uint8_t> payload) {
  // The size of the mask in bytes. All bytes of the mask are 0, so the payload stays unchanged.
  constexpr size_t kMask = 4;
  return MakeFrameHeader(type, payload.size(), true)
      .append(kMask, '\0')
      .append(payload.begin(), payload.end());
}

std::optional<std::span<const uint8_t>> WebSocketRecv(const ReceiveAll& receiveAll,
                                                      std::vector<uint8_t>& buffer) {
  std::array<uint8_t, 14> head;
  if (!receiveAll(std::span(head).first(2))) return std::nullopt;
  if (head[0] == 'H' && head[1] == 'T') {
    deviceLog(kLogDetail, "websocket: HTTP comes instead of frames");
    return std::nullopt;
  }
  const bool isMasked = head[1] & 0x80;
  uint64_t length = head[1] & 0x7F;
  const size_t lengthSize = length == 126 ? 2 : length == 127 ? 8 : 0;
  const size_t headSize = 2 + lengthSize + (isMasked ? 4 : 0);
  if (!receiveAll(std::span(head).first(headSize).subspan(2))) return std::nullopt;
  if (lengthSize > 0) {
    length = 0;
    for (size_t i = 0; i < lengthSize; ++i) length = length << 8 | head[2 + i];
  }
  if (length > kMaxIncomingMessageSize) {
    deviceLog(kLogDetail, "TransferWebSocket: bufSz is smaller than %llu Bytes!",
              static_cast<unsigned long long>(length));
    return std::nullopt;
  }

  if (buffer.size() < length) buffer.resize(length);
  const auto payload = std::span(buffer).first(length);
  if (!receiveAll(payload)) return std::nullopt;
  if (isMasked) {
    for (size_t i = 0; i < length; ++i) payload[i] ^= head[headSize - 4 + i % 4];
  }
  // None of the cases matches if the frame is a fragment or has reserved bits set.
  switch (head[0] ^ 0x80) {
    case kWsText:
    case kWsBinary:
    case kWsClose:
    case kWsPing:
    case kWsPong:
      return payload;
  }
  deviceLog(kLogDetail, "websocket: frame of an unknown form (%02x) skipped", head[0]);
  return payload.first(0);
}

}  // namespace device_link
