#include "p2p_link/link/tcp_connection.h"

#include <netinet/tcp.h>
#include <sys/socket.h>
#include <sys/uio.h>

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
constexpr size_t kMessageHead = 8;
constexpr size_t kMostHttpHead = 1024;
constexpr size_t kMostWaiting = 1024 * 1024;
constexpr std::chrono::seconds kWaitForRoom{5};

constexpr uint8_t kBinary = 0x82;  // header byte of an unfragmented binary frame
enum Opcode { kCloseFrame = 8, kPingFrame = 9, kPongFrame = 10 };

std::string UpgradeRequest(uint32_t key) {
  const base::Settings& settings = base::settings();
  return base::Format(
      "GET /index.html HTTP/1.1\r\nConnection: Upgrade\r\nHost: %s\r\nOrigin: null\r\n"
      "Sec-WebSocket-Extensions: x-webkit-deflate-frame\r\nSec-WebSocket-Key: %s\r\n"
      "Sec-WebSocket-Version: 13\r\nUpgrade: websocket\r\nclientid: %u\r\n\r\n",
      settings.linkRelayHost.c_str(), settings.linkWebSocketKey.c_str(), key);
}

std::string FrameHead(uint64_t length) {
  std::string head{static_cast<char>(kBinary)};
  if (length <= 125) {
    head += static_cast<char>(length);
  } else if (length <= 0xFFFF) {
    head += {126, static_cast<char>(length >> 8), static_cast<char>(length)};
  } else {
    head += 127;
    base::AppendBig32(head, length >> 32);
    base::AppendBig32(head, length);
  }
  return head;
}

sockaddr_in PeerOf(const base::Socket& socket) {
  sockaddr_in peer{};
  socklen_t size = sizeof peer;
  getpeername(socket.fd(), reinterpret_cast<sockaddr*>(&peer), &size);
  return peer;
}

struct Frame {
  int opcode = 0;
  size_t size = 0;  // including the frame's header; 0 while the frame is incomplete
  uint64_t length = 0;
  std::span<uint8_t> payload;
};

Frame ReadFrame(std::span<uint8_t> bytes) {
  if (bytes.size() < 2) return {};
  const bool isMasked = bytes[1] & 0x80;
  uint64_t length = bytes[1] & 0x7F;
  const size_t lengthSize = length == 126 ? 2 : length == 127 ? 8 : 0;
  const size_t headSize = 2 + lengthSize + (isMasked ? 4 : 0);
  if (bytes.size() < headSize) return {};
  if (lengthSize > 0) {
    length = 0;
    for (size_t i = 0; i < lengthSize; ++i) length = length << 8 | bytes[2 + i];
  }
  if (bytes.size() - headSize < length) return {.length = length};
  const auto payload = bytes.subspan(headSize, length);
  if (isMasked) {
    for (size_t i = 0; i < length; ++i) payload[i] ^= bytes[headSize - 4 + i % 4];
  }
  return {bytes[0] & 0x0F, headSize + length, length, payload};
}

}  // namespace

TcpConnection::TcpConnection(Role role, base::Socket socket, uint32_t key, const Limits& limits)
    : Connection(role, PeerOf(socket), key, limits.message),
      socket_(std::move(socket)),
      largestArrival_(limits.arrival) {}

// --- Sending

bool TcpConnection::HasRoom() {
  const std::lock_guard lock(mutex_);
  return waiting_.size() < kMostWaiting;
}

bool TcpConnection::WaitForRoom() {
  std::unique_lock lock(mutex_);
  return room_.wait_for(lock, kWaitForRoom,
                        [this] { return hasEnded() || waiting_.size() < kMostWaiting; });
}

bool TcpConnection::Send(std::span<const uint8_t> message) {
  std::string head = hasFrames_ ? FrameHead(kMessageHead) : "";
  base::AppendLittle32(head, kMessageMagic);
  base::AppendLittle32(head, static_cast<uint32_t>(message.size()));
  if (hasFrames_) head += FrameHead(message.size());
  return Write({base::AsBytes(head), message});
}

void TcpConnection::SendUnit(std::string_view unit) {
  const std::string head = hasFrames_ ? FrameHead(unit.size()) : "";
  Write({base::AsBytes(head), base::AsBytes(unit)});
}

bool TcpConnection::Write(std::initializer_list<std::span<const uint8_t>> parts) {
  const std::lock_guard lock(mutex_);
  if (hasEnded()) return false;
  size_t sent = 0;
  if (waiting_.empty()) {
    std::vector<iovec> pieces;
    for (const auto& part : parts) {
      pieces.push_back({const_cast<uint8_t*>(part.data()), part.size()});
    }
    const msghdr message{.msg_iov = pieces.data(), .msg_iovlen = pieces.size()};
    const ssize_t result = sendmsg(fd(), &message, MSG_DONTWAIT | MSG_NOSIGNAL);
    if (result < 0 && errno != EAGAIN && errno != EINTR) {
      SetState(State::kEnded);
      room_.notify_all();
      return false;
    }
    sent = std::max<ssize_t>(result, 0);
  }
  for (const auto& part : parts) {
    const auto rest = part.subspan(std::min(sent, part.size()));
    sent -= part.size() - rest.size();
    waiting_.append(rest.begin(), rest.end());
  }
  return true;
}

