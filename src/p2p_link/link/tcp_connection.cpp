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
constexpr size_t kMessageHeaderSize = 8;
constexpr size_t kMaxHttpHeaderSize = 1024;
constexpr size_t kMaxSendQueueSize = 1024 * 1024;
constexpr std::chrono::seconds kSendQueueTimeout{5};

constexpr uint8_t kBinaryFrame = 0x82;  // first byte of a frame with binary data
enum Opcode { kCloseFrame = 8, kPingFrame = 9, kPongFrame = 10 };

std::string MakeUpgradeRequest(uint32_t key) {
  const base::Settings& settings = base::settings();
  return base::Format(
      "GET /index.html HTTP/1.1\r\nConnection: Upgrade\r\nHost: %s\r\nOrigin: null\r\n"
      "Sec-WebSocket-Extensions: x-webkit-deflate-frame\r\nSec-WebSocket-Key: %s\r\n"
      "Sec-WebSocket-Version: 13\r\nUpgrade: websocket\r\nclientid: %u\r\n\r\n",
      settings.linkRelayHost.c_str(), settings.linkWebSocketKey.c_str(), key);
}

std::string MakeFrameHeader(uint64_t length) {
  std::string head{static_cast<char>(kBinaryFrame)};
  if (length <= 125) {
    head += static_cast<char>(length);
  } else if (length <= 0xFFFF) {
    head += {126, static_cast<char>(length >> 8), static_cast<char>(length)};
  } else {
    head += 127;
    base::AppendBigEndian32(head, length >> 32);
    base::AppendBigEndian32(head, length);
  }
  return head;
}

sockaddr_in RemoteAddress(const base::Socket& socket) {
  sockaddr_in peer{};
  socklen_t size = sizeof peer;
  getpeername(socket.fd(), reinterpret_cast<sockaddr*>(&peer), &size);
  return peer;
}

struct Frame {
  int opcode = 0;
  size_t frameSize = 0;  // including the frame's header; 0 while the frame is incomplete
  uint64_t payloadSize = 0;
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
  if (bytes.size() - headSize < length) return {.payloadSize = length};
  const auto payload = bytes.subspan(headSize, length);
  if (isMasked) {
    for (size_t i = 0; i < length; ++i) payload[i] ^= bytes[headSize - 4 + i % 4];
  }
  return {bytes[0] & 0x0F, headSize + length, length, payload};
}

}  // namespace

TcpConnection::TcpConnection(Role role, base::Socket socket, uint32_t key, const SizeLimits& limits)
    : Connection(role, RemoteAddress(socket), key, limits.maxSentSize),
      socket_(std::move(socket)),
      maxReceivedMessage_(limits.maxReceivedSize) {}

// --- Sending

bool TcpConnection::HasSendQueueSpace() {
  const std::lock_guard lock(mutex_);
  return sendQueue_.size() < kMaxSendQueueSize;
}

bool TcpConnection::WaitForSendQueueSpace() {
  std::unique_lock lock(mutex_);
  return sendQueueChanged_.wait_for(lock, kSendQueueTimeout, [this] {
    return isClosed() || sendQueue_.size() < kMaxSendQueueSize;
  });
}

bool TcpConnection::Send(std::span<const uint8_t> message) {
  std::string head = usesWebSocketFrames_ ? MakeFrameHeader(kMessageHeaderSize) : "";
  base::AppendLittleEndian32(head, kMessageMagic);
  base::AppendLittleEndian32(head, static_cast<uint32_t>(message.size()));
  if (usesWebSocketFrames_) head += MakeFrameHeader(message.size());
  return Write({base::AsBytes(head), message});
}

void TcpConnection::SendWithoutHeader(std::string_view data) {
  const std::string head = usesWebSocketFrames_ ? MakeFrameHeader(data.size()) : "";
  Write({base::AsBytes(head), base::AsBytes(data)});
}

bool TcpConnection::Write(std::initializer_list<std::span<const uint8_t>> parts) {
  const std::lock_guard lock(mutex_);
  if (isClosed()) return false;
  size_t sent = 0;
  if (sendQueue_.empty()) {
    std::vector<iovec> pieces;
    for (const auto& part : parts) {
      pieces.push_back({const_cast<uint8_t*>(part.data()), part.size()});
    }
    const msghdr message{.msg_iov = pieces.data(), .msg_iovlen = pieces.size()};
    const ssize_t result = sendmsg(fd(), &message, MSG_DONTWAIT | MSG_NOSIGNAL);
    if (result < 0 && errno != EAGAIN && errno != EINTR) {
      SetState(State::kClosed);
      sendQueueChanged_.notify_all();
      return false;
    }
    sent = std::max<ssize_t>(result, 0);
  }
  for (const auto& part : parts) {
    const auto rest = part.subspan(std::min(sent, part.size()));
    sent -= part.size() - rest.size();
    sendQueue_.append(rest.begin(), rest.end());
  }
  return true;
}

