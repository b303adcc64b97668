// Tests how clients connect and devices log in when some of the servers don't answer, don't know
// the device or can't relay.
#include <gtest/gtest.h>
#include <sys/socket.h>

#include <future>
#include <thread>
#include <utility>

#include "plain_device.h"
#include "test_devices/tcp_server.h"
#include "test_devices/uidl_device.h"
#include "test_devices/uidl_servers.h"
#include "uidl/connect/connect_attempt.h"
#include "uidl/device/device.h"

namespace {

using namespace std::string_literals;
using namespace test_devices;
using base::ResolveIpv4;
using std::chrono::milliseconds;
using std::chrono::seconds;

int Connect(const char* uid) {
  const std::atomic<bool> stop = false;
  const uidl::ConnectTimeouts timeouts{.lan = seconds(5), .p2p = seconds(10), .total = seconds(10)};
  return uidl::Connect(uid, timeouts, stop).result;
}

// A simulated server that relays over TCP. It is also a master server. As such, it lists seven
// servers that accept connections but never answer, and finally itself. Its protocol version is
// old, so clients send it a report (command 0x0801) only after they have connected successfully.
class TcpRelaySession final : public Session {
 public:
  TcpRelaySession(Link& link, std::promise<void>& wasNotified)
      : Session(link), wasNotified_(wasNotified) {}

 private:
  size_t ConsumeMessage(std::string_view received) override {
    if (received.size() < 16) return 0;
    const std::string header = UnscrambleMessage(std::string(received.substr(0, 16)));
    const size_t size = 16 + (ReadLittle32(header, 4) & 0xFFFF);
    if (received.size() < size) return 0;
    Answer(UnscrambleMessage(std::string(received.substr(0, size))));
    return size;
  }

  void Answer(const std::string& message) {
    const std::string uid = PlainDevice::kUid;
    const auto zeros = [](size_t count) { return std::string(count, '\0'); };
    const auto send = [&](int command, const std::string& rest) {
      std::string answer = MakeUidlMessage(command, 0x42, rest);
      answer[2] = 11;  // version of the protocol
      link_.Send(ScrambleMessage(answer));
    };
    switch (ReadUidlCommand(message)) {
      case 0x1007: {
        std::string servers;
        for (const int lastByte : {2, 3, 4, 5, 6, 7, 8, 1}) {
          servers += MakeAddressRecord(*ResolveIpv4("127.0.0." + std::to_string(lastByte), 1));
        }
        // Older masters answer in this form.
        return send(0x1005, uid + zeros(6) + LittleEndian(uint16_t(8)) + zeros(32) + servers);
      }
      case 0x0211:
        if (!std::exchange(knowsDevice_, true)) return send(0x0227, uid);
        return send(0x0212, uid + zeros(16) + "\2\0\0\0\x21\5\1\3"s);
      case 0x0205:
        return send(0x0206, uid + zeros(4) + message.substr(36, 8));
      case 0x0209:
        return send(0x0303, uid + "\x34\x12\0\0"s + zeros(32) + message.substr(36, 8) + zeros(4) +
                                "\x21\5\1\3"s + zeros(4) + "\x14\0\0\0\0\0\0\0\2\0\0\0"s);
      case 0x0801:
        return wasNotified_.set_value();
    }
  }

