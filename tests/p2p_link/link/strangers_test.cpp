// What peers that nobody has let in can do to a device, its clients and others.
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

// Sends back what it gets.
class Device final : p2p_link::Acceptor::Owner {
 public:
  Device() { acceptor_.Start(); }

  uint16_t tcpPort() const { return acceptor_.tcpPort(); }
  sockaddr_in udp() const { return *base::ParseIpv4("127.0.0.1", acceptor_.udpPort()); }

  // For a client that somebody sends there.
  bool ConnectTo(uint16_t relay, uint32_t key) {
    const sockaddr_in address = *base::ParseIpv4("127.0.0.1", relay);
    return acceptor_.Connect(key, {.ip = address.sin_addr, .tcpPort = relay}, true, false) !=
           nullptr;
  }

 private:
  struct Echo final : p2p_link::LinkSink {
    explicit Echo(AcceptedLink& itsLink) : link(itsLink) {}
    void OnData(std::span<const uint8_t> message) override { link.Send(message, false); }
    void OnClose(int) override {}
    AcceptedLink& link;
  };

  void OnOpen(const std::shared_ptr<AcceptedLink>& link) override {
    if (!link->sink) link->sink = std::make_shared<Echo>(*link);
  }
  void OnError(int, const std::string&) override {}

  p2p_link::Acceptor acceptor_{*this, 0};
};

