// Tests links to a device of which only the id is known.
#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "base/bytes.h"
#include "base/settings.h"
#include "link_listener.h"
#include "p2p_link/link/transport.h"
#include "p2p_link/link_library.h"
#include "packets.h"
#include "test_devices/camera.h"
#include "test_devices/link_device.h"
#include "test_devices/plain_client.h"
#include "test_devices/tcp_server.h"
#include "test_devices/udp_peer.h"
#include "test_devices/wire.h"

namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;
using p2p_link::LinkLibrary;
using p2p_link::LinkOptions;
using test_devices::LinkClient;
using test_devices::LinkDevice;
using test_devices::LittleEndian;
using test_devices::UdpPeer;

constexpr uint32_t kHoleRequest = 6;
constexpr uint32_t kHoleReady = 10;
constexpr uint32_t kRelayRequest = 12;
constexpr uint32_t kRelayReady = 16;
constexpr uint32_t kRelayLogin = 36;
constexpr uint32_t kRelayLoginAnswer = 37;
constexpr uint32_t kChosenRelayRequest = 42;
constexpr uint32_t kPunchNumber = 4'000'000'012;

std::string PadTo32Bytes(std::string text) {
  text.resize(32);
  return text;
}

std::string LocalAddress(uint16_t port) {
  return LittleEndian(0x7F000001) + std::string(16, '\0') + LittleEndian(uint32_t{port});
}

// A connection to the gateway. Answers every request for the device with the same text.
class HttpSession final : public test_devices::Session {
 public:
  HttpSession(test_devices::Link& link, const std::string& body) : Session(link), body_(body) {}

 private:
  size_t ConsumeMessage(std::string_view received) override {
    if (!received.ends_with("\r\n\r\n")) return 0;
    const bool isKnown =
        received.starts_with("GET /address/client?id=12345678&ch_count=4&extconv=3&r=");
    link_.Send(
        isKnown ? "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(body_.size()) + "\r\n\r\n"
                : "HTTP/1.1 404 Not Found\r\n\r\n",
        isKnown ? body_ : "");
    link_.Close();
    return received.size();
  }

  const std::string& body_;
};

struct Options {
  std::string lanAnswer;
  std::string soupAnswer;
  std::string gatewayError;
  uint32_t relayKind = 1;
  uint32_t refusedCommand = 0;  // the server answers this command with "offline"
  int linkType = 0;
  // If set, the server doesn't answer the relay request, but completes this promise.
  std::promise<void>* relayRequested = nullptr;
  base::milliseconds relayDelay{0};  // how long the server takes to answer the relay request
  void (*configure)(LinkLibrary&) = [](LinkLibrary&) {};
};

// Simulates a complete network on this machine: the local network, the address gateway, the P2P
// server and the device.
class Network {
 public:
  explicit Network(Options options) : options_(std::move(options)) {
    base::Settings settings;
    settings.lanBroadcast = "127.0.0.1";
    settings.linkSearchPort = lan_.port();
    settings.soupDiscoverPort = soup_.port();
    settings.linkGatewayHost = "127.0.0.1";
    settings.linkGatewayPort = gateway_.port();
    settings.linkType = options_.linkType;
    base::SetSettings(settings);
    device_.AnswerPunchMessages(kPunchNumber);
  }

  int Connect(p2p_link::Link& link, base::milliseconds timeout = 5s) {
    return link.Connect("12345678", "", 0, timeout);
  }

