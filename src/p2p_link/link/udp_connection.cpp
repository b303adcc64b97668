#include "p2p_link/link/udp_connection.h"

#include <sys/socket.h>

#include <algorithm>

#include "base/bytes.h"
#include "base/settings.h"

namespace p2p_link {
namespace {

using base::Clock;

constexpr size_t kMostQueued = 5120;  // a sender waits while more fragments are queued
constexpr std::chrono::seconds kWaitForRoom{5};
constexpr std::chrono::seconds kOpenLimit{3};
// Connections that a peer has opened are closed after this time without data.
constexpr std::chrono::seconds kLongestSilence{21};

// A peer can forge its address. Until the address is validated, the peer receives at most three
// times as many bytes as it has sent, and the connection is closed if it sends too much.
constexpr size_t kMostForEach = 3;
constexpr size_t kMostOfUnreal = 16'384;

// The largest number of fragments in flight. Devices have small receive buffers, clients have large
// ones.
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
  arq_.Confirm();  // the peer waits for the acknowledgement of its close message
  End();
  room_.notify_all();
}

// Returns whether the datagram opens the client's next connection, which can have the same address
// and key as this one. During the open timeout, the datagram may be a late copy of the first open
// request, so the function returns false.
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
    // The peer has received the answer to its open request, because its address is validated.
    if (role_ == kAccepts) SetState(State::kOpen);
  } else if (received_ > kMostOfUnreal) {
    End();
  }
  room_.notify_all();
  return true;
}

void UdpConnection::Deliver(const Receiver& receiver) {
  std::unique_lock lock(mutex_);
  // Until the peer's address is validated, handle only its open request.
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
    // Also answer repeated open requests, unless the peer doesn't read the answers.
    if (HasRoom()) Send(base::AsBytes(settings.linkOpenedText));
  } else if (IsEqual(message, settings.linkOpenedText)) {
    if (role_ == kAccepts || hasEnded()) return;
    const std::lock_guard lock(mutex_);
    arq_.Confirm();  // until they receive this, devices ignore all data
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
