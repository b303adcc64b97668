// Tests that hostile clients can't harm a device or its other clients, and that many honest clients
// can share a device.
#include <gtest/gtest.h>
#include <malloc.h>
#include <sys/socket.h>

#include <functional>
#include <thread>

#include "base/bytes.h"
#include "base/udp.h"
#include "log_file.h"
#include "p2p_link/link/acceptor.h"
#include "p2p_link/link/udp_connection.h"
#include "packets.h"
#include "test_devices/link_device.h"
#include "test_devices/plain_client.h"

namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;
using base::Clock;
using p2p_link::AcceptedLink;
using p2p_link::Connection;
using test_devices::PlainClient;

constexpr char kOwner[] = "127.0.0.2";
constexpr char kStranger[] = "127.0.0.77";

// A device that echoes all data.
class Device final : p2p_link::Acceptor::Owner {
 public:
  Device() { acceptor_.StartThread(); }

  uint16_t tcpPort() const { return acceptor_.tcpPort(); }
  sockaddr_in udp() const { return *base::ParseIpv4("127.0.0.1", acceptor_.udpPort()); }

  // Connects to a relay, as a device does when the P2P server asks for it.
  bool ConnectToRelay(uint16_t relayPort, uint32_t key) {
    const sockaddr_in address = *base::ParseIpv4("127.0.0.1", relayPort);
    const auto connection =
        acceptor_.ConnectToServer(key, {.ip = address.sin_addr, .tcpPort = relayPort}, true, false);
    constexpr uint32_t kLogin = 34;
    return connection && connection->Send(base::AsBytes(MakePacket(kLogin, 0, "", key)));
  }

  // Return how many links clients have opened, and how many of them have been closed.
  int openedLinks() const { return opened_; }
  int closedLinks() const { return ended_; }

 private:
  struct Echo final : p2p_link::LinkSink {
    Echo(AcceptedLink& itsLink, std::atomic<int>& ended) : link(itsLink), ended(ended) {}
    void OnData(std::span<const uint8_t> message) override { link.Send(message, false); }
    void OnClose(int) override { ++ended; }
    AcceptedLink& link;
    std::atomic<int>& ended;
  };

  void OnLinkOpen(const std::shared_ptr<AcceptedLink>& link) override {
    if (link->sink) return;
    link->sink = std::make_shared<Echo>(*link, ended_);
    ++opened_;
  }
  void OnError(int, const std::string&) override {}

  std::atomic<int> opened_ = 0;
  std::atomic<int> ended_ = 0;
  p2p_link::Acceptor acceptor_{*this, 0};
};

