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

constexpr char kClientHost[] = "127.0.0.2";
constexpr char kHostileHost[] = "127.0.0.77";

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
  int openedLinks() const { return openedLinks_; }
  int closedLinks() const { return closedLinks_; }

 private:
  struct Echo final : p2p_link::LinkSink {
    Echo(AcceptedLink& acceptedLink, std::atomic<int>& closedLinks)
        : link(acceptedLink), closedLinks(closedLinks) {}
    void OnData(std::span<const uint8_t> message) override { link.Send(message, false); }
    void OnClose(int) override { ++closedLinks; }
    AcceptedLink& link;
    std::atomic<int>& closedLinks;
  };

  void OnLinkOpen(const std::shared_ptr<AcceptedLink>& link) override {
    if (link->sink) return;
    link->sink = std::make_shared<Echo>(*link, closedLinks_);
    ++openedLinks_;
  }
  void OnError(int, const std::string&) override {}

  std::atomic<int> openedLinks_ = 0;
  std::atomic<int> closedLinks_ = 0;
  p2p_link::Acceptor acceptor_{*this, 0};
};

base::Socket BindSocket(const std::string& host, int type) {
  base::Socket boundSocket(socket(AF_INET, type | SOCK_CLOEXEC, 0));
  const sockaddr_in address = *base::ParseIpv4(host, 0);
  EXPECT_EQ(bind(boundSocket.fd(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
  return boundSocket;
}

// Opens a TCP connection from the given local address, and sends the first message.
PlainClient ConnectFrom(const Device& device, const std::string& from, uint32_t key,
                        const std::string& firstMessage = "") {
  base::Socket clientSocket = BindSocket(from, SOCK_STREAM);
  const sockaddr_in deviceAddress = *base::ParseIpv4("127.0.0.1", device.tcpPort());
  EXPECT_EQ(connect(clientSocket.fd(), reinterpret_cast<const sockaddr*>(&deviceAddress),
                    sizeof deviceAddress),
            0);
  PlainClient client(std::move(clientSocket));
  client.Send(std::string(20, 'x') + MakeConnectionRequest(key) + firstMessage);
  return client;
}

// Opens a TCP connection and a link whose session id equals the connection's key.
PlainClient OpenLinkFrom(const Device& device, const std::string& from, uint32_t key) {
  PlainClient client = ConnectFrom(device, from, key, MakeTcpMessage(MakeLinkRequest(key)));
  EXPECT_EQ(client.ReadBytes(16 + 48), kConnectionAnswer + MakeTcpMessage(MakeLinkAnswer(key)))
      << from;
  return client;
}

std::string MakeDataMessage(uint32_t session, const std::string& text) {
  return MakeTcpMessage(MakePacket(19, 0, text, session));
}

bool ReceivesText(PlainClient& client, uint32_t session, const std::string& text) {
  return client.ReadBytes(MakeDataMessage(session, text).size()).ends_with(text);
}

// The link's session id equals the connection's key in this test, as usual for direct links.
TEST(HostileClients, CannotTakeOverALink) {
  constexpr uint32_t kKey = 123'456;
  const Device device;
  PlainClient owner = OpenLinkFrom(device, kClientHost, kKey);
  const std::pair<const char*, uint32_t> attackers[] = {
      {kHostileHost, kKey + 1}, {kHostileHost, kKey}, {kClientHost, kKey + 1}};
  for (const auto& [from, key] : attackers) {
    PlainClient attacker = ConnectFrom(device, from, key);
    attacker.Send(MakeTcpMessage(MakeLinkRequest(kKey)) + MakeDataMessage(kKey, "stolen"));
    EXPECT_EQ(attacker.ReadBytes(16), kConnectionAnswer);
    EXPECT_TRUE(attacker.ReceivesNothing());
    owner.Send(MakeDataMessage(kKey, "mine"));
    EXPECT_TRUE(ReceivesText(owner, kKey, "mine"));
  }
  // Another client behind the owner's router can connect from the same address with the same key.
  // It must get a new link, because it would otherwise take over the owner's login.
  PlainClient neighbour = OpenLinkFrom(device, kClientHost, kKey);
  neighbour.Send(MakeDataMessage(kKey, "new"));
  EXPECT_TRUE(ReceivesText(neighbour, kKey, "new"));
  EXPECT_EQ(device.openedLinks(), 2);
}

// A hostile host can't block other clients, even if it opens as many connections or links as
// possible.
TEST(HostileClients, CannotBlockOtherClients) {
  const Device device;
  base::UdpSocket udpSocket;
  std::vector<PlainClient> connections;
  const std::pair<const char*, std::function<void()>> cases[] = {
      {"connections without a link",
       [&] {
         for (uint32_t key = 1; key <= 200; ++key) {
           connections.push_back(ConnectFrom(device, kHostileHost, key));
         }
       }},
      {"links on one connection",
       [&] {
         connections.push_back(ConnectFrom(device, kHostileHost, 1000));
         for (uint32_t session = 1; session <= 129; ++session) {
           connections.back().Send(MakeTcpMessage(MakeLinkRequest(session)));
         }
         EXPECT_EQ(connections.back().ReadBytes(16), kConnectionAnswer);
         EXPECT_EQ(connections.back().ReadBytes(48 * 100).size(), 48u * 100);
       }},
      {"links of several hosts",
       [&] {
         for (uint32_t session = 1; session <= 100; ++session) {
           const std::string host = "127.0.1." + std::to_string(session % 4 + 1);
           connections.push_back(OpenLinkFrom(device, host, 1000 + session));
         }
       }},
      {"connections over UDP", [&] {
         for (uint32_t key = 1; key <= 201; ++key) {
           udpSocket.Send(MakeSegment(key, 0, MakeConnectionRequest(key)), device.udp());
           if (key % 50 == 0) std::this_thread::sleep_for(2ms);
         }
       }}};
  for (uint32_t key = 1 << 20; const auto& [name, attack] : cases) {
    attack();
    SCOPED_TRACE(name);
    OpenLinkFrom(device, kClientHost, ++key);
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
  OpenLinkFrom(device, kClientHost, kKey);
}

// Every millisecond, the device receives an open request from one of 250 hosts. Meanwhile, a client
// with a slow connection must be able to connect.
TEST(HostileClients, CannotBlockClientsWithSlowConnections) {
  constexpr uint32_t kKey = 1 << 20;
  const Device device;
  const sockaddr_in deviceAddress = device.udp();
  const auto send = [&](const base::Socket& from, const std::string& datagram) {
    sendto(from.fd(), datagram.data(), datagram.size(), 0,
           reinterpret_cast<const sockaddr*>(&deviceAddress), sizeof deviceAddress);
  };
  const std::jthread attackThread([&](const std::stop_token& stop) {
    std::vector<base::Socket> hostileSockets;
    for (int i = 1; i <= 250; ++i) {
      hostileSockets.push_back(BindSocket("127.0.1." + std::to_string(i), SOCK_DGRAM));
    }
    for (uint32_t key = 1; !stop.stop_requested(); ++key) {
      send(hostileSockets[key % hostileSockets.size()],
           MakeSegment(key, 0, MakeConnectionRequest(key)));
      std::this_thread::sleep_for(1ms);
    }
  });
  std::this_thread::sleep_for(300ms);
  std::vector<PlainClient> tcpClients;
  for (uint32_t key = kKey + 1; key <= kKey + 64; ++key) {
    tcpClients.push_back(ConnectFrom(device, kClientHost, key));
  }
  const auto canOpenLink = [&](uint32_t key) {
    const base::Socket client = BindSocket(kClientHost, SOCK_DGRAM);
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
    if (!receive(kConnectionAnswer)) return false;
    std::this_thread::sleep_for(300ms);
    send(client, MakeSegment(key, 1, MakeLinkRequest(key)));
    return receive(MakeLinkAnswer(key));
  };
  int tries = 1;  // a busy machine may need several tries
  while (tries < 20 && !canOpenLink(kKey - tries)) ++tries;
  EXPECT_LT(tries, 20);
  for (uint32_t key = kKey; PlainClient & tcpClient : tcpClients) {
    tcpClient.Send(MakeTcpMessage(MakeLinkRequest(++key)));
    EXPECT_EQ(tcpClient.ReadBytes(16 + 48),
              kConnectionAnswer + MakeTcpMessage(MakeLinkAnswer(key)));
  }
}

// A client that forges its address doesn't receive the device's answers. The test runs in virtual
// time.
TEST(HostileClients, CannotOpenALinkWithAForgedAddress) {
  constexpr uint32_t kKey = 9;
  const std::string connectionRequest = MakeSegment(kKey, 0, MakeConnectionRequest(kKey));
  const std::string linkRequest = MakeSegment(kKey, 1, MakeLinkRequest(kKey));
  for (const bool receivesAnswers : {false, true}) {
    const base::UdpSocket device;
    base::UdpSocket victim;
    const sockaddr_in address = *base::ParseIpv4("127.0.0.1", victim.port());
    p2p_link::UdpConnection connection(device.fd(), kKey, address, Connection::kAccepts);
    EXPECT_TRUE(connection.TryHandleDatagram(base::AsBytes(connectionRequest), address));
    EXPECT_TRUE(connection.TryHandleDatagram(base::AsBytes(linkRequest), address));
    size_t sentBytes = 0;
    int requests = 0;
    const auto start = Clock::now();
    const auto runUntil = [&](auto end) {
      for (auto time = 0ms; time < end; time += 10ms) {
        connection.DeliverMessages([&](auto&&...) { ++requests; });
        connection.RunDueTasks(start + time);
        while (base::WaitUntilReadable(victim.fd(), 0ms)) {
          const auto datagram = victim.Receive(Clock::now() + 1s);
          sentBytes += datagram->data.size();
          if (!receivesAnswers) continue;
          connection.TryHandleDatagram(base::AsBytes(MakeAcknowledgement(datagram->data)), address);
        }
      }
    };
    runUntil(20s);
    EXPECT_FALSE(connection.isClosed());
    runUntil(25s);
    EXPECT_TRUE(connection.isClosed()) << "the client has been silent for too long";
    EXPECT_EQ(requests, receivesAnswers ? 1 : 0);
    EXPECT_TRUE(receivesAnswers || sentBytes <= 3 * (connectionRequest.size() + linkRequest.size()))
        << sentBytes;
  }
}

// The log only has space for a few hundred lines.
TEST(HostileClients, CannotFloodTheLog) {
  const LogFile log;
  p2p_link::linkLog(base::kLogError, "what happened before");
  const Device device;
  PlainClient attacker = ConnectFrom(device, kHostileHost, 9);
  std::string invalidMessages;
  for (int i = 0; i < 2'000; ++i)
    invalidMessages += MakeTcpMessage("what" + MakeLinkRequest(9).substr(4));
  attacker.Send(invalidMessages + MakeTcpMessage(MakeLinkRequest(9)));
  EXPECT_EQ(attacker.ReadBytes(16 + 48), kConnectionAnswer + MakeTcpMessage(MakeLinkAnswer(9)));
  EXPECT_NE(log.ReadText().find("what happened before"), std::string::npos);
}

// The client sends many pings between the header and the content of a message.
TEST(HostileClients, CannotFillTheMemoryWithPings) {
  const auto megabytesInUse = [] {
    const struct mallinfo2 memory = mallinfo2();
    return (memory.uordblks + memory.hblkhd) >> 20;
  };
  const Device device;
  PlainClient attacker(device.tcpPort());
  attacker.Send(
      "GET / HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n"
      "Sec-WebSocket-Key: x\r\n\r\n");
  attacker.Send("\x82\x14" + MakeConnectionRequest(9));
  const std::string message = MakeTcpMessage(MakeLinkRequest(9));
  attacker.Send("\x82\x08" + message.substr(0, 8));
  const size_t before = megabytesInUse();
  const std::string ping = "\x89\x7E\x27\x10" + std::string(10'000, 'p');
  for (int i = 0; i < 3'000; ++i) attacker.Send(ping);
  attacker.Send("\x8A"s + '\0' + "\x82\x28" + message.substr(8));
  std::string received;
  while (!received.ends_with(MakeLinkAnswer(9))) {
    const std::string byte = attacker.ReadBytes(1);
    ASSERT_FALSE(byte.empty()) << "the message between the pings gets lost";
    received += byte;
  }
  EXPECT_LE(megabytesInUse(), before + 5);
}

// --- Many honest clients

// A client with many links loses its power. It connects again without having closed the old links.
TEST(ManyClients, CanReconnectAfterAPowerFailure) {
  constexpr uint32_t kLinks = 64;
  const LogFile log;
  const Device device;
  std::vector<PlainClient> oldClients;
  for (uint32_t key = 1; key <= kLinks; ++key) {
    oldClients.push_back(OpenLinkFrom(device, kClientHost, key));
  }
  std::vector<PlainClient> newClients;
  const auto deadline = Clock::now() + 60s;
  for (uint32_t key = 1001; key <= 1000 + kLinks; ++key) {
    newClients.push_back(ConnectFrom(device, kClientHost, key));
    EXPECT_EQ(newClients.back().ReadBytes(16), kConnectionAnswer);
    do {
      ASSERT_LT(Clock::now(), deadline) << newClients.size();
      newClients.back().Send(MakeTcpMessage(MakeLinkRequest(key)));
    } while (newClients.back().ReceivesNothing());
  }
  EXPECT_EQ(device.closedLinks(), 2 * kLinks - 100);
  EXPECT_NE(log.ReadText().find("no room for more links"), std::string::npos);
}

// The device has as many links as it allows: 60 over a relay, and 40 from an office whose clients
// share one address. When clients connect from another address, the device closes those links of
// the office that have been silent for the longest time.
TEST(ManyClients, LoseUnusedLinksToOtherHosts) {
  test_devices::LinkDevice relay({}, {}, [](test_devices::LinkClient& client, auto packet) {
    const uint32_t session = test_devices::ReadLittle32(packet, 16);
    client.SendPacketForSession(
        session, 20, 0, test_devices::LittleEndian(session) + test_devices::LittleEndian(16));
    return true;
  });
  Device device;
  constexpr int kRelayedLinks = 60;
  for (int key = 1; key <= kRelayedLinks; ++key)
    ASSERT_TRUE(device.ConnectToRelay(relay.port(), key));
  while (device.openedLinks() < kRelayedLinks) std::this_thread::sleep_for(1ms);
  std::vector<PlainClient> officeClients;
  for (uint32_t key = 1001; key <= 1040; ++key) {
    officeClients.push_back(OpenLinkFrom(device, kClientHost, key));
  }
  for (size_t i = 10; i < officeClients.size(); ++i) {
    officeClients[i].Send(MakeDataMessage(1001 + i, "here"));
    EXPECT_TRUE(ReceivesText(officeClients[i], 1001 + i, "here"));
  }
  std::vector<PlainClient> otherClients;
  for (uint32_t key = 2001; key <= 2010; ++key) {
    otherClients.push_back(OpenLinkFrom(device, "127.0.0.3", key));
    EXPECT_TRUE(
        ReceivesText(officeClients[key - 2001], key - 1000, MakePacket(22, 0, "", key - 1000)));
  }
  EXPECT_EQ(device.closedLinks(), 10);
}

}  // namespace
