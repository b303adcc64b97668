#include "test_devices/udp_peer.h"

#include <sys/socket.h>

namespace test_devices {

uint16_t FreePort() {
  while (true) {
    const uint16_t port = base::UdpSocket().port();
    const base::Socket tcp(socket(AF_INET, SOCK_STREAM, 0));
    const sockaddr_in any{.sin_family = AF_INET, .sin_port = htons(port)};
    if (bind(tcp.fd(), reinterpret_cast<const sockaddr*>(&any), sizeof any) == 0) return port;
  }
}

void WakeReader(base::UdpSocket& socket) {
  socket.Send({}, *base::ParseIpv4("127.0.0.1", socket.port()));
}

UdpPeer::UdpPeer(Answer answer, uint16_t port, const char* group)
    : answer_(std::move(answer)), socket_(port) {
  if (group) socket_.JoinGroup(*base::ResolveIpv4(group, port));
  thread_ = std::thread([this] { Run(); });
}

UdpPeer::~UdpPeer() {
  stop_ = true;
  WakeReader(socket_);
  thread_.join();
}

void UdpPeer::Run() {
  while (!stop_) {
    const auto question = socket_.Receive(base::Clock::now() + std::chrono::hours(1), &stop_);
    if (!question) continue;
    const std::string answer = answer_(question->data);
    if (!answer.empty()) socket_.Send(answer, question->from);
  }
}

}  // namespace test_devices
