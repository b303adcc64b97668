#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/socket.h>

#include <array>
#include <cstring>
#include <future>
#include <latch>

#include "base/bytes.h"
#include "base/settings.h"
#include "base/websocket_server.h"
#include "device_link/transfer/websocket.h"
#include "device_link/transfer/websocket_client.h"
#include "test_devices/camera.h"
#include "test_devices/plain_client.h"
#include "transfer_peers.h"

namespace device_link {
namespace {

using std::chrono::seconds;
using test_devices::FromHex;
using test_devices::RelayCamera;
using testing::ElementsAre;

const std::atomic<bool> kNoStop = false;

// Returns the payloads of the frames in the bytes. Stops at the end or at data that isn't a frame.
std::vector<std::string> ReadFrames(const std::string& bytes) {
  int fds[2];
  EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, fds), 0);
  const base::Socket reader(fds[0]);
  std::thread writer([&, socket = base::Socket(fds[1])] {
    base::SendAll(socket.fd(), bytes.data(), bytes.size(), seconds(20));
  });
  std::vector<std::string> payloads;
  std::vector<uint8_t> buffer;
  const auto receiveAll = [&](std::span<uint8_t> target) {
    return base::ReceiveAll(reader.fd(), target);
  };
  while (const auto payload = WebSocketRecv(receiveAll, buffer)) {
    payloads.emplace_back(payload->begin(), payload->end());
  }
  shutdown(reader.fd(), SHUT_RDWR);
  writer.join();
  return payloads;
}

TEST(WebSocket, ReadsFrames) {
  constexpr size_t kMaxLength = 4 << 20;
  const std::string ping = FromHex("8900");
  const struct {
    std::string bytes;
    std::vector<std::string> payloads;
  } kCases[] = {
      {FromHex("8105 48656C6C6F"), {"Hello"}},
      {FromHex("8185 37FA213D 7F9F4D5158"), {"Hello"}},
      {FromHex("8905 48656C6C6F 8A85 37FA213D 7F9F4D5158"), {"Hello", "Hello"}},
      {FromHex("827E0100") + std::string(256, 'a'), {std::string(256, 'a')}},
      {FromHex("827F0000000000010000") + std::string(65536, 'b'), {std::string(65536, 'b')}},
      {FromHex("827F0000000000400000") + std::string(kMaxLength, 'c'),
       {std::string(kMaxLength, 'c')}},
      // A message in two fragments, a frame with reserved bits, and a frame of an unknown type.
      {FromHex("0103 48656C 8002 6C6F C201 00 8301 00") + ping, {"", "", "", "", ""}},
      // Frames that are too long, some of them so long that adding the header size overflows.
      {ping + FromHex("827F0000000000400001") + std::string(kMaxLength + 1, 'd'), {""}},
      {ping + FromHex("827FFFFFFFFFFFFFFFF8") + ping, {""}},
      {ping + FromHex("82FFFFFFFFFFFFFFFFFF 00000000") + ping, {""}},
      {ping + "HTTP/1.1 502 Bad Gateway\r\n\r\n" + std::string(200, ' '), {""}},
      {ping + FromHex("8205 4865"), {""}},
      {ping + FromHex("827F0000"), {""}},
  };
  for (const auto& testCase : kCases) {
    EXPECT_EQ(ReadFrames(testCase.bytes), testCase.payloads) << testCase.bytes.substr(0, 20);
  }
}

TEST(WebSocket, MakesMaskedFramesWithTheShortestHeader) {
  const struct {
    size_t size;
    const char* header;
  } kCases[] = {{0, "8280 00000000"},
                {125, "82FD 00000000"},
                {126, "82FE007E 00000000"},
                {65535, "82FEFFFF 00000000"},
                {65536, "82FF0000000000010000 00000000"}};
  for (const auto& testCase : kCases) {
    const std::string payload(testCase.size, 'p');
    EXPECT_EQ(wsMakeFrame2(kWsBinary, base::AsBytes(payload)), FromHex(testCase.header) + payload);
  }
  EXPECT_EQ(wsMakeFrame2(kWsPing, {}), FromHex("8980 00000000"));
}

