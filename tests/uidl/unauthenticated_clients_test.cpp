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
    constexpr int kMessagesPerPause = 50;
    if (++sent_ % kMessagesPerPause == 0) std::this_thread::sleep_for(milliseconds(2));
  }
  // Returns the number of messages that arrive before the given time.
  int CountMessages(Clock::time_point end) {
    int count = 0;
    while (Receive(end)) ++count;
    return count;
  }
  std::optional<Message> Receive(Clock::time_point deadline) {
    const auto timeLeft = [&] { return std::chrono::ceil<milliseconds>(deadline - Clock::now()); };
    while (timeLeft() > milliseconds(0) && base::WaitUntilReadable(socket_.fd(), timeLeft())) {
      std::string datagram(2048, '\0');
      datagram.resize(std::max<ssize_t>(0, recv(socket_.fd(), datagram.data(), 2048, 0)));
      if (auto message = Message::Read(datagram)) return message;
    }
    return std::nullopt;
  }

  sockaddr_in address() const {
    sockaddr_in address{};
    socklen_t size = sizeof address;
    getsockname(socket_.fd(), reinterpret_cast<sockaddr*>(&address), &size);
    return address;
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

  sockaddr_in deviceAddress() const {
    return *base::ParseIpv4("127.0.0.1", deviceEndpoint_->port());
  }

  // Connects a viewer: on the local network if isLocal is true, otherwise
  // through the device's server.
  int Connect(bool isLocal) {
    if (viewer_) viewer_->Close();
    Endpoint::Options options = server_.EndpointOptions();
    if (isLocal) options.searchPort = deviceEndpoint_->lanSearchPort();
    if (!viewerEndpoint_) viewerEndpoint_ = Endpoint::Start(options);
    const ConnectTimeouts timeouts{.lan = seconds(isLocal ? 20 : 0), .total = seconds(20)};
    viewer_ = ConnectAttempt::Start(viewerEndpoint_, {kUid, timeouts, {}},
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
                    deviceAddress());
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
    unknownHost_.Send(message, deviceAddress());
  }
  constexpr int kPictures = 10;
  const std::vector<uint8_t> picture(1000, 'p');
  std::vector<uint8_t> buffer(picture.size());
  for (int i = 0; i < kPictures; ++i) {
    EXPECT_EQ(session->Write(0, picture), 1000);
    ChannelInbox::ReceivedMessage received;
    EXPECT_EQ(viewer_->link()->Read(0, buffer, seconds(20), received), 1000);
  }
  EXPECT_EQ(unknownHost_.CountMessages(Clock::now() + milliseconds(100)), 0);
}

// Each unknown host begins a session and then sends nothing more. The device's application accepts
// the sessions that have opened, and never closes them.
TEST_F(UnauthenticatedClients, DoNotBlockNewClients) {
  constexpr int kHosts = 140;  // more than the maximum number of sessions
  const auto withUid = [](Message message) {
    message.SetText(16, std::string_view(kUid));
    return message;
  };
  struct {
    const char* name;
    std::function<std::vector<Message>(const RandomId& id)> makeMessages;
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
      {"relay requests",
       [&](const RandomId& id) {
         Message request = withUid({MSG_RLY_KNOCK, kToDevice, 44});
         request.SetId(36, id);
         return std::vector{request};
       }},
      {"punch messages of older clients", [&](const RandomId& id) {
         Message punch = withUid({MSG_KNOCK_R, kToPeer, 40});
         punch.SetNumber16(36, static_cast<uint16_t>(id.first));
         return std::vector{punch};
       }}};
  std::vector<std::shared_ptr<Link>> acceptedSessions;
  int subnet = 0;
  for (const auto& [name, makeMessages] : cases) {
    ++subnet;
    for (int i = 1; i <= kHosts; ++i) {
      Host host(("127.0." + std::to_string(subnet) + '.' + std::to_string(i)).c_str());
      for (const Message& message : makeMessages(Link::MakeRandomId()))
        host.Send(message, deviceAddress());
      // Pause from time to time, so that no message gets lost.
      if (i % 50 == 0) std::this_thread::sleep_for(milliseconds(2));
    }
    while (auto session = device_.acceptor().AcceptSession())
      acceptedSessions.push_back(std::move(session));
    EXPECT_EQ(Connect(true), 0) << name;
    EXPECT_EQ(viewer_->link()->Write(0, std::vector<uint8_t>(1)), 1);
  }
}