 private:
  std::string LanAnswer() const {
    return options_.lanAnswer.empty() ? ""
                                      : "{\"sn\":\"" + options_.lanAnswer +
                                            "\",\"ip\":\"127.0.0.1\",\"max_ch\":4,\"udpport\":" +
                                            std::to_string(device_.port()) +
                                            ",\"tcpport\":" + std::to_string(device_.port()) + "}";
  }
  std::string GatewayAnswer() const {
    if (!options_.gatewayError.empty()) return options_.gatewayError;
    return "{\"ipv4\":\"127.0.0.1\",\"udpport\":" + std::to_string(server_.port()) +
           ",\"tcpport\":\"" + std::to_string(server_.port()) +
           "\",\"echo\":{\"ipv4\":\"127.0.0.1\",\"port\":7},\"stun\":{},"
           "\"sid\":4000000001,\"apconv\":11,\"adconv\":" +
           std::to_string(kPunchNumber) +
           ",\"amconv\":13,"
           "\"extconv\":[1,2,3],\"forcetcp\":0}";
  }
  void OnServerCommand(LinkClient& client, uint32_t command, std::string_view payload) const {
    const int32_t code = command == options_.refusedCommand ? -10003 : 0;
    const std::string idAndKeys =
        PadTo32Bytes("12345678") + LittleEndian(0) + LittleEndian(11) + LittleEndian(kPunchNumber);
    if (command == kHoleRequest) {
      EXPECT_TRUE(payload.size() == 116 && payload.starts_with(idAndKeys));
      // The device's local address is the same as the client's, which can happen if both are in
      // different local networks. The device's router has assigned a higher port than the server
      // has seen.
      const std::string clientAddress = LocalAddress(ntohs(client.address().sin_port));
      client.SendPacket(kHoleReady, 0,
                        idAndKeys + clientAddress + std::string(24, '\0') +
                            LocalAddress(device_.port() - 3) + LocalAddress(7),
                        code);
    } else if (command == kRelayRequest && options_.relayRequested) {
      options_.relayRequested->set_value();
    } else if (command == kRelayRequest || command == kChosenRelayRequest) {
      std::this_thread::sleep_for(options_.relayDelay);
      const std::string relayAddress = command == kRelayRequest ? "" : LocalAddress(19999);
      EXPECT_EQ(payload,
                PadTo32Bytes("12345678") + LittleEndian(1) + LittleEndian(1) + relayAddress);
      client.SendPacket(kRelayReady, 0,
                        LittleEndian(client.session) + PadTo32Bytes("12345678") +
                            LittleEndian(options_.relayKind) + LocalAddress(device_.port()),
                        code);
    } else if (command == kRelayLogin) {
      client.SendPacket(kRelayLoginAnswer, 0, {}, code);
    }
  }

  const Options options_;
  LinkDevice device_{[](LinkClient& client, std::string_view message) { client.Send(message); },
                     [](LinkClient& client, uint32_t command, std::string_view) {
                       if (command == kRelayLogin) client.SendPacket(kRelayLoginAnswer, 0, {});
                     }};
  LinkDevice server_{[](LinkClient& client, std::string_view message) { client.Send(message); },
                     [this](LinkClient& client, uint32_t command, std::string_view payload) {
                       OnServerCommand(client, command, payload);
                     }};
  const std::string gatewayAnswer_ = GatewayAnswer();
  test_devices::TcpServer gateway_{0, [this](test_devices::Link& peer) {
                                     return std::make_unique<HttpSession>(peer, gatewayAnswer_);
                                   }};
  UdpPeer lan_{[answer = LanAnswer()](const std::string& request) {
    return request.starts_with("{\"version\": \"1.0\",\"method\": \"search\",") ? answer : "";
  }};
  UdpPeer soup_{[this](const std::string&) { return options_.soupAnswer; }};
};

TEST(Route, UsesTheBestAvailableRoute) {
  const struct {
    const char* name;
    Options options;
    int result;
    const char* linkType;
  } cases[] = {
      {"local network", {.lanAnswer = "MODEL_012345678"}, 0, "IpTcp"},
      {"local network over UDP", {.lanAnswer = "MODEL_12345678", .linkType = 1}, 0, "IpUdp"},
      {"SOUP device", {.soupAnswer = "<SOUP><Discover yoraid=\"12345678\"/></SOUP>"}, -321, ""},
      {"hole punching", {.lanAnswer = "MODEL_87654321"}, 0, "Hole"},
      {"relay", {.refusedCommand = kHoleRequest}, 0, "TurnTcp"},
      {"relay over UDP", {.linkType = 8}, 0, "TurnUdp"},
      {"relay chosen by the application",
       {.refusedCommand = kHoleRequest,
        .configure = [](LinkLibrary& library) { library.SetRelayServer("127.0.0.1"); }},
       0,
       "TurnTcp"},
      {"only TCP",
       {.configure =
            [](LinkLibrary& library) {
              library.ChangeOptions([](LinkOptions& options) { options.forceTcp = true; });
            }},
       0,
       "TurnTcp"},
      {"relaying by the P2P server",
       {.relayKind = 0, .refusedCommand = kHoleRequest},
       0,
       "P2PTurnUdp"},
      {"offline", {.refusedCommand = kRelayRequest, .linkType = 16}, -381, ""},
      {"refused", {.relayKind = 0, .refusedCommand = kRelayLogin, .linkType = 16}, -231, ""},
      {"direct only", {.linkType = 2}, -320, ""},
      {"unknown", {.gatewayError = "{\"error\":1008,\"message\":\"?\"}"}, -311, ""},
      {"broken gateway", {.gatewayError = "{}"}, -310, ""},
  };
  for (const auto& testCase : cases) {
    SCOPED_TRACE(testCase.name);
    Network network(testCase.options);
    LinkListener listener;
    const auto library = std::make_shared<LinkLibrary>();
    testCase.options.configure(*library);
    const auto link = p2p_link::CreateClientLink(listener, library);
    EXPECT_EQ(network.Connect(*link), testCase.result);
    EXPECT_EQ(link->linkTypeName(), testCase.linkType);
    if (testCase.result != 0) {
      EXPECT_EQ(link->report().type, p2p_link::LinkType::kNone);
      continue;
    }
    EXPECT_TRUE(link->Send(base::AsBytes("hello"), true));
    EXPECT_EQ(listener.WaitForMessage(), "hello");
  }
}

