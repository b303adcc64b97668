// Tests endpoints in networks that only carry small packets, and with a network card that isn't
// connected. The tests need a network namespace of their own.
#include <fcntl.h>
#include <linux/if_tun.h>
#include <net/if.h>
#include <sys/ioctl.h>

#include <cstring>

#include "own_network.h"
#include "test_rux/test_endpoint.h"

namespace rux {
namespace {

void SetMaxPacketSize(int bytes) {
  const base::Socket control(socket(AF_INET, SOCK_DGRAM, 0));
  ifreq loopback{};
  std::strcpy(loopback.ifr_name, "lo");
  loopback.ifr_mtu = bytes;
  EXPECT_EQ(ioctl(control.fd(), SIOCSIFMTU, &loopback), 0);
}

TEST(SmallPackets, AMessageArrivesOverANetworkWithSmallPackets) {
  if (!EnterOwnNetwork()) GTEST_SKIP() << "needs a network namespace";
  SetMaxPacketSize(1000);
  for (const Version version : {Version::kOne, Version::kTwo}) {
    TestEndpoint server(version), client(version);
    IRuxTcp* const stream = client.Connect(server.address());
    const std::string message(50'000, 'm');
    EXPECT_TRUE(Send(stream, message));
    EXPECT_EQ(server.WaitForData(1)[0], message);
  }
  SetMaxPacketSize(65536);
}

// A network card keeps its address while its cable is unplugged, but nobody can reach it there.
TEST(LocalAddress, IsNotTheAddressOfADisconnectedCard) {
  if (!EnterOwnNetwork()) GTEST_SKIP() << "needs a network namespace";
  const base::Socket card(open("/dev/net/tun", O_RDWR | O_CLOEXEC));
  ifreq request{};
  request.ifr_flags = IFF_TAP | IFF_NO_PI;
  if (ioctl(card.fd(), TUNSETIFF, &request) != 0) GTEST_SKIP() << "needs a virtual network card";
  const sockaddr_in address = *base::ResolveIpv4("10.9.9.9", 0);
  std::memcpy(&request.ifr_addr, &address, sizeof address);
  const base::Socket control(socket(AF_INET, SOCK_DGRAM, 0));
  ASSERT_EQ(ioctl(control.fd(), SIOCSIFADDR, &request), 0);
  IRivaRoz* const endpoint = CreateRivaRoz();
  ASSERT_TRUE(endpoint->Create(nullptr, 0));
  EXPECT_EQ(reinterpret_cast<sockaddr_in*>(endpoint->GetLocalAddr())->sin_addr.s_addr,
            htonl(INADDR_LOOPBACK));
  endpoint->Destroy();
}

}  // namespace
}  // namespace rux
