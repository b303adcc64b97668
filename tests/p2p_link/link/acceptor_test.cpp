// Tests the device's side of links with messages that are built by hand.
#include <gmock/gmock.h>
#include <sys/resource.h>

#include <future>
#include <thread>

#include "base/settings.h"
#include "base/udp.h"
#include "iot.h"
#include "p2p_link/link/accepted_link.h"
#include "packets.h"
#include "test_devices/camera.h"
#include "test_devices/plain_client.h"
#include "test_devices/tcp_server.h"
#include "test_devices/udp_peer.h"
#include "test_devices/wire.h"

namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;
using test_devices::LittleEndian;
using test_devices::PlainClient;
using testing::StartsWith;

constexpr uint32_t kSession = 0x01020304;
// Identifies the client's connection in its connection request, and also starts each of its UDP
// segments.
constexpr uint32_t kKey = 0xFFFFFF00;
const std::string kConnectionRequest = MakeConnectionRequest(kKey);

// Copies the payload behind 32 free bytes, because IOT_LINK_Send needs room for the packet's
// header in front of the data.
void Send(iot_link_t* link, std::string_view payload) {
  std::string message = std::string(32, '\0') + std::string(payload);
  IOT_LINK_Send(link, message.data() + 32, payload.size(), 0);
}

// A device that echoes all data, and that sends the text of each error to the client.
class Device {
 public:
  // The serial number, the number of channels and the firmware version appear again in the
  // expected answer to a search. If IOT_Init fails, the handle stays null, which
  // InitFailsWithoutFreeSockets relies on.
  Device() {
    const iot_init_info_t info{.role = IOT_DEVICE, .sn = "MODEL_77", .max_ch = 4, .fwversion = "2"};
    const iot_link_ops_t callbacks{
        .on_error = [](void*, iot_link_t* link, int32_t, const char* text) { Send(link, text); },
        .on_data =
            [](void*, iot_link_t* link, const void* data, unsigned long size) {
              Send(link, {static_cast<const char*>(data), size});
            }};
    port = test_devices::FindFreePort();
    iot_ = IOT_Init(nullptr, port, &info, &callbacks);
    IOT_GetLinkHdrSize();
  }
  ~Device() { IOT_Deinit(&iot_); }

  iot_t* handle() const { return iot_; }

  uint16_t port;

 private:
  iot_t* iot_;
};

const std::string kLinkRequest = MakeLinkRequest(kSession);
const std::string kLinkAnswer = MakeLinkAnswer(kSession);