void TcpConnection::OnWritable() {
  const std::lock_guard lock(mutex_);
  const ssize_t sent =
      send(fd(), sendQueue_.data(), sendQueue_.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
  if (sent > 0) sendQueue_.erase(0, sent);
  ShutDownIfAllSent();
  if (sent < 0 && errno != EAGAIN && errno != EINTR) SetState(State::kClosed);
  sendQueueChanged_.notify_all();
}

bool TcpConnection::HasSentEverything() {
  const std::lock_guard lock(mutex_);
  return sendQueue_.empty();  // data that the system has accepted counts as sent
}

void TcpConnection::CloseNow() {
  {
    const std::lock_guard lock(mutex_);
    SetState(State::kClosed);
  }
  sendQueueChanged_.notify_all();
}

// If the peer hasn't closed the link, only shuts down the sending direction of the socket. The peer
// then closes the connection when it has received everything. Without the shutdown, relays would
// keep the connection open.
void TcpConnection::CloseGracefully(bool hasPeerClosedLink) {
  if (hasPeerClosedLink) return CloseNow();
  const std::lock_guard lock(mutex_);
  closesWhenSent_ = true;
  ShutDownIfAllSent();
}

void TcpConnection::ShutDownIfAllSent() {
  if (closesWhenSent_ && sendQueue_.empty()) shutdown(fd(), SHUT_WR);
}

// --- Receiving

void TcpConnection::OnReadable(const MessageHandler& handler) {
  constexpr size_t kReadSize = 64 * 1024;
  if (receiveBuffer_.size() < receivedSize_ + kReadSize)
    receiveBuffer_.resize(receivedSize_ + kReadSize);
  const ssize_t size = recv(fd(), receiveBuffer_.data() + receivedSize_,
                            receiveBuffer_.size() - receivedSize_, MSG_DONTWAIT);
  if (size < 0 && (errno == EAGAIN || errno == EINTR)) return;
  if (size <= 0) return CloseNow();
  lastReceiveTime_ = base::Clock::now();
  receivedSize_ += size;
  // Some devices send a message in several small parts, and wait for an acknowledgement after each
  // part. So acknowledge received data immediately.
  const int on = 1;
  setsockopt(fd(), IPPROTO_TCP, TCP_QUICKACK, &on, sizeof on);
  size_t used = 0;
  while (!isClosed()) {
    const auto bytes = std::span(receiveBuffer_).subspan(used, receivedSize_ - used);
    size_t step = GetPingFrameSize(bytes);
    if (step == 0) step = isOpen() ? ConsumeMessage(bytes, handler) : ConsumeHandshake(bytes);
    if (step == 0) break;
    used += step;
  }
  if (used > 0)
    std::copy(receiveBuffer_.begin() + used, receiveBuffer_.begin() + receivedSize_,
              receiveBuffer_.begin());
  receivedSize_ -= used;
}

size_t TcpConnection::GetPingFrameSize(std::span<uint8_t> bytes) const {
  if (!usesWebSocketFrames_ || bytes.empty()) return 0;
  const int opcode = bytes[0] & 0x0F;
  return opcode == kPingFrame || opcode == kPongFrame ? ReadFrame(bytes).frameSize : 0;
}

size_t TcpConnection::ConsumeBlock(std::span<uint8_t> bytes, size_t size,
                                   std::span<uint8_t>& block) {
  if (!usesWebSocketFrames_) {
    if (bytes.size() < size) return 0;
    block = bytes.first(size);
    return size;
  }
  const Frame frame = ReadFrame(bytes);
  if (frame.payloadSize > maxReceivedMessage_ || frame.opcode == kCloseFrame) CloseNow();
  if (frame.frameSize == 0 || isClosed()) return 0;
  block = frame.payload;
  if (block.size() != size) CloseNow();
  return frame.frameSize;
}

size_t TcpConnection::ConsumeMessage(std::span<uint8_t> bytes, const MessageHandler& handler) {
  std::span<uint8_t> block;
  const size_t used = ConsumeBlock(bytes, nextMessageSize_.value_or(kMessageHeaderSize), block);
  if (used == 0 || isClosed()) return 0;
  if (nextMessageSize_) {
    nextMessageSize_.reset();
    handler(block, peer_, this);
    return used;
  }
  nextMessageSize_ = base::ReadLittleEndian32(block.data() + 4);
  const bool isValid =
      base::ReadLittleEndian32(block.data()) == kMessageMagic && *nextMessageSize_ > 0;
  if (!isValid || *nextMessageSize_ > maxReceivedMessage_) {
    linkLog(base::kLogError, "key:%u what came is no message", connectionKey());
    CloseNow();
  }
  return used;
}

// --- Connections that this side opens

OpeningTcpConnection::OpeningTcpConnection(base::Socket socket, uint32_t key)
    : TcpConnection(kOpens, std::move(socket), key, {kMaxMessageToClient, kMaxMessageToDevice}) {
  Write({base::AsBytes(MakeUpgradeRequest(key))});
}

size_t OpeningTcpConnection::ConsumeHandshake(std::span<uint8_t> receivedBytes) {
  if (!isUpgraded_) {
    // Ignore the content of the HTTP response. The peer accepts the connection only when it answers
    // the connection request, which is sent next.
    constexpr std::string_view kEnd = "\r\n\r\n";
    const auto end = std::ranges::search(receivedBytes, kEnd);
    if (end.empty()) {
      if (receivedBytes.size() > kMaxHttpHeaderSize) CloseNow();
      return 0;
    }
    isUpgraded_ = true;
    EnableWebSocketFrames();
    SendWithoutHeader(MakeConnectionRequest(connectionKey()));
    return end.end() - receivedBytes.begin();
  }
  const std::string& opened = base::settings().linkOpenedText;
  std::span<uint8_t> answer;
  const size_t used = ConsumeBlock(receivedBytes, opened.size(), answer);
  if (used == 0 || isClosed()) return 0;
  if (std::ranges::equal(answer, base::AsBytes(opened))) {
    SetState(State::kOpen);
  } else {
    CloseNow();
  }
  return used;
}

}  // namespace p2p_link
