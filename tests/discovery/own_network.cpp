/*
 * Puts the process into a fresh network namespace, starts its loopback interface and sends all
 * IPv4 traffic there, including broadcasts and multicasts.
 */
#include "own_network.h"

#include <arpa/inet.h>
#include <net/if.h>
#include <net/route.h>
#include <sched.h>
#include <sys/ioctl.h>

#include <cstring>

#include "base/socket.h"

bool EnterOwnNetwork() {
  // Without privileges, a network namespace can be created only together with a user namespace,
  // hence the second attempt.
  if (unshare(CLONE_NEWNET) != 0 && unshare(CLONE_NEWUSER | CLONE_NEWNET) != 0) return false;
  const base::Socket control(socket(AF_INET, SOCK_DGRAM, 0));
  ifreq loopback{};
  strcpy(loopback.ifr_name, "lo");
  loopback.ifr_flags = IFF_UP | IFF_RUNNING;
  if (ioctl(control.fd(), SIOCSIFFLAGS, &loopback) != 0) return false;

  // The destination and the mask stay zero, which matches every address and makes this the default
  // route.
  rtentry defaultRoute{};
  defaultRoute.rt_dst.sa_family = defaultRoute.rt_gateway.sa_family =
      defaultRoute.rt_genmask.sa_family = AF_INET;
  defaultRoute.rt_flags = RTF_UP;
  defaultRoute.rt_dev = loopback.ifr_name;
  return ioctl(control.fd(), SIOCADDRT, &defaultRoute) == 0;
}
