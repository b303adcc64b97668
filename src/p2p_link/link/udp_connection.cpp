#include "p2p_link/link/udp_connection.h"

#include <sys/socket.h>

#include <algorithm>

#include "base/bytes.h"
#include "base/settings.h"

namespace p2p_link {
namespace {

using base::Clock;

constexpr size_t kMostQueued = 5120;  // pieces, before a sender waits
constexpr std::chrono::seconds kWaitForRoom{5};
constexpr std::chrono::seconds kOpenLimit{3};
constexpr std::chrono::seconds kLongestSilence{21};  // of a peer that has opened the connection

// Somebody may send under another one's address, who gets no more than this for each byte.
constexpr size_t kMostForEach = 3;
constexpr size_t kMostOfUnreal = 16'384;

// What may be on its way at once: a device's socket holds no more, but a client's does.
constexpr size_t kMostTowardsDevices = 128;
constexpr size_t kMostTowardsClients = 5120;

bool IsEqual(std::span<const uint8_t> message, std::string_view text) {
  return std::ranges::equal(message, base::AsBytes(text));
}

}  // namespace

UdpConnection::UdpConnection(int socket, uint32_t key, const sockaddr_in& peer, Role role)
    : Connection(role, peer, key, role == kOpens ? kMostForDevices : Arq::kLargestMessage),
      arq_(
          key,
          [this, socket](std::string_view datagram) {
            if (!arq_.isPeerReal()) {
              if (sent_ + datagram.size() > kMostForEach * received_) return;
              sent_ += datagram.size();
            }
            sendto(socket, datagram.data(), datagram.size(), MSG_DONTWAIT,
                   reinterpret_cast<const sockaddr*>(&peer_), sizeof peer_);
          },
          role == kOpens ? kMostTowardsDevices : kMostTowardsClients) {
  if (role == kOpens) {
    arq_.Send(base::AsBytes(OpenRequest(key)));
  } else {
    arq_.DoubtPeer();
  }
}

bool UdpConnection::HasRoom() {
  const std::lock_guard lock(mutex_);
  return arq_.queued() <= kMostQueued;
}

bool UdpConnection::WaitForRoom() {
  std::unique_lock lock(mutex_);
  return room_.wait_for(lock, kWaitForRoom,
                        [this] { return hasEnded() || arq_.queued() <= kMostQueued; });
}

bool UdpConnection::Send(std::span<const uint8_t> message) {
  const std::lock_guard lock(mutex_);
  if (hasEnded()) return false;
  arq_.Send(message);
  return true;
}

bool UdpConnection::IsAllSent() {
  const std::lock_guard lock(mutex_);
  return arq_.unconfirmed() == 0;
}

void UdpConnection::Leave(bool peerHasLeft) {
  const std::lock_guard lock(mutex_);
  isLeaving_ = true;
  if (!peerHasLeft) return;
  arq_.Confirm();  // the peer waits until its goodbye has arrived
  End();
  room_.notify_all();
}

// A client may open its next conversation from the same socket and under the same key. Once the
// time for opening this one is over, its request can't be a late copy of the first one.
bool UdpConnection::BeginsAnew(std::span<const uint8_t> datagram) const {
  return role_ == kAccepts && Clock::now() >= start_ + kOpenLimit && Arq::IsFirst(datagram) &&
         ReadOpenRequest(datagram.subspan(Arq::kHeadSize));
}

bool UdpConnection::OnDatagram(std::span<const uint8_t> datagram, const sockaddr_in& from) {
  if (datagram.size() < Arq::kHeadSize || base::ReadLittle32(datagram.data()) != key_ ||
      from.sin_addr.s_addr != peer_.sin_addr.s_addr || from.sin_port != peer_.sin_port ||
      hasEnded() || BeginsAnew(datagram)) {
    return false;
  }
  const std::lock_guard lock(mutex_);
  const auto now = Clock::now();
  received_ += datagram.size();
  arq_.Receive(datagram, now);
  if (arq_.isPeerReal()) {
    lastArrival_ = now;
    // It has the answer to its open request.
    if (role_ == kAccepts) SetState(State::kOpen);
  } else if (received_ > kMostOfUnreal) {
    End();
  }
  room_.notify_all();
  return true;
}

void UdpConnection::Deliver(const Receiver& receiver) {
  std::unique_lock lock(mutex_);
  // Behind the open request everything waits until the peer is known to be real.
  while (arq_.isPeerReal() || !isAnswered_) {
    const auto message = arq_.NextMessage();
    if (!message) return;
    lock.unlock();
    OnMessage(*message, receiver);
    lock.lock();
  }
}

void UdpConnection::OnMessage(std::span<const uint8_t> message, const Receiver& receiver) {
  const base::Settings& settings = base::settings();
  if (role_ == kAccepts && message.size() > kMostForDevices) {
    End();
  } else if (role_ == kAccepts && ReadOpenRequest(message)) {
    isAnswered_ = true;
    // Again, if the peer asks again and reads its answers.
    if (HasRoom()) Send(base::AsBytes(settings.linkOpenedText));
  } else if (IsEqual(message, settings.linkOpenedText)) {
    if (role_ == kAccepts || hasEnded()) return;
    const std::lock_guard lock(mutex_);
    arq_.Confirm();  // devices listen to nothing else before
    SetState(State::kOpen);
  } else if (IsEqual(message, settings.linkCloseText)) {
    SetReason(kClosedByPeer);
    End();
    room_.notify_all();
  } else if (isOpen()) {
    receiver(message, peer_, this);
  }
}

Clock::time_point UdpConnection::Update(Clock::time_point now) {
  const std::lock_guard lock(mutex_);
  const auto next = arq_.Update(now);
  if (isLeaving_ && arq_.unconfirmed() == 0) {
    End();
    return now;
  }
  if (role_ == kOpens) return next;
  if (now >= lastArrival() + kLongestSilence) {
    SetReason(kSilent);
    End();
  }
  return std::min(next, lastArrival() + kLongestSilence);
}

}  // namespace p2p_link
