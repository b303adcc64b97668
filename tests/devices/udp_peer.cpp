/*
 * A thread passes each received datagram to a callback, and sends a non-empty result back from the
 * same socket.
 */
#include "test_devices/udp_peer.h"

#include <sys/socket.h>

namespace test_devices {

uint16_t FindFreePort() {
  while (true) {
    // The temporary socket is gone after this line, so the port is free but not reserved.
    const uint16_t port = base::UdpSocket().port();
    const base::Socket tcp(socket(AF_INET, SOCK_STREAM, 0));
    const sockaddr_in any{.sin_family = AF_INET, .sin_port = htons(port)};
    if (bind(tcp.fd(), reinterpret_cast<const sockaddr*>(&any), sizeof any) == 0) return port;
  }
}

void WakeReader(base::UdpSocket& socket) {
  socket.Send({}, *base::ParseIpv4("127.0.0.1", socket.port()));
}

UdpPeer::UdpPeer(Answer answer, uint16_t port, const char* multicastGroup)
    : answer_(std::move(answer)), socket_(port) {
  if (multicastGroup) socket_.JoinMulticastGroup(*base::ResolveIpv4(multicastGroup, port));
  thread_ = std::thread([this] { RunThread(); });
}

UdpPeer::~UdpPeer() {
  // This must come before the wake-up. Otherwise the thread could use up the datagram, find stop_
  // still false, and wait for up to another hour.
  stop_ = true;
  WakeReader(socket_);
  thread_.join();
}

void UdpPeer::RunThread() {
  while (!stop_) {
    const auto request = socket_.Receive(base::Clock::now() + std::chrono::hours(1), &stop_);
    if (!request) continue;
    const std::string answer = answer_(request->data);
    if (!answer.empty()) socket_.Send(answer, request->from);
  }
}

}  // namespace test_devices
