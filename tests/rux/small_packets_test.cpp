// Networks that can't carry a packet whole.
#include <net/if.h>
#include <sys/ioctl.h>

#include <cstring>

#include "own_network.h"
#include "test_rux/ends.h"

namespace rux {
namespace {

void SetLargestPacket(int bytes) {
  const base::Socket control(socket(AF_INET, SOCK_DGRAM, 0));
  ifreq loopback{};
  std::strcpy(loopback.ifr_name, "lo");
  loopback.ifr_mtu = bytes;
  EXPECT_EQ(ioctl(control.fd(), SIOCSIFMTU, &loopback), 0);
}

TEST(SmallPackets, GetThrough) {
  if (!EnterOwnNetwork()) GTEST_SKIP() << "needs a network namespace";
  SetLargestPacket(1000);
  for (const Version version : {Version::kOne, Version::kTwo}) {
    End server(version), client(version);
    IRuxTcp* const stream = client.Connect(server.address());
    const std::string message(50'000, 'm');
    EXPECT_TRUE(Send(stream, message));
    EXPECT_EQ(server.WaitForData(1)[0], message);
  }
  SetLargestPacket(65536);
}

}  // namespace
}  // namespace rux
