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

constexpr char kGatewayQuery[] = "<cmd>80001</cmd>";
constexpr char kServerQuery[] = "<cmd>20003</cmd>";
constexpr char kGatewayReport[] = "<cmd>80002</cmd>";

std::string MakeCloudAnswer(int command, const std::string& body) {
  return "<yora ver=\"1.0\"><head><cmd>" + std::to_string(command) + "</cmd><tick>1</tick></head>" +
         body + "</yora>";
}

bool ContainsText(const std::string& text, const char* part) {
  return text.find(part) != text.npos;
}

// Each test simulates the servers and devices that it needs on this machine. Requests to all others
// stay unanswered.
class AddressTest : public testing::Test {
 protected:
  AddressTest() {
    settings_.lanBroadcast = "127.0.0.1";
    settings_.bubbleSearchPort = settings_.soupDiscoverPort = silentPeer_.port();
  }
  ~AddressTest() override { base::SetSettings({}); }

  std::string FormatAddress(const RetrieveAddrInfo::Address& address) {
    if (!address) return "none";
    return base::FormatIpAddress(*address) + ":" + std::to_string(ntohs(address->sin_port));
  }

  const UdpPeer silentPeer_{[](const std::string&) { return std::string(); }};
  base::Settings settings_;
  std::atomic<bool> stop_ = false;
  std::atomic<bool> isOffline_ = false;
  std::unique_ptr<RetrieveAddrInfo> addresses_ = std::make_unique<RetrieveAddrInfo>();
};

}  // namespace

TEST_F(AddressTest, FindsADeviceOnTheLocalNetworkById) {
  std::atomic<int> requestCount = 0;
  const UdpPeer soup([&](const std::string& request) {
    ++requestCount;
    return ContainsText(request, "yoraid=\"Dev1\"")
               ? "<SOUP version=\"1.1\"><Discover yoraid=\"Dev1\"><rux port=\"7000\"/><ltcp "
                 "port=\"7001\"/></Discover></SOUP>"
               : "";
  });
  const UdpPeer bubble([](const std::string& request) {
    if (request == "SEARCHKEDev1&") return "KEIP127.0.0.1&IDDEV1&PORT7003";
    return request == "SEARCHKEdev2&" ? "KEIP127.0.0.1&IDDEV2&PORT7002" : "IDOTHER&PORT1";
  });
  settings_.soupDiscoverPort = soup.port();
  settings_.bubbleSearchPort = bubble.port();
  base::SetSettings(settings_);

  // Several windows that show the same recorder search for it at the same time.
  std::vector<std::thread> windows;
  for (int i = 0; i < 8; ++i) {
    windows.emplace_back([&] {
      EXPECT_EQ(FormatAddress(addresses_->GetLocalTcpAddr("Dev1", stop_)), "127.0.0.1:7001");
    });
  }
  for (std::thread& window : windows) window.join();
  EXPECT_EQ(FormatAddress(addresses_->GetLocalRuxAddr("Dev1", stop_)), "127.0.0.1:7000");
  EXPECT_EQ(requestCount, 1);
  EXPECT_EQ(FormatAddress(addresses_->GetBubbleAddr("Dev1", stop_, isOffline_)), "none")
      << "SOUP is preferred";

  EXPECT_EQ(FormatAddress(addresses_->GetLocalTcpAddr("dev2", stop_)), "none");
  EXPECT_EQ(FormatAddress(addresses_->GetBubbleAddr("dev2", stop_, isOffline_)), "127.0.0.1:7002");
  EXPECT_EQ(FormatAddress(addresses_->GetBubbleAddr("12345678901234567890", stop_, isOffline_)),
            "none");
  EXPECT_EQ(FormatAddress(addresses_->GetBubbleAddr("", stop_, isOffline_)), "none");
}

TEST_F(AddressTest, FindsThePublicAddressThroughGatewayAndCloudServer) {
  const UdpPeer gateway([](const std::string& request) {
    return ContainsText(request, kGatewayQuery) && ContainsText(request, "<id>DEV3</id>")
               ? MakeCloudAnswer(81001, "<ip>127.0.0.1</ip>")
               : MakeCloudAnswer(81001, "<errinfo>unknown</errinfo>");
  });
  const UdpPeer cloud([](const std::string& request) {
    return ContainsText(request, "zhuanfa10001&&&DEV3---") ? "myserver ip10.1.2.3#upnp4567#" : "";
  });
  settings_.gatewayHost = "127.0.0.1";
  settings_.gatewayPort = gateway.port();
  settings_.bubbleAddressPort = cloud.port();
  base::SetSettings(settings_);
  EXPECT_EQ(FormatAddress(addresses_->GetYoraAddr("DEV3", stop_)), "127.0.0.1:60101");
  EXPECT_EQ(FormatAddress(addresses_->GetBubbleAddr("DEV3", stop_, isOffline_)), "10.1.2.3:4567");
  EXPECT_EQ(FormatAddress(addresses_->GetYoraAddr("DEV4", stop_)), "none");
}