// Unknown hosts can send data, too. If a password is required, data alone must not protect
// a session from eviction.
TEST_F(UnauthenticatedClients, DoNotBlockClientsWithThePassword) {
  constexpr int kHosts = 140;  // more than the maximum number of sessions
  const AvServer::Options options{
      .checkPassword = [](const std::string&, const std::string& password) {
        return password == "secret";
      }};
  std::vector<std::unique_ptr<AvServer>> clients;
  const auto serveSession = [&](std::shared_ptr<Link> session) {
    clients.push_back(std::make_unique<AvServer>(std::move(session), 1, options));
    clients.back()->StartReceiving();
  };
  const auto connectManyHosts = [&](const std::string& subnet) {
    for (int i = 1; i <= kHosts; ++i) {
      Host host((subnet + std::to_string(i)).c_str());
      const RandomId id = Link::MakeRandomId();
      Message data(MSG_DATA_FROM_CLIENT, kToDevice, 28);
      data.SetByte(3, Message::kHasRandomId);
      data.SetNumber32(16, 12u);
      data.SetId(20, id);
      host.Send(MakeSearchMessage(kUid, id, SearchType::kRequestSession), deviceAddress());
      host.Send(MakeSearchMessage(kUid, id, SearchType::kConfirmSession), deviceAddress());
      host.Send(data, deviceAddress());
      while (auto session = device_.acceptor().AcceptSession()) serveSession(std::move(session));
    }
  };
  connectManyHosts("127.0.1.");
  ASSERT_EQ(Connect(true), 0);
  for (RandomId latestId{}; latestId != viewer_->link()->id();) {
    const std::shared_ptr<Link> session = Accept();
    ASSERT_TRUE(session);
    latestId = session->id();
    serveSession(session);
  }
  AvClient viewer(viewer_->link(), 1);
  ASSERT_EQ(viewer.LogIn("admin", "secret", Clock::now() + seconds(20)), 0);
  connectManyHosts("127.0.2.");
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
  Message longRequest(MSG_P2P_PUNCH_TO, kToDevice, 308);
  Message shortRequest(MSG_P2P_PUNCH_TO, kToDevice, 52);
  for (Message* message : {&longRequest, &shortRequest}) {
    message->SetText(16, std::string_view(kUid));
    message->SetAddress(36, target.address());
  }
  longRequest.SetId(116, Link::MakeRandomId());
  longRequest.SetByte(124, kChangesPort);
  unknownHost_.Send(longRequest, deviceAddress());
  unknownHost_.Send(shortRequest, deviceAddress());
  const auto punch = target.Receive(Clock::now() + seconds(20));
  ASSERT_TRUE(punch);
  EXPECT_EQ(punch->command(), MSG_KNOCK);
  EXPECT_FALSE(punch->SessionId());
  EXPECT_EQ(target.CountMessages(Clock::now() + milliseconds(200)), 0);
}

// With a forged sender address, unlimited answers could flood another host.
TEST_F(UnauthenticatedClients, GetALimitedNumberOfAnswers) {
  constexpr int kQueries = 300;
  constexpr int kMaxAnswers = 50;  // in a second
  struct {
    const char* name;
    Message query;
    int answersPerQuery;
  } cases[] = {{"search of an older client", {MSG_LAN_SEARCH, kToDevice, 16}, 1},
               {"search for all devices", {MSG_LAN_SEARCH, kToDevice, 68}, 2},
               {"capability query", {MSG_QUERY_CAPABILITY, kToDevice, 16}, 1},
               {"round-trip probe", {MSG_RTT_PROBE, kToDevice, 16}, 1}};
  for (int i = 0; const auto& [name, query, answersPerQuery] : cases) {
    Host host(("127.0.0." + std::to_string(100 + i++)).c_str());
    const auto start = Clock::now();
    for (int sent = 0; sent < kQueries; ++sent) host.Send(query, deviceAddress());
    for (int i = 0; i < kMaxAnswers; ++i)
      ASSERT_TRUE(host.Receive(Clock::now() + seconds(20))) << name;
    const int moreAnswers = host.CountMessages(Clock::now() + milliseconds(100));
    const auto startedSeconds = (Clock::now() - start) / seconds(1) + 2;
    EXPECT_LE(kMaxAnswers + moreAnswers, kMaxAnswers * answersPerQuery * startedSeconds) << name;
  }
}

