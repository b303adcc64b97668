// Hole punching between two clients, with the help of a broker.
#include <gmock/gmock.h>

#include <cstring>

#include "rux/endpoint/udp_socket.h"
#include "rux/services/broker.h"
#include "rux/services/p2p_messages.h"
#include "test_rux/test_endpoint.h"

namespace rux {
namespace {

using std::chrono::seconds;

class P2pTest : public testing::TestWithParam<Version> {
 protected:
  // These functions write messages byte by byte, because the layout must be the same in all
  // programs.
  static std::string MakeHeader() {
    return GetParam() == Version::kOne ? std::string("\0\0\0\0\0\0\0\x04\xFF\xFB", 10)
                                       : std::string("\0\0\0\0\0\0\x20\0\xDF\xFF", 10);
  }
  static std::string MakeRequest(const std::string& key, uint8_t host) {
    std::string message(134, '\0');
    message[0] = 10 << 2;
    key.copy(&message[17], 51);
    const uint8_t local[] = {16, 2, 0x12, 0x34, 192, 168, 1, host};
    std::memcpy(&message[118], local, sizeof local);
    return MakeHeader() + message;
  }
};

INSTANTIATE_TEST_SUITE_P(Versions, P2pTest, testing::Values(Version::kOne, Version::kTwo),
                         VersionName);

// An endpoint that looks for a peer with the help of a broker.
class Client : public TestEndpoint, public IRuxP2pSink {
 public:
  struct Result {
    sockaddr_in address;
    int result;
    std::string local, remote;
    long long userData;
  };

  Client(Version version, const sockaddr_in& broker) : TestEndpoint(version) {
    std::string ip = base::FormatIpAddress(broker);
    IRuxP2pClient* const client = (*this)->GetP2pClient();
    client->SetSink(this);
    client->SetNatServer(ip.data(), ntohs(broker.sin_port));
    client->Start();
  }
  ~Client() override { Destroy(); }

  int FindPeer(std::string name, std::string other, long long userData) {
    return (*this)->GetP2pClient()->ConnectServer(name.data(), other.data(), userData);
  }
  std::vector<Result> WaitForResult() {
    EXPECT_TRUE(WaitUntil([&] { return !results_.empty(); }));
    return results_;
  }

 private:
  void OnP2pConnectResult(sockaddr address, int result, char* local, char* remote,
                          long long userData) override {
    ChangeAndNotify([&] {
      results_.push_back(
          {reinterpret_cast<sockaddr_in&>(address), result, local, remote, userData});
    });
  }