// A conversation over TCP, from a host of its own.
PlainClient Open(const Device& device, const char* from, uint32_t key) {
  base::Socket client(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  const sockaddr_in own = *base::ParseIpv4(from, 0);
  const sockaddr_in there = *base::ParseIpv4("127.0.0.1", device.tcpPort());
  EXPECT_EQ(bind(client.fd(), reinterpret_cast<const sockaddr*>(&own), sizeof own), 0);
  EXPECT_EQ(connect(client.fd(), reinterpret_cast<const sockaddr*>(&there), sizeof there), 0);
  PlainClient opened(std::move(client));
  opened.Send(std::string(20, 'x') + OpenRequest(key));
  return opened;
}

std::string Data(uint32_t session, const std::string& text) {
  return Message(Packet(19, 0, text, session));
}

bool Hears(PlainClient& client, uint32_t session, const std::string& text) {
  return client.Read(Data(session, text).size()).ends_with(text);
}

// A link's number is the key of its connection, too.
TEST(Strangers, TakeNobodysLink) {
  constexpr uint32_t kNumber = 123'456;
  const Device device;
  PlainClient owner = Open(device, kOwner, kNumber);
  owner.Send(Message(OpenLink(kNumber)));
  EXPECT_EQ(owner.Read(16 + 48), kOpened + Message(LinkOpened(kNumber)));
  for (const uint32_t key : {kNumber + 1, kNumber}) {
    PlainClient stranger = Open(device, kStranger, key);
    stranger.Send(Message(OpenLink(kNumber)) + Data(kNumber, "stolen"));
    EXPECT_EQ(stranger.Read(16), kOpened);
    EXPECT_TRUE(stranger.StaysSilent());
    owner.Send(Data(kNumber, "mine"));
    EXPECT_TRUE(Hears(owner, kNumber, "mine"));
  }
}

// Whatever places they have taken.
TEST(Strangers, KeepNobodyOut) {
  const Device device;
  base::UdpSocket datagrams;
  std::vector<PlainClient> connections;
  const std::pair<const char*, std::function<void()>> cases[] = {
      {"connections without a link",
       [&] {
         for (uint32_t key = 1; key <= 200; ++key) {
           connections.push_back(Open(device, kStranger, key));
         }
       }},
      {"links on one connection",
       [&] {
         connections.push_back(Open(device, kStranger, 1000));
         for (uint32_t link = 1; link <= 129; ++link) {
           connections.back().Send(Message(OpenLink(link)));
         }
         EXPECT_EQ(connections.back().Read(16), kOpened);
         EXPECT_EQ(connections.back().Read(48 * 25).size(), 48u * 25);
         EXPECT_TRUE(connections.back().StaysSilent()) << "one host gets no more";
       }},
      {"datagrams", [&] {
         for (uint32_t key = 1; key <= 201; ++key) {
           datagrams.Send(Segment(key, 0, OpenRequest(key)), device.udp());
           if (key % 50 == 0) std::this_thread::sleep_for(2ms);
         }
       }}};
  for (uint32_t key = 1 << 20; const auto& [name, occupy] : cases) {
    occupy();
    PlainClient client = Open(device, kOwner, ++key);
    client.Send(Message(OpenLink(key)));
    EXPECT_EQ(client.Read(16 + 48), kOpened + Message(LinkOpened(key))) << name;
    connections.clear();
  }
}

// Whoever asks for a device and doesn't come leaves it with a relay, which may keep the connection.
TEST(Strangers, KeepNobodyOutByRelays) {
  constexpr uint32_t kKey = 1000;
  test_devices::LinkDevice relay({});
  Device device;
  for (uint32_t key = 1; key <= 200; ++key) ASSERT_TRUE(device.ConnectTo(relay.port(), key));
  PlainClient client = Open(device, kOwner, kKey);
  client.Send(Message(OpenLink(kKey)));
  EXPECT_EQ(client.Read(16 + 48), kOpened + Message(LinkOpened(kKey)));
}

// Datagrams come under somebody else's address. In virtual time.
TEST(Strangers, GetALinkOnceTheyHearTheDevice) {
  constexpr uint32_t kKey = 9;
  const std::string open = Segment(kKey, 0, OpenRequest(kKey));
  const std::string openLink = Segment(kKey, 1, OpenLink(kKey));
  for (const bool hears : {false, true}) {
    const base::UdpSocket device;
    base::UdpSocket victim;
    const sockaddr_in address = *base::ParseIpv4("127.0.0.1", victim.port());
    p2p_link::UdpConnection connection(device.fd(), kKey, address, Connection::kAccepts);
    EXPECT_TRUE(connection.OnDatagram(base::AsBytes(open), address));
    EXPECT_TRUE(connection.OnDatagram(base::AsBytes(openLink), address));
    size_t bytes = 0;
    int requests = 0;
    const auto start = Clock::now();
    const auto serveUntil = [&](auto end) {
      for (auto time = 0ms; time < end; time += 10ms) {
        connection.Deliver([&](auto&&...) { ++requests; });
        connection.Update(start + time);
        while (base::WaitReadable(victim.fd(), 0ms)) {
          const auto datagram = victim.Receive(Clock::now() + 1s);
          bytes += datagram->data.size();
          if (!hears) continue;
          connection.OnDatagram(base::AsBytes(Confirmation(datagram->data)), address);
        }
      }
    };
    serveUntil(20s);
    EXPECT_FALSE(connection.hasEnded());
    serveUntil(25s);
    EXPECT_TRUE(connection.hasEnded()) << "silent for too long";
    EXPECT_EQ(requests, hears ? 1 : 0);
    EXPECT_TRUE(hears || bytes <= 3 * (open.size() + openLink.size())) << bytes;
  }
}

// The log has room for the last few hundred lines.
TEST(Strangers, PushNothingOutOfTheLog) {
  const LogFile log;
  p2p_link::linkLog(base::kLogError, "what happened before");
  const Device device;
  PlainClient stranger = Open(device, kStranger, 9);
  std::string nonsense;
  for (int i = 0; i < 2'000; ++i) nonsense += Message("what" + OpenLink(9).substr(4));
  stranger.Send(nonsense + Message(OpenLink(9)));
  EXPECT_EQ(stranger.Read(16 + 48), kOpened + Message(LinkOpened(9)));
  EXPECT_NE(log.Read().find("what happened before"), std::string::npos);
}

// Pings may come between the parts of a message.
TEST(Strangers, FillNoMemory) {
  const auto megabytesInUse = [] {
    const struct mallinfo2 memory = mallinfo2();
    return (memory.uordblks + memory.hblkhd) >> 20;
  };
  const Device device;
  PlainClient stranger(device.tcpPort());
  stranger.Send(
      "GET / HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n"
      "Sec-WebSocket-Key: x\r\n\r\n");
  stranger.Send("\x82\x14" + OpenRequest(9));
  const std::string message = Message(OpenLink(9));
  stranger.Send("\x82\x08" + message.substr(0, 8));
  const size_t before = megabytesInUse();
  const std::string ping = "\x89\x7E\x27\x10" + std::string(10'000, 'p');
  for (int i = 0; i < 3'000; ++i) stranger.Send(ping);
  stranger.Send("\x8A"s + '\0' + "\x82\x28" + message.substr(8));
  std::string heard;
  while (!heard.ends_with(LinkOpened(9))) {
    const std::string next = stranger.Read(1);
    ASSERT_FALSE(next.empty()) << "the message between them gets lost";
    heard += next;
  }
  EXPECT_LE(megabytesInUse(), before + 5);
}

}  // namespace