// Many windows connect at the same time, directly or through a relay. Other queries from the same
// address must not delay them.
TEST_F(UnauthenticatedClients, DoNotDelayConnectsWithManyQueries) {
  // For other queries, each host gets at most 50 answers a second. If this limit also applied to
  // connecting, at most 100 windows would get an answer to their request to connect, even if a new
  // second begins during the test.
  constexpr size_t kWindows = 110;
  struct {
    std::function<Message(const RandomId& id)> makeRequest;
    Command answerCommand;
    size_t idOffset;
  } const cases[] = {
      {[](const RandomId& id) { return MakeSearchMessage(kUid, id, SearchType::kRequestSession); },
       MSG_LAN_SEARCH_R, 188},
      {[](const RandomId& id) {
         Message request(MSG_RLY_KNOCK, kToDevice, 44);
         request.SetText(16, std::string_view(kUid));
         request.SetId(36, id);
         return request;
       },
       MSG_RLY_KNOCK, 40}};
  for (const auto& [makeRequest, answerCommand, idOffset] : cases) {
    Host host(answerCommand == MSG_RLY_KNOCK ? "127.0.0.98" : "127.0.0.99");
    const auto countUnanswered = [&] {
      for (int i = 0; i < 100; ++i) host.Send({MSG_RTT_PROBE, kToDevice, 16}, deviceAddress());
      std::set<RandomId> windows;
      while (windows.size() < kWindows) windows.insert(Link::MakeRandomId());
      for (const RandomId& id : windows) host.Send(makeRequest(id), deviceAddress());
      std::optional<Message> answer;
      while (!windows.empty() && (answer = host.Receive(Clock::now() + milliseconds(100)))) {
        if (answer->command() == answerCommand) windows.erase(answer->Id(idOffset));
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
  std::atomic<int> passwordChecks = 0;
  const auto checkPassword = [&](const std::string&, const std::string& password) {
    ++passwordChecks;
    return password == "secret";
  };
  AvServer server(Accept(), 1, {.checkPassword = checkPassword});
  server.StartReceiving();
  const auto logIn = [&](const std::string& password, milliseconds timeout) {
    return AvClient(viewer_->link(), 1).LogIn("admin", password, Clock::now() + timeout);
  };
  constexpr int kFreeAttempts = 5;
  int attempt = 0;
  for (; attempt < kFreeAttempts; ++attempt)
    EXPECT_NE(logIn(std::to_string(attempt), seconds(20)), 0);
  const auto start = Clock::now();
  while (Clock::now() < start + seconds(1)) logIn(std::to_string(++attempt), milliseconds(100));
  EXPECT_LE(passwordChecks, kFreeAttempts + 1 + (Clock::now() - start) / seconds(1));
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
      Message request(MSG_RLY_KNOCK, kToDevice, 44);
      request.SetText(16, std::string_view(kUid));
      request.SetId(36, id);
      Message start(MSG_RLY_SESSION_START, kToDevice, 104);
      start.SetText(16, std::string_view(kUid));
      start.SetNumber16(36, i);
      start.SetAddress(40, *base::ParseIpv4("192.0.2." + std::to_string(i), 1));
      start.SetId(72, id);
      relay->Send(request, deviceAddress());
      relay->Send(start, deviceAddress());
      sessions.push_back(Accept());
      ASSERT_TRUE(sessions.back());
    }
    const auto rejectPassword = [] { return false; };
    for (int i = 0; i < 5; ++i) sessions[0]->CheckPassword(std::to_string(i), 1, rejectPassword);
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
  size_t unreadBytes = 0;
  ChannelInbox::ReceivedMessage received;
  for (int length = 0; length != 1; unreadBytes += length) {
    length = session->Read(0, message, seconds(20), received);
    ASSERT_GT(length, 0);
  }
  EXPECT_LE(unreadBytes, kMegabyte);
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
  WrongPasswords wrongPasswords;
  const sockaddr_in host = *base::ParseIpv4("192.0.2.1", 1);
  const sockaddr_in otherHost = *base::ParseIpv4("192.0.2.2", 1);
  auto now = Clock::now();
  for (int i = 0; i < 5; ++i) {
    EXPECT_TRUE(wrongPasswords.MayTryLogin(host, std::to_string(i), now));
    wrongPasswords.AddWrongLogin(host, std::to_string(i), 1, now);
  }
  EXPECT_FALSE(wrongPasswords.MayTryLogin(host, "next", now));
  EXPECT_TRUE(wrongPasswords.MayTryLogin(otherHost, "next", now));
  now += seconds(1);
  EXPECT_TRUE(wrongPasswords.MayTryLogin(host, "next", now));
  wrongPasswords.AddWrongLogin(host, "next", 1, now);
  EXPECT_FALSE(wrongPasswords.MayTryLogin(host, "last", now));
  now += std::chrono::minutes(1);
  wrongPasswords.AddWrongLogin(host, "next", 1, now);
  EXPECT_TRUE(wrongPasswords.MayTryLogin(host, "last", now));
}

// Many windows may try the same old password.
TEST(WrongPasswords, CountOnceIfRepeated) {
  WrongPasswords wrongPasswords;
  const sockaddr_in host = *base::ParseIpv4("192.0.2.1", 1);
  const auto now = Clock::now();
  for (int i = 0; i < 100; ++i) wrongPasswords.AddWrongLogin(host, "old", 1, now);
  EXPECT_TRUE(wrongPasswords.WasLoginJustRefused(host, "old", 1, now));
  EXPECT_FALSE(wrongPasswords.WasLoginJustRefused(host, "old", 1, now + seconds(1)))
      << "the password may have been changed";
  EXPECT_FALSE(wrongPasswords.WasLoginJustRefused(host, "old", 2, now))
      << "another channel may have another password";
  EXPECT_TRUE(wrongPasswords.MayTryLogin(host, "right", now));
}

}  // namespace
}  // namespace uidl