  std::promise<void>& wasNotified_;
  bool knowsDevice_ = false;  // set by the first query: the device seems to log in after that
};

base::Socket OpenListener(const std::string& ip, uint16_t port) {
  base::Socket listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  const auto address = *ResolveIpv4(ip, port);
  EXPECT_EQ(bind(listener.fd(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
  listen(listener.fd(), 5);
  return listener;
}

// Accepts a connection, and answers like a master server that refuses to name the device's servers.
// Returns the connection.
base::Socket DenyDevice(int listener) {
  if (!base::WaitUntilReadable(listener, seconds(20))) return {};
  base::Socket link(accept(listener, nullptr, nullptr));
  const std::string message = ScrambleMessage(MakeUidlMessage(0x000A, 0x81, PlainDevice::kUid));
  send(link.fd(), message.data(), message.size(), MSG_NOSIGNAL);
  return link;
}

// Only one of the listed servers can relay, and the client has to find it. Another master server
// refuses to name the device's servers.
TEST(TcpRelay, IsFoundAmongServersThatDoNotAnswer) {
  PlainDevice unusedDevice;
  std::promise<void> wasNotified;
  TcpServer server(
      0, [&](Link& link) { return std::make_unique<TcpRelaySession>(link, wasNotified); });
  std::vector<base::Socket> silentServers;
  for (int lastByte = 2; lastByte <= 8; ++lastByte) {
    silentServers.push_back(OpenListener("127.0.0." + std::to_string(lastByte), server.port()));
  }
  const auto denial = std::async(std::launch::async, DenyDevice, silentServers[0].fd());
  base::Settings settings = base::settings();
  settings.uidlMasters = {"127.0.0.2", "127.0.0.1"};
  settings.uidlTcpPorts = {server.port(), server.port()};
  base::SetSettings(settings);
  const auto endpoint = uidl::Endpoint::Start({});
  const uidl::ConnectTimeouts timeouts{.total = seconds(10)};
  const auto attempt = uidl::ConnectAttempt::Start(
      endpoint, {PlainDevice::kUid, timeouts, {.usesOnlyTcpRelays = true}},
      endpoint->ReserveSessionSlot());
  EXPECT_EQ(attempt->WaitForResult(false), 0);
  attempt->Close();
  EXPECT_EQ(wasNotified.get_future().wait_for(seconds(20)), std::future_status::ready);
}

// A simulated host with its own loopback address. It passes each datagram to a function.
class SimulatedHost {
 public:
  using OnDatagram =
      std::function<void(SimulatedHost& self, const std::string& message, const sockaddr_in& from)>;

  SimulatedHost(const std::string& ip, uint16_t port, OnDatagram onDatagram)
      : socket_(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)), onDatagram_(std::move(onDatagram)) {
    const auto address = *ResolveIpv4(ip, port);
    EXPECT_EQ(bind(socket_.fd(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    thread_ = std::jthread([this](std::stop_token stop) { Run(stop); });
  }

  sockaddr_in address() const {
    sockaddr_in address{};
    socklen_t size = sizeof address;
    getsockname(socket_.fd(), reinterpret_cast<sockaddr*>(&address), &size);
    return address;
  }
  void Send(const std::string& message, const sockaddr_in& to) {
    const std::string datagram = ScrambleMessage(message);
    sendto(socket_.fd(), datagram.data(), datagram.size(), 0,
           reinterpret_cast<const sockaddr*>(&to), sizeof to);
  }

 private:
  void Run(std::stop_token stop) {
    char datagram[2048];
    while (!stop.stop_requested()) {
      if (!base::WaitUntilReadable(socket_.fd(), milliseconds(50))) continue;
      sockaddr_in from{};
      socklen_t size = sizeof from;
      const ssize_t length = recvfrom(socket_.fd(), datagram, sizeof datagram, 0,
                                      reinterpret_cast<sockaddr*>(&from), &size);
      if (length > 0) onDatagram_(*this, UnscrambleMessage({datagram, size_t(length)}), from);
    }
  }

  const base::Socket socket_;
  const OnDatagram onDatagram_;
  std::jthread thread_;
};

// Makes a master's answer, which lists the servers that know the device.
std::string MakeServerList(const std::vector<sockaddr_in>& servers, const sockaddr_in& client) {
  std::string records;
  for (const sockaddr_in& server : servers) records += MakeAddressRecord(server);
  return MakeUidlMessage(0x1008, 0x81,
                         UidlDevice::kUid + std::string(16, '\0') + MakeAddressRecord(client) +
                             "\0\0\1\0\2\0"s + LittleEndian(uint16_t(records.size())) + records);
}

SimulatedHost::OnDatagram ListServers(std::vector<sockaddr_in> servers, milliseconds delay = {}) {
  return [=](SimulatedHost& self, const std::string& message, const sockaddr_in& from) {
    if (ReadUidlCommand(message) != 0x1007) return;
    std::this_thread::sleep_for(delay);
    self.Send(MakeServerList(servers, from), from);
  };
}

// Returns the address of the UidlServers object whose MakeClientsUseServers was called last.
sockaddr_in AnnouncedServer() {
  return *ResolveIpv4("127.0.0.1", base::settings().uidlMasterPort);
}

void SetMasters(std::vector<std::string> masters, uint16_t port) {
  base::Settings settings = base::settings();
  settings.uidlMasters = std::move(masters);
  settings.uidlMasterPort = port;
  settings.uidlTcpPorts = {};
  base::SetSettings(settings);
}

// The name server doesn't answer, so looking up the first name takes several seconds.
TEST(Masters, OneSlowNameDoesNotDelayTheOthers) {
  const base::Socket nameServer(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  const auto address = *ResolveIpv4("0.0.0.0", 53);
  if (bind(nameServer.fd(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) {
    GTEST_SKIP() << "needs a separate network";
  }
  uidl::Endpoint::Options options;
  options.masters = {"master.invalid", "127.0.0.1"};
  const auto endpoint = uidl::Endpoint::Start(options);
  const auto masters = uidl::ResolveMasterServers(endpoint);
  const auto end = base::Clock::now() + seconds(3);
  while (!masters->areAddressesReady() && base::Clock::now() < end) {
    std::this_thread::sleep_for(milliseconds(10));
  }
  EXPECT_TRUE(masters->areAddressesReady());
  EXPECT_EQ(masters->addresses().size(), 1u);
}

// When the name of one master can't be found, the default addresses are used as well.
TEST(Masters, DefaultsReplaceANameThatIsNotFound) {
  uidl::Endpoint::Options options;
  options.masters = {std::string(64, 'x'), "127.0.0.1"};  // too long for a host name
  options.fallbackMasters = {"127.0.0.9"};
  const auto endpoint = uidl::Endpoint::Start(options);
  const auto masters = uidl::ResolveMasterServers(endpoint);
  const auto end = base::Clock::now() + seconds(20);
  while (masters->addresses().size() < 2 && base::Clock::now() < end) {
    std::this_thread::sleep_for(milliseconds(1));
  }
  EXPECT_EQ(masters->addresses().size(), 2u);
}

// One host is both a master server and a server of the device. It answers MSG_HELLO (0x8003) with
// MSG_DIAG_HELLO_R (0x0A02), which must work like MSG_HELLO_R. When the client asks whether the
// device is online (0x0211), the host only answers that UDP is blocked (0x1009). The client must
// not conclude from this answer that the device is online.
TEST(Masters, AMasterCanAlsoBeAServer) {
  PlainDevice unusedDevice;
  SimulatedHost masterAndServer(
      "127.0.0.4", 0, [](SimulatedHost& self, const std::string& message, const sockaddr_in& from) {
        if (ReadUidlCommand(message) == 0x1007)
          self.Send(MakeServerList({self.address()}, from), from);
        if (ReadUidlCommand(message) == 0x8003) {
          self.Send(MakeUidlMessage(0x0A02, 0xF3, MakeAddressRecord(from)), from);
        }
        if (ReadUidlCommand(message) == 0x0211) {
          self.Send(MakeUidlMessage(0x1009, 0x81, UidlDevice::kUid + std::string(34, '\0')), from);
        }
      });
  SetMasters({"127.0.0.4"}, ntohs(masterAndServer.address().sin_port));
  const std::atomic<bool> stop = false;
  const auto endpoint = uidl::Endpoint::Start({});
  const auto attempt = uidl::ConnectAttempt::Start(endpoint,
                                                   {.uid = UidlDevice::kUid,
                                                    .timeouts = {.total = milliseconds(500)},
                                                    .connectOptions = {},
                                                    .onlyChecksPresence = true},
                                                   endpoint->ReserveSessionSlot());
  EXPECT_EQ(attempt->WaitForResult(stop), -19);
  attempt->Close();
}

// Older forms of the answer have the ids, this side's address and the servers at other offsets.
// Flags at offset 11: 4 for the advance mode, 8 for the lite mode. The newer of these forms has
// seven capability bytes at offset 60.
TEST(Masters, OlderFormsOfTheAnswerAreRead) {
  const auto readAnswer = [](uidl::Command command, uint8_t flags, size_t idsOffset,
                             size_t addressOffset) {
    uidl::Message message(command, uidl::kToClient, 200);
    message.SetByte(11, flags);
    message.SetText(idsOffset, "VVPPGG\1"s);
    message.SetAddress(addressOffset, *ResolveIpv4("127.0.0.1", 9));
    if (command == uidl::MSG_QUERY_DEVICE4_R) message.SetText(60, "\1\0\1\0\1\0\1"s);
    message.SetAddress(idsOffset == 84 ? 108 : 76, *ResolveIpv4("127.0.0.1", 7));
    return uidl::ReadMasterAnswer(message);
  };
  using Abilities = std::array<uint8_t, 7>;
  for (const auto& [answer, isLite, lacksAdvanceMode, abilities] :
       {std::tuple(readAnswer(uidl::MSG_QUERY_DEVICE2_R, 4, 84, 92), false, false,
                   Abilities{1, 1, 1, 1, 1, 1, 1}),
        std::tuple(readAnswer(uidl::MSG_QUERY_DEVICE2_R, 0, 84, 92), false, true,
                   Abilities{1, 1, 0, 1, 1, 1, 1}),
        std::tuple(readAnswer(uidl::MSG_QUERY_DEVICE2_R, 12, 84, 92), true, false,
                   Abilities{1, 1, 1, 1, 0, 0, 0}),
        std::tuple(readAnswer(uidl::MSG_QUERY_DEVICE4_R, 4, 36, 44), false, false,
                   Abilities{1, 0, 1, 0, 1, 0, 1})}) {
    EXPECT_EQ(answer.ids->group, 0x4747);
    EXPECT_EQ(answer.ids->abilities, abilities);
    EXPECT_EQ(ntohs(answer.publicAddress.sin_port), 9);
    ASSERT_EQ(answer.servers.size(), 1u);
    EXPECT_EQ(ntohs(answer.servers[0].sin_port), 7);
    EXPECT_EQ(answer.isLite, isLite);
    EXPECT_EQ(answer.lacksAdvanceMode, lacksAdvanceMode);
  }
}

// The first master server that answers refuses to name the device's servers. The second one lists
// only a slow server that doesn't know the device. The last one lists the right server.
TEST(Masters, TheServersOfAllMastersAreAsked) {
  UidlDevice device;
  UidlServers servers(device, {.relay = true});
  servers.MakeClientsUseServers();
  SimulatedHost wrongServer(
      "127.0.0.3", 0, [](SimulatedHost& self, const std::string& message, const sockaddr_in& from) {
        std::this_thread::sleep_for(milliseconds(300));
        if (ReadUidlCommand(message) == 0x8003) {
          self.Send(MakeUidlMessage(0x8004, 0xF3, MakeAddressRecord(from)), from);
        }
        if (ReadUidlCommand(message) == 0x0211) {
          self.Send(MakeUidlMessage(0x0227, 0x42, UidlDevice::kUid + std::string(24, '\0')), from);
        }
      });
  SimulatedHost quickMaster("127.0.0.4", 0, ListServers({wrongServer.address()}));
  const uint16_t port = ntohs(quickMaster.address().sin_port);
  SimulatedHost slowMaster("127.0.0.5", port, ListServers({AnnouncedServer()}, milliseconds(50)));
  SimulatedHost refusingMaster(
      "127.0.0.6", port, [](SimulatedHost& self, const std::string&, const sockaddr_in& from) {
        self.Send(MakeUidlMessage(0x000A, 0x81, UidlDevice::kUid), from);
      });
  SetMasters({"127.0.0.6", "127.0.0.4", "127.0.0.5"}, port);
  EXPECT_EQ(Connect(UidlDevice::kUid), 0);
}

// The first master that answers knows the device, but none of its servers.
TEST(Masters, ALoginWaitsForTheAnswersOfAllMasters) {
  PlainDevice unusedDevice;
  SimulatedHost server(
      "127.0.0.3", 0, [](SimulatedHost& self, const std::string& message, const sockaddr_in& from) {
        if (ReadUidlCommand(message) == 0x8003) {
          self.Send(MakeUidlMessage(0x8004, 0xF3, MakeAddressRecord(from)), from);
        }
      });
  SimulatedHost quickMaster("127.0.0.4", 0, ListServers({}));
  const uint16_t port = ntohs(quickMaster.address().sin_port);
  SimulatedHost slowMaster("127.0.0.5", port, ListServers({server.address()}, milliseconds(50)));
  using Masters = std::vector<std::string>;
  for (const auto& [masters, expected] :
       {std::pair(Masters{"127.0.0.4", "127.0.0.5"}, 0), std::pair(Masters{"127.0.0.4"}, -44)}) {
    SetMasters(masters, port);
    uidl::Endpoint::Options options;
    options.searchPort = 0;
    const auto endpoint = uidl::Endpoint::Start(options);
    uidl::Device device(endpoint, {.uid = UidlDevice::kUid});
    std::promise<int> result;
    device.StartLogin({.uid = UidlDevice::kUid}, {.onState = [&](int state, int error) {
                        if (state == -1 || state == 4) result.set_value(error);
                      }});
    if (expected != 0) {
      // Wait until the only master server has answered twice, which makes the router's type known.
      // Then skip the five seconds during which the log-in waits for other master servers.
      const auto end = base::Clock::now() + seconds(20);
      while (endpoint->publicAddresses().routerType() != uidl::kKeepsPort &&
             base::Clock::now() < end) {
        std::this_thread::sleep_for(milliseconds(10));
      }
      device.login()->RunDueTasks(base::Clock::now() + seconds(5));
    }
    EXPECT_EQ(result.get_future().get(), expected);
  }
}

// Two servers know the device. Only one of them can relay, and its first answers get lost.
TEST(Servers, AreAskedAgainIfTheirAnswersAreLost) {
  UidlDevice device;
  UidlServers idle(device, {});
  idle.MakeClientsUseServers();
  const sockaddr_in idleAddress = AnnouncedServer();
  UidlServers relay(device, {.relay = true});
  relay.MakeClientsUseServers();
  const sockaddr_in relayAddress = AnnouncedServer();
  sockaddr_in client{};
  int answerCount = 0;
  SimulatedHost lossyForwarder(
      "127.0.0.1", 0,
      [&](SimulatedHost& self, const std::string& message, const sockaddr_in& from) {
        if (from.sin_port != relayAddress.sin_port) {
          client = from;
          self.Send(message, relayAddress);
        } else if (++answerCount > 2) {
          self.Send(message, client);
        }
      });
  SimulatedHost master("127.0.0.4", 0, ListServers({idleAddress, lossyForwarder.address()}));
  SetMasters({"127.0.0.4"}, ntohs(master.address().sin_port));
  EXPECT_EQ(Connect(UidlDevice::kUid), 0);
}

// The server that answers first wrongly believes that the device sleeps.
TEST(Servers, AreAllAskedBeforeADeviceCountsAsAsleep) {
  UidlDevice device;
  UidlServers relay(device, {.relay = true});
  relay.MakeClientsUseServers();
  const sockaddr_in relayAddress = AnnouncedServer();
  sockaddr_in client{};
  SimulatedHost slowForwarder(
      "127.0.0.1", 0,
      [&](SimulatedHost& self, const std::string& message, const sockaddr_in& from) {
        const bool isAnswer = from.sin_port == relayAddress.sin_port;
        if (!isAnswer) client = from;
        std::this_thread::sleep_for(milliseconds(10));
        self.Send(message, isAnswer ? client : relayAddress);
      });
  SimulatedHost quickServer(
      "127.0.0.3", 0, [](SimulatedHost& self, const std::string& message, const sockaddr_in& from) {
        if (ReadUidlCommand(message) == 0x8003) {
          self.Send(MakeUidlMessage(0x8004, 0xF3, MakeAddressRecord(from)), from);
        }
        if (ReadUidlCommand(message) == 0x0211) {
          self.Send(MakeUidlMessage(0x0229, 0x42, UidlDevice::kUid + std::string(8, '\0')), from);
        }
      });
  SimulatedHost master("127.0.0.4", 0,
                       ListServers({quickServer.address(), slowForwarder.address()}));
  SetMasters({"127.0.0.4"}, ntohs(master.address().sin_port));
  EXPECT_EQ(Connect(UidlDevice::kUid), 0);
}

// A router that gives the device another port makes the device log in more often: every 20
// seconds instead of 25. Here both servers report the same change. Log-ins have the period at
// offset 242 (u16, in seconds).
TEST(Servers, APortChangeThatTwoServersReportCountsOnce) {
  std::mutex mutex;
  std::vector<int> periods;
  const auto countLogIns = [&] {
    const std::lock_guard lock(mutex);
    return periods.size();
  };
  const auto answer = [&](SimulatedHost& self, const std::string& message,
                          const sockaddr_in& from) {
    const std::string publicAddress = MakeAddressRecord(from);
    if (ReadUidlCommand(message) == 0x8003)
      self.Send(MakeUidlMessage(0x8004, 0xF3, publicAddress), from);
    if (ReadUidlCommand(message) != 0x0105) return;
    self.Send(MakeUidlMessage(0x0106, 0x41, UidlDevice::kUid + publicAddress), from);
    const std::lock_guard lock(mutex);
    periods.push_back(message[242]);
  };
  PlainDevice unusedDevice;
  SimulatedHost firstServer("127.0.0.3", 0, answer);
  SimulatedHost secondServer("127.0.0.5", 0, answer);
  SimulatedHost master("127.0.0.4", 0,
                       ListServers({firstServer.address(), secondServer.address()}));
  SetMasters({"127.0.0.4"}, ntohs(master.address().sin_port));
  uidl::Endpoint::Options options;
  options.searchPort = 0;
  const auto endpoint = uidl::Endpoint::Start(options);
  uidl::Device device(endpoint, {.uid = UidlDevice::kUid});
  device.StartLogin({.uid = UidlDevice::kUid}, {});
  for (size_t logIns = 4; logIns <= 8; logIns += 2) {
    const auto end = base::Clock::now() + seconds(20);
    while (countLogIns() < logIns && base::Clock::now() < end) {
      std::this_thread::sleep_for(milliseconds(10));
    }
    std::this_thread::sleep_for(milliseconds(100));  // until the answers have arrived
    endpoint->ReopenSocket(0);
  }
  const std::lock_guard lock(mutex);
  ASSERT_GE(periods.size(), 8u);
  EXPECT_EQ(periods[7], 20);
}

}  // namespace
