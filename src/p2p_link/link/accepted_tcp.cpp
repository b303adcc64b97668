#include "p2p_link/link/accepted_tcp.h"

#include "base/settings.h"
#include "base/websocket_server.h"
#include "p2p_link/log.h"

namespace p2p_link {
namespace {

constexpr std::chrono::seconds kOpenTimeout{5};
constexpr size_t kConnectionRequestSize = 20;
constexpr size_t kMaxHttpHeaderSize = 1024;
constexpr std::string_view kEndOfHttpHeader = "\r\n\r\n";
constexpr uint32_t kReservedKey = 0xFFFFFFFF;

// These codes are logged if a connection can't be opened.
enum OpenError { kBadHeader = -1, kNoUpgrade = -4, kNoConnectionRequest = -6 };

// Returns the response to a request for a WebSocket upgrade, or an empty string if the request
// isn't valid.
std::string MakeUpgradeResponse(std::string_view requestHeader) {
  const auto request = base::wsParseHandshake(requestHeader);
  const bool isKnown = request && (request->version.empty() || request->version.starts_with("13"));
  return isKnown ? base::wsGetHandshakeAnswer(*request) : "";
}

}  // namespace

AcceptedTcpConnection::AcceptedTcpConnection(base::Socket socket, OnOpen onOpen)
    : TcpConnection(kAccepts, std::move(socket), 0, {kMaxMessageToDevice, kMaxMessageToClient}),
      onOpen_(std::move(onOpen)),
      openDeadline_(base::Clock::now() + kOpenTimeout) {}

base::Clock::time_point AcceptedTcpConnection::RunDueTasks(base::Clock::time_point now) {
  if (isOpen() || isClosed()) return base::Clock::time_point::max();
  if (now >= openDeadline_) RejectClient(kBadHeader);
  return openDeadline_;
}

void AcceptedTcpConnection::RejectClient(int errorCode) {
  linkLog(base::kLogError, "a connection isn't opened: %d", errorCode);
  CloseNow();
}

size_t AcceptedTcpConnection::ConsumeHandshake(std::span<uint8_t> receivedBytes) {
  if (!hasReadGreeting_) return ConsumeGreeting(receivedBytes);
  std::span<uint8_t> request;
  const size_t used = ConsumeBlock(receivedBytes, kConnectionRequestSize, request);
  if (used == 0 || isClosed()) return 0;
  const std::optional<uint32_t> key = ReadConnectionRequestKey(request);
  if (!key || *key == 0 || *key == kReservedKey) {
    RejectClient(key ? kBadHeader : kNoConnectionRequest);
    return 0;
  }
  key_ = *key;
  onOpen_(*this);
  SetState(State::kOpen);
  SendWithoutHeader(base::settings().linkOpenedText);
  return used;
}

size_t AcceptedTcpConnection::ConsumeGreeting(std::span<uint8_t> receivedBytes) {
  const std::string_view text(reinterpret_cast<const char*>(receivedBytes.data()),
                              receivedBytes.size());
  if (text.size() <= 3) return 0;
  if (!text.starts_with("GET")) {
    // A client that doesn't use WebSocket first sends 20 bytes that have no meaning. Skip them.
    hasReadGreeting_ = text.size() >= kConnectionRequestSize;
    return hasReadGreeting_ ? kConnectionRequestSize : 0;
  }
  const size_t end = text.find(kEndOfHttpHeader);
  if (end == text.npos) {
    if (text.size() > kMaxHttpHeaderSize) RejectClient(kBadHeader);
    return 0;
  }
  const size_t size = end + kEndOfHttpHeader.size();
  const std::string answer = MakeUpgradeResponse(text.substr(0, size));
  if (answer.empty()) {
    RejectClient(kNoUpgrade);
    return 0;
  }
  SendWithoutHeader(answer);
  EnableWebSocketFrames();
  hasReadGreeting_ = true;
  return size;
}

}  // namespace p2p_link
