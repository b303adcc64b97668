#include "own_network.h"

#include <arpa/inet.h>
#include <net/if.h>
#include <net/route.h>
#include <sched.h>
#include <sys/ioctl.h>

#include <cstring>

bool EnterOwnNetwork() {
  if (unshare(CLONE_NEWNET) != 0 && unshare(CLONE_NEWUSER | CLONE_NEWNET) != 0) return false;
  const base::Socket control(socket(AF_INET, SOCK_DGRAM, 0));
  ifreq loopback{};
  strcpy(loopback.ifr_name, "lo");
  loopback.ifr_flags = IFF_UP | IFF_RUNNING;
  if (ioctl(control.fd(), SIOCSIFFLAGS, &loopback) != 0) return false;

  rtentry everywhere{};
  everywhere.rt_dst.sa_family = everywhere.rt_gateway.sa_family = everywhere.rt_genmask.sa_family =
      AF_INET;
  everywhere.rt_flags = RTF_UP;
  everywhere.rt_dev = loopback.ifr_name;
  return ioctl(control.fd(), SIOCADDRT, &everywhere) == 0;
}

UdpPeer::UdpPeer(Answer answer, uint16_t port, const char* group)
    : answer_(std::move(answer)), socket_(port) {
  if (group) socket_.JoinGroup(*base::ResolveIpv4(group, port));
  thread_ = std::thread([this] { Run(); });
}

UdpPeer::~UdpPeer() {
  stop_ = true;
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
