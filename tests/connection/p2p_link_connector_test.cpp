// Tests the connectors for the P2P link SDK, and the sessions that they share.
#include <gmock/gmock.h>

#include <algorithm>
#include <filesystem>
#include <future>

#include "base/digest.h"
#include "base/settings.h"
#include "base/text_codec.h"
#include "connection/connectors/p2p_link_connector.h"
#include "connection/environment.h"
#include "test_devices/link_camera.h"
#include "test_devices/tcp_server.h"
#include "test_devices/udp_peer.h"
#include "test_devices/wire.h"
#include "vlnk.h"

namespace {

using namespace connection;
using namespace std::chrono_literals;
using test_devices::LinkCamera;
using test_devices::LinkClient;
using test_devices::LinkDevice;
using test_devices::LinkSession;
using test_devices::LittleEndian;
using testing::AllOf;
using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::SizeIs;

constexpr auto kMaxCancelTime = 500ms;  // allows for a busy machine
constexpr auto kTimeout = 20s;

// Logs what a connection receives, as texts: "lost -11", "live CHANNEL", "recorded", "reply TEXT".
struct Receiver : DeviceEvents {
  void OnDisconnect(int reason) override { log.Add("lost " + std::to_string(reason)); }
  void OnRecvFrame(const DeviceFrame& frame) override {
    log.Add("live " + std::to_string(frame.channel));
  }
  void OnRecvRecFrame(const DeviceFrame&) override { log.Add("recorded"); }
  void OnVconRecv(void*, std::string_view data) override { log.Add("reply " + std::string(data)); }
  void OnRecvAlarmMsg(const AlarmPicture&, size_t) override {}

  bool WaitFor(std::string_view text) const { return log.WaitForRequest(text, 1, kTimeout); }

  test_devices::RequestLog log;
};

struct Viewer {
  explicit Viewer(DeviceLibrary library = DeviceLibrary::kP2pLink)
      : connector(MakeConnector(library, received)) {}

  int Connect(const std::string& id, uint16_t port) {
    const int result = connector->connect3(id, "127.0.0.1", port);
    return result == 0 ? connector->loginP2P("admin", "pw") : result;
  }

