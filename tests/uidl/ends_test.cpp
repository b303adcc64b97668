// Tests sessions between a device and a client that both use this library.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "lossy_network.h"
#include "test_devices/uidl_wire.h"
#include "uidl/connect/connect_attempt.h"
#include "uidl/device/session_acceptor.h"
#include "uidl/link/hole_punching.h"
#include "uidl/rdt/rdt_channel.h"

namespace uidl {
namespace {

using std::chrono::seconds;

constexpr char kUid[] = "KITDEVICE00000000001";
const std::atomic<bool> kNoStop = false;

std::span<const uint8_t> Bytes(std::string_view text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

Endpoint::Options LocalOptions(uint16_t searchPort) {
  Endpoint::Options options;
  options.broadcastAddress = "127.0.0.1";
  options.searchPort = searchPort;
  options.masters = {};
  return options;
}

class DeviceAndClient : public testing::Test {
 protected:
  explicit DeviceAndClient(int sessions = 128) {
    Endpoint::Options options = LocalOptions(0);
    options.maxSessions = sessions;
    deviceEndpoint_ = Endpoint::Start(options);
    acceptor_.emplace(deviceEndpoint_, SessionAcceptor::Options{kUid, "A device", {}});
    clientEndpoint_ = Endpoint::Start(LocalOptions(deviceEndpoint_->lanSearchPort()));
  }

  ~DeviceAndClient() override { Close(); }

  // Opens a session from the client. Accept then returns the device's end of the session.
  int Connect(ConnectTimeouts timeouts = {}, ConnectOptions options = {}) {
    Close();
    attempt_ = ConnectAttempt::Start(clientEndpoint_, {kUid, timeouts, options},
                                     clientEndpoint_->ReserveSessionSlot());
    client_ = attempt_->link();
    return attempt_->WaitForResult(kNoStop);
  }
  void Close() {
    if (attempt_) attempt_->Close();
  }
  std::shared_ptr<Link> Accept() {
    return (*acceptor_)->AcceptSession(Clock::now() + seconds(20), kNoStop);
  }

  static std::string Read(Link& link, uint8_t channel) {
    std::string text(Session::kMaxMessageSize, '\0');
    ChannelInbox::ReceivedMessage message;
    const std::span buffer(reinterpret_cast<uint8_t*>(text.data()), text.size());
    const int length = link.Read(channel, buffer, seconds(20), message);
    return length < 0 ? std::to_string(length) : text.substr(0, length);
  }

  std::shared_ptr<Endpoint> deviceEndpoint_;
  std::optional<RegisteredHandler<SessionAcceptor>> acceptor_;
  std::shared_ptr<Endpoint> clientEndpoint_;
  std::shared_ptr<ConnectAttempt> attempt_;
  std::shared_ptr<Link> client_;
};

class DeviceWithOneSlot : public DeviceAndClient {
 protected:
  DeviceWithOneSlot() : DeviceAndClient(1) {}
};

TEST_F(DeviceAndClient, ConnectOnTheLocalNetwork) {
  ASSERT_EQ(Connect(), 0);
  EXPECT_STREQ(client_->routeName(), "LAN");
  const std::shared_ptr<Link> device = Accept();
  ASSERT_TRUE(device);
  EXPECT_EQ(device->info().peerVersion, kLibraryVersion);
  EXPECT_EQ(client_->info().peerVersion, kLibraryVersion);
  for (const uint8_t channel : {0, 31}) {
    ASSERT_EQ(client_->TurnOnChannel(channel), 0);
    ASSERT_EQ(device->TurnOnChannel(channel), 0);
    const std::string longest(Session::kMaxMessageSize, 'a' + channel);
    ASSERT_EQ(client_->Write(channel, Bytes(longest)), int(longest.size()));
    EXPECT_EQ(Read(*device, channel), longest);
    ASSERT_EQ(device->Write(channel, Bytes("answer")), 6);
    EXPECT_EQ(Read(*client_, channel), "answer");
  }
  Close();
  EXPECT_EQ(Read(*device, 0), "-22");
}

// Older clients identify their sessions by 16 bits: at offset 36 of punch messages,
// and at offset 12 of data.
TEST_F(DeviceAndClient, OlderClientsGetSeparateSessions) {
  const auto device = *base::ParseIpv4("127.0.0.1", deviceEndpoint_->port());
  base::UdpSocket clients[2];
  const auto waitForMessage = [&](Command command, uint16_t client) {
    while (const auto datagram = clients[client].Receive(Clock::now() + seconds(20))) {
      const auto message = Message::Read(datagram->data);
      if (message->command() == command) return *message;
    }
    return Message(MSG_PROBE, kToPeer, kHeaderSize);
  };
  std::vector<std::shared_ptr<Link>> sessions;
  for (uint16_t id = 0; id < 2; ++id) {
    for (const Command command : {MSG_KNOCK_RR, MSG_KNOCK_R}) {
      Message punch(command, kToPeer, 40);
      punch.SetByte(2, 6);  // version of the protocol
      punch.SetText(16, kUid);
      punch.SetNumber16(36, 'A' + id);
      clients[id].Send(punch.Scrambled(), device);
    }
    EXPECT_EQ(waitForMessage(MSG_KNOCK_RR, id).Number16(36), 'A' + id);
    sessions.push_back(Accept());
    ASSERT_TRUE(sessions.back());
  }
  for (uint16_t id = 0; id < 2; ++id) {
    EXPECT_EQ(sessions[id]->Write(0, Bytes("hello")), 5);
    const Message data = waitForMessage(MSG_DATA_FROM_DEVICE, id);
    EXPECT_EQ(data.Number16(12), 'A' + id);
    EXPECT_EQ(data.Text(16, 10), "hello");
  }
}

// A server's answer may be handled after the close. It must not register the session with the
// endpoint again, since that would keep the endpoint alive.
TEST_F(DeviceAndClient, LateAnswersDoNotReviveAClosedSession) {
  ASSERT_EQ(Connect(), 0);
  Close();
  client_->UseShortSessionId();
  attempt_.reset();
  client_.reset();
  const std::weak_ptr<Endpoint> endpoint = std::exchange(clientEndpoint_, nullptr);
  const auto end = Clock::now() + seconds(20);
  while (!endpoint.expired() && Clock::now() < end) std::this_thread::sleep_for(milliseconds(1));
  EXPECT_TRUE(endpoint.expired());
}

// The end callback is called when the next client's session evicts this one. The route callback is
// called by the function that sets it. Close has to wait for both.
TEST_F(DeviceWithOneSlot, CloseWaitsForRunningCallbacks) {
  ASSERT_EQ(Connect(), 0);
  const std::shared_ptr<Link> device = Accept();
  ASSERT_TRUE(device);
  const auto connectNextClient = [&] {
    const auto attempt = ConnectAttempt::Start(clientEndpoint_, {kUid, {}, {}},
                                               clientEndpoint_->ReserveSessionSlot());
    attempt->WaitForResult(kNoStop);
    attempt->Close();
  };
  for (const bool usesEndCallback : {true, false}) {
    Link& session = usesEndCallback ? *device : *client_;
    std::promise<void> isCalled;
    std::atomic<bool> hasReturned = false;
    const auto callback = [&](auto) {
      isCalled.set_value();
      std::this_thread::sleep_for(milliseconds(50));
      hasReturned = true;
    };
    if (usesEndCallback) session.SetEndCallback(callback);
    const auto callingThread = std::async(std::launch::async, [&] {
      usesEndCallback ? connectNextClient() : session.SetRouteCallback(callback);
    });
    ASSERT_EQ(isCalled.get_future().wait_for(seconds(20)), std::future_status::ready);
    session.Close();
    EXPECT_TRUE(hasReturned) << usesEndCallback;
  }
}

// The owner of a sink may destroy it after TurnOffChannel. So if the sink is being called,
// TurnOffChannel has to wait until this call returns, even if the sink has closed the session.
TEST_F(DeviceAndClient, TurningAChannelOffWaitsForItsSink) {
  struct Closer final : ChannelSink {
    explicit Closer(Link& session) : session(session) {}
    void OnMessage(std::span<const uint8_t>) override {
      session.Close();
      isCalled.set_value();
      std::this_thread::sleep_for(milliseconds(50));
      hasReturned = true;
    }
    void OnSessionEnd(SessionStatus) override {}

    Link& session;
    std::promise<void> isCalled;
    std::atomic<bool> hasReturned = false;
  };
  ASSERT_EQ(Connect(), 0);
  const std::shared_ptr<Link> device = Accept();
  ASSERT_TRUE(device);
  Closer closer(*device);
  ASSERT_EQ(device->TurnOnChannel(1, closer), 0);
  ASSERT_EQ(client_->TurnOnChannel(1), 0);
  ASSERT_EQ(client_->Write(1, Bytes("x")), 1);
  ASSERT_EQ(closer.isCalled.get_future().wait_for(seconds(20)), std::future_status::ready);
  device->TurnOffChannel(1);
  EXPECT_TRUE(closer.hasReturned);
}

// A client has given up opening a stream, and tries again while the device still waits.
TEST_F(DeviceAndClient, AStreamOpensAtTheSecondAttempt) {
  constexpr uint8_t kChannel = 1;
  constexpr uint8_t kFirstStreamNumber = 254;
  ASSERT_EQ(Connect(), 0);
  const std::shared_ptr<Link> device = Accept();
  RdtChannel deviceStream(device, kChannel);
  ASSERT_EQ(client_->TurnOnChannel(kChannel), 0);
  for (const std::string& message :
       {rdt::MakeMessage(rdt::RDT_MSG_HEARTBIT, kFirstStreamNumber),
        rdt::MakeMessage(rdt::RDT_MSG_ABORT, 0), rdt::MakeMessage(rdt::RDT_MSG_QUIT, 0)}) {
    client_->Write(kChannel, Bytes(message));
  }
  RdtChannel clientStream(client_, kChannel);
  EXPECT_EQ(clientStream.Open(seconds(20), kNoStop), 0);
  EXPECT_EQ(deviceStream.Open(seconds(20), kNoStop), 0);
  EXPECT_TRUE(clientStream.Write("new"));
  std::string text(3, '\0');
  EXPECT_TRUE(deviceStream.ReadFully({reinterpret_cast<uint8_t*>(text.data()), text.size()}));
  EXPECT_EQ(text, "new");
}

// The peer's answers to heartbeats may get lost. The stream must then open when data arrives,
// because the peer sends data only after it has opened the stream itself.
TEST_F(DeviceAndClient, ReceivedDataOpensAStream) {
  constexpr uint8_t kChannel = 1;
  ASSERT_EQ(Connect(), 0);
  RdtChannel deviceStream(Accept(), kChannel);
  ASSERT_EQ(client_->TurnOnChannel(kChannel), 0);
  for (const std::string& message : {rdt::MakeMessage(rdt::RDT_MSG_HEARTBIT, 254),
                                     rdt::MakeMessage(rdt::RDT_MSG_DATA, 0, 0, "data"),
                                     rdt::MakeMessage(rdt::RDT_MSG_QUIT, 0)}) {
    client_->Write(kChannel, Bytes(message));
  }
  EXPECT_EQ(deviceStream.Open(seconds(20), kNoStop), 0);
  uint8_t buffer[8];
  EXPECT_EQ(deviceStream.ReadSome(buffer, seconds(20)), 4);
}

// A session over a network that loses every twentieth datagram.
class PoorNetwork : public DeviceAndClient {
 protected:
  PoorNetwork() {
    clientEndpoint_ = Endpoint::Start(LocalOptions(network_.port()));
    EXPECT_EQ(Connect(), 0);
    device_ = Accept();
  }

  LossyNetwork network_{deviceEndpoint_->lanSearchPort(), {}};
  std::shared_ptr<Link> device_;
};

std::string MakeRandomBytes(size_t size, unsigned seed) {
  std::minstd_rand random(seed);
  std::string bytes(size, '\0');
  for (char& byte : bytes) byte = static_cast<char>(random());
  return bytes;
}

TEST_F(PoorNetwork, StreamsArriveCompletelyInBothDirections) {
  constexpr size_t kSize = 10 << 20;
  RdtChannel client(client_, 3);
  RdtChannel device(device_, 3);
  ASSERT_EQ(client.Open(seconds(20), kNoStop), 0);
  ASSERT_EQ(device.Open(seconds(20), kNoStop), 0);
  std::vector<std::future<std::string>> received;
  std::vector<std::future<int>> sent;
  for (RdtChannel* stream : {&client, &device}) {
    received.push_back(std::async(std::launch::async, [stream] {
      std::string bytes(kSize, '\0');
      const std::span buffer(reinterpret_cast<uint8_t*>(bytes.data()), bytes.size());
      return stream->ReadFully(buffer) ? bytes : "ended";
    }));
    sent.push_back(std::async(std::launch::async, [stream, isClient = stream == &client] {
      stream->Write(MakeRandomBytes(kSize, isClient));
      return stream->Flush();
    }));
  }
  EXPECT_EQ(received[0].get() == MakeRandomBytes(kSize, false), true);
  EXPECT_EQ(received[1].get() == MakeRandomBytes(kSize, true), true);
  EXPECT_EQ(sent[0].get() + sent[1].get(), 0);
}

TEST_F(PoorNetwork, AClosedStreamStillDeliversItsData) {
  RdtChannel client(client_, 0);
  RdtChannel device(device_, 0);
  ASSERT_EQ(client.Open(seconds(20), kNoStop), 0);
  ASSERT_EQ(device.Open(seconds(20), kNoStop), 0);
  const std::string text = MakeRandomBytes(100000, 1);
  EXPECT_EQ(client.Write(text, false), int(text.size()));
  EXPECT_EQ(client.Close(), 0);
  std::string received(text.size(), '\0');
  const std::span buffer(reinterpret_cast<uint8_t*>(received.data()), received.size());
  EXPECT_TRUE(device.ReadFully(buffer));
  EXPECT_TRUE(received == text);
  EXPECT_EQ(device.ReadSome(buffer, seconds(20)), -10006);
  EXPECT_EQ(device.Write("x", true), -10006);
}

// Each reliable message arrives exactly once, and in order.
TEST_F(PoorNetwork, ReliableMessagesKeepTheirOrder) {
  network_.SetFaults({.lost = 3, .duplicated = 3, .delayed = 3});
  constexpr int kCount = 100;
  auto sender = std::async(std::launch::async, [&] {
    for (int i = 0; i < kCount;) {
      const int result = client_->WriteReliableMessage(0, Bytes(std::to_string(i)));
      if (result == 0) {
        ++i;
      } else if (result != -62) {
        return result;
      } else {
        std::this_thread::sleep_for(milliseconds(5));
      }
    }
    return 0;
  });
  for (int i = 0; i < kCount; ++i) ASSERT_EQ(Read(*device_, 0), std::to_string(i));
  EXPECT_EQ(sender.get(), 0);
  EXPECT_EQ(client_->WriteReliableMessage(0, Bytes(std::string(1385, 'x'))), -53);
}

// The receiver waits for every message number, so empty messages have to replace the dropped ones.
TEST_F(PoorNetwork, DroppedReliableMessagesDoNotBlockLaterOnes) {
  network_.SetFaults({.lost = 1});
  for (const char* text : {"one", "two"})
    EXPECT_EQ(client_->WriteReliableMessage(0, Bytes(text)), 0);
  std::this_thread::sleep_for(milliseconds(100));
  EXPECT_EQ(client_->DropReliableMessages(0), 0);
  EXPECT_EQ(client_->WriteReliableMessage(0, Bytes("early")), -52);
  const auto end = Clock::now() + seconds(20);
  while (!client_->AreReliableMessagesDelivered(0) && Clock::now() < end) {
    std::this_thread::sleep_for(milliseconds(5));
  }
  EXPECT_EQ(client_->WriteReliableMessage(0, Bytes("three")), 0);
  network_.SetFaults({});
  EXPECT_EQ(Read(*device_, 0), "three");
}

// Without probes, only the peer's latest public address gets punch messages.
TEST_F(DeviceAndClient, PunchMessagesGoToAllAddressesOnlyWithProbes) {
  base::UdpSocket latest, earlier;
  Message punch(MSG_P2P_PUNCH_TO, kToDevice, 308);
  punch.SetAddress(36, *base::ParseIpv4("127.0.0.1", latest.port()));
  punch.SetAddress(132, *base::ParseIpv4("127.0.0.1", earlier.port()));
  for (const bool sendsProbes : {false, true}) {
    const auto link = Link::Create(clientEndpoint_, Role::kClient, kUid, Link::MakeRandomId(),
                                   {.sendsProbes = sendsProbes}, nullptr);
    PunchHolesToListedAddresses(*link, punch);
    EXPECT_TRUE(latest.Receive(Clock::now() + seconds(20)));
    EXPECT_EQ(earlier.Receive(Clock::now() + milliseconds(50)).has_value(), sendsProbes);
    link->Close();
  }
}

// The client has several local ports. The device's messages first arrive at one of these ports, and
// later at another one and from a new address. The client must then send to the new address, but
// still from its first port. If each side changed its port whenever the other side does, the
// changes could go on forever.
TEST_F(DeviceAndClient, ASessionKeepsTheFirstPort) {
  struct Port final : MessageTransport {
    bool Send(const Message&, const sockaddr_in&) override { return true; }
  };
  const auto link =
      Link::Create(clientEndpoint_, Role::kClient, kUid, Link::MakeRandomId(),
                   {.countsPrivateAddressesAsP2p = true}, clientEndpoint_->ReserveSessionSlot());
  Message alive(MSG_ALIVE_FROM_DEVICE, kToClient, 24);
  alive.SetByte(3, Message::kHasRandomId | alive.flags());
  alive.SetId(16, link->id());
  const auto firstPort = std::make_shared<Port>();
  clientEndpoint_->QueueReceivedMessage(alive, {firstPort, *base::ParseIpv4("127.0.0.1", 1)});
  clientEndpoint_->QueueReceivedMessage(
      alive, {std::make_shared<Port>(), *base::ParseIpv4("127.0.0.1", 2)});
  const auto end = Clock::now() + seconds(20);
  while (link->info().destination.sin_port != htons(2) && Clock::now() < end) {
    std::this_thread::sleep_for(milliseconds(5));
  }
  EXPECT_EQ(link->info().destination.sin_port, htons(2));
  EXPECT_TRUE(link->UsesTransport(*firstPort));
  link->Close();
}

}  // namespace
}  // namespace uidl