TEST(DeviceSide, AcceptsTcpWithoutWebSocket) {
  const Device device;
  PlainClient client(device.port);
  // A client without WebSocket sends 20 bytes before its connection request. Everything arrives in
  // one piece, so the device must find the borders of the messages in the stream itself.
  client.Send(std::string(20, 'x') + kConnectionRequest + MakeTcpMessage(kLinkRequest));
  // The connection answer has 16 bytes. The link answer has 48: 8 for the TCP header, 32 for the
  // packet's header and 8 for its content.
  EXPECT_EQ(client.ReadBytes(16 + 48), kConnectionAnswer + MakeTcpMessage(kLinkAnswer));
  client.Send(MakeTcpMessage(MakePacket(19, 5, "hello", kSession)));
  const std::string echo = client.ReadBytes(8 + 32 + 5);
  // The size in the TCP header covers the packet only: 32 bytes of header and 5 bytes of "hello"
  // are 37. The packet itself starts with four fixed bytes and the command, where 19 means data.
  EXPECT_THAT(echo, StartsWith("\xCE\xFA\xEF\xFE"s + LittleEndian(37) + "\xAB\xBC\xCD\xDE"s +
                               LittleEndian(19)));
  EXPECT_THAT(echo, testing::EndsWith(LittleEndian(5) + "hello"));
  // Replaces the four fixed bytes at the start of a packet. The device reports this to on_error,
  // whose text comes back over the link, so the link still works after the error. "InvalidData"
  // has 11 characters.
  client.Send(MakeTcpMessage("what" + kLinkRequest.substr(4)));
  EXPECT_THAT(client.ReadBytes(8 + 32 + 11), testing::EndsWith("InvalidData"));

  // A client that connects again with the same key replaces its old connection.
  PlainClient newClient(device.port);
  newClient.Send(std::string(20, 'x') + kConnectionRequest);
  EXPECT_EQ(newClient.ReadBytes(16), kConnectionAnswer);
  // An empty result means that the device has closed the connection.
  EXPECT_EQ(client.ReadBytes(1), "");
  newClient.Send(MakeTcpMessage(std::string(10'241, 'x')));
  EXPECT_EQ(newClient.ReadBytes(1), "") << "the message is too long for a device";
}

// The device must not answer every ping, because a client that never reads the answers could fill
// the device's memory.
TEST(DeviceSide, AnswersManyPingsWithFewMessages) {
  const Device device;
  PlainClient client(device.port);
  client.Send(std::string(20, 'x') + kConnectionRequest + MakeTcpMessage(kLinkRequest));
  EXPECT_EQ(client.ReadBytes(16 + 48), kConnectionAnswer + MakeTcpMessage(kLinkAnswer));
  constexpr uint32_t kPings = 1000;
  std::string pings;
  // The pings are numbered from 1 and sent in one piece, so that many of them wait at the device
  // at the same time and one answer can cover them.
  for (uint32_t i = 1; i <= kPings; ++i) pings += MakeTcpMessage(MakePacket(17, i, "", kSession));
  client.Send(pings);

  uint32_t answers = 0;
  uint32_t lastAnswer = 0;
  // An answer contains the number of the ping plus 1, so the answer to ping 1000 contains 1001.
  // The loop ends there, however many pings were skipped before.
  while (lastAnswer != kPings + 1) {
    const std::string head = client.ReadBytes(8);
    // ReadBytes returns fewer bytes if nothing more arrives. Without this check, the size would be
    // read from an incomplete header.
    ASSERT_EQ(head.size(), 8) << "the last ping isn't answered";
    const std::string packet = client.ReadBytes(test_devices::ReadLittle32(head, 4));
    // The command is at byte 4 of the packet, and 18 is the answer to a ping. The device may send
    // other packets in between, which don't count.
    if (test_devices::ReadLittle32(packet, 4) != 18) continue;
    lastAnswer = test_devices::ReadLittle32(packet, 12);
    ++answers;
  }
  EXPECT_LT(answers, 5);
}

// The kind of link doesn't show whether a client uses TCP, because relays support both protocols.
TEST(DeviceSide, ReportsWhetherAClientUsesTcp) {
  static std::promise<iot_addr_t> peerAddress;
  // A promise can be set only once, and this one is static. It gets a new state in case the test
  // is repeated in the same process.
  peerAddress = {};
  const iot_init_info_t info{.role = IOT_DEVICE};
  const iot_link_ops_t callbacks{
      .on_connect = [](void*, iot_link_t*, const iot_conn_info_t* link, int32_t, const char*) {
        peerAddress.set_value(link->peer);
      }};
  const uint16_t port = test_devices::FindFreePort();
  iot_t* device = IOT_Init(nullptr, port, &info, &callbacks);
  PlainClient client(port);
  constexpr uint32_t kRelayedByServer = 32;
  // The link request claims a relayed link, although the client is connected directly by TCP. The
  // device must derive the protocol from the connection and not from this number.
  client.Send(std::string(20, 'x') + kConnectionRequest +
              MakeTcpMessage(MakePacket(
                  20, 0, LittleEndian(kSession) + LittleEndian(kRelayedByServer), kSession)));
  const iot_addr_t peer = peerAddress.get_future().get();
  EXPECT_NE(peer.tcp_port, 0);
  EXPECT_EQ(peer.udp_port, 0);
  IOT_Deinit(&device);
}

// Only the device's own P2P server may offer a relay, and only the client that has opened a link
// may use the link.
TEST(DeviceSide, IgnoresRelayOffersAndDataOfOtherClients) {
  // Accepts whatever it receives and sends nothing. The server is only there to show whether the
  // device connects to it.
  struct SilentSession final : test_devices::Session {
    explicit SilentSession(test_devices::Link& link) : Session(link) {}
    size_t ConsumeMessage(std::string_view received) override { return received.size(); }
  };
  test_devices::TcpServer victim(
      0, [](test_devices::Link& link) { return std::make_unique<SilentSession>(link); });
  const Device device;
  PlainClient client(device.port);
  // The offer names the address and port of the victim, where 0x7F000001 is 127.0.0.1. A device
  // that followed the offer would connect to the victim.
  const std::string relayOffer = MakePacket(
      14, 0,
      LittleEndian(kSession) + std::string(32, 'x') + LittleEndian(1) + LittleEndian(0x7F000001) +
          std::string(16, '\0') + LittleEndian(uint32_t{victim.port()}),
      kSession);
  // The offer precedes the link request in the same stream. So once the link answer has arrived,
  // the device has already handled the offer, and the short wait for a connection to the victim is
  // enough.
  client.Send(std::string(20, 'x') + kConnectionRequest + MakeTcpMessage(relayOffer) +
              MakeTcpMessage(kLinkRequest));
  EXPECT_EQ(client.ReadBytes(16 + 48), kConnectionAnswer + MakeTcpMessage(kLinkAnswer));
  EXPECT_FALSE(victim.WaitForLinks(1, 200ms));

  PlainClient otherClient(device.port);
  // The other client has its own key but uses the session of the first client's link. If the
  // device accepted the data, its echo would arrive at the first client.
  otherClient.Send(std::string(20, 'x') + MakeConnectionRequest(7) +
                   MakeTcpMessage(MakePacket(19, 0, "not from the client", kSession)));
  EXPECT_EQ(otherClient.ReadBytes(16), kConnectionAnswer);
  EXPECT_TRUE(client.ReceivesNothing());
}

TEST(DeviceSide, CannotConnectToDevices) {
  const Device device;
  iot_link_t* link = IOT_LINK_Create(device.handle(), nullptr);
  // A device really listens at this address, so the connection can't fail just because nobody
  // answers. The link must still be closed afterwards, although it was never connected.
  const std::string ownAddress = "127.0.0.1:" + std::to_string(device.port);
  EXPECT_EQ(IOT_LINK_Connect(link, nullptr, ownAddress.c_str(), 1000), -1);
  EXPECT_EQ(IOT_LINK_Close(&link), 0);
}

TEST(DeviceSide, MaySendDataInItsConnectCallback) {
  const iot_init_info_t deviceInfo{.role = IOT_DEVICE};
  const iot_link_ops_t deviceCallbacks{.on_connect = [](void*, iot_link_t* link,
                                                        const iot_conn_info_t*, int32_t,
                                                        const char*) { Send(link, "hello"); }};
  const uint16_t port = test_devices::FindFreePort();
  IOT_GetLinkHdrSize();
  iot_t* device = IOT_Init(nullptr, port, &deviceInfo, &deviceCallbacks);

  const iot_init_info_t clientInfo{.role = IOT_CLIENT};
  const iot_link_ops_t clientCallbacks{
      .on_connect =
          [](void* log, iot_link_t*, const iot_conn_info_t*, int32_t, const char* kind) {
            // The device's message arrives during this pause. If it were delivered at once,
            // "hello" would be in the log before "IpTcp", and the check of the order would fail.
            std::this_thread::sleep_for(50ms);
            static_cast<test_devices::RequestLog*>(log)->Add(kind);
          },
      .on_data =
          [](void* log, iot_link_t*, const void* data, unsigned long size) {
            static_cast<test_devices::RequestLog*>(log)->Add(
                {static_cast<const char*>(data), size});
          }};
  iot_t* client = IOT_Init(nullptr, 0, &clientInfo, &clientCallbacks);
  test_devices::RequestLog log;
  iot_link_t* link = IOT_LINK_Create(client, &log);
  EXPECT_EQ(IOT_LINK_Connect(link, "", ("127.0.0.1:" + std::to_string(port)).c_str(), 0), 0);
  EXPECT_TRUE(log.WaitForRequest("hello", 1, 10s));
  EXPECT_THAT(log.GetAll(), testing::ElementsAre("IpTcp", "hello"));
  // The client's callbacks write to the log, so the client must be closed before the log goes out
  // of scope.
  IOT_Deinit(&client);
  IOT_Deinit(&device);
}

// The client sends a request in its connect callback and waits for the answer, for example to log
// in.
TEST(DeviceSide, AnswersDuringTheClientsConnectCallback) {
  const Device device;
  const iot_init_info_t clientInfo{.role = IOT_CLIENT};
  const iot_link_ops_t clientCallbacks{
      .on_connect =
          [](void* log, iot_link_t* link, const iot_conn_info_t*, int32_t, const char*) {
            // The device echoes the text, so the answer equals the question. It must reach on_data
            // while this callback is still blocked. If it were held back until the callback
            // returns, the wait would end without it after 10 seconds.
            Send(link, "question");
            EXPECT_TRUE(
                static_cast<test_devices::RequestLog*>(log)->WaitForRequest("question", 1, 10s));
          },
      .on_data =
          [](void* log, iot_link_t*, const void* data, unsigned long size) {
            static_cast<test_devices::RequestLog*>(log)->Add(
                {static_cast<const char*>(data), size});
          }};
  iot_t* client = IOT_Init(nullptr, 0, &clientInfo, &clientCallbacks);
  test_devices::RequestLog log;
  iot_link_t* link = IOT_LINK_Create(client, &log);
  const std::string address = "127.0.0.1:" + std::to_string(device.port);
  EXPECT_EQ(IOT_LINK_Connect(link, "", address.c_str(), 0), 0);
  IOT_Deinit(&client);
}

// Clients that the device has disconnected must not occupy slots.
TEST(DeviceSide, FreesTheSlotsOfDisconnectedClients) {
  base::Settings settings;
  // The client finds the device by searching for its serial number. The search is sent to this
  // machine only and to a free port, so that other devices in the network can't answer. The
  // settings apply to the whole process, so they must be set before the device and the client are
  // created, and reset at the end.
  settings.lanBroadcast = "127.0.0.1";
  settings.linkSearchPort = test_devices::FindFreePort();
  settings.linkType = 1;
  base::SetSettings(settings);
  const iot_init_info_t deviceInfo{.role = IOT_DEVICE, .sn = "MODEL_77"};
  const iot_link_ops_t deviceCallbacks{.on_connect = [](void*, iot_link_t* link,
                                                        const iot_conn_info_t*, int32_t,
                                                        const char*) { IOT_LINK_Close(&link); }};
  iot_t* device = IOT_Init(nullptr, 0, &deviceInfo, &deviceCallbacks);
  const iot_init_info_t clientInfo{.role = IOT_CLIENT};
  const iot_link_ops_t clientCallbacks{
      .on_close = [](void* log, iot_link_t*, int32_t, const char* reason) {
        static_cast<test_devices::RequestLog*>(log)->Add(reason);
      }};
  iot_t* client = IOT_Init(nullptr, 0, &clientInfo, &clientCallbacks);
  test_devices::RequestLog log;
  int connects = 0;
  constexpr int kClients = 250;
  // Stops at the first failure, because each further client could also wait 10 seconds. If client
  // 5 fails, for example, connects stays 5 while i becomes 6.
  for (int i = 0; i < kClients && connects == i; ++i) {
    iot_link_t* link = IOT_LINK_Create(client, &log);
    // Adds 1 only if the link was connected and its end was reported too. The log is shared by all
    // clients, so client i waits for entry i + 1.
    connects += IOT_LINK_Connect(link, "77", nullptr, 0) == 0 &&
                log.WaitForRequest("CloseByPeer", i + 1, 10s);
    IOT_LINK_Close(&link);
  }
  EXPECT_EQ(connects, kClients);
  IOT_Deinit(&client);
  IOT_Deinit(&device);
  base::SetSettings({});
}

TEST(DeviceSide, RejectsClientsWhileTooManyFilesAreOpen) {
  const Device device;
  // This client shows that the device is already running and accepting connections before the
  // limit is lowered.
  PlainClient connectedClient(device.port);
  connectedClient.Send(std::string(20, 'x') + kConnectionRequest);
  EXPECT_EQ(connectedClient.ReadBytes(16), kConnectionAnswer);

  const base::Socket client(socket(AF_INET, SOCK_STREAM, 0));
  const timeval timeout{.tv_sec = 10};
  // If the device did nothing, recv would fail after 10 seconds instead of blocking the test
  // forever.
  setsockopt(client.fd(), SOL_SOCKET, SO_RCVTIMEO, &timeout, sizeof timeout);
  rlimit oldLimit{};
  getrlimit(RLIMIT_NOFILE, &oldLimit);
  // A new socket gets the lowest free number, so all numbers below this one were in use when it
  // was created. If it is 12, the limit of 13 allows only 0 to 12, and the device has none left
  // for the new client.
  const rlimit newLimit{static_cast<rlim_t>(client.fd() + 1), oldLimit.rlim_max};
  setrlimit(RLIMIT_NOFILE, &newLimit);
  const sockaddr_in address = *base::ParseIpv4("127.0.0.1", device.port);
  char answer;
  // This succeeds even though the device can't accept the client, because the system completes the
  // connection on its own. The device's rejection shows only in recv, which returns 0 when the
  // connection is closed.
  EXPECT_EQ(connect(client.fd(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
  EXPECT_EQ(recv(client.fd(), &answer, 1, 0), 0);
  // The limit applies to the whole process, so later tests would fail without this.
  setrlimit(RLIMIT_NOFILE, &oldLimit);
}

// Without sockets, the device's thread couldn't be woken, so it could never be stopped.
TEST(DeviceSide, InitFailsWithoutFreeSockets) {
  // A sanitizer opens a pipe when it checks a class for the first time. Create a device now, so
  // that this doesn't happen while the number of open files is limited.
  EXPECT_TRUE(Device().handle());
  // dup returns the lowest free number, which is free again after close. If it is 3, the limit of
  // 5 leaves only 3 and 4, which is too few for a device.
  const int nextFd = dup(STDERR_FILENO);
  close(nextFd);
  rlimit oldLimit{};
  getrlimit(RLIMIT_NOFILE, &oldLimit);
  const rlimit newLimit{static_cast<rlim_t>(nextFd + 2), oldLimit.rlim_max};
  setrlimit(RLIMIT_NOFILE, &newLimit);
  // The destructor runs here too, so IOT_Deinit gets the address of a null handle.
  EXPECT_FALSE(Device().handle());
  setrlimit(RLIMIT_NOFILE, &oldLimit);
}

TEST(DeviceSide, AcceptsWebSockets) {
  // Uses a list of values for "Connection" and capital letters in "WebSocket", which the device
  // must both accept. The value in the expected answer is computed from the key, so the two must
  // be changed together.
  const std::string upgrade =
      "GET /index.html HTTP/1.1\r\nConnection: keep-alive, Upgrade\r\nHost: here\r\n"
      "Upgrade: WebSocket\r\nSec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n"
      "Sec-WebSocket-Version: 13\r\n\r\n";
  const std::string answer =
      "HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n"
      "Sec-WebSocket-Accept: s3pPLMBiTxaQ9kYGzzhZRbK+xOo=\r\n\r\n";
  const Device device;
  for (const bool isMasked : {false, true}) {
    // Builds a final binary frame. The size fits into one byte only for payloads of up to 125
    // bytes. A masked frame has the highest bit of this byte set, then the four bytes of the mask,
    // and then the payload combined with them by XOR.
    const auto makeFrame = [&](std::string payload) {
      const char size = static_cast<char>(payload.size());
      if (!isMasked) return "\x82"s + size + payload;
      for (size_t i = 0; i < payload.size(); ++i) payload[i] ^= "mask"[i % 4];
      return "\x82"s + static_cast<char>(size | 0x80) + "mask" + payload;
    };
    PlainClient client(device.port);
    client.Send(upgrade);
    EXPECT_EQ(client.ReadBytes(answer.size()), answer);
    client.Send(makeFrame(kConnectionRequest));
    // The device's frames aren't masked, whatever the client does. 0x10 is the size of the answer,
    // so 18 bytes arrive with the frame's header.
    EXPECT_EQ(client.ReadBytes(18), "\x82\x10" + kConnectionAnswer);
    // The TCP header and the packet are sent in separate frames, and the device answers in the
    // same way: 2 + 8 bytes, and then 2 + 40 bytes, where 40 is 0x28.
    client.Send(makeFrame(MakeTcpMessage(kLinkRequest).substr(0, 8)) + makeFrame(kLinkRequest));
    EXPECT_EQ(client.ReadBytes(10 + 42),
              "\x82\x08" + MakeTcpMessage(kLinkAnswer).substr(0, 8) + "\x82\x28" + kLinkAnswer);
  }
  // The first request asks for version 8 of the protocol instead of 13, and the second one doesn't
  // ask for an upgrade at all. The device closes both connections without an answer.
  for (const std::string& invalidRequest : {upgrade.substr(0, upgrade.find("13\r\n")) + "8\r\n\r\n",
                                            "GET / HTTP/1.1\r\nHost: here\r\n\r\n"s}) {
    PlainClient client(device.port);
    client.Send(invalidRequest);
    EXPECT_EQ(client.ReadBytes(1), "");
  }
}

TEST(DeviceSide, AcceptsUdpClientsAndAnswersSearches) {
  base::Settings settings;
  settings.linkSearchPort = test_devices::FindFreePort();
  base::SetSettings(settings);
  // The device is created after the settings, because it needs the search port. It is held by a
  // pointer, so that the test can close it while the client's socket still receives.
  auto device = std::make_unique<Device>();
  base::UdpSocket client;
  const auto searchAddress = *base::ParseIpv4("127.0.0.1", settings.linkSearchPort);
  client.Send("{\"version\": \"1.0\",\"method\": \"search\",\"uid\": \"\",\"ticket\": 0}",
              searchAddress);
  // Checks the socket instead of reading from it, because even a datagram without content makes it
  // readable.
  EXPECT_FALSE(base::WaitUntilReadable(client.fd(), 100ms))
      << "the device must not even send an empty answer";
  client.Send("{\"version\": \"1.0\",\"method\": \"search\",\"uid\": \"\",\"ticket\": 9}",
              searchAddress);
  const auto answer = client.Receive(base::Clock::now() + 10s);
  ASSERT_TRUE(answer);
  const std::string expectedStart =
      "{\"version\": \"1.0\",\"method\": \"search\",\"sn\": \"MODEL_77\","
      "\"uid\": \"\",\"max_ch\": 4,\"sdkversion\" : \"1.2.3.2\","
      "\"fwversion\" : \"2\",\"ip\" : \"127.0.0.1\",\"udpport\" : ";
  ASSERT_THAT(answer->data, StartsWith(expectedStart));
  EXPECT_THAT(answer->data, testing::EndsWith(",\"tcpport\" : " + std::to_string(device->port) +
                                              ",\"ticket\": 9}"));
  // The UDP port is known only from this answer. atoi stops at the comma behind the number.
  const int port = std::atoi(answer->data.c_str() + expectedStart.size());
  const auto address = *base::ParseIpv4("127.0.0.1", static_cast<uint16_t>(port));

  // Reads datagrams until one contains the text, and skips the others, such as repeated segments
  // and acknowledgements. The time limit applies to the whole call and not to each datagram.
  const auto receives = [&](const std::string& text) {
    const auto end = base::Clock::now() + 10s;
    while (const auto datagram = client.Receive(end)) {
      if (datagram->data.find(text) == std::string::npos) continue;
      // The device must validate the client's address before it accepts a link, and this
      // acknowledgement proves that the client receives what is sent to its address.
      if (text == kConnectionAnswer) client.Send(MakeAcknowledgement(datagram->data), address);
      return true;
    }
    return false;
  };
  // The device ignores this segment, because the connection isn't open yet.
  client.Send(MakeSegment(kKey, 1, "too early"), address);
  // The second argument is the number of the segment. It starts at 0 for each connection, so the
  // connection request has number 0 and the link request has number 1.
  client.Send(MakeSegment(kKey, 0, kConnectionRequest), address);
  EXPECT_TRUE(receives(kConnectionAnswer));
  client.Send(MakeSegment(kKey, 1, kLinkRequest), address);
  EXPECT_TRUE(receives(kLinkAnswer));

  // The client opens its next connection. Before the 3 seconds are over, the request would count as
  // a copy of the first one.
  constexpr uint32_t kNextSession = kSession + 1;
  std::this_thread::sleep_for(3s);
  client.Send(MakeSegment(kKey, 0, kConnectionRequest), address);
  EXPECT_TRUE(receives(kConnectionAnswer));
  // The new session number distinguishes the expected answer from a repeated answer to the first
  // link request.
  client.Send(
      MakeSegment(kKey, 1,
                  MakePacket(20, 0, LittleEndian(kNextSession) + LittleEndian(1), kNextSession)),
      address);
  EXPECT_TRUE(
      receives(MakePacket(21, 0, LittleEndian(kNextSession) + LittleEndian(0), kNextSession)));

  // Once the client has sent a close message, the device stops repeating data to it.
  client.Send(MakeSegment(kKey, 2, MakePacket(19, 0, "not confirmed", kNextSession)), address);
  // The client receives the echo but doesn't acknowledge it, so the device would normally send it
  // again and again.
  EXPECT_TRUE(receives("not confirmed"));
  client.Send(MakeSegment(kKey, 3, MakePacket(22, 0, "", kNextSession)), address);
  // In KCP, the command 0x52 after the key is an acknowledgement.
  EXPECT_TRUE(receives(LittleEndian(kKey) + "\x52"));
  // Removes the datagrams that were already on their way, until none arrives for 5 ms. Only then
  // does the silence of 300 ms show that nothing is repeated.
  while (client.Receive(base::Clock::now() + 5ms)) {
  }
  EXPECT_FALSE(client.Receive(base::Clock::now() + 300ms));
  // This time there is no pause of 3 seconds, because the client has closed its connection
  // properly.
  client.Send(MakeSegment(kKey, 0, kConnectionRequest), address);
  client.Send(MakeSegment(kKey, 1, kLinkRequest), address);
  EXPECT_TRUE(receives(kConnectionAnswer)) << "the client must be able to reconnect immediately";
  EXPECT_TRUE(receives(kLinkAnswer));

  device.reset();
  // 0x16 is 22, the command that closes a link. The client doesn't acknowledge the message, so it
  // must arrive more than once.
  for (int i = 0; i < 2; ++i)
    EXPECT_TRUE(receives("\xAB\xBC\xCD\xDE\x16")) << "the close message must be repeated";
  base::SetSettings({});
}

// The test runs in virtual time.
TEST(DeviceSide, KeepsClientsThatNeverAnswerPings) {
  // A connection that is open from the start and accepts all messages without sending them. So
  // only the times that the test passes to the link decide what happens.
  struct TestConnection final : p2p_link::Connection {
    TestConnection() : Connection(kAccepts, {}, kKey, kMaxMessageToDevice) {
      SetState(State::kOpen);
    }
    bool HasSendQueueSpace() override { return true; }
    bool WaitForSendQueueSpace() override { return true; }
    bool Send(std::span<const uint8_t>) override { return true; }
    bool HasSentEverything() override { return true; }
    void CloseGracefully(bool) override {}
  };
  for (const bool answersPings : {false, true}) {
    p2p_link::AcceptedLink link(kSession, [] {});
    link.OpenLinkForClient(std::make_shared<TestConnection>(), {}, p2p_link::LinkType::kTcp, "77");
    // One answer shows that the client supports pings. After that, its silence for 90 seconds
    // means that it is lost. A client that has never answered may just not support pings, so the
    // same silence says nothing about it.
    if (answersPings) link.OnPacket({.command = p2p_link::Command::kPong});
    const auto start = base::Clock::now();
    // Passes 90 points in time, one second apart, without waiting for them.
    for (auto time = 0s; time < 90s; time += 1s) link.RunDueTasks(start + time);
    EXPECT_EQ(link.isClientLost(), answersPings);
  }
}

}  // namespace