  const std::shared_ptr<Receiver> received = std::make_shared<Receiver>();
  std::unique_ptr<DED2UManager> connector;
};

std::string MakeLiveFrame(uint32_t channel) {
  return LinkSession::MakeFrame(0, {1, "picture", 0}, channel, std::string(32, '\0'));
}

// Returns a token for the user "admin" with the password "pw".
std::string MakeToken() {
  base::AesBlock text{};
  std::ranges::copy(std::string_view("0&admin&pw&"), text.begin());
  const base::AesBlock cipherText = base::AesEncrypt(base::settings().tokenKey, text);
  return base::BASE64_encode({reinterpret_cast<const char*>(cipherText.data()), cipherText.size()});
}

TEST(LinkConnector, ConnectorsShareTheSessionOfTheirDevice) {
  LinkCamera camera({.dataAnswer = "{}"});
  Viewer first, second;
  ASSERT_EQ(first.Connect("1", camera.port()), 0);
  ASSERT_EQ(second.Connect("1", camera.port()), 0);
  EXPECT_TRUE(camera.WaitForLinks(1));

  // The camera doesn't have the channels 7 and 8. The test itself sends their frames.
  first.connector->openChannel(7, 0, true);
  second.connector->openChannel(8, 0, true);
  ASSERT_TRUE(camera.WaitForRequest("open channel=8"));
  camera.Send(MakeLiveFrame(7));
  camera.Send(MakeLiveFrame(8));
  EXPECT_TRUE(first.received->WaitFor("live"));
  EXPECT_TRUE(second.received->WaitFor("live"));

  // Only the connector that has sent the request receives the answer.
  EXPECT_EQ(second.connector->vconSend(nullptr, "{}"), 0);
  EXPECT_THAT(first.received->log.GetAll(), ElementsAre("live 7"));
  EXPECT_THAT(second.received->log.GetAll(), ElementsAre("live 8", "reply {}"));

  // The camera's channel is closed when the last connector closes it.
  second.connector->openChannel(7, 0, true);
  first.connector->openChannel(7, 0, false);
  first.connector->ptzCtrl(0, 1, true, 0, 0);
  ASSERT_TRUE(camera.WaitForRequest("ptz"));
  EXPECT_THAT(camera.GetRequests(), Not(Contains(HasSubstr("close"))));
  first.connector->openChannel(7, 1, true);
  first.connector->openChannel(7, 1, false);
  second.connector->openChannel(7, 0, false);
  EXPECT_TRUE(camera.WaitForRequest("close channel=7 stream=1"));

  // A cancelled connector still closes its channel, and the session remains open.
  second.connector->openChannel(8, 1, true);
  second.connector->Cancel();
  second.connector.reset();
  EXPECT_TRUE(camera.WaitForRequest("close channel=8 stream=1"));
}

TEST(LinkConnector, SimultaneousRequestsGetTheirOwnAnswers) {
  LinkCamera camera({.echoesData = true});
  Viewer first, second;
  ASSERT_EQ(first.Connect("13", camera.port()), 0);
  ASSERT_EQ(second.Connect("13", camera.port()), 0);
  const auto sendRequests = [](Viewer& viewer, const char* data) {
    for (int i = 0; i < 20; ++i) EXPECT_EQ(viewer.connector->vconSend(nullptr, data), 0);
  };
  auto secondRequests = std::async(std::launch::async, [&] { sendRequests(second, "{2}"); });
  sendRequests(first, "{1}");
  secondRequests.wait();
  EXPECT_THAT(first.received->log.GetAll(), AllOf(SizeIs(20), Each("reply {1}")));
  EXPECT_THAT(second.received->log.GetAll(), AllOf(SizeIs(20), Each("reply {2}")));
}

TEST(LinkConnector, LostDeviceIsReportedAndCanBeReconnected) {
  LinkCamera camera;
  Viewer first, second;
  ASSERT_EQ(first.Connect("2", camera.port()), 0);
  ASSERT_EQ(second.Connect("2", camera.port()), 0);
  camera.DropLinks();
  EXPECT_TRUE(first.received->WaitFor("lost -11"));
  EXPECT_TRUE(second.received->WaitFor("lost -11"));
  EXPECT_NE(first.connector->openChannel(0, 0, true), 0);
  EXPECT_EQ(second.Connect("2", camera.port()), 0);
  EXPECT_TRUE(camera.WaitForLinks(1));
}

// The parameter is the transport: 0 for TCP, 1 for UDP.
class DeadLink : public testing::TestWithParam<int> {};

INSTANTIATE_TEST_SUITE_P(Transport, DeadLink, testing::Values(0, 1),
                         [](const auto& info) { return info.param == 0 ? "Tcp" : "Udp"; });

// The device has lost its power, and has restarted with another address.
TEST_P(DeadLink, IsReplacedAtTheNextConnect) {
  base::Settings settings;
  settings.linkType = GetParam();
  base::SetSettings(settings);
  LinkCamera lostCamera, restartedCamera;
  Viewer otherViewer, viewer;
  ASSERT_EQ(otherViewer.Connect("3", lostCamera.port()), 0);
  lostCamera.SetFaults({.sendsNothing = true});
  const auto start = base::Clock::now();
  EXPECT_EQ(viewer.Connect("3", restartedCamera.port()), 0);
  EXPECT_LT(base::Clock::now() - start, 5s);
  EXPECT_THAT(otherViewer.received->log.GetAll(), ElementsAre("lost -11"));
  EXPECT_THAT(viewer.received->log.GetAll(), ElementsAre());
  base::SetSettings({});
}

// The device doesn't answer the second login, but still sends video to another connector. So the
// session works.
TEST(LinkConnector, SessionOfABusyDeviceIsKept) {
  std::atomic<int> logins = 0;
  LinkDevice device([&](LinkClient& client, std::string_view message) {
    if (test_devices::ReadLittle32(message, 12) != 10) return;
    if (++logins != 2) {
      client.Send(LinkSession::MakeReply(11, test_devices::ReadLittle32(message, 8), 0));
    } else {
      client.Send(MakeLiveFrame(0));
    }
  });
  Viewer first, second;
  ASSERT_EQ(first.Connect("12", device.port()), 0);
  EXPECT_EQ(second.Connect("12", device.port()), 0);
  EXPECT_THAT(first.received->log.GetAll(), ElementsAre());
  EXPECT_EQ(logins, 3);
}

TEST(LinkConnector, LogsInWithAToken) {
  LinkCamera camera;
  Viewer first, second, third;
  EXPECT_EQ(first.connector->connect2("4", "127.0.0.1", camera.port(), MakeToken()), 0);
  EXPECT_EQ(second.connector->connect2("4", "127.0.0.1", camera.port(), MakeToken()), 0);
  EXPECT_TRUE(camera.WaitForRequest("login user=admin", 2));
  EXPECT_EQ(third.connector->connect2("4", "127.0.0.1", camera.port(), "no token"), -1);
  camera.SetFaults({.refusesLogin = true});
  EXPECT_EQ(third.connector->connect2("4", "127.0.0.1", camera.port(), MakeToken()), 2);
}

TEST(LinkConnector, FindsAndPlaysRecordings) {
  const std::pair<DeviceLibrary, size_t> cases[] = {{DeviceLibrary::kP2pLink, 2},
                                                    {DeviceLibrary::kP2pLinkOwnSession, 1}};
  for (const auto& [library, links] : cases) {
    SCOPED_TRACE(links);
    LinkCamera camera({.recordings = {{.start = 100, .end = 106}, {.start = 200, .end = 206}}});
    base::Settings settings;
    settings.lanBroadcast = "127.0.0.1";
    test_devices::UdpPeer network([&](const std::string&) {
      const std::string port = std::to_string(camera.port());
      return "{\"sn\":\"MODEL_5\",\"ip\":\"127.0.0.1\",\"udpport\":" + port +
             ",\"tcpport\":" + port + "}";
    });
    settings.linkSearchPort = network.port();
    base::SetSettings(settings);
    Viewer viewer(library);
    ASSERT_EQ(viewer.connector->connect3("5", "", 0), 0);
    ASSERT_EQ(viewer.connector->loginP2P("admin", "pw"), 0);
    ASSERT_TRUE(viewer.connector->playBackStart(0, 100, 106));
    EXPECT_TRUE(viewer.received->WaitFor("recorded"));
    EXPECT_TRUE(camera.WaitForLinks(links));
    viewer.connector->playBackStop();
    EXPECT_TRUE(camera.WaitForLinks(1));

    std::vector<uint32_t> starts;
    EXPECT_TRUE(viewer.connector->findFiles(
        0, 0, 1000, [&](const Recording& found) { starts.push_back(found.start); }));
    EXPECT_THAT(starts, ElementsAre(100, 200));
  }
  base::SetSettings({});
}

TEST(LinkConnector, RefusesRequestsBeforeTheConnect) {
  LinkCamera camera;
  Viewer first(DeviceLibrary::kP2pLinkOwnSession), second(DeviceLibrary::kP2pLinkOwnSession);
  EXPECT_EQ(first.connector->loginP2P("admin", "pw"), 100);
  EXPECT_EQ(first.connector->openChannel(0, 0, true), -1);
  EXPECT_EQ(first.connector->connect3("", "127.0.0.1", 80), -1);
}

// --- Searches

// Returns a function that answers every search request with a page of "count" records, and reports
// the given total.
LinkDevice::OnMessage MakeSearchHandler(uint32_t count, uint32_t total,
                                        std::atomic<int>& sentPages) {
  return [=, &sentPages](LinkClient& client, std::string_view message) {
    const uint32_t command = test_devices::ReadLittle32(message, 12);
    const uint32_t id = test_devices::ReadLittle32(message, 8);
    if (command == 10) client.Send(LinkSession::MakeReply(11, id, 0));
    if (command != 40) return;
    const uint32_t first = test_devices::ReadLittle32(message, 24 + 44);
    ++sentPages;
    client.Send(LinkSession::MakeReply(41, id, 0,
                                       std::string(40, '\0') + LittleEndian(first) +
                                           LittleEndian(count) + LittleEndian(total)) +
                std::string(20 * count, '\1'));
  };
}

TEST(LinkConnector, SearchEndsDespiteAWrongTotal) {
  struct Case {
    uint32_t count, total;
    int pages;
  };
  for (const auto& [count, total, pages] : {Case{1, 0, 1}, Case{100, 0xFFFFFFFF, 1000}}) {
    SCOPED_TRACE(total);
    std::atomic<int> sentPages = 0;
    LinkDevice device(MakeSearchHandler(count, total, sentPages));
    Viewer viewer;
    ASSERT_EQ(viewer.Connect("6", device.port()), 0);
    size_t found = 0;
    EXPECT_TRUE(viewer.connector->findFiles(0, 0, 100, [&](const Recording&) { ++found; }));
    EXPECT_EQ(found, size_t{count} * pages);
    EXPECT_EQ(sentPages, pages);
  }
}

// --- Cancelling

// Runs the request on another thread, and cancels it when the device has received it. Returns how
// long the request took after that.
base::Clock::duration MeasureCancelTime(Viewer& viewer, std::function<void()> request,
                                        const std::function<void()>& waitUntilReceived) {
  const auto result = std::async(std::launch::async, std::move(request));
  waitUntilReceived();
  const auto start = base::Clock::now();
  viewer.connector->Cancel();
  result.wait();
  return base::Clock::now() - start;
}

TEST(LinkConnector, CancelEndsARequest) {
  const std::pair<const char*, std::function<void(DED2UManager&)>> requests[] = {
      {"login", [](DED2UManager& device) { device.loginP2P("admin", "pw"); }},
      {"data", [](DED2UManager& device) { device.vconSend(nullptr, "{}"); }},
      {"call", [](DED2UManager& device) { device.call(0); }},
      {"search", [](DED2UManager& device) { device.findFiles(0, 0, 100, [](auto&) {}); }},
  };
  for (const auto& [name, sendRequest] : requests) {
    SCOPED_TRACE(name);
    std::promise<void> requestReceived;
    // Whether the device answers logins; otherwise it accepts one request without answering.
    std::atomic<bool> answersLogins = true;
    LinkDevice device([&](LinkClient& client, std::string_view message) {
      if (!answersLogins) return requestReceived.set_value();
      client.Send(LinkSession::MakeReply(11, test_devices::ReadLittle32(message, 8), 0));
    });
    Viewer viewer, otherViewer;
    ASSERT_EQ(viewer.Connect("7", device.port()), 0);
    ASSERT_EQ(otherViewer.Connect("7", device.port()), 0);
    answersLogins = false;
    EXPECT_LT(MeasureCancelTime(
                  viewer, [&] { sendRequest(*viewer.connector); },
                  [&] { requestReceived.get_future().wait(); }),
              kMaxCancelTime);
    // Other connectors keep their session.
    EXPECT_TRUE(device.WaitForLinks(1, kTimeout));
    EXPECT_THAT(otherViewer.received->log.GetAll(), ElementsAre());
  }
}

// Accepts connections, but never answers.
struct SilentSession final : test_devices::Session {
  explicit SilentSession(test_devices::Link& link) : Session(link) {}
  size_t ConsumeMessage(std::string_view received) override { return received.size(); }
};

TEST(LinkConnector, CancelEndsAConnect) {
  test_devices::TcpServer device(
      0, [](test_devices::Link& link) { return std::make_unique<SilentSession>(link); });
  Viewer first, second;
  const auto connect = [&](Viewer& viewer) {
    return [&] { EXPECT_NE(viewer.Connect("8", device.port()), 0); };
  };
  const auto waitUntilConnected = [&] { EXPECT_TRUE(device.WaitForLinks(1, kTimeout)); };
  auto secondConnect = std::async(std::launch::async, connect(second));
  waitUntilConnected();
  EXPECT_LT(MeasureCancelTime(first, connect(first), waitUntilConnected), kMaxCancelTime);
  // The second connector is still waiting for the same link, which is closed when this connector is
  // cancelled.
  EXPECT_EQ(device.CountLinks(), 1u);
  second.connector->Cancel();
  secondConnect.wait();
  EXPECT_TRUE(device.WaitForLinks(0, kTimeout));
}

// --- Closing unused sessions

TEST(LinkSessionPool, ClosesUnusedSessions) {
  LinkCamera camera;
  const LinkTarget target{"9", "127.0.0.1", camera.port()};
  LinkSessionPool pool(50ms);
  for (int i = 0; i < 2; ++i) {
    auto session = pool.AcquireSession(target);
    ASSERT_EQ(session->WaitUntilConnected({}), 0);
    EXPECT_EQ(pool.AcquireSession(target), session);
    EXPECT_TRUE(camera.WaitForLinks(1));
    pool.ReleaseSession(session);
    pool.ReleaseSession(session);
    session.reset();
    EXPECT_TRUE(camera.WaitForLinks(0));
  }
}

size_t CountThreads() {
  return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
}

// While a page exists, reconnecting is quick because the session stays open. After the last page,
// no session or thread remains.
TEST(LinkSessionPool, IsClosedWithTheLastPage) {
  LinkCamera camera;
  const size_t threadsBefore = CountThreads();
  auto page = std::make_unique<Environment>();
  EXPECT_EQ(Viewer().Connect("10", camera.port()), 0);
  EXPECT_TRUE(camera.WaitForLinks(1));
  EXPECT_EQ(Viewer().Connect("10", camera.port()), 0);
  EXPECT_TRUE(camera.WaitForLinks(1));
  page.reset();
  EXPECT_TRUE(camera.WaitForLinks(0));
  const auto end = base::Clock::now() + kTimeout;
  while (CountThreads() > threadsBefore && base::Clock::now() < end)
    std::this_thread::sleep_for(5ms);
  EXPECT_LE(CountThreads(), threadsBefore);
}

// Counts the frames of the page's cameras that the application receives by mistake.
std::atomic<int> misdirectedFrames = 0;

TEST(LinkSessionPool, IsSeparateFromTheSessionsOfApplications) {
  vlnk_callbacks_t callbacks{};
  callbacks.on_connect = [](auto...) {};
  callbacks.on_disconnect = [](auto...) {};
  callbacks.on_login_result = [](auto...) {};
  callbacks.on_open_stream = [](auto...) {};
  callbacks.on_close_stream = [](auto...) {};
  callbacks.on_live_frame = [](auto...) { ++misdirectedFrames; };
  callbacks.on_replay_frame = [](auto...) {};
  callbacks.on_vcon_data = [](auto...) {};
  callbacks.on_remote_setup = [](auto...) {};
  ASSERT_EQ(vlnk_init(&callbacks), 0);
  LinkCamera camera;
  Viewer viewer;
  ASSERT_EQ(viewer.Connect("11", camera.port()), 0);
  viewer.connector->openChannel(0, 0, true);
  EXPECT_TRUE(viewer.received->WaitFor("live 0"));
  EXPECT_EQ(vlnk_exit(), 0);
  const size_t framesBefore = viewer.received->log.GetAll().size();
  EXPECT_TRUE(
      viewer.received->log.WaitForRequest("live 0", static_cast<int>(framesBefore) + 10, kTimeout));
  EXPECT_EQ(misdirectedFrames, 0);
}

}  // namespace