// A server that answers one request. Before its answer, a false answer arrives from another
// address.
class ServerWithSpoofedAnswer {
 public:
  ServerWithSpoofedAnswer(const std::string& spoofedAnswer, const std::string& answer) {
    sockaddr_in address = *base::ResolveIpv4("127.0.0.2", 0);
    EXPECT_EQ(bind(spoofer_.fd(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    thread_ = std::thread([this, spoofedAnswer, answer] {
      const auto request = socket_.Receive(base::Clock::now() + 20s);
      if (!request) return;
      sendto(spoofer_.fd(), spoofedAnswer.data(), spoofedAnswer.size(), 0,
             reinterpret_cast<const sockaddr*>(&request->from), sizeof request->from);
      socket_.Send(answer, request->from);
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
  const ServerWithSpoofedAnswer gateway(MakeCloudAnswer(81001, "<ip>127.0.0.9</ip>"),
                                        MakeCloudAnswer(81001, "<ip>127.0.0.1</ip>"));
  const ServerWithSpoofedAnswer cloud("myserver ip10.9.9.9#upnp9#",
                                      "myserver ip10.1.2.3#upnp4567#");
  settings_.gatewayHost = "127.0.0.1";
  settings_.gatewayPort = gateway.port();
  settings_.bubbleAddressPort = cloud.port();
  base::SetSettings(settings_);
  EXPECT_EQ(FormatAddress(addresses_->GetYoraAddr("DEV9", stop_)), "127.0.0.1:60101");
  EXPECT_EQ(FormatAddress(addresses_->GetBubbleAddr("DEV9", stop_, isOffline_)), "10.1.2.3:4567");
}

TEST_F(AddressTest, FindsALocalDeviceThatTheCloudReportsAsOffline) {
  std::atomic<int> requestCount = 0;
  const UdpPeer bubble([&](const std::string& request) {
    return request == "SEARCHKEDEV7&" && ++requestCount == 2 ? "KEIP127.0.0.1&IDDEV7&PORT7002" : "";
  });
  settings_.bubbleSearchPort = bubble.port();
  settings_.gatewayHost = "127.0.0.1";
  settings_.gatewayPort = silentPeer_.port();
  base::SetSettings(settings_);
  isOffline_ = true;
  EXPECT_EQ(FormatAddress(addresses_->GetBubbleAddr("DEV7", stop_, isOffline_)), "127.0.0.1:7002");
  const auto start = base::Clock::now();
  EXPECT_EQ(FormatAddress(addresses_->GetBubbleAddr("DEV8", stop_, isOffline_)), "none");
  EXPECT_LT(base::Clock::now() - start, 2500ms);  // waiting for the cloud servers would take longer
}

TEST_F(AddressTest, ChoosesTheServerWithTheNewestRegistrationIfTheGatewayFindsNone) {
  if (!EnterOwnNetwork()) GTEST_SKIP() << "needs a network namespace";
  // The simulated servers all use the same port, so each needs its own address (127.0.0.2 and so
  // on).
  const auto startServer = [](const char* address, std::string answer) {
    return std::thread([=] {
      const base::Socket server(socket(AF_INET, SOCK_DGRAM, 0));
      sockaddr_in socketAddress = *base::ResolveIpv4(address, 60101);
      EXPECT_EQ(
          bind(server.fd(), reinterpret_cast<sockaddr*>(&socketAddress), sizeof socketAddress), 0);
      char request[1000];
      socklen_t size = sizeof socketAddress;
      const auto length = recvfrom(server.fd(), request, sizeof request, 0,
                                   reinterpret_cast<sockaddr*>(&socketAddress), &size);
      EXPECT_TRUE(ContainsText({request, static_cast<size_t>(length)}, kServerQuery));
      sendto(server.fd(), answer.data(), answer.size(), 0,
             reinterpret_cast<sockaddr*>(&socketAddress), size);
    });
  };
  std::thread servers[] = {startServer("127.0.0.2", MakeCloudAnswer(21003, "<time>100</time>")),
                           startServer("127.0.0.3", MakeCloudAnswer(21003, "<time>200</time>")),
                           startServer("127.0.0.4", MakeCloudAnswer(21100, ""))};

  std::atomic<bool> isReported = false;
  const UdpPeer gateway([&](const std::string& request) {
    if (ContainsText(request, kGatewayReport))
      isReported = ContainsText(request, "<id>DEV5</id><ip>127.0.0.3</ip>");
    return ContainsText(request, kGatewayQuery)
               ? MakeCloudAnswer(81001, "<errinfo>unknown</errinfo>")
               : "";
  });
  const base::Socket listServer(socket(AF_INET, SOCK_STREAM, 0));
  sockaddr_in listServerAddress = *base::ResolveIpv4("127.0.0.1", 80);
  ASSERT_EQ(bind(listServer.fd(), reinterpret_cast<sockaddr*>(&listServerAddress),
                 sizeof listServerAddress),
            0);
  listen(listServer.fd(), 1);
  std::thread listThread([&] {
    const base::Socket client(accept(listServer.fd(), nullptr, nullptr));
    char request[100];
    EXPECT_GT(recv(client.fd(), request, sizeof request, 0), 0);
    for (const std::string chunk :
         {"HTTP/1.1 200 OK\r\n\r\n127.0.0.2\n127.0", ".0.3\r\n127.0.0.4\n"}) {
      base::SendAll(client.fd(), chunk.data(), chunk.size(), 1s);
      std::this_thread::sleep_for(20ms);
    }
  });

  settings_.gatewayHost = settings_.serverListHost = "127.0.0.1";
  settings_.gatewayPort = gateway.port();
  base::SetSettings(settings_);
  EXPECT_EQ(FormatAddress(addresses_->GetYoraAddr("DEV5", stop_)), "127.0.0.3:60101");
  listThread.join();
  for (std::thread& server : servers) server.join();
  for (int i = 0; i < 1000 && !isReported; ++i) std::this_thread::sleep_for(10ms);
  EXPECT_TRUE(isReported);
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
  settings_.gatewayPort = silentPeer_.port();
  base::SetSettings(settings_);
  std::thread stopThread([&] {
    std::this_thread::sleep_for(50ms);
    stop_ = true;
  });
  const auto start = base::Clock::now();
  EXPECT_EQ(FormatAddress(addresses_->GetYoraAddr("DEV6", stop_)), "none");
  addresses_.reset();
  EXPECT_LT(base::Clock::now() - start, 2s);
  stopThread.join();
}
