// Tests that hosts without the password can't disturb a device or its viewers.
#include <gtest/gtest.h>

#include <set>
#include <thread>

#include "simulated_master.h"
#include "uidl/connect/connect_attempt.h"
#include "uidl/device/device.h"
#include "uidl/link/wrong_passwords.h"
#include "uidl/media/av_client.h"
#include "uidl/media/av_server.h"
#include "uidl_device.h"

namespace uidl {
namespace {

using std::chrono::seconds;

constexpr char kUid[] = "MEETINGDEVICE0000001";
const std::atomic<bool> kNoStop = false;

// A host with a loopback address of its own.
class Host {
 public:
  explicit Host(const char* ip) {
    const sockaddr_in address = *base::ParseIpv4(ip, 0);
    EXPECT_EQ(bind(socket_.fd(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
  }

  void Send(const Message& message, const sockaddr_in& to) {
    const std::string datagram = message.Scrambled();
    sendto(socket_.fd(), datagram.data(), datagram.size(), 0,
           reinterpret_cast<const sockaddr*>(&to), sizeof to);
    // Pause after this many messages, so that none gets lost.
    constexpr int kAtOnce = 50;
    if (++sent_ % kAtOnce == 0) std::this_thread::sleep_for(milliseconds(2));
  }
  // Returns the number of messages that arrive before the given time.
  int CountMessages(Clock::time_point end) {
    int count = 0;
    while (Receive(end)) ++count;
    return count;
  }
  std::optional<Message> Receive(Clock::time_point deadline) {
    const auto left = [&] { return std::chrono::ceil<milliseconds>(deadline - Clock::now()); };
    while (left() > milliseconds(0) && base::WaitUntilReadable(socket_.fd(), left())) {
      std::string datagram(2048, '\0');
      datagram.resize(std::max<ssize_t>(0, recv(socket_.fd(), datagram.data(), 2048, 0)));
      if (auto message = Message::Read(datagram)) return message;
    }
    return std::nullopt;
  }

  sockaddr_in address() const {
    sockaddr_in own{};
    socklen_t size = sizeof own;
    getsockname(socket_.fd(), reinterpret_cast<sockaddr*>(&own), &size);
    return own;
  }

 private:
  const base::Socket socket_{socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)};
  int sent_ = 0;
};

// The device has logged in to a server. The device and its viewers have the address 127.0.0.1.
class UnauthenticatedClients : public testing::Test {
 protected:
  UnauthenticatedClients() {
    device_.StartLogin({.uid = kUid}, {.onState = [](int, int) {}});
    const auto end = Clock::now() + seconds(20);
    while (device_.login()->state() != UIDL_LOGIN_ACKNOWLEDGED && Clock::now() < end) {
      std::this_thread::sleep_for(milliseconds(10));
    }
  }
  ~UnauthenticatedClients() override {
    if (viewer_) viewer_->Close();
  }

  sockaddr_in device() const { return *base::ParseIpv4("127.0.0.1", deviceEndpoint_->port()); }

  // Connects a viewer: on the local network if isNear is true, otherwise
  // through the device's server.
  int Connect(bool isNear) {
    if (viewer_) viewer_->Close();
    Endpoint::Options options = server_.EndpointOptions();
    if (isNear) options.searchPort = deviceEndpoint_->lanSearchPort();
    if (!viewerEndpoint_) viewerEndpoint_ = Endpoint::Start(options);
    const ConnectTimeouts limits{.lan = seconds(isNear ? 20 : 0), .total = seconds(20)};
    viewer_ = ConnectAttempt::Start(viewerEndpoint_, {kUid, limits, {}},
                                    viewerEndpoint_->ReserveSessionSlot());
    return viewer_->WaitForResult(kNoStop);
  }
  std::shared_ptr<Link> Accept() {
    return device_.acceptor().AcceptSession(Clock::now() + seconds(20), kNoStop);
  }

  SimulatedMaster server_;
  std::shared_ptr<Endpoint> deviceEndpoint_ = Endpoint::Start(server_.EndpointOptions());
  Device device_{deviceEndpoint_, {.uid = kUid}};
  std::shared_ptr<Endpoint> viewerEndpoint_;
  std::shared_ptr<ConnectAttempt> viewer_;
  Host unknownHost_{"127.0.0.77"};
};

// The unknown host requests a session, but never confirms it. Clients that only check whether the
// device is online do the same, so the device must soon stop offering the session.
TEST_F(UnauthenticatedClients, GetFewAnswersToAnAbandonedSearch) {
  unknownHost_.Send(MakeSearchMessage(kUid, Link::MakeRandomId(), SearchType::kRequestSession),
                    device());
  ASSERT_TRUE(unknownHost_.Receive(Clock::now() + seconds(20)));
  EXPECT_LE(unknownHost_.CountMessages(Clock::now() + milliseconds(1500)), 12);
}

// Messages that are marked as reliable may identify a session by 16 bits, which are easily guessed.
TEST_F(UnauthenticatedClients, CannotTakeOverOrCloseASession) {
  ASSERT_EQ(Connect(false), 0);
  const std::shared_ptr<Link> session = Accept();
  ASSERT_TRUE(session);
  const auto end = Clock::now() + seconds(20);
  while (session->info().route != RouteKind::kP2p && Clock::now() < end) {
    std::this_thread::sleep_for(milliseconds(10));
  }
  Message data(MSG_DATA_FROM_CLIENT, kToDevice, 28);
  data.SetNumber32(20, session->id().ToShortId().first);
  Message close(MSG_CLOSE_FROM_CLIENT, kToDevice, 16);
  close.SetNumber16(12, session->id().ToShortId().first);
  for (Message message : {data, close}) {
    message.SetByte(3, Message::kIsReliable);
    unknownHost_.Send(message, device());
  }
  constexpr int kPictures = 10;
  const std::vector<uint8_t> picture(1000, 'p');
  std::vector<uint8_t> room(picture.size());
  for (int i = 0; i < kPictures; ++i) {
    EXPECT_EQ(session->Write(0, picture), 1000);
    ChannelInbox::ReceivedMessage letter;
    EXPECT_EQ(viewer_->link()->Read(0, room, seconds(20), letter), 1000);
  }
  EXPECT_EQ(unknownHost_.CountMessages(Clock::now() + milliseconds(100)), 0);
}

// Each unknown host begins a session and then sends nothing more. The device's application accepts
// the sessions that have opened, and never closes them.
TEST_F(UnauthenticatedClients, DoNotBlockNewClients) {
  constexpr int kMoreThanThereIsRoomFor = 140;
  const auto withUid = [](Message message) {
    message.SetText(16, std::string_view(kUid));
    return message;
  };
  struct {
    const char* what;
    std::function<std::vector<Message>(const RandomId& id)> begin;
  } const cases[] = {
      {"searches",
       [](const RandomId& id) {
         return std::vector{MakeSearchMessage(kUid, id, SearchType::kRequestSession)};
       }},
      {"confirmed searches",
       [](const RandomId& id) {
         return std::vector{MakeSearchMessage(kUid, id, SearchType::kRequestSession),
                            MakeSearchMessage(kUid, id, SearchType::kConfirmSession)};
       }},
      {"what relays say",
       [&](const RandomId& id) {
         Message knock = withUid({MSG_RLY_KNOCK, kToDevice, 44});
         knock.SetId(36, id);
         return std::vector{knock};
       }},
      {"knocks of older clients", [&](const RandomId& id) {
         Message knock = withUid({MSG_KNOCK_R, kToPeer, 40});
         knock.SetNumber16(36, static_cast<uint16_t>(id.first));
         return std::vector{knock};
       }}};
  std::vector<std::shared_ptr<Link>> held;
  int network = 0;
  for (const auto& [what, begin] : cases) {
    ++network;
    for (int i = 1; i <= kMoreThanThereIsRoomFor; ++i) {
      Host stranger(("127.0." + std::to_string(network) + '.' + std::to_string(i)).c_str());
      for (const Message& message : begin(Link::MakeRandomId())) stranger.Send(message, device());
      // Pause from time to time, so that no message gets lost.
      if (i % 50 == 0) std::this_thread::sleep_for(milliseconds(2));
    }
    while (auto session = device_.acceptor().AcceptSession()) held.push_back(std::move(session));
    EXPECT_EQ(Connect(true), 0) << what;
    EXPECT_EQ(viewer_->link()->Write(0, std::vector<uint8_t>(1)), 1);
  }
}

// Unknown hosts can send data, too. If a password is required, data alone must not protect
// a session from eviction.
TEST_F(UnauthenticatedClients, DoNotBlockClientsWithThePassword) {
  constexpr int kMoreThanThereIsRoomFor = 140;
  const AvServer::Options options{
      .checkPassword = [](const std::string&, const std::string& password) {
        return password == "secret";
      }};
  std::vector<std::unique_ptr<AvServer>> clients;
  const auto takeIn = [&](std::shared_ptr<Link> session) {
    clients.push_back(std::make_unique<AvServer>(std::move(session), 1, options));
    clients.back()->StartReceiving();
  };
  const auto comeInCrowds = [&](const std::string& network) {
    for (int i = 1; i <= kMoreThanThereIsRoomFor; ++i) {
      Host stranger((network + std::to_string(i)).c_str());
      const RandomId id = Link::MakeRandomId();
      Message data(MSG_DATA_FROM_CLIENT, kToDevice, 28);
      data.SetByte(3, Message::kHasRandomId);
      data.SetNumber32(16, 12u);
      data.SetId(20, id);
      stranger.Send(MakeSearchMessage(kUid, id, SearchType::kRequestSession), device());
      stranger.Send(MakeSearchMessage(kUid, id, SearchType::kConfirmSession), device());
      stranger.Send(data, device());
      while (auto session = device_.acceptor().AcceptSession()) takeIn(std::move(session));
    }
  };
  comeInCrowds("127.0.1.");
  ASSERT_EQ(Connect(true), 0);
  for (RandomId latest{}; latest != viewer_->link()->id();) {
    const std::shared_ptr<Link> session = Accept();
    ASSERT_TRUE(session);
    latest = session->id();
    takeIn(session);
  }
  AvClient viewer(viewer_->link(), 1);
  ASSERT_EQ(viewer.LogIn("admin", "secret", Clock::now() + seconds(20)), 0);
  comeInCrowds("127.0.2.");
  EXPECT_EQ(viewer.SendIOCtrl(256, {}, Clock::now() + seconds(20)), 0);
}

// A server can ask the device to punch a hole to a client. If the client's router uses a different
// port for each destination, the device then sends punch messages for a minute. The device must
// ignore such requests from unknown hosts. From them, it accepts only the short request of older
// clients, for which it sends a single punch message. Fields of the long request, by byte offset:
//    16  uid of the device
//    36  address of the client
//   116  random id of the session
//   124  u32 type of the client's router
TEST_F(UnauthenticatedClients, CannotMakeADeviceFloodAnotherHost) {
  Host target("127.0.0.66");
  Message punch(MSG_P2P_PUNCH_TO, kToDevice, 308);
  Message old(MSG_P2P_PUNCH_TO, kToDevice, 52);
  for (Message* message : {&punch, &old}) {
    message->SetText(16, std::string_view(kUid));
    message->SetAddress(36, target.address());
  }
  punch.SetId(116, Link::MakeRandomId());
  punch.SetByte(124, kChangesPort);
  unknownHost_.Send(punch, device());
  unknownHost_.Send(old, device());
  const auto knock = target.Receive(Clock::now() + seconds(20));
  ASSERT_TRUE(knock);
  EXPECT_EQ(knock->command(), MSG_KNOCK);
  EXPECT_FALSE(knock->SessionId());
  EXPECT_EQ(target.CountMessages(Clock::now() + milliseconds(200)), 0);
}

// With a forged sender address, unlimited answers could flood another host.
TEST_F(UnauthenticatedClients, GetALimitedNumberOfAnswers) {
  constexpr int kQuestions = 300;
  constexpr int kMost = 50;  // in a second
  struct {
    const char* what;
    Message question;
    int copies;  // of an answer
  } cases[] = {{"search of an older client", {MSG_LAN_SEARCH, kToDevice, 16}, 1},
               {"search for all devices", {MSG_LAN_SEARCH, kToDevice, 68}, 2},
               {"what the device can do", {MSG_QUERY_CAPABILITY, kToDevice, 16}, 1},
               {"the time of a round trip", {MSG_RTT_PROBE, kToDevice, 16}, 1}};
  for (int i = 0; const auto& [what, question, copies] : cases) {
    Host asker(("127.0.0." + std::to_string(100 + i++)).c_str());
    const auto start = Clock::now();
    for (int asked = 0; asked < kQuestions; ++asked) asker.Send(question, device());
    for (int i = 0; i < kMost; ++i) ASSERT_TRUE(asker.Receive(Clock::now() + seconds(20))) << what;
    const int others = asker.CountMessages(Clock::now() + milliseconds(100));
    const auto begun = (Clock::now() - start) / seconds(1) + 2;
    EXPECT_LE(kMost + others, kMost * copies * begun) << what;
  }
}

// Many windows connect at the same time, directly or through a relay. Other queries from the same
// address must not delay them.
TEST_F(UnauthenticatedClients, DoNotDelayConnectsWithManyQueries) {
  // For other queries, each host gets at most 50 answers a second. If this limit also applied to
  // connecting, at most 100 windows would be answered, even if a new second begins during the test.
  constexpr size_t kWindows = 110;
  struct {
    std::function<Message(const RandomId& id)> connect;
    Command answer;
    size_t idAt;
  } const cases[] = {
      {[](const RandomId& id) { return MakeSearchMessage(kUid, id, SearchType::kRequestSession); },
       MSG_LAN_SEARCH_R, 188},
      {[](const RandomId& id) {
         Message knock(MSG_RLY_KNOCK, kToDevice, 44);
         knock.SetText(16, std::string_view(kUid));
         knock.SetId(36, id);
         return knock;
       },
       MSG_RLY_KNOCK, 40}};
  for (const auto& [connect, command, idAt] : cases) {
    Host host(command == MSG_RLY_KNOCK ? "127.0.0.98" : "127.0.0.99");
    const auto countUnanswered = [&] {
      for (int i = 0; i < 100; ++i) host.Send({MSG_RTT_PROBE, kToDevice, 16}, device());
      std::set<RandomId> windows;
      while (windows.size() < kWindows) windows.insert(Link::MakeRandomId());
      for (const RandomId& id : windows) host.Send(connect(id), device());
      std::optional<Message> answer;
      while (!windows.empty() && (answer = host.Receive(Clock::now() + milliseconds(100)))) {
        if (answer->command() == command) windows.erase(answer->Id(idAt));
      }
      return windows.size();
    };
    const auto end = Clock::now() + seconds(20);
    size_t unanswered;
    while ((unanswered = countUnanswered()) > 0 && Clock::now() < end) {  // the machine may be busy
    }
    EXPECT_EQ(unanswered, 0u);
  }
}

TEST_F(UnauthenticatedClients, CannotTryManyPasswords) {
  ASSERT_EQ(Connect(true), 0);
  std::atomic<int> tried = 0;
  const auto check = [&](const std::string&, const std::string& password) {
    ++tried;
    return password == "secret";
  };
  AvServer server(Accept(), 1, {.checkPassword = check});
  server.StartReceiving();
  const auto logIn = [&](const std::string& password, milliseconds limit) {
    return AvClient(viewer_->link(), 1).LogIn("admin", password, Clock::now() + limit);
  };
  constexpr int kFree = 5;
  int next = 0;
  for (; next < kFree; ++next) EXPECT_NE(logIn(std::to_string(next), seconds(20)), 0);
  const auto start = Clock::now();
  while (Clock::now() < start + seconds(1)) logIn(std::to_string(++next), milliseconds(100));
  EXPECT_LE(tried, kFree + 1 + (Clock::now() - start) / seconds(1));
  EXPECT_EQ(logIn("secret", seconds(20)), 0);
}

// A relay tells the device the address of the client, by which wrong passwords are counted. Only
// the device's servers are trusted in this. All clients behind another relay count as one host.
// Fields of the relay's message, by byte offset:
//   16  uid of the device
//   36  u16 id that the relay gives the session
//   40  address of the client
//   72  random id of the session
TEST_F(UnauthenticatedClients, CountAsOneHostBehindTheirOwnRelay) {
  Host server("127.0.0.1");
  for (Host* relay : {&unknownHost_, &server}) {
    std::vector<std::shared_ptr<Link>> sessions;
    for (uint16_t i = 1; i <= 2; ++i) {
      const RandomId id = Link::MakeRandomId();
      Message knock(MSG_RLY_KNOCK, kToDevice, 44);
      knock.SetText(16, std::string_view(kUid));
      knock.SetId(36, id);
      Message start(MSG_RLY_SESSION_START, kToDevice, 104);
      start.SetText(16, std::string_view(kUid));
      start.SetNumber16(36, i);
      start.SetAddress(40, *base::ParseIpv4("192.0.2." + std::to_string(i), 1));
      start.SetId(72, id);
      relay->Send(knock, device());
      relay->Send(start, device());
      sessions.push_back(Accept());
      ASSERT_TRUE(sessions.back());
    }
    const auto isWrong = [] { return false; };
    for (int i = 0; i < 5; ++i) sessions[0]->CheckPassword(std::to_string(i), 1, isWrong);
    EXPECT_FALSE(sessions[0]->MayTryLogin("next"));
    EXPECT_EQ(sessions[1]->MayTryLogin("next"), relay == &server);
  }
}

TEST_F(UnauthenticatedClients, FillAtMostOneMegabyteOfAnUnreadChannel) {
  constexpr size_t kMegabyte = 1 << 20;
  ASSERT_EQ(Connect(true), 0);
  const std::shared_ptr<Link> session = Accept();
  ASSERT_TRUE(session);
  std::vector<uint8_t> message(Session::kMaxMessageSize);
  for (size_t sent = 0; sent < 3 * kMegabyte; sent += message.size()) {
    viewer_->link()->Write(0, message);
    std::this_thread::sleep_for(std::chrono::microseconds(20));
  }
  ASSERT_EQ(viewer_->link()->WriteReliableMessage(0, std::vector<uint8_t>{1}), 0);
  size_t waiting = 0;
  ChannelInbox::ReceivedMessage letter;
  for (int length = 0; length != 1; waiting += length) {
    length = session->Read(0, message, seconds(20), letter);
    ASSERT_GT(length, 0);
  }
  EXPECT_LE(waiting, kMegabyte);
}

TEST(Inbox, LimitsTheMemoryForSmallMessages) {
  ChannelInbox inbox;
  for (int i = 0; i < 100'000; ++i)
    inbox.AddMessage(std::array<uint8_t, 1>{}, static_cast<uint16_t>(i));
  int kept = 0;
  while (inbox.TakeNextMessage()) ++kept;
  EXPECT_LT(kept, 20'000);
  inbox.AddMessage(std::array<uint8_t, 1>{}, 0);
  EXPECT_TRUE(inbox.TakeNextMessage());
}

TEST(WrongPasswords, AreForgottenAfterAMinute) {
  WrongPasswords wrong;
  const sockaddr_in one = *base::ParseIpv4("192.0.2.1", 1);
  const sockaddr_in other = *base::ParseIpv4("192.0.2.2", 1);
  auto now = Clock::now();
  for (int i = 0; i < 5; ++i) {
    EXPECT_TRUE(wrong.MayTryLogin(one, std::to_string(i), now));
    wrong.AddWrongLogin(one, std::to_string(i), 1, now);
  }
  EXPECT_FALSE(wrong.MayTryLogin(one, "next", now));
  EXPECT_TRUE(wrong.MayTryLogin(other, "next", now));
  now += seconds(1);
  EXPECT_TRUE(wrong.MayTryLogin(one, "next", now));
  wrong.AddWrongLogin(one, "next", 1, now);
  EXPECT_FALSE(wrong.MayTryLogin(one, "last", now));
  now += std::chrono::minutes(1);
  wrong.AddWrongLogin(one, "next", 1, now);
  EXPECT_TRUE(wrong.MayTryLogin(one, "last", now));
}

// Many windows may try the same old password.
TEST(WrongPasswords, CountOnceIfRepeated) {
  WrongPasswords wrong;
  const sockaddr_in host = *base::ParseIpv4("192.0.2.1", 1);
  const auto now = Clock::now();
  for (int i = 0; i < 100; ++i) wrong.AddWrongLogin(host, "old", 1, now);
  EXPECT_TRUE(wrong.WasLoginJustRefused(host, "old", 1, now));
  EXPECT_FALSE(wrong.WasLoginJustRefused(host, "old", 1, now + seconds(1)))
      << "it may have become right";
  EXPECT_FALSE(wrong.WasLoginJustRefused(host, "old", 2, now))
      << "another channel may have another one";
  EXPECT_TRUE(wrong.MayTryLogin(host, "right", now));
}

}  // namespace
}  // namespace uidl
