#include <gtest/gtest.h>
#include <sys/socket.h>

#include <atomic>
#include <memory>
#include <thread>

#include "base/settings.h"
#include "discovery/retrieve_addr_info.h"
#include "own_network.h"
#include "test_devices/udp_peer.h"

namespace {

using test_devices::UdpPeer;

using namespace std::chrono_literals;

constexpr char kGateway[] = "<cmd>80001</cmd>";
constexpr char kServer[] = "<cmd>20003</cmd>";
constexpr char kReport[] = "<cmd>80002</cmd>";

std::string Yora(int command, const std::string& body) {
  return "<yora ver=\"1.0\"><head><cmd>" + std::to_string(command) + "</cmd><tick>1</tick></head>" +
         body + "</yora>";
}

bool Has(const std::string& text, const char* part) {
  return text.find(part) != text.npos;
}

// Each test simulates the servers and devices that it needs on this machine. Requests to all others
// stay unanswered.
class AddressTest : public testing::Test {
 protected:
  AddressTest() {
    settings_.lanBroadcast = "127.0.0.1";
    settings_.bubbleSearchPort = settings_.soupDiscoverPort = silence_.port();
  }
  ~AddressTest() override { base::SetSettings({}); }

  std::string Text(const RetrieveAddrInfo::Address& address) {
    if (!address) return "none";
    return base::FormatIpAddress(*address) + ":" + std::to_string(ntohs(address->sin_port));
  }

  const UdpPeer silence_{[](const std::string&) { return std::string(); }};
  base::Settings settings_;
  std::atomic<bool> stop_ = false;
  std::atomic<bool> isOffline_ = false;
  std::unique_ptr<RetrieveAddrInfo> addresses_ = std::make_unique<RetrieveAddrInfo>();
};

}  // namespace

TEST_F(AddressTest, FindsADeviceOnTheLocalNetworkById) {
  std::atomic<int> asked = 0;
  const UdpPeer soup([&](const std::string& question) {
    ++asked;
    return Has(question, "yoraid=\"Dev1\"")
               ? "<SOUP version=\"1.1\"><Discover yoraid=\"Dev1\"><rux port=\"7000\"/><ltcp "
                 "port=\"7001\"/></Discover></SOUP>"
               : "";
  });
  const UdpPeer bubble([](const std::string& question) {
    if (question == "SEARCHKEDev1&") return "KEIP127.0.0.1&IDDEV1&PORT7003";
    return question == "SEARCHKEdev2&" ? "KEIP127.0.0.1&IDDEV2&PORT7002" : "IDOTHER&PORT1";
  });
  settings_.soupDiscoverPort = soup.port();
  settings_.bubbleSearchPort = bubble.port();
  base::SetSettings(settings_);

  // Several windows that show the same recorder search for it at the same time.
  std::vector<std::thread> windows;
  for (int i = 0; i < 8; ++i) {
    windows.emplace_back(
        [&] { EXPECT_EQ(Text(addresses_->GetLocalTcpAddr("Dev1", stop_)), "127.0.0.1:7001"); });
  }
  for (std::thread& window : windows) window.join();
  EXPECT_EQ(Text(addresses_->GetLocalRuxAddr("Dev1", stop_)), "127.0.0.1:7000");
  EXPECT_EQ(asked, 1);
  EXPECT_EQ(Text(addresses_->GetBubbleAddr("Dev1", stop_, isOffline_)), "none")
      << "SOUP is the better way";

  EXPECT_EQ(Text(addresses_->GetLocalTcpAddr("dev2", stop_)), "none");
  EXPECT_EQ(Text(addresses_->GetBubbleAddr("dev2", stop_, isOffline_)), "127.0.0.1:7002");
  EXPECT_EQ(Text(addresses_->GetBubbleAddr("12345678901234567890", stop_, isOffline_)), "none");
  EXPECT_EQ(Text(addresses_->GetBubbleAddr("", stop_, isOffline_)), "none");
}