void TcpConnection::OnWritable() {
  const std::lock_guard lock(mutex_);
  const ssize_t sent = send(fd(), waiting_.data(), waiting_.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
  if (sent > 0) waiting_.erase(0, sent);
  EndSending();
  if (sent < 0 && errno != EAGAIN && errno != EINTR) SetState(State::kEnded);
  room_.notify_all();
}

bool TcpConnection::IsAllSent() {
  const std::lock_guard lock(mutex_);
  return waiting_.empty();  // the system sends the data that it has already accepted
}

void TcpConnection::End() {
  {
    const std::lock_guard lock(mutex_);
    SetState(State::kEnded);
  }
  room_.notify_all();
}

// Unless the peer has closed the link, shuts down only the sending direction. The peer then closes
// the connection after it has received everything. Relays would otherwise keep the connection open.
void TcpConnection::Leave(bool peerHasLeft) {
  if (peerHasLeft) return End();
  const std::lock_guard lock(mutex_);
  isLast_ = true;
  EndSending();
}

void TcpConnection::EndSending() {
  if (isLast_ && waiting_.empty()) shutdown(fd(), SHUT_WR);
}

// --- Receiving

void TcpConnection::OnReadable(const Receiver& receiver) {
  constexpr size_t kRoom = 64 * 1024;
  if (buffer_.size() < received_ + kRoom) buffer_.resize(received_ + kRoom);
  const ssize_t size =
      recv(fd(), buffer_.data() + received_, buffer_.size() - received_, MSG_DONTWAIT);
  if (size < 0 && (errno == EAGAIN || errno == EINTR)) return;
  if (size <= 0) return End();
  lastArrival_ = base::Clock::now();
  received_ += size;
  // Some devices send a message in several small parts, and wait for the acknowledgement of each
  // part before they send the next one. So acknowledge immediately.
  const int on = 1;
  setsockopt(fd(), IPPROTO_TCP, TCP_QUICKACK, &on, sizeof on);
  size_t used = 0;
  while (!hasEnded()) {
    const auto bytes = std::span(buffer_).subspan(used, received_ - used);
    size_t step = MeasurePing(bytes);
    if (step == 0) step = isOpen() ? OnMessage(bytes, receiver) : OnOpening(bytes);
    if (step == 0) break;
    used += step;
  }
  if (used > 0) std::copy(buffer_.begin() + used, buffer_.begin() + received_, buffer_.begin());
  received_ -= used;
}

size_t TcpConnection::MeasurePing(std::span<uint8_t> bytes) const {
  if (!hasFrames_ || bytes.empty()) return 0;
  const int opcode = bytes[0] & 0x0F;
  return opcode == kPingFrame || opcode == kPongFrame ? ReadFrame(bytes).size : 0;
}

size_t TcpConnection::ReadUnit(std::span<uint8_t> bytes, size_t size, std::span<uint8_t>& unit) {
  if (!hasFrames_) {
    if (bytes.size() < size) return 0;
    unit = bytes.first(size);
    return size;
  }
  const Frame frame = ReadFrame(bytes);
  if (frame.length > largestArrival_ || frame.opcode == kCloseFrame) End();
  if (frame.size == 0 || hasEnded()) return 0;
  unit = frame.payload;
  if (unit.size() != size) End();
  return frame.size;
}

size_t TcpConnection::OnMessage(std::span<uint8_t> bytes, const Receiver& receiver) {
  std::span<uint8_t> unit;
  const size_t used = ReadUnit(bytes, announced_.value_or(kMessageHead), unit);
  if (used == 0 || hasEnded()) return 0;
  if (announced_) {
    announced_.reset();
    receiver(unit, peer_, this);
    return used;
  }
  announced_ = base::ReadLittle32(unit.data() + 4);
  const bool isSound = base::ReadLittle32(unit.data()) == kMessageMagic && *announced_ > 0;
  if (!isSound || *announced_ > largestArrival_) {
    linkLog(base::kLogError, "key:%u what came is no message", key());
    End();
  }
  return used;
}

// --- Connections that this side opens

OpeningTcpConnection::OpeningTcpConnection(base::Socket socket, uint32_t key)
    : TcpConnection(kOpens, std::move(socket), key, {kMostForClients, kMostForDevices}) {
  Write({base::AsBytes(UpgradeRequest(key))});
}

size_t OpeningTcpConnection::OnOpening(std::span<uint8_t> bytes) {
  if (!isUpgraded_) {
    // The content of the HTTP response doesn't matter. Only the answer to the open request shows
    // that the peer accepts the connection.
    constexpr std::string_view kEnd = "\r\n\r\n";
    const auto end = std::ranges::search(bytes, kEnd);
    if (end.empty()) {
      if (bytes.size() > kMostHttpHead) End();
      return 0;
    }
    isUpgraded_ = true;
    UseFrames();
    SendUnit(OpenRequest(key()));
    return end.end() - bytes.begin();
  }
  const std::string& opened = base::settings().linkOpenedText;
  std::span<uint8_t> answer;
  const size_t used = ReadUnit(bytes, opened.size(), answer);
  if (used == 0 || hasEnded()) return 0;
  if (std::ranges::equal(answer, base::AsBytes(opened))) {
    SetState(State::kOpen);
  } else {
    End();
  }
  return used;
}

}  // namespace p2p_link
