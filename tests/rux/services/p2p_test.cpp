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

  int FindPeer(std::string ownName, std::string peerName, long long userData) {
    return (*this)->GetP2pClient()->ConnectServer(ownName.data(), peerName.data(), userData);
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
  Client client(GetParam(), broker.address()), peer(GetParam(), broker.address());
  const std::string longestName(25, 'n');
  client->GetP2pClient()->SetTimeOut(~0UL);  // never
  EXPECT_EQ(client.FindPeer(longestName + "n", "two", 7), 0);
  EXPECT_EQ(client.FindPeer(longestName, std::string(25, 'm'), 7), 1);
  EXPECT_EQ(peer.FindPeer(std::string(25, 'm'), longestName, 9), 1);
  const Client::Result clientResult = client.WaitForResult()[0],
                       peerResult = peer.WaitForResult()[0];
  EXPECT_EQ(clientResult.result, 0);
  EXPECT_EQ(clientResult.address.sin_port, peer.address().sin_port);
  EXPECT_EQ(clientResult.local, longestName);
  EXPECT_EQ(clientResult.userData, 7);
  EXPECT_EQ(peerResult.result, 0);
  EXPECT_EQ(peerResult.address.sin_port, client.address().sin_port);
  EXPECT_EQ(peerResult.userData, 9);
  std::this_thread::sleep_for(std::chrono::milliseconds(500));
  EXPECT_EQ(client.WaitForResult().size(), 1u);
  EXPECT_EQ(peer.WaitForResult().size(), 1u);
  EXPECT_TRUE(
      client.Connect(LocalhostAddress(ntohs(clientResult.address.sin_port)))->IsConnected());
}

TEST_P(P2pTest, AttemptFailsIfThePeerIsMissing) {
  TestEndpoint broker(GetParam());
  Client client(GetParam(), broker.address());
  IRuxP2pClient* const p2pClient = client->GetP2pClient();
  p2pClient->SetTimeOut(1000);
  p2pClient->Stop();
  EXPECT_EQ(client.FindPeer("one", "nobody", 1), 1);  // this attempt waits for Start
  p2pClient->Stop();
  p2pClient->Start();
  const Client::Result result = client.WaitForResult()[0];
  EXPECT_EQ(result.result, 1);
  EXPECT_EQ(result.address.sin_port, 0);
}

// For each answer, the client tries many addresses, which takes a while. The client must not do
// that for repeated answers, because its own requests would be late.
TEST_P(P2pTest, RepeatedAnswersDoNotDelayRequests) {
  base::UdpSocket broker, peer;
  Client client(GetParam(), LocalhostAddress(broker.port()));
  EXPECT_EQ(client.FindPeer("one", "two", 1), 1);
  const auto receive = [&] { return broker.Receive(base::Clock::now() + seconds(30)).value(); };
  const sockaddr_in clientAddress = receive().from;
  const std::string answer = EncodeP2pMessage({.command = P2pMessage::kPeerAddress,
                                               .key = "one@two",
                                               .publicAddress = LocalhostAddress(peer.port()),
                                               .localAddress = LocalhostAddress(peer.port())},
                                              GetParam());
  const auto start = base::Clock::now();
  for (int i = 0; i < 80; ++i) broker.Send(answer, clientAddress);
  for (int requests = 0; requests < 3; ++requests) receive();
  EXPECT_LT(base::Clock::now() - start, seconds(5));
}

// The broker sends so many addresses that trying all of them takes a minute.
TEST_P(P2pTest, DestroyDoesNotWaitUntilAllAddressesAreTried) {
  base::UdpSocket broker;
  Client client(GetParam(), LocalhostAddress(broker.port()));
  EXPECT_EQ(client.FindPeer("one", "two", 1), 1);
  ASSERT_TRUE(broker.Receive(base::Clock::now() + seconds(30)));
  for (uint16_t port = 10'000; port < 10'300; ++port) {
    broker.Send(EncodeP2pMessage({.command = P2pMessage::kPeerAddress,
                                  .key = "one@two",
                                  .publicAddress = *base::ParseIpv4("127.0.0.9", port),
                                  .localAddress = *base::ParseIpv4("127.0.0.9", port)},
                                 GetParam()),
                client.address());
  }
  std::this_thread::sleep_for(std::chrono::milliseconds(500));
  const auto start = base::Clock::now();
  client.Destroy();
  EXPECT_LT(base::Clock::now() - start, seconds(10));
}

// The first answer is forged by another host. The second answer has no public address, because the
// peer hasn't sent a request to this port of the broker yet.
TEST_P(P2pTest, TriesOnlyAddressesFromTheBroker) {
  base::UdpSocket broker, localPeer, publicPeer;
  Client client(GetParam(), LocalhostAddress(broker.port()));
  EXPECT_EQ(client.FindPeer("one", "two", 1), 1);
  const auto deadline = [] { return base::Clock::now() + seconds(30); };
  ASSERT_TRUE(broker.Receive(deadline()));
  const sockaddr_in clientAddress = client.address();
  P2pMessage answer{.command = P2pMessage::kPeerAddress,
                    .key = "one@two",
                    .localAddress = LocalhostAddress(localPeer.port())};
  UdpSocket::Bind("127.0.0.9", 0)->Send(EncodeP2pMessage(answer, GetParam()), clientAddress);
  broker.Send(EncodeP2pMessage(answer, GetParam()), clientAddress);
  answer.publicAddress = answer.localAddress = LocalhostAddress(publicPeer.port());
  broker.Send(EncodeP2pMessage(answer, GetParam()), clientAddress);
  EXPECT_TRUE(publicPeer.Receive(deadline()));
  EXPECT_TRUE(localPeer.Receive(deadline()));
  EXPECT_FALSE(localPeer.Receive(base::Clock::now()));
}