TEST_F(AddressTest, FindsThePublicAddressThroughGatewayAndCloudServer) {
  const UdpPeer gateway([](const std::string& question) {
    return Has(question, kGateway) && Has(question, "<id>DEV3</id>")
               ? Yora(81001, "<ip>127.0.0.1</ip>")
               : Yora(81001, "<errinfo>unknown</errinfo>");
  });
  const UdpPeer cloud([](const std::string& question) {
    return Has(question, "zhuanfa10001&&&DEV3---") ? "myserver ip10.1.2.3#upnp4567#" : "";
  });
  settings_.gatewayHost = "127.0.0.1";
  settings_.gatewayPort = gateway.port();
  settings_.bubbleAddressPort = cloud.port();
  base::SetSettings(settings_);
  EXPECT_EQ(Text(addresses_->GetYoraAddr("DEV3", stop_)), "127.0.0.1:60101");
  EXPECT_EQ(Text(addresses_->GetBubbleAddr("DEV3", stop_, isOffline_)), "10.1.2.3:4567");
  EXPECT_EQ(Text(addresses_->GetYoraAddr("DEV4", stop_)), "none");
}

// A server that answers one request. Before its answer, a false answer arrives from another
// address.
class ServerWithSpoofedAnswer {
 public:
  ServerWithSpoofedAnswer(const std::string& spoofedAnswer, const std::string& answer) {
    sockaddr_in address = *base::ResolveIpv4("127.0.0.2", 0);
    EXPECT_EQ(bind(spoofer_.fd(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    thread_ = std::thread([this, spoofedAnswer, answer] {
      const auto question = socket_.Receive(base::Clock::now() + 20s);
      if (!question) return;
      sendto(spoofer_.fd(), spoofedAnswer.data(), spoofedAnswer.size(), 0,
             reinterpret_cast<const sockaddr*>(&question->from), sizeof question->from);
      socket_.Send(answer, question->from);
    });
  }
  ~ServerWithSpoofedAnswer() { thread_.join(); }
  uint16_t port() const { return socket_.port(); }

 private:
  base::UdpSocket socket_;
  const base::Socket spoofer_{socket(AF_INET, SOCK_DGRAM, 0)};
  std::thread thread_;
};

TEST_F(AddressTest, IgnoresAnswersFromUnknownHosts) {
  const ServerWithSpoofedAnswer gateway(Yora(81001, "<ip>127.0.0.9</ip>"),
                                        Yora(81001, "<ip>127.0.0.1</ip>"));
  const ServerWithSpoofedAnswer cloud("myserver ip10.9.9.9#upnp9#",
                                      "myserver ip10.1.2.3#upnp4567#");
  settings_.gatewayHost = "127.0.0.1";
  settings_.gatewayPort = gateway.port();
  settings_.bubbleAddressPort = cloud.port();
  base::SetSettings(settings_);
  EXPECT_EQ(Text(addresses_->GetYoraAddr("DEV9", stop_)), "127.0.0.1:60101");
  EXPECT_EQ(Text(addresses_->GetBubbleAddr("DEV9", stop_, isOffline_)), "10.1.2.3:4567");
}

TEST_F(AddressTest, FindsALocalDeviceThatTheCloudReportsAsOffline) {
  std::atomic<int> asked = 0;
  const UdpPeer bubble([&](const std::string& question) {
    return question == "SEARCHKEDEV7&" && ++asked == 2 ? "KEIP127.0.0.1&IDDEV7&PORT7002" : "";
  });
  settings_.bubbleSearchPort = bubble.port();
  settings_.gatewayHost = "127.0.0.1";
  settings_.gatewayPort = silence_.port();
  base::SetSettings(settings_);
  isOffline_ = true;
  EXPECT_EQ(Text(addresses_->GetBubbleAddr("DEV7", stop_, isOffline_)), "127.0.0.1:7002");
  const auto start = base::Clock::now();
  EXPECT_EQ(Text(addresses_->GetBubbleAddr("DEV8", stop_, isOffline_)), "none");
  EXPECT_LT(base::Clock::now() - start, 2500ms);  // waiting for the cloud servers would take longer
}

TEST_F(AddressTest, ChoosesTheServerWithTheNewestRegistrationIfTheGatewayFindsNone) {
  if (!EnterOwnNetwork()) GTEST_SKIP() << "needs a network namespace";
  // The simulated servers all use the same port, so each needs its own address (127.0.0.2 and so
  // on).
  const auto serve = [](const char* address, std::string answer) {
    return std::thread([=] {
      const base::Socket server(socket(AF_INET, SOCK_DGRAM, 0));
      sockaddr_in from = *base::ResolveIpv4(address, 60101);
      EXPECT_EQ(bind(server.fd(), reinterpret_cast<sockaddr*>(&from), sizeof from), 0);
      char question[1000];
      socklen_t size = sizeof from;
      const auto length = recvfrom(server.fd(), question, sizeof question, 0,
                                   reinterpret_cast<sockaddr*>(&from), &size);
      EXPECT_TRUE(Has({question, static_cast<size_t>(length)}, kServer));
      sendto(server.fd(), answer.data(), answer.size(), 0, reinterpret_cast<sockaddr*>(&from),
             size);
    });
  };
  std::thread servers[] = {serve("127.0.0.2", Yora(21003, "<time>100</time>")),
                           serve("127.0.0.3", Yora(21003, "<time>200</time>")),
                           serve("127.0.0.4", Yora(21100, ""))};

  std::atomic<bool> reported = false;
  const UdpPeer gateway([&](const std::string& question) {
    if (Has(question, kReport)) reported = Has(question, "<id>DEV5</id><ip>127.0.0.3</ip>");
    return Has(question, kGateway) ? Yora(81001, "<errinfo>unknown</errinfo>") : "";
  });
  const base::Socket web(socket(AF_INET, SOCK_STREAM, 0));
  sockaddr_in webAddress = *base::ResolveIpv4("127.0.0.1", 80);
  ASSERT_EQ(bind(web.fd(), reinterpret_cast<sockaddr*>(&webAddress), sizeof webAddress), 0);
  listen(web.fd(), 1);
  std::thread list([&] {
    const base::Socket client(accept(web.fd(), nullptr, nullptr));
    char request[100];
    EXPECT_GT(recv(client.fd(), request, sizeof request, 0), 0);
    for (const std::string piece :
         {"HTTP/1.1 200 OK\r\n\r\n127.0.0.2\n127.0", ".0.3\r\n127.0.0.4\n"}) {
      base::SendAll(client.fd(), piece.data(), piece.size(), 1s);
      std::this_thread::sleep_for(20ms);
    }
  });

  settings_.gatewayHost = settings_.serverListHost = "127.0.0.1";
  settings_.gatewayPort = gateway.port();
  base::SetSettings(settings_);
  EXPECT_EQ(Text(addresses_->GetYoraAddr("DEV5", stop_)), "127.0.0.3:60101");
  list.join();
  for (std::thread& server : servers) server.join();
  for (int i = 0; i < 1000 && !reported; ++i) std::this_thread::sleep_for(10ms);
  EXPECT_TRUE(reported);
}

TEST_F(AddressTest, ReturnsTheIpv6AddressOfARelayProxyWithoutIpv4) {
  EXPECT_EQ(addresses_->GetTcptProxy("DEV6", stop_), std::nullopt);
  for (const char* const address : {"127.0.0.1", "::1"}) {
    settings_.relayProxyHost = address;
    base::SetSettings(settings_);
    EXPECT_EQ(addresses_->GetTcptProxy("DEV6", stop_), address);
  }
}

TEST_F(AddressTest, TheStopFlagEndsASearchAtOnce) {
  settings_.gatewayHost = "127.0.0.1";
  settings_.gatewayPort = silence_.port();
  base::SetSettings(settings_);
  std::thread impatient([&] {
    std::this_thread::sleep_for(50ms);
    stop_ = true;
  });
  const auto start = base::Clock::now();
  EXPECT_EQ(Text(addresses_->GetYoraAddr("DEV6", stop_)), "none");
  addresses_.reset();
  EXPECT_LT(base::Clock::now() - start, 2s);
  impatient.join();
}
