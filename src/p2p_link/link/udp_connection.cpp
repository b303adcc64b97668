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

bool IsEqual(std::span<const uint8_t> message, std::string_view text) {
  return std::ranges::equal(message, base::AsBytes(text));
}

}  // namespace

std::string OpenRequest(uint32_t key) {
  std::string request = base::settings().linkOpenText;
  base::AppendLittle32(request, key);
  return request;
}

UdpConnection::UdpConnection(int socket, uint32_t key, const sockaddr_in& peer)
    : key_(key), peer_(peer), arq_(key, [this, socket](std::string_view datagram) {
        sendto(socket, datagram.data(), datagram.size(), MSG_DONTWAIT,
               reinterpret_cast<const sockaddr*>(&peer_), sizeof peer_);
      }) {
  arq_.Send(base::AsBytes(OpenRequest(key)));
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

bool UdpConnection::OnDatagram(std::span<const uint8_t> datagram, const sockaddr_in& from) {
  if (datagram.size() < Arq::kHeadSize || base::ReadLittle32(datagram.data()) != key_ ||
      from.sin_addr.s_addr != peer_.sin_addr.s_addr || from.sin_port != peer_.sin_port) {
    return false;
  }
  const std::lock_guard lock(mutex_);
  arq_.Receive(datagram, Clock::now());
  room_.notify_all();
  return true;
}

void UdpConnection::Deliver(const Receiver& receiver) {
  std::unique_lock lock(mutex_);
  while (const auto message = arq_.NextMessage()) {
    lock.unlock();
    OnMessage(*message, receiver);
    lock.lock();
  }
}

void UdpConnection::OnMessage(std::span<const uint8_t> message, const Receiver& receiver) {
  const base::Settings& settings = base::settings();
  if (IsEqual(message, settings.linkOpenedText)) {
    if (!hasEnded()) state_ = State::kOpen;
  } else if (IsEqual(message, settings.linkCloseText)) {
    state_ = State::kEnded;
    room_.notify_all();
  } else if (isOpen()) {
    receiver(message, peer_, false);
  }
}

Clock::time_point UdpConnection::Update(Clock::time_point now) {
  const std::lock_guard lock(mutex_);
  return arq_.Update(now);
}

}  // namespace p2p_link
