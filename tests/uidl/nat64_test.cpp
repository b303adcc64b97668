// Tests networks that have only IPv6 and reach IPv4 hosts through NAT64.
#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <net/if.h>
#include <sys/ioctl.h>

#include <thread>

#include "../discovery/own_network.h"
#include "test_devices/uidl_wire.h"
#include "uidl/connect/connect_attempt.h"

namespace uidl {
namespace {

using namespace std::string_literals;
using test_devices::MakeAddressRecord;
using test_devices::MakeUidlMessage;
using test_devices::ReadUidlCommand;

constexpr char kHost[] = "64:ff9b::7f00:1";  // stands for the IPv4 address 127.0.0.1

// Adds kHost to the addresses of this machine.
bool AddNat64Address() {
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
std::optional<sockaddr_in> WaitForCommand(DatagramSocket& server, int command) {
  DatagramSocket::Reader reader;
  std::optional<sockaddr_in> sender;
  const auto end = Clock::now() + std::chrono::seconds(20);
  while (!sender && Clock::now() < end) {
    if (!base::WaitUntilReadable(server.fd(), milliseconds(100))) continue;
    reader.Read(server, [&](std::string_view datagram, const sockaddr_in& from) {
      const std::string message = test_devices::UnscrambleMessage(std::string(datagram));
      if (ReadUidlCommand(message) == command) sender = from;
    });
  }
  return sender;
}

void ConnectThroughNat64() {
  if (!EnterOwnNetwork() || !AddNat64Address()) GTEST_SKIP() << "needs a separate network";
  base::Settings settings = base::settings();
  std::copy_n(test_devices::kUidlKey, settings.uidlKey.size(), settings.uidlKey.begin());
  base::SetSettings(settings);
  DatagramSocket server(0);
  server.SetNat64Enabled(true);
  Endpoint::Options options;
  options.masters = {kHost};
  options.masterPort = server.port();
  options.masterTcpPorts = {};
  const auto endpoint = Endpoint::Start(options);
  const std::string uid = "PREFIXTODEVICE000001";
  const auto attempt =
      ConnectAttempt::Start(endpoint, {.uid = uid}, endpoint->ReserveSessionSlot());
  const auto client = WaitForCommand(server, 0x1007);
  EXPECT_TRUE(client);
  // The master's list of servers has only IPv4 addresses.
  const sockaddr_in listedServer = *base::ParseIpv4("127.0.0.1", server.port());
  const std::string serverList = MakeUidlMessage(
      0x1008, 0x81,
      uid + std::string(34, '\0') + "\1\0\2\0\x10\0"s + MakeAddressRecord(listedServer));
  if (client) server.Send(test_devices::ScrambleMessage(serverList), *client);
  EXPECT_TRUE(WaitForCommand(server, 0x8003));
  attempt->Close();
}

// The test runs on its own thread, because only this thread enters the separate network.
TEST(NetworkWithOnlyIpv6, ReachesIpv4ServersThroughNat64) {
  std::thread(ConnectThroughNat64).join();
}

}  // namespace
}  // namespace uidl