// The answers are checked byte by byte, because the layout must be the same in all programs.
TEST_P(P2pTest, BrokerSendsBothClientsTheAddressesOfTheirPeer) {
  TestEndpoint broker(GetParam());
  base::UdpSocket client, peer;
  client.Send(MakeRequest("a@b", 5), broker.address());
  EXPECT_EQ(client.Receive(base::Clock::now() + seconds(30)).value().data, "1");
  for (size_t length = 0; length < 144; ++length) {
    peer.Send(MakeRequest("b@a", 6).substr(0, length), broker.address());
  }
  peer.Send(MakeRequest("b@a", 6), broker.address());
  EXPECT_EQ(peer.Receive(base::Clock::now() + seconds(30)).value().data, "1");
  for (const auto& [socket, key, otherSocket, otherHost] :
       {std::tuple(&client, "a@b", &peer, 6), std::tuple(&peer, "b@a", &client, 5)}) {
    const std::string answer = socket->Receive(base::Clock::now() + seconds(30)).value().data;
    ASSERT_EQ(answer.size(), 111u);
    EXPECT_EQ(answer.substr(0, 11), MakeHeader() + "\x49");
    EXPECT_STREQ(answer.data() + 27, key);
    const uint8_t* bytes = base::AsBytes(answer).data();
    EXPECT_EQ(base::ReadBigEndian16(bytes + 80), otherSocket->port());
    EXPECT_EQ(base::ReadBigEndian32(bytes + 82), 0x7F000001u);
    EXPECT_EQ(base::ReadBigEndian16(bytes + 96), 0x1234);
    EXPECT_EQ(bytes[101], otherHost);
    EXPECT_EQ(bytes[110], 1);  // both clients are in the same network
  }
}

// One host sends requests with as many keys as the broker can store.
TEST_P(P2pTest, FullBrokerAcceptsNewClients) {
  Broker broker(GetParam());
  const auto socket = UdpSocket::Bind("127.0.0.1", 0);
  base::UdpSocket client, peer;
  const auto sendRequest = [&](const std::string& key, const sockaddr_in& from) {
    broker.OnMessage({.command = P2pMessage::kRequest, .key = key}, socket, from,
                     base::Clock::now());
  };
  for (int i = 0; i < 10'000; ++i)
    sendRequest(std::to_string(i), *base::ParseIpv4("127.0.0.77", 1));
  sendRequest("a@b", LocalhostAddress(client.port()));
  sendRequest("b@a", LocalhostAddress(peer.port()));
  const auto receive = [&] {
    return client.Receive(base::Clock::now() + seconds(30)).value().data;
  };
  EXPECT_EQ(receive(), "1");
  EXPECT_EQ(receive().size(), 111u);
}

TEST_P(P2pTest, ClientNamesCannotForgeLogLines) {
  struct LogRecorder : IRuxLogSink {
    void OnLog(const char* line) override { text += line; }
    std::string text;
  } recorder;
  Broker broker(GetParam());
  const auto socket = UdpSocket::Bind("127.0.0.1", 0);
  IRuxGlobalCfg& settings =
      GetParam() == Version::kOne ? *GetRuxGlobalCfg() : *RUX2::GetRuxGlobalCfg();
  settings.logSink = &recorder;
  const std::string forgedKey = "a\n\x1B[2J\xC2\x9B@b";
  const auto sendCommand = [&](P2pMessage::Command command) {
    broker.OnMessage({.command = command, .key = forgedKey}, socket, LocalhostAddress(1),
                     base::Clock::now());
  };
  sendCommand(P2pMessage::kRequest);
  sendCommand(P2pMessage::kRemoveClient);
  sendCommand(P2pMessage::kRequest);
  broker.RemoveExpiredClients(base::Clock::now() + seconds(6));
  settings.logSink = nullptr;
  const std::string loggedKey = "a??[2J??@b";
  for (const char* line : {"new client sid:", "Remove key ", "Remove time out "}) {
    EXPECT_THAT(recorder.text, testing::HasSubstr(line + loggedKey));
  }
  EXPECT_EQ(std::ranges::count(recorder.text, '\n'), 4);
}

// Each client sends a request to both ports of the broker. Some routers use a new port for each
// destination, so the broker can see two different addresses of the same client. It must send the
// peer's first address to the client's first address, and the peer's second address to the client's
// second address.
TEST_P(P2pTest, BrokerWithTwoPortsSendsTheAddressesSeenByEachPort) {
  TestEndpoint broker(GetParam());
  uint16_t secondPort = 0;
  {
    const base::UdpSocket temporarySocket;
    secondPort = temporarySocket.port();
  }
  char localhost[] = "127.0.0.1";
  ASSERT_EQ(broker->AddBinding(localhost, secondPort), 1);
  const sockaddr_in ports[] = {broker.address(), LocalhostAddress(secondPort)};
  base::UdpSocket clientSockets[2], peerSockets[2];
  for (const auto& [key, sockets] :
       {std::pair("a@b", &clientSockets), std::pair("b@a", &peerSockets)}) {
    for (int i : {0, 1}) {
      (*sockets)[i].Send(MakeRequest(key, 5), ports[i]);
      EXPECT_EQ((*sockets)[i].Receive(base::Clock::now() + seconds(30)).value().data, "1");
    }
  }
  for (int i : {0, 1}) {
    const std::string answer =
        peerSockets[i].Receive(base::Clock::now() + seconds(30)).value().data;
    ASSERT_EQ(answer.size(), 111u);
    EXPECT_EQ(base::ReadBigEndian16(base::AsBytes(answer).data() + 80), clientSockets[i].port());
  }
}

}  // namespace
}  // namespace rux
