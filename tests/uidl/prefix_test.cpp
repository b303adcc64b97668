// Tests networks that have only IPv6 and reach IPv4 hosts through NAT64.
#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <net/if.h>
#include <sys/ioctl.h>

#include <thread>

#include "../discovery/own_network.h"
#include "test_devices/uidl_wire.h"
#include "uidl/connect/connecting.h"

namespace uidl {
namespace {

using namespace std::string_literals;
using test_devices::AddressRecord;
using test_devices::UidlCommand;
using test_devices::UidlMessage;

constexpr char kHost[] = "64:ff9b::7f00:1";  // stands for the IPv4 address 127.0.0.1

// Adds kHost to the addresses of this machine.
bool AddAddress() {
  struct {
    in6_addr address;
    uint32_t prefixLength;
    int interface;
  } request{{}, 128, static_cast<int>(if_nametoindex("lo"))};
  inet_pton(AF_INET6, kHost, &request.address);
  const base::Socket control(socket(AF_INET6, SOCK_DGRAM, 0));
  return ioctl(control.fd(), SIOCSIFADDR, &request) == 0;
}

// Waits for a message with this command, and returns the address of its sender.
std::optional<sockaddr_in> WaitFor(DatagramSocket& server, int command) {
  DatagramSocket::Reader reader;
  std::optional<sockaddr_in> sender;
  const auto end = Clock::now() + std::chrono::seconds(20);
  while (!sender && Clock::now() < end) {
    if (!base::WaitReadable(server.fd(), milliseconds(100))) continue;
    reader.Read(server, [&](std::string_view datagram, const sockaddr_in& from) {
      const std::string message = test_devices::Unscrambled(std::string(datagram));
      if (UidlCommand(message) == command) sender = from;
    });
  }
  return sender;
}

void AskThroughThePrefix() {
  if (!EnterOwnNetwork() || !AddAddress()) GTEST_SKIP() << "no network of its own to be had";
  base::Settings settings = base::settings();
  std::copy_n(test_devices::kUidlKey, settings.uidlKey.size(), settings.uidlKey.begin());
  base::SetSettings(settings);
  DatagramSocket server(0);
  server.UsePrefix(true);
  Kit::Options options;
  options.masters = {kHost};
  options.masterPort = server.port();
  options.masterTcpPorts = {};
  const auto kit = Kit::Start(options);
  const std::string uid = "PREFIXTODEVICE000001";
  const auto connecting = Connecting::Start(kit, {.uid = uid}, kit->TakeSlot());
  const auto client = WaitFor(server, 0x1007);
  EXPECT_TRUE(client);
  // The master's list of servers has only IPv4 addresses.
  const sockaddr_in listed = *base::ParseIpv4("127.0.0.1", server.port());
  const std::string list = UidlMessage(
      0x1008, 0x81, uid + std::string(34, '\0') + "\1\0\2\0\x10\0"s + AddressRecord(listed));
  if (client) server.Send(test_devices::Scrambled(list), *client);
  EXPECT_TRUE(WaitFor(server, 0x8003));
  connecting->End();
}

// The test runs on its own thread, because only this thread enters the separate network.
TEST(NetworkWithOnlyIpv6, ReachesIpv4ServersThroughNat64) {
  std::thread(AskThroughThePrefix).join();
}

}  // namespace
}  // namespace uidl
