#include "p2p_link/link/tcp_connection.h"

#include <netinet/tcp.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/settings.h"
#include "base/text_format.h"
#include "p2p_link/log.h"

namespace p2p_link {
namespace {

constexpr uint32_t kMessageMagic = 0xFEEFFACE;
constexpr size_t kLargestArrival = 1024 * 1024;
constexpr size_t kMostHead = 1024;  // of the answer to the upgrade
constexpr std::chrono::seconds kSendLimit{5};

constexpr uint8_t kBinary = 0x82;  // whole
enum Opcode { kCloseFrame = 8, kPingFrame = 9, kPongFrame = 10 };

std::string UpgradeRequest(uint32_t key) {
  const base::Settings& settings = base::settings();
  return base::Format(
      "GET /index.html HTTP/1.1\r\nConnection: Upgrade\r\nHost: %s\r\nOrigin: null\r\n"
      "Sec-WebSocket-Extensions: x-webkit-deflate-frame\r\nSec-WebSocket-Key: %s\r\n"
      "Sec-WebSocket-Version: 13\r\nUpgrade: websocket\r\nclientid: %u\r\n\r\n",
      settings.linkRelayHost.c_str(), settings.linkWebSocketKey.c_str(), key);
}

void AppendFrame(std::string& to, std::span<const uint8_t> payload) {
  const auto length = static_cast<uint64_t>(payload.size());
  to += static_cast<char>(kBinary);
  if (length <= 125) {
    to += static_cast<char>(length);
  } else if (length <= 0xFFFF) {
    to += {126, static_cast<char>(length >> 8), static_cast<char>(length)};
  } else {
    to += 127;
    base::AppendBig32(to, length >> 32);
    base::AppendBig32(to, length);
  }
  to.append(payload.begin(), payload.end());
}

}  // namespace

TcpConnection::TcpConnection(base::Socket socket, uint32_t key)
    : socket_(std::move(socket)), key_(key) {
  socklen_t size = sizeof peer_;
  getpeername(fd(), reinterpret_cast<sockaddr*>(&peer_), &size);
  const std::string request = UpgradeRequest(key);
  if (!base::SendAll(fd(), request.data(), request.size(), kSendLimit)) state_ = State::kEnded;
}

bool TcpConnection::Send(std::span<const uint8_t> message) {
  std::string head;
  base::AppendLittle32(head, kMessageMagic);
  base::AppendLittle32(head, static_cast<uint32_t>(message.size()));
  return SendFrames({base::AsBytes(head), message});
}

bool TcpConnection::SendFrames(std::initializer_list<std::span<const uint8_t>> payloads) {
  std::string frames;
  for (const auto& payload : payloads) AppendFrame(frames, payload);
  const std::lock_guard lock(sending_);
  if (hasEnded()) return false;
  if (base::SendAll(fd(), frames.data(), frames.size(), kSendLimit)) return true;
  state_ = State::kEnded;
  return false;
}

void TcpConnection::OnReadable(const Receiver& receiver) {
  constexpr size_t kRoom = 64 * 1024;
  if (buffer_.size() < received_ + kRoom) buffer_.resize(received_ + kRoom);
  const ssize_t size =
      recv(fd(), buffer_.data() + received_, buffer_.size() - received_, MSG_DONTWAIT);
  if (size < 0 && (errno == EAGAIN || errno == EINTR)) return;
  if (size <= 0) {
    state_ = State::kEnded;
    return;
  }
  received_ += size;
  // Devices send a message in several small writes and hold each back until the last is confirmed.
  const int on = 1;
  setsockopt(fd(), IPPROTO_TCP, TCP_QUICKACK, &on, sizeof on);
  size_t used = 0;
  while (!hasEnded()) {
    const size_t step = OnBytes(std::span(buffer_).subspan(used, received_ - used), receiver);
    if (step == 0) break;
    used += step;
  }
  if (used > 0) std::copy(buffer_.begin() + used, buffer_.begin() + received_, buffer_.begin());
  received_ -= used;
}

size_t TcpConnection::OnBytes(std::span<uint8_t> bytes, const Receiver& receiver) {
  return isUpgraded_ ? OnFrame(bytes, receiver) : OnUpgradeAnswer(bytes);
}

// Whatever it says: only the answer to the open request proves the peer.
size_t TcpConnection::OnUpgradeAnswer(std::span<const uint8_t> bytes) {
  constexpr std::string_view kEnd = "\r\n\r\n";
  const auto end = std::ranges::search(bytes, kEnd);
  if (end.empty()) {
    if (bytes.size() > kMostHead) state_ = State::kEnded;
    return 0;
  }
  isUpgraded_ = true;
  SendFrames({base::AsBytes(OpenRequest(key_))});
  return end.end() - bytes.begin();
}

size_t TcpConnection::OnFrame(std::span<uint8_t> bytes, const Receiver& receiver) {
  if (bytes.size() < 2) return 0;
  const bool isMasked = bytes[1] & 0x80;
  uint64_t length = bytes[1] & 0x7F;
  const size_t lengthSize = length == 126 ? 2 : length == 127 ? 8 : 0;
  const size_t headSize = 2 + lengthSize + (isMasked ? 4 : 0);
  if (bytes.size() < headSize) return 0;
  if (lengthSize > 0) {
    length = 0;
    for (size_t i = 0; i < lengthSize; ++i) length = length << 8 | bytes[2 + i];
  }
  if (length > kLargestArrival) {
    linkLog(base::kLogResult, "key:%u frame of %llu bytes is too long", key_,
            static_cast<unsigned long long>(length));
    state_ = State::kEnded;
    return 0;
  }
  if (bytes.size() - headSize < length) return 0;
  const auto payload = bytes.subspan(headSize, length);
  if (isMasked) {
    for (size_t i = 0; i < length; ++i) payload[i] ^= bytes[headSize - 4 + i % 4];
  }
  switch (bytes[0] & 0x0F) {
    case kCloseFrame:
      state_ = State::kEnded;
      break;
    case kPingFrame:
    case kPongFrame:
      break;
    default:
      OnPayload(payload, receiver);
  }
  return headSize + length;
}

void TcpConnection::OnPayload(std::span<const uint8_t> payload, const Receiver& receiver) {
  if (!isOpen()) {
    const bool isAnswer =
        std::ranges::equal(payload, base::AsBytes(base::settings().linkOpenedText));
    state_ = isAnswer ? State::kOpen : State::kEnded;
  } else if (announced_) {
    const bool isWhole = payload.size() == *announced_;
    announced_.reset();
    if (!isWhole) state_ = State::kEnded;
    if (isWhole) receiver(payload, peer_, false);
  } else if (payload.size() == 8 && base::ReadLittle32(payload.data()) == kMessageMagic) {
    announced_ = base::ReadLittle32(payload.data() + 4);
  } else {
    state_ = State::kEnded;
  }
}

}  // namespace p2p_link