// The timeout for the log-in at the relay must not apply to the relay request, which can take
// longer.
TEST(Route, RelayRequestMayTakeLongerThanTheLoginTimeout) {
  Network network({.linkType = 16, .relayDelay = 1500ms});
  LinkListener listener;
  const auto link = p2p_link::CreateClientLink(listener);
  EXPECT_EQ(network.Connect(*link, 1s), 0);
}

// A relay that is busy closes the first connection. Relays are recognized by their port.
TEST(Route, RetriesABusyRelay) {
  const base::Socket relay(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  const std::string relayHost = "127." + std::to_string(getpid() % 250 + 1) + "." +
                                std::to_string(getpid() / 250 % 250) + ".9";
  const sockaddr_in address = *base::ParseIpv4(relayHost, 9000);
  if (bind(relay.fd(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
      listen(relay.fd(), 9) != 0) {
    GTEST_SKIP() << "the port is taken";
  }
  const auto relayThread = std::async(std::launch::async, [&] {
    base::Socket(accept(relay.fd(), nullptr, nullptr)).Close();
    test_devices::PlainClient client(base::Socket(accept(relay.fd(), nullptr, nullptr)));
    client.Send("HTTP/1.1 101 Switching Protocols\r\n\r\n\x82\x10" + kConnectionAnswer);
    client.ReadToEnd();
  });
  const std::atomic<bool> stop = false;
  p2p_link::Transport transport(stop);
  EXPECT_TRUE(transport.Connect(7, {.ip = address.sin_addr, .tcpPort = 9000}, true));
  shutdown(relay.fd(), SHUT_RDWR);  // ends the relay's thread if it still waits for a client
}

TEST(Route, CloseInterruptsTheRelayRequest) {
  std::promise<void> relayRequested;
  Network network({.linkType = 16, .relayRequested = &relayRequested});
  LinkListener listener;
  const auto link = p2p_link::CreateClientLink(listener);
  auto result = std::async(std::launch::async, [&] { return network.Connect(*link); });
  relayRequested.get_future().wait();
  const auto start = base::Clock::now();
  link->Close();
  EXPECT_NE(result.get(), 0);
  EXPECT_LT(base::Clock::now() - start, 5s);  // the timeout for the answer is 20 s
}

// After a gateway error, applications try another library. So closing the link must not be reported
// as a gateway error.
TEST(Route, ReportsNoGatewayErrorWhenClosed) {
  test_devices::BubbleCamera gateway;
  gateway.SetFaults({.sendsNothing = true});
  base::Settings settings;
  settings.linkGatewayHost = "127.0.0.1";
  settings.linkGatewayPort = gateway.port();
  settings.linkType = 16;
  base::SetSettings(settings);
  LinkListener listener;
  const auto link = p2p_link::CreateClientLink(listener);
  auto result =
      std::async(std::launch::async, [&] { return link->Connect("12345678", "", 0, 5s); });
  EXPECT_TRUE(gateway.WaitForLinks(1));
  link->Close();
  EXPECT_EQ(result.get(), p2p_link::kFailed);
  base::SetSettings({});
}

}  // namespace
