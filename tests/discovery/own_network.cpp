#include "own_network.h"

#include <arpa/inet.h>
#include <net/if.h>
#include <net/route.h>
#include <sched.h>
#include <sys/ioctl.h>

#include <cstring>

#include "base/socket.h"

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