TEST(WebSocket, ServersAcceptValidHandshakes) {
  const std::string request =
      "GET /chat HTTP/1.1\r\nHost: server.example.com\r\nUpgrade: WebSocket\r\n"
      "connection: keep-alive, Upgrade\r\nSec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n"
      "Sec-WebSocket-Protocol: chat\r\nSec-WebSocket-Version: 13\r\n\r\n";
  const auto handshake = base::wsParseHandshake(request);
  ASSERT_TRUE(handshake);
  EXPECT_EQ(handshake->resource, "/chat");
  EXPECT_EQ(handshake->host, "server.example.com");
  EXPECT_EQ(handshake->protocol, "chat");
  EXPECT_EQ(handshake->version, "13");
  EXPECT_EQ(base::wsGetHandshakeAnswer(*handshake),
            "HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n"
            "Sec-WebSocket-Accept: s3pPLMBiTxaQ9kYGzzhZRbK+xOo=\r\n\r\n");
  EXPECT_EQ(wsMakeFrame(kWsText, base::AsBytes("Hello")), FromHex("8105 48656C6C6F"));
  EXPECT_EQ(wsMakeFrame(kWsBinary, base::AsBytes(std::string(256, 'a'))).substr(0, 4),
            FromHex("827E0100"));

  for (const char* missing :
       {"GET ", "Upgrade: WebSocket", ", Upgrade", "Sec-WebSocket-Key", "\r\n\r\n"}) {
    std::string invalidRequest = request;
    invalidRequest.erase(invalidRequest.find(missing), std::strlen(missing));
    EXPECT_FALSE(base::wsParseHandshake(invalidRequest)) << missing;
  }
}