base::Socket BindSocket(const std::string& host, int type) {
  base::Socket own(socket(AF_INET, type | SOCK_CLOEXEC, 0));
  const sockaddr_in address = *base::ParseIpv4(host, 0);
  EXPECT_EQ(bind(own.fd(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
  return own;
}

// Opens a TCP connection from the given local address, and sends the first message.
PlainClient ConnectFrom(const Device& device, const std::string& from, uint32_t key,
                        const std::string& first = "") {
  base::Socket client = BindSocket(from, SOCK_STREAM);
  const sockaddr_in there = *base::ParseIpv4("127.0.0.1", device.tcpPort());
  EXPECT_EQ(connect(client.fd(), reinterpret_cast<const sockaddr*>(&there), sizeof there), 0);
  PlainClient opened(std::move(client));
  opened.Send(std::string(20, 'x') + MakeConnectionRequest(key) + first);
  return opened;
}

// Opens a TCP connection and a link whose session id equals the connection's key.
PlainClient OpenWithLink(const Device& device, const std::string& from, uint32_t key) {
  PlainClient client = ConnectFrom(device, from, key, MakeTcpMessage(MakeLinkRequest(key)));
  EXPECT_EQ(client.ReadBytes(16 + 48), kOpenAnswer + MakeTcpMessage(MakeLinkAnswer(key))) << from;
  return client;
}

std::string Data(uint32_t session, const std::string& text) {
  return MakeTcpMessage(MakePacket(19, 0, text, session));
}

bool ReceivesText(PlainClient& client, uint32_t session, const std::string& text) {
  return client.ReadBytes(Data(session, text).size()).ends_with(text);
}

// The link's session id equals the connection's key in this test, as usual for direct links.
TEST(HostileClients, CannotTakeOverALink) {
  constexpr uint32_t kNumber = 123'456;
  const Device device;
  PlainClient owner = OpenWithLink(device, kOwner, kNumber);
  const std::pair<const char*, uint32_t> strangers[] = {
      {kStranger, kNumber + 1}, {kStranger, kNumber}, {kOwner, kNumber + 1}};
  for (const auto& [from, key] : strangers) {
    PlainClient stranger = ConnectFrom(device, from, key);
    stranger.Send(MakeTcpMessage(MakeLinkRequest(kNumber)) + Data(kNumber, "stolen"));
    EXPECT_EQ(stranger.ReadBytes(16), kOpenAnswer);
    EXPECT_TRUE(stranger.ReceivesNothing());
    owner.Send(Data(kNumber, "mine"));
    EXPECT_TRUE(ReceivesText(owner, kNumber, "mine"));
  }
  // Another client behind the owner's router can connect from the same address with the same key.
  // It must get a new link, because it would otherwise take over the owner's login.
  PlainClient last = OpenWithLink(device, kOwner, kNumber);
  last.Send(Data(kNumber, "new"));
  EXPECT_TRUE(ReceivesText(last, kNumber, "new"));
  EXPECT_EQ(device.openedLinks(), 2);
}

// A hostile host can't block other clients, even if it opens as many connections or links as
// possible.
TEST(HostileClients, CannotBlockOtherClients) {
  const Device device;
  base::UdpSocket datagrams;
  std::vector<PlainClient> connections;
  const std::pair<const char*, std::function<void()>> cases[] = {
      {"connections without a link",
       [&] {
         for (uint32_t key = 1; key <= 200; ++key) {
           connections.push_back(ConnectFrom(device, kStranger, key));
         }
       }},
      {"links on one connection",
       [&] {
         connections.push_back(ConnectFrom(device, kStranger, 1000));
         for (uint32_t link = 1; link <= 129; ++link) {
           connections.back().Send(MakeTcpMessage(MakeLinkRequest(link)));
         }
         EXPECT_EQ(connections.back().ReadBytes(16), kOpenAnswer);
         EXPECT_EQ(connections.back().ReadBytes(48 * 100).size(), 48u * 100);
       }},
      {"links of several hosts",
       [&] {
         for (uint32_t link = 1; link <= 100; ++link) {
           const std::string host = "127.0.1." + std::to_string(link % 4 + 1);
           connections.push_back(OpenWithLink(device, host, 1000 + link));
         }
       }},
      {"datagrams", [&] {
         for (uint32_t key = 1; key <= 201; ++key) {
           datagrams.Send(MakeSegment(key, 0, MakeConnectionRequest(key)), device.udp());
           if (key % 50 == 0) std::this_thread::sleep_for(2ms);
         }
       }}};
  for (uint32_t key = 1 << 20; const auto& [name, occupy] : cases) {
    occupy();
    SCOPED_TRACE(name);
    OpenWithLink(device, kOwner, ++key);
    connections.clear();
  }
}

// A client can request a relay and then never connect. The device stays connected to the relay,
// which may keep the connection open.
TEST(HostileClients, CannotBlockOtherClientsThroughRelays) {
  constexpr uint32_t kKey = 1000;
  test_devices::LinkDevice relay({});
  Device device;
  for (uint32_t key = 1; key <= 200; ++key) ASSERT_TRUE(device.ConnectToRelay(relay.port(), key));
  OpenWithLink(device, kOwner, kKey);
}

// Every millisecond, the device receives an open request from one of 250 hosts. Meanwhile, a client
// with a slow connection must be able to connect.
TEST(HostileClients, CannotBlockClientsWithSlowConnections) {
  constexpr uint32_t kKey = 1 << 20;
  const Device device;
  const sockaddr_in there = device.udp();
  const auto send = [&](const base::Socket& from, const std::string& datagram) {
    sendto(from.fd(), datagram.data(), datagram.size(), 0,
           reinterpret_cast<const sockaddr*>(&there), sizeof there);
  };
  const std::jthread strangers([&](const std::stop_token& stop) {
    std::vector<base::Socket> hosts;
    for (int i = 1; i <= 250; ++i) {
      hosts.push_back(BindSocket("127.0.1." + std::to_string(i), SOCK_DGRAM));
    }
    for (uint32_t key = 1; !stop.stop_requested(); ++key) {
      send(hosts[key % hosts.size()], MakeSegment(key, 0, MakeConnectionRequest(key)));
      std::this_thread::sleep_for(1ms);
    }
  });
  std::this_thread::sleep_for(300ms);
  std::vector<PlainClient> windows;
  for (uint32_t key = kKey + 1; key <= kKey + 64; ++key) {
    windows.push_back(ConnectFrom(device, kOwner, key));
  }
  const auto canOpenLink = [&](uint32_t key) {
    const base::Socket client = BindSocket(kOwner, SOCK_DGRAM);
    const auto receive = [&](const std::string& text) {
      while (base::WaitUntilReadable(client.fd(), 1s)) {
        char datagram[2048];
        const ssize_t size = recv(client.fd(), datagram, sizeof datagram, 0);
        if (std::string_view(datagram, size).find(text) == std::string::npos) continue;
        std::this_thread::sleep_for(100ms);
        send(client, MakeAcknowledgement({datagram, static_cast<size_t>(size)}));
        return true;
      }
      return false;
    };
    send(client, MakeSegment(key, 0, MakeConnectionRequest(key)));
    if (!receive(kOpenAnswer)) return false;
    std::this_thread::sleep_for(300ms);
    send(client, MakeSegment(key, 1, MakeLinkRequest(key)));
    return receive(MakeLinkAnswer(key));
  };
  int tries = 1;  // a busy machine may need several tries
  while (tries < 20 && !canOpenLink(kKey - tries)) ++tries;
  EXPECT_LT(tries, 20);
  for (uint32_t key = kKey; PlainClient & window : windows) {
    window.Send(MakeTcpMessage(MakeLinkRequest(++key)));
    EXPECT_EQ(window.ReadBytes(16 + 48), kOpenAnswer + MakeTcpMessage(MakeLinkAnswer(key)));
  }
}

// A client that forges its address doesn't receive the device's answers. The test runs in virtual
// time.
TEST(HostileClients, CannotOpenALinkWithAForgedAddress) {
  constexpr uint32_t kKey = 9;
  const std::string open = MakeSegment(kKey, 0, MakeConnectionRequest(kKey));
  const std::string openLink = MakeSegment(kKey, 1, MakeLinkRequest(kKey));
  for (const bool hears : {false, true}) {
    const base::UdpSocket device;
    base::UdpSocket victim;
    const sockaddr_in address = *base::ParseIpv4("127.0.0.1", victim.port());
    p2p_link::UdpConnection connection(device.fd(), kKey, address, Connection::kAccepts);
    EXPECT_TRUE(connection.TryHandleDatagram(base::AsBytes(open), address));
    EXPECT_TRUE(connection.TryHandleDatagram(base::AsBytes(openLink), address));
    size_t bytes = 0;
    int requests = 0;
    const auto start = Clock::now();
    const auto serveUntil = [&](auto end) {
      for (auto time = 0ms; time < end; time += 10ms) {
        connection.DeliverMessages([&](auto&&...) { ++requests; });
        connection.RunDueTasks(start + time);
        while (base::WaitUntilReadable(victim.fd(), 0ms)) {
          const auto datagram = victim.Receive(Clock::now() + 1s);
          bytes += datagram->data.size();
          if (!hears) continue;
          connection.TryHandleDatagram(base::AsBytes(MakeAcknowledgement(datagram->data)), address);
        }
      }
    };
    serveUntil(20s);
    EXPECT_FALSE(connection.isClosed());
    serveUntil(25s);
    EXPECT_TRUE(connection.isClosed()) << "silent for too long";
    EXPECT_EQ(requests, hears ? 1 : 0);
    EXPECT_TRUE(hears || bytes <= 3 * (open.size() + openLink.size())) << bytes;
  }
}

// The log only has space for a few hundred lines.
TEST(HostileClients, CannotFloodTheLog) {
  const LogFile log;
  p2p_link::linkLog(base::kLogError, "what happened before");
  const Device device;
  PlainClient stranger = ConnectFrom(device, kStranger, 9);
  std::string nonsense;
  for (int i = 0; i < 2'000; ++i) nonsense += MakeTcpMessage("what" + MakeLinkRequest(9).substr(4));
  stranger.Send(nonsense + MakeTcpMessage(MakeLinkRequest(9)));
  EXPECT_EQ(stranger.ReadBytes(16 + 48), kOpenAnswer + MakeTcpMessage(MakeLinkAnswer(9)));
  EXPECT_NE(log.ReadText().find("what happened before"), std::string::npos);
}

// The client sends many pings between the header and the content of a message.
TEST(HostileClients, CannotFillTheMemoryWithPings) {
  const auto megabytesInUse = [] {
    const struct mallinfo2 memory = mallinfo2();
    return (memory.uordblks + memory.hblkhd) >> 20;
  };
  const Device device;
  PlainClient stranger(device.tcpPort());
  stranger.Send(
      "GET / HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n"
      "Sec-WebSocket-Key: x\r\n\r\n");
  stranger.Send("\x82\x14" + MakeConnectionRequest(9));
  const std::string message = MakeTcpMessage(MakeLinkRequest(9));
  stranger.Send("\x82\x08" + message.substr(0, 8));
  const size_t before = megabytesInUse();
  const std::string ping = "\x89\x7E\x27\x10" + std::string(10'000, 'p');
  for (int i = 0; i < 3'000; ++i) stranger.Send(ping);
  stranger.Send("\x8A"s + '\0' + "\x82\x28" + message.substr(8));
  std::string heard;
  while (!heard.ends_with(MakeLinkAnswer(9))) {
    const std::string next = stranger.ReadBytes(1);
    ASSERT_FALSE(next.empty()) << "the message between them gets lost";
    heard += next;
  }
  EXPECT_LE(megabytesInUse(), before + 5);
}

// --- Many honest clients

// A client with many links loses its power. It connects again without having closed the old links.
TEST(ManyClients, CanReconnectAfterAPowerFailure) {
  constexpr uint32_t kWindows = 64;
  const LogFile log;
  const Device device;
  std::vector<PlainClient> before;
  for (uint32_t key = 1; key <= kWindows; ++key) {
    before.push_back(OpenWithLink(device, kOwner, key));
  }
  std::vector<PlainClient> after;
  const auto deadline = Clock::now() + 60s;
  for (uint32_t key = 1001; key <= 1000 + kWindows; ++key) {
    after.push_back(ConnectFrom(device, kOwner, key));
    EXPECT_EQ(after.back().ReadBytes(16), kOpenAnswer);
    do {
      ASSERT_LT(Clock::now(), deadline) << after.size();
      after.back().Send(MakeTcpMessage(MakeLinkRequest(key)));
    } while (after.back().ReceivesNothing());
  }
  EXPECT_EQ(device.closedLinks(), 2 * kWindows - 100);
  EXPECT_NE(log.ReadText().find("no room for more links"), std::string::npos);
}

// The device has as many links as it allows: 60 over a relay, and 40 from an office whose clients
// share one address. When clients connect from another address, the device closes those links of
// the office that have been silent for the longest time.
TEST(ManyClients, LoseUnusedLinksToOtherHosts) {
  test_devices::LinkDevice relay({}, {}, [](test_devices::LinkClient& client, auto login) {
    const uint32_t session = test_devices::ReadLittle32(login, 16);
    client.SendPacketForSession(
        session, 20, 0, test_devices::LittleEndian(session) + test_devices::LittleEndian(16));
    return true;
  });
  Device device;
  constexpr int kRelayed = 60;
  for (int key = 1; key <= kRelayed; ++key) ASSERT_TRUE(device.ConnectToRelay(relay.port(), key));
  while (device.openedLinks() < kRelayed) std::this_thread::sleep_for(1ms);
  std::vector<PlainClient> office;
  for (uint32_t key = 1001; key <= 1040; ++key) {
    office.push_back(OpenWithLink(device, kOwner, key));
  }
  for (size_t i = 10; i < office.size(); ++i) {
    office[i].Send(Data(1001 + i, "here"));
    EXPECT_TRUE(ReceivesText(office[i], 1001 + i, "here"));
  }
  std::vector<PlainClient> others;
  for (uint32_t key = 2001; key <= 2010; ++key) {
    others.push_back(OpenWithLink(device, "127.0.0.3", key));
    EXPECT_TRUE(ReceivesText(office[key - 2001], key - 1000, MakePacket(22, 0, "", key - 1000)));
  }
  EXPECT_EQ(device.closedLinks(), 10);
}

}  // namespace
