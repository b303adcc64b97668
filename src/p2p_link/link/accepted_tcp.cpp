#include "p2p_link/link/accepted_tcp.h"

#include "base/settings.h"
#include "base/websocket_server.h"
#include "p2p_link/log.h"

namespace p2p_link {
namespace {

constexpr std::chrono::seconds kOpenLimit{5};
constexpr size_t kOpenRequestSize = 20;
constexpr size_t kMostHttpHead = 1024;
constexpr std::string_view kEndOfHead = "\r\n\r\n";
constexpr uint32_t kReservedKey = 0xFFFFFFFF;

// Why a connection couldn't be opened.
enum Code { kBadHead = -1, kNoUpgrade = -4, kNoOpenRequest = -6 };

// Returns the response to a WebSocket upgrade, or an empty string if the request isn't a valid
// upgrade.
std::string AnswerUpgrade(std::string_view head) {
  const auto request = base::wsParseHandshake(head);
  const bool isKnown = request && (request->version.empty() || request->version.starts_with("13"));
  return isKnown ? base::wsGetHandshakeAnswer(*request) : "";
}

}  // namespace

AcceptedTcpConnection::AcceptedTcpConnection(base::Socket socket, OnOpen onOpen)
    : TcpConnection(kAccepts, std::move(socket), 0, {kMostForDevices, kMostForClients}),
      onOpen_(std::move(onOpen)),
      limit_(base::Clock::now() + kOpenLimit) {}

base::Clock::time_point AcceptedTcpConnection::Update(base::Clock::time_point now) {
  if (isOpen() || hasEnded()) return base::Clock::time_point::max();
  if (now >= limit_) Refuse(kBadHead);
  return limit_;
}

void AcceptedTcpConnection::Refuse(int code) {
  linkLog(base::kLogError, "a connection isn't opened: %d", code);
  End();
}

size_t AcceptedTcpConnection::OnOpening(std::span<uint8_t> bytes) {
  if (!isGreeted_) return OnGreeting(bytes);
  std::span<uint8_t> request;
  const size_t used = ReadUnit(bytes, kOpenRequestSize, request);
  if (used == 0 || hasEnded()) return 0;
  const std::optional<uint32_t> key = ReadOpenRequest(request);
  if (!key || *key == 0 || *key == kReservedKey) {
    Refuse(key ? kBadHead : kNoOpenRequest);
    return 0;
  }
  key_ = *key;
  onOpen_(*this);
  SetState(State::kOpen);
  SendUnit(base::settings().linkOpenedText);
  return used;
}

size_t AcceptedTcpConnection::OnGreeting(std::span<uint8_t> bytes) {
  const std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  if (text.size() <= 3) return 0;
  if (!text.starts_with("GET")) {
    // Clients that don't use WebSocket first send 20 filler bytes.
    isGreeted_ = text.size() >= kOpenRequestSize;
    return isGreeted_ ? kOpenRequestSize : 0;
  }
  const size_t end = text.find(kEndOfHead);
  if (end == text.npos) {
    if (text.size() > kMostHttpHead) Refuse(kBadHead);
    return 0;
  }
  const size_t size = end + kEndOfHead.size();
  const std::string answer = AnswerUpgrade(text.substr(0, size));
  if (answer.empty()) {
    Refuse(kNoUpgrade);
    return 0;
  }
  SendUnit(answer);
  UseFrames();
  isGreeted_ = true;
  return size;
}

}  // namespace p2p_link
