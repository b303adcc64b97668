#include "p2p_link/link/udp_connection.h"

#include <sys/socket.h>

#include <algorithm>

#include "base/bytes.h"
#include "base/settings.h"

namespace p2p_link {
namespace {

using base::Clock;

// While more fragments than this are queued, threads that want to send have to wait.
constexpr size_t kMaxQueuedFragments = 5120;
constexpr std::chrono::seconds kSendQueueTimeout{5};
constexpr std::chrono::seconds kOpenTimeout{3};
// A connection that the peer has opened is closed after this time without data.
constexpr std::chrono::seconds kIdleTimeout{21};

// A peer could forge its address, so that this side sends data to another host. So until the
// address is validated, this side sends at most three times as many bytes as it has received. After
// kMaxUnvalidatedBytes received bytes, it closes the connection.
constexpr size_t kMaxAmplification = 3;
constexpr size_t kMaxUnvalidatedBytes = 16'384;

// How many fragments can be in flight. Devices have small receive buffers, and clients have large
// ones.
constexpr size_t kMaxInFlightToDevice = 128;
constexpr size_t kMaxInFlightToClient = 5120;

bool IsEqual(std::span<const uint8_t> message, std::string_view text) {
  return std::ranges::equal(message, base::AsBytes(text));
}

}  // namespace

UdpConnection::UdpConnection(int socket, uint32_t key, const sockaddr_in& peer, Role role)
    : Connection(role, peer, key, role == kOpens ? kMaxMessageToDevice : Arq::kMaxMessageSize),
      arq_(
          key,
          [this, socket](std::string_view datagram) {
            if (!arq_.isPeerValidated()) {
              if (sentBytes_ + datagram.size() > kMaxAmplification * receivedBytes_) return;
              sentBytes_ += datagram.size();
            }
            sendto(socket, datagram.data(), datagram.size(), MSG_DONTWAIT,
                   reinterpret_cast<const sockaddr*>(&peer_), sizeof peer_);
          },
          role == kOpens ? kMaxInFlightToDevice : kMaxInFlightToClient) {
  if (role == kOpens) {
    arq_.Send(base::AsBytes(MakeConnectionRequest(key)));
  } else {
    arq_.RequirePeerValidation();
  }
}

bool UdpConnection::HasSendQueueSpace() {
  const std::lock_guard lock(mutex_);
  return arq_.queuedFragments() <= kMaxQueuedFragments;
}

bool UdpConnection::WaitForSendQueueSpace() {
  std::unique_lock lock(mutex_);
  return sendQueueChanged_.wait_for(lock, kSendQueueTimeout, [this] {
    return isClosed() || arq_.queuedFragments() <= kMaxQueuedFragments;
  });
}

bool UdpConnection::Send(std::span<const uint8_t> message) {
  const std::lock_guard lock(mutex_);
  if (isClosed()) return false;
  arq_.Send(message);
  return true;
}

bool UdpConnection::HasSentEverything() {
  const std::lock_guard lock(mutex_);
  return arq_.unacknowledgedFragments() == 0;
}

void UdpConnection::CloseGracefully(bool hasPeerClosedLink) {
  const std::lock_guard lock(mutex_);
  closesWhenSent_ = true;
  if (!hasPeerClosedLink) return;
  arq_.SendAcknowledgements();  // the peer waits for the acknowledgement of its close message
  CloseNow();
  sendQueueChanged_.notify_all();
}

// Returns whether the client opens a new connection with the same address and key. During the first
// three seconds, returns false, because the datagram may be a late copy of the first request.
bool UdpConnection::StartsNextConversation(std::span<const uint8_t> datagram) const {
  return role_ == kAccepts && Clock::now() >= start_ + kOpenTimeout &&
         Arq::IsFirstDatagram(datagram) &&
         ReadConnectionRequestKey(datagram.subspan(Arq::kHeaderSize));
}

bool UdpConnection::TryHandleDatagram(std::span<const uint8_t> datagram, const sockaddr_in& from) {
  if (datagram.size() < Arq::kHeaderSize || base::ReadLittleEndian32(datagram.data()) != key_ ||
      from.sin_addr.s_addr != peer_.sin_addr.s_addr || from.sin_port != peer_.sin_port ||
      isClosed() || StartsNextConversation(datagram)) {
    return false;
  }
  const std::lock_guard lock(mutex_);
  const auto now = Clock::now();
  receivedBytes_ += datagram.size();
  arq_.ReceiveDatagram(datagram, now);
  if (arq_.isPeerValidated()) {
    lastReceiveTime_ = now;
    // The validation shows that the peer has received the answer to its connection request.
    if (role_ == kAccepts) SetState(State::kOpen);
  } else if (receivedBytes_ > kMaxUnvalidatedBytes) {
    CloseNow();
  }
  sendQueueChanged_.notify_all();
  return true;
}

void UdpConnection::DeliverMessages(const MessageHandler& handler) {
  std::unique_lock lock(mutex_);
  // Until the peer's address is validated, handle only its connection request.
  while (arq_.isPeerValidated() || !isConnectionRequestAnswered_) {
    const auto message = arq_.TakeNextMessage();
    if (!message) return;
    lock.unlock();
    HandleMessage(*message, handler);
    lock.lock();
  }
}

void UdpConnection::HandleMessage(std::span<const uint8_t> message, const MessageHandler& handler) {
  const base::Settings& settings = base::settings();
  if (role_ == kAccepts && message.size() > kMaxMessageToDevice) {
    CloseNow();
  } else if (role_ == kAccepts && ReadConnectionRequestKey(message)) {
    isConnectionRequestAnswered_ = true;
    // Also answer repeated connection requests. But if the peer doesn't read the answers, stop when
    // the send queue is full.
    if (HasSendQueueSpace()) Send(base::AsBytes(settings.linkOpenedText));
  } else if (IsEqual(message, settings.linkOpenedText)) {
    if (role_ == kAccepts || isClosed()) return;
    const std::lock_guard lock(mutex_);
    arq_.SendAcknowledgements();  // devices ignore all data until they receive this
    SetState(State::kOpen);
  } else if (IsEqual(message, settings.linkCloseText)) {
    SetCloseReason(kClosedByPeer);
    CloseNow();
    sendQueueChanged_.notify_all();
  } else if (isOpen()) {
    handler(message, peer_, this);
  }
}

Clock::time_point UdpConnection::RunDueTasks(Clock::time_point now) {
  const std::lock_guard lock(mutex_);
  const auto next = arq_.SendDueDatagrams(now);
  if (closesWhenSent_ && arq_.unacknowledgedFragments() == 0) {
    CloseNow();
    return now;
  }
  if (role_ == kOpens) return next;
  if (now >= lastReceiveTime() + kIdleTimeout) {
    SetCloseReason(kTimedOut);
    CloseNow();
  }
  return std::min(next, lastReceiveTime() + kIdleTimeout);
}

}  // namespace p2p_link