  std::vector<Result> results_;
};

TEST_P(P2pTest, ClientsReceiveTheAddressOfTheirPeer) {
  TestEndpoint broker(GetParam());
  std::string localhost = "127.0.0.1";
  Client one(GetParam(), broker.address()), two(GetParam(), broker.address());
  const std::string longest(25, 'n');
  one->GetP2pClient()->SetTimeOut(~0UL);  // never
  EXPECT_EQ(one.FindPeer(longest + "n", "two", 7), 0);
  EXPECT_EQ(one.FindPeer(longest, std::string(25, 'm'), 7), 1);
  EXPECT_EQ(two.FindPeer(std::string(25, 'm'), longest, 9), 1);
  const Client::Result first = one.WaitForResult()[0], second = two.WaitForResult()[0];
  EXPECT_EQ(first.result, 0);
  EXPECT_EQ(first.address.sin_port, two.address().sin_port);
  EXPECT_EQ(first.local, longest);
  EXPECT_EQ(first.userData, 7);
  EXPECT_EQ(second.result, 0);
  EXPECT_EQ(second.address.sin_port, one.address().sin_port);
  EXPECT_EQ(second.userData, 9);
  std::this_thread::sleep_for(std::chrono::milliseconds(500));
  EXPECT_EQ(one.WaitForResult().size(), 1u);
  EXPECT_EQ(two.WaitForResult().size(), 1u);
  EXPECT_TRUE(one.Connect(LocalhostAddress(ntohs(first.address.sin_port)))->IsConnected());
}

TEST_P(P2pTest, AttemptFailsIfThePeerIsMissing) {
  TestEndpoint broker(GetParam());
  Client one(GetParam(), broker.address());
  IRuxP2pClient* const client = one->GetP2pClient();
  client->SetTimeOut(1000);
  client->Stop();
  EXPECT_EQ(one.FindPeer("one", "nobody", 1), 1);  // this attempt waits for Start
  client->Stop();
  client->Start();
  const Client::Result result = one.WaitForResult()[0];
  EXPECT_EQ(result.result, 1);
  EXPECT_EQ(result.address.sin_port, 0);
}

// For each answer, the client tries many addresses, which takes a while. The client must not do
// that for repeated answers, because its own requests would be late.
TEST_P(P2pTest, RepeatedAnswersDoNotDelayRequests) {
  base::UdpSocket broker, peer;
  Client one(GetParam(), LocalhostAddress(broker.port()));
  EXPECT_EQ(one.FindPeer("one", "two", 1), 1);
  const auto receive = [&] { return broker.Receive(base::Clock::now() + seconds(30)).value(); };
  const sockaddr_in client = receive().from;
  const std::string answer = EncodeP2pMessage({.command = P2pMessage::kPeerAddress,
                                               .key = "one@two",
                                               .publicAddress = LocalhostAddress(peer.port()),
                                               .localAddress = LocalhostAddress(peer.port())},
                                              GetParam());
  const auto start = base::Clock::now();
  for (int i = 0; i < 80; ++i) broker.Send(answer, client);
  for (int requests = 0; requests < 3; ++requests) receive();
  EXPECT_LT(base::Clock::now() - start, seconds(5));
}

// The broker sends so many addresses that trying all of them takes a minute.
TEST_P(P2pTest, DestroyDoesNotWaitUntilAllAddressesAreTried) {
  base::UdpSocket broker;
  Client one(GetParam(), LocalhostAddress(broker.port()));
  EXPECT_EQ(one.FindPeer("one", "two", 1), 1);
  ASSERT_TRUE(broker.Receive(base::Clock::now() + seconds(30)));
  for (uint16_t port = 10'000; port < 10'300; ++port) {
    broker.Send(EncodeP2pMessage({.command = P2pMessage::kPeerAddress,
                                  .key = "one@two",
                                  .publicAddress = *base::ParseIpv4("127.0.0.9", port),
                                  .localAddress = *base::ParseIpv4("127.0.0.9", port)},
                                 GetParam()),
                one.address());
  }
  std::this_thread::sleep_for(std::chrono::milliseconds(500));
  const auto start = base::Clock::now();
  one.Destroy();
  EXPECT_LT(base::Clock::now() - start, seconds(10));
}

// The first answer is forged by another host. The second answer has no public address, because the
// peer hasn't sent a request to this port of the broker yet.
TEST_P(P2pTest, TriesOnlyAddressesFromTheBroker) {
  base::UdpSocket broker, unseen, seen;
  Client one(GetParam(), LocalhostAddress(broker.port()));
  EXPECT_EQ(one.FindPeer("one", "two", 1), 1);
  const auto soon = [] { return base::Clock::now() + seconds(30); };
  ASSERT_TRUE(broker.Receive(soon()));
  const sockaddr_in client = one.address();
  P2pMessage answer{.command = P2pMessage::kPeerAddress,
                    .key = "one@two",
                    .localAddress = LocalhostAddress(unseen.port())};
  UdpSocket::Bind("127.0.0.9", 0)->Send(EncodeP2pMessage(answer, GetParam()), client);
  broker.Send(EncodeP2pMessage(answer, GetParam()), client);
  answer.publicAddress = answer.localAddress = LocalhostAddress(seen.port());
  broker.Send(EncodeP2pMessage(answer, GetParam()), client);
  EXPECT_TRUE(seen.Receive(soon()));
  EXPECT_TRUE(unseen.Receive(soon()));
  EXPECT_FALSE(unseen.Receive(base::Clock::now()));
}

// The answers are checked byte by byte, because the layout must be the same in all programs.
TEST_P(P2pTest, BrokerSendsBothClientsTheAddressesOfTheirPeer) {
  TestEndpoint broker(GetParam());
  base::UdpSocket one, two;
  one.Send(MakeRequest("a@b", 5), broker.address());
  EXPECT_EQ(one.Receive(base::Clock::now() + seconds(30)).value().data, "1");
  for (size_t length = 0; length < 144; ++length) {
    two.Send(MakeRequest("b@a", 6).substr(0, length), broker.address());
  }
  two.Send(MakeRequest("b@a", 6), broker.address());
  EXPECT_EQ(two.Receive(base::Clock::now() + seconds(30)).value().data, "1");
  for (const auto& [socket, key, other, host] :
       {std::tuple(&one, "a@b", &two, 6), std::tuple(&two, "b@a", &one, 5)}) {
    const std::string answer = socket->Receive(base::Clock::now() + seconds(30)).value().data;
    ASSERT_EQ(answer.size(), 111u);
    EXPECT_EQ(answer.substr(0, 11), MakeHeader() + "\x49");
    EXPECT_STREQ(answer.data() + 27, key);
    const uint8_t* bytes = base::AsBytes(answer).data();
    EXPECT_EQ(base::ReadBigEndian16(bytes + 80), other->port());
    EXPECT_EQ(base::ReadBigEndian32(bytes + 82), 0x7F000001u);
    EXPECT_EQ(base::ReadBigEndian16(bytes + 96), 0x1234);
    EXPECT_EQ(bytes[101], host);
    EXPECT_EQ(bytes[110], 1);  // both clients are in the same network
  }
}

// One host sends requests with as many keys as the broker can store.
TEST_P(P2pTest, FullBrokerAcceptsNewClients) {
  Broker broker(GetParam());
  const auto socket = UdpSocket::Bind("127.0.0.1", 0);
  base::UdpSocket one, two;
  const auto ask = [&](const std::string& key, const sockaddr_in& from) {
    broker.OnMessage({.command = P2pMessage::kRequest, .key = key}, socket, from,
                     base::Clock::now());
  };
  for (int i = 0; i < 10'000; ++i) ask(std::to_string(i), *base::ParseIpv4("127.0.0.77", 1));
  ask("a@b", LocalhostAddress(one.port()));
  ask("b@a", LocalhostAddress(two.port()));
  const auto receive = [&] { return one.Receive(base::Clock::now() + seconds(30)).value().data; };
  EXPECT_EQ(receive(), "1");
  EXPECT_EQ(receive().size(), 111u);
}

TEST_P(P2pTest, ClientNamesCannotForgeLogLines) {
  struct Lines : IRuxLogSink {
    void OnLog(const char* line) override { text += line; }
    std::string text;
  } lines;
  Broker broker(GetParam());
  const auto socket = UdpSocket::Bind("127.0.0.1", 0);
  IRuxGlobalCfg& settings =
      GetParam() == Version::kOne ? *GetRuxGlobalCfg() : *RUX2::GetRuxGlobalCfg();
  settings.logSink = &lines;
  const std::string bad = "a\n\x1B[2J\xC2\x9B@b";
  const auto say = [&](P2pMessage::Command command) {
    broker.OnMessage({.command = command, .key = bad}, socket, LocalhostAddress(1),
                     base::Clock::now());
  };
  say(P2pMessage::kRequest);
  say(P2pMessage::kRemoveClient);
  say(P2pMessage::kRequest);
  broker.RemoveExpiredClients(base::Clock::now() + seconds(6));
  settings.logSink = nullptr;
  const std::string key = "a??[2J??@b";
  for (const char* line : {"new client sid:", "Remove key ", "Remove time out "}) {
    EXPECT_THAT(lines.text, testing::HasSubstr(line + key));
  }
  EXPECT_EQ(std::ranges::count(lines.text, '\n'), 4);
}

// Each client sends a request to both ports of the broker. Some routers use a new port for each
// destination, so the broker can see two different addresses of the same client. It must send the
// peer's first address to the client's first address, and the peer's second address to the client's
// second address.
TEST_P(P2pTest, BrokerWithTwoPortsSendsTheAddressesSeenByEachPort) {
  TestEndpoint broker(GetParam());
  uint16_t secondPort = 0;
  {
    const base::UdpSocket free;
    secondPort = free.port();
  }
  char localhost[] = "127.0.0.1";
  ASSERT_EQ(broker->AddBinding(localhost, secondPort), 1);
  const sockaddr_in ports[] = {broker.address(), LocalhostAddress(secondPort)};
  base::UdpSocket one[2], two[2];
  for (const auto& [name, sockets] : {std::pair("a@b", &one), std::pair("b@a", &two)}) {
    for (int i : {0, 1}) {
      (*sockets)[i].Send(MakeRequest(name, 5), ports[i]);
      EXPECT_EQ((*sockets)[i].Receive(base::Clock::now() + seconds(30)).value().data, "1");
    }
  }
  for (int i : {0, 1}) {
    const std::string answer = two[i].Receive(base::Clock::now() + seconds(30)).value().data;
    ASSERT_EQ(answer.size(), 111u);
    EXPECT_EQ(base::ReadBigEndian16(base::AsBytes(answer).data() + 80), one[i].port());
  }
}

}  // namespace
}  // namespace rux