TEST(WebSocket, HandshakeConnectsOrRedirectsToAnotherRelay) {
  const std::string statusLine = "HTTP/1.1 101 Switching Protocols\r\n";
  const std::string redirectHeaders = "turnserver-ip: ::1\r\nturnserver-port:9000\r\n";
  const struct {
    std::string answer;
    bool isConnected;
    std::string redirect;
  } kCases[] = {
      {statusLine + "\r\n", true, ""},
      {statusLine + redirectHeaders + "type:tcp\r\n\r\n", false, "::1 9000"},
      {statusLine + redirectHeaders + "type:rux\r\n\r\n", false, ""},
      {statusLine + redirectHeaders + "\r\n", true, ""},
      {statusLine + "turnserver-ip:1.2.3.4\r\nturnserver-port:65536\r\ntype:tcp\r\n\r\n", true, ""},
      {statusLine + "type:tcp\r\nturnserver-port:9000\r\nturnserver-ip:", false, ""},
      {"HTTP/1.1 404 Not Found\r\nContent-Length: 101\r\n\r\n", false, ""},
      {statusLine + std::string(100'000, 'x'), false, ""},
      {"", false, ""},
  };
  for (const auto& testCase : kCases) {
    test_devices::TcpServer server(0, [&](test_devices::Link& link) {
      return std::make_unique<GreetingSession>(link, testCase.answer,
                                               !testCase.answer.ends_with("\r\n\r\n"));
    });
    const auto handshake =
        WebSocketConnect({"127.0.0.1", server.port()}, "index", seconds(20), kNoStop);
    EXPECT_EQ(bool{handshake.socket}, testCase.isConnected) << testCase.answer;
    const auto& redirect = handshake.redirect;
    EXPECT_EQ(redirect ? redirect->host + " " + std::to_string(redirect->port) : "",
              testCase.redirect);
  }
}

TEST(WebSocket, ReachesRelaysByIpv6) {
  const RelayCamera relay;
  const auto handshake =
      WebSocketConnect({"::ffff:127.0.0.1", relay.port()}, "index?yoraid=A", seconds(20), kNoStop);
  EXPECT_TRUE(handshake.socket);
  EXPECT_TRUE(relay.WaitForRequest("Host: [::ffff:127.0.0.1]:" + std::to_string(relay.port())));
}

// The relay's answer arrives in two parts. The second part also contains frames.
TEST(WebSocketTransfer, KeepsFramesThatFollowTheHandshakeImmediately) {
  const std::string answer = "HTTP/1.1 101 Switching Protocols\r\n\r\n";
  RelayCamera relay({.relayAnswer = answer + FromHex("8205 48656C6C6F 8200 8202 6F6B")});
  relay.SetFaults({.chunks = {.size = answer.size() - 1}});
  Receiver receiver;
  const auto transfer =
      std::make_unique<TransferWebSocket>(receiver, std::chrono::milliseconds(50));
  ASSERT_EQ(transfer->Connect("127.0.0.1", relay.port(), "a b&c\r\n"), 0);
  EXPECT_TRUE(relay.WaitForRequest("GET /index?yoraid=a+b%26c%0D%0A&bundleid= HTTP/1.1\r\n"));
  EXPECT_TRUE(relay.WaitForRequest("ping", 3));
  relay.DropLinks();
  EXPECT_THAT(receiver.WaitForDisconnect(), ElementsAre("Hello", "ok"));
}

TEST(WebSocketTransfer, ConnectionsToOneDeviceShareTheProxysHandshake) {
  RelayCamera relay;
  RelayCamera proxy({.relayAnswer = "HTTP/1.1 101 Moved\r\nturnserver-ip:127.0.0.1\r\n"
                                    "turnserver-port:" +
                                    std::to_string(relay.port()) + "\r\ntype:tcp\r\n\r\n"});
  proxy.SetFaults({.delaysRelayAnswer = true});
  base::Settings settings;
  settings.relayProxyPort = proxy.port();
  base::SetSettings(settings);

  constexpr int kCount = 4;
  std::latch allStarted(kCount + 1);
  std::array<Receiver, kCount> receivers;
  std::array<std::unique_ptr<Transfer>, kCount> transfers;
  std::vector<std::future<int>> connects;
  for (int i = 0; i < kCount; ++i) {
    transfers[i] = std::make_unique<TransferWebSocket>(receivers[i]);
    connects.push_back(std::async(std::launch::async, [&, i] {
      allStarted.arrive_and_wait();
      return transfers[i]->Connect("127.0.0.1", proxy.port(), "SIMDEV01");
    }));
  }
  allStarted.arrive_and_wait();
  EXPECT_TRUE(proxy.WaitForRequest("GET "));
  EXPECT_FALSE(proxy.WaitForRequest("GET ", 2, std::chrono::milliseconds(200)));
  proxy.SetFaults({});
  for (auto& connect : connects) EXPECT_EQ(connect.get(), 0);
  EXPECT_TRUE(relay.WaitForLinks(kCount));
}

TEST(WebSocketTransfer, CloseCancelsOnlyTheConnectionsOwnHandshake) {
  RelayCamera proxy;
  proxy.SetFaults({.delaysRelayAnswer = true});
  base::Settings settings;
  settings.relayProxyPort = proxy.port();
  base::SetSettings(settings);

  Receiver receiver;
  const auto connect = [&](Transfer& transfer) {
    return std::async(std::launch::async,
                      [&] { return transfer.Connect("127.0.0.1", proxy.port(), "SIMDEV01"); });
  };
  const auto first = std::make_unique<TransferWebSocket>(receiver);
  const auto second = std::make_unique<TransferWebSocket>(receiver);
  auto firstResult = connect(*first);
  EXPECT_TRUE(proxy.WaitForRequest("GET "));
  auto secondResult = connect(*second);
  EXPECT_FALSE(proxy.WaitForRequest("GET ", 2, std::chrono::milliseconds(100)));
  first->Close();
  EXPECT_EQ(firstResult.get(), -1);
  proxy.SetFaults({});
  EXPECT_EQ(secondResult.get(), 0);
  second->Close();
  EXPECT_EQ(receiver.CountDisconnects(), 0);
}

}  // namespace
}  // namespace device_link
