// Tests how links send long messages, and how they connect and are interrupted.
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <future>

#include "base/bytes.h"
#include "base/settings.h"
#include "own_network.h"
#include "p2p_link/link.h"
#include "test_devices/link_device.h"
#include "test_devices/tcp_server.h"
#include "test_devices/udp_peer.h"
#include "test_devices/wire.h"

namespace {

using namespace std::chrono_literals;
using test_devices::LinkClient;
using test_devices::LinkDevice;
using test_devices::LittleEndian;

struct IgnoringSink final : p2p_link::LinkSink {
  void OnData(std::span<const uint8_t>) override {}
  void OnClose(int) override {}
};

// An address gateway that sends the same response to every request. As usual with HTTP/1.1, the
// connection stays open afterwards.
class Gateway {
 public:
  explicit Gateway(std::string body) : body_(std::move(body)) {}

  base::Settings Settings() const {
    base::Settings settings;
    settings.lanBroadcast = "127.0.0.1";
    settings.linkSearchPort = settings.soupDiscoverPort = 9;  // no device answers there
    settings.linkGatewayHost = "127.0.0.1";
    settings.linkGatewayPort = server_.port();
    return settings;
  }

 private:
  struct HttpSession final : test_devices::Session {
    HttpSession(test_devices::Link& link, const std::string& body) : Session(link), body(body) {}
    size_t ConsumeMessage(std::string_view received) override {
      if (!received.ends_with("\r\n\r\n")) return 0;
      link_.Send("HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n",
                 body);
      return received.size();
    }
    const std::string& body;
  };

  const std::string body_;
  test_devices::TcpServer server_{
      0, [this](test_devices::Link& link) { return std::make_unique<HttpSession>(link, body_); }};
};

TEST(LinkChannel, DoesNotMixLongMessagesOfTwoThreads) {
  constexpr size_t kMessages = 40;
  constexpr size_t kParts = 20;  // parts of each message
  base::SetSettings({});
  std::string received;  // the first byte of each part
  std::promise<void> allReceived;
  LinkDevice device([&](LinkClient&, std::string_view part) {
    received += part[0];
    if (received.size() == kMessages * kParts) allReceived.set_value();
  });
  IgnoringSink sink;
  const auto link = p2p_link::CreateClientLink(sink);
  ASSERT_EQ(link->Connect("", "127.0.0.1", device.port(), 5s), 0);
  const auto sendMessages = [&](char letter) {
    const std::string message(200'000, letter);
    for (size_t i = 0; i < kMessages / 2; ++i) link->Send(base::AsBytes(message), false);
  };
  auto otherThread = std::async(std::launch::async, sendMessages, 'a');
  sendMessages('b');
  ASSERT_EQ(allReceived.get_future().wait_for(20s), std::future_status::ready);
  int mixed = 0;
  for (size_t i = 0; i < kMessages; ++i) {
    const std::string parts = received.substr(i * kParts, kParts);
    mixed += parts.find_first_not_of(parts[0]) != parts.npos;
  }
  EXPECT_EQ(mixed, 0);
}

TEST(LinkChannel, ReturnsAsSoonAsTheGatewayHasResponded) {
  constexpr int kDeviceNotRegistered = -311;
  const Gateway gateway("{\"error\":1008}");
  base::SetSettings(gateway.Settings());
  IgnoringSink sink;
  const auto start = base::Clock::now();
  EXPECT_EQ(p2p_link::CreateClientLink(sink)->Connect("12345678", "", 0, 5s), kDeviceNotRegistered);
  EXPECT_LT(base::Clock::now() - start, 2s);
}

TEST(LinkChannel, IgnoresHostNamesInLanSearchAnswers) {
  base::SetSettings({});
  LinkDevice device({});
  test_devices::UdpPeer searchResponder([port = std::to_string(device.port())](const std::string&) {
    return "{\"sn\":\"MODEL_77\",\"ip\":\"localhost\",\"udpport\":" + port +
           ",\"tcpport\":" + port + "}";
  });
  base::Settings settings;
  settings.lanBroadcast = "127.0.0.1";
  settings.linkSearchPort = searchResponder.port();
  settings.linkType = 2;
  base::SetSettings(settings);
  IgnoringSink sink;
  EXPECT_NE(p2p_link::CreateClientLink(sink)->Connect("77", "", 0, 5s), 0);
  base::SetSettings({});
}

// The gateway's host name must be looked up, but no DNS server responds.
TEST(LinkChannel, CloseInterruptsAHostNameLookup) {
  if (!EnterOwnNetwork()) GTEST_SKIP() << "needs a network namespace";
  base::Settings settings;
  settings.linkGatewayHost = "gateway.example";
  settings.linkType = 4;  // without a search on the local network
  base::SetSettings(settings);
  IgnoringSink sink;
  const auto link = p2p_link::CreateClientLink(sink);
  auto result =
      std::async(std::launch::async, [&] { return link->Connect("12345678", "", 0, 5s); });
  result.wait_for(500ms);
  const auto start = base::Clock::now();
  link->Close();
  EXPECT_LT(base::Clock::now() - start, 2s);
  base::SetSettings({});
}

double CpuSeconds() {
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  const auto seconds = [](const timeval& time) { return time.tv_sec + time.tv_usec / 1e6; };
  return seconds(usage.ru_utime) + seconds(usage.ru_stime);
}

// The P2P server names a relay and closes the connection. The relay accepts the link's connection,
// but doesn't answer.
TEST(LinkChannel, UsesNoCpuTimeWhileARelayDoesNotAnswer) {
  constexpr uint32_t kRelayRequest = 12;
  constexpr uint32_t kRelayReady = 16;
  struct SilentSession final : test_devices::Session {
    explicit SilentSession(test_devices::Link& link) : Session(link) {}
    size_t ConsumeMessage(std::string_view received) override { return received.size(); }
  };
  test_devices::TcpServer relay(
      0, [](test_devices::Link& link) { return std::make_unique<SilentSession>(link); });
  LinkDevice* self = nullptr;
  LinkDevice server({}, [&](LinkClient& client, uint32_t command, std::string_view) {
    if (command != kRelayRequest) return;
    std::string id = "12345678";
    id.resize(32);
    client.SendPacket(kRelayReady, 0,
                      LittleEndian(client.session) + id + LittleEndian(1) +
                          LittleEndian(0x7F000001) + std::string(16, '\0') +
                          LittleEndian(uint32_t{relay.port()}));
    self->DropConnections();
  });
  self = &server;
  const std::string port = std::to_string(server.port());
  const Gateway gateway("{\"ipv4\":\"127.0.0.1\",\"udpport\":" + port + ",\"tcpport\":" + port +
                        ",\"echo\":{\"ipv4\":\"127.0.0.1\",\"port\":7},\"sid\":41,\"apconv\":11,"
                        "\"adconv\":12,\"amconv\":13,\"forcetcp\":1}");
  base::Settings settings = gateway.Settings();
  settings.linkType = 16;
  base::SetSettings(settings);
  IgnoringSink sink;
  const auto link = p2p_link::CreateClientLink(sink);
  auto result =
      std::async(std::launch::async, [&] { return link->Connect("12345678", "", 0, 5s); });
  ASSERT_TRUE(relay.WaitForLinks(1, 30s));
  const double before = CpuSeconds();
  EXPECT_NE(result.wait_for(3s), std::future_status::ready);
  EXPECT_LT(CpuSeconds() - before, 0.3);
  link->Close();
  base::SetSettings({});
}

}  // namespace
