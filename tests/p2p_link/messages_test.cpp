// Tests the functions of vlnk.h with unusual and damaged messages, and with slow callbacks.
#include <gmock/gmock.h>

#include <future>
#include <latch>
#include <random>
#include <thread>

#include "base/settings.h"
#include "client.h"
#include "test_devices/link_device.h"
#include "test_devices/link_session.h"
#include "test_devices/udp_peer.h"
#include "test_devices/wire.h"

namespace {

using namespace std::chrono_literals;
using test_devices::LinkClient;
using test_devices::LinkDevice;
using test_devices::LinkSession;
using test_devices::LittleEndian;
using testing::ElementsAre;

const std::string kFormat(32, '\0');
constexpr uint32_t kLoginAnswer = 11;

// A client that is connected to a simulated device.
struct ConnectedClient {
  explicit ConnectedClient(const vlnk_callbacks_t& callbacks = Client::Callbacks(),
                           LinkDevice::OnMessage onMessage = {})
      : initResult(vlnk_init(&callbacks)), device(std::move(onMessage)) {
    EXPECT_EQ(initResult, 0);
    EXPECT_EQ(vlnk_connect(client.handle(), nullptr, "127.0.0.1", device.port()), 0);
  }
  ~ConnectedClient() { vlnk_exit(); }

  void Send(const std::string& message) {
    device.ForEachLink([&](LinkClient& link) { link.Send(message); });
  }
  // Waits until the client has received everything that was sent before. Sends a last reply, which
  // the client receives after all other messages.
  bool WaitUntilAllReceived() {
    Send(LinkSession::MakeReply(kLoginAnswer, 9, 99));
    return client.WaitForEvent("login 99");
  }

  const int initResult;
  LinkDevice device;
  Client client;
};

// If the device could send a recording faster than the callback handles the frames, the client
// would have to keep the rest of the recording in memory.
TEST(LinkClient, MakesTheDeviceWaitForASlowPlaybackCallback) {
  static std::latch mayContinue(1);
  static std::promise<iot_link_t*> accepted;
  accepted = {};
  vlnk_callbacks_t callbacks = Client::Callbacks();
  callbacks.on_replay_frame = [](auto...) { mayContinue.wait(); };
  const iot_init_info_t info{.role = IOT_DEVICE, .sn = "MODEL_77"};
  const iot_link_ops_t deviceCallbacks{.on_connect = [](void*, iot_link_t* link,
                                                        const iot_conn_info_t*, int32_t,
                                                        const char*) { accepted.set_value(link); }};
  const uint16_t port = test_devices::FindFreePort();
  iot_t* device = IOT_Init(nullptr, port, &info, &deviceCallbacks);
  IOT_GetLinkHdrSize();
  vlnk_init(&callbacks);
  const Client client;
  ASSERT_EQ(vlnk_connect(client.handle(), nullptr, "127.0.0.1", port), 0);
  iot_link_t* const link = accepted.get_future().get();

  constexpr size_t kRecordingSize = 100 << 20;
  const std::string frame =
      LinkSession::MakeFrame(1, {1, std::string(900'000, 'd'), 0}, 0, kFormat);
  size_t sent = 0;
  for (auto lastSendTime = base::Clock::now();
       sent < kRecordingSize && base::Clock::now() < lastSendTime + 1s;) {
    std::string message = std::string(32, '\0') + frame;
    if (IOT_LINK_Send(link, message.data() + 32, frame.size(), 0) > 0) {
      sent += frame.size();
      lastSendTime = base::Clock::now();
    } else {
      std::this_thread::sleep_for(1ms);
    }
  }
  EXPECT_LT(sent, kRecordingSize / 2);
  mayContinue.count_down();
  vlnk_exit();
  IOT_Deinit(&device);
}

std::atomic<int> played = 0;

TEST(LinkClient, DropsNoRecordedFrames) {
  vlnk_callbacks_t callbacks = Client::Callbacks();
  callbacks.on_replay_frame = [](auto...) {
    std::this_thread::sleep_for(10ms);
    ++played;
  };
  // This is more data than the client keeps in memory. The frames are sent in several messages,
  // because links over UDP don't accept such long messages.
  constexpr int kFrames = 80;
  const std::string frame =
      LinkSession::MakeFrame(1, {1, std::string(900'000, 'd'), 0}, 0, kFormat);
  for (const int linkType : {0, 1}) {
    SCOPED_TRACE(linkType);
    base::Settings settings;
    settings.linkType = linkType;
    base::SetSettings(settings);
    played = 0;
    ConnectedClient connected(callbacks);
    for (int i = 0; i < kFrames; ++i) {
      for (size_t at = 0; at < frame.size(); at += 100'000)
        connected.Send(frame.substr(at, 100'000));
    }
    ASSERT_TRUE(connected.WaitUntilAllReceived());
    EXPECT_EQ(played, kFrames);
  }
  base::SetSettings({});
}

TEST(LinkClient, ReadsAllFramesAndRepliesOfAMessage) {
  ConnectedClient connected;
  connected.Send(LinkSession::MakeFrame(0, {1, "first", 0}, 3, kFormat) +
                 LinkSession::MakeFrame(0, {1, "second", 0}, 3, kFormat));
  connected.Send(LinkSession::MakeReply(kLoginAnswer, 9, 1) +
                 LinkSession::MakeReply(kLoginAnswer, 9, 2));
  ASSERT_TRUE(connected.WaitUntilAllReceived());
  std::vector<std::string> frames;
  for (const LinkFrame& frame : connected.client.WaitForFrames(0)) frames.push_back(frame.data);
  EXPECT_THAT(frames, ElementsAre("first", "second"));
  EXPECT_THAT(connected.client.Events(),
              ElementsAre("connect IpTcp", "login 1", "login 2", "login 99"));
}

// The device ignores the size of the requested page and sends all following records.
TEST(LinkClient, ReturnsPagesOfAtMostAHundredRecords) {
  constexpr uint32_t kRecords = 250;
  ConnectedClient connected(Client::Callbacks(), [](LinkClient& link, std::string_view message) {
    const uint32_t first = test_devices::ReadLittle32(message, 24 + 44);
    std::string records;
    for (uint32_t i = first; i < kRecords; ++i) {
      records += LittleEndian(0) + LittleEndian(1) + LittleEndian(i) + LittleEndian(i + 1) +
                 LittleEndian(0);
    }
    link.Send(LinkSession::MakeReply(41, test_devices::ReadLittle32(message, 8), 0,
                                     std::string(40, '\0') + LittleEndian(first) +
                                         LittleEndian(kRecords - first) + LittleEndian(kRecords)) +
              records);
  });
  const uint8_t channel = 0;
  auto* search = vlnk_rec_find_file_start(connected.client.handle(), 1, &channel, 0, 1000, 15);
  ASSERT_TRUE(search);
  uint32_t next = 0;
  while (const replay_page_t* page = vlnk_rec_find_file_next(search)) {
    ASSERT_LE(page->count, 100u);
    for (uint32_t i = 0; i < page->count; ++i) EXPECT_EQ(page->records[i].begin_time, next++);
  }
  EXPECT_EQ(next, kRecords);
  vlnk_rec_find_file_stop(search);
}

// Run this test with the sanitizers: they report invalid memory accesses.
TEST(LinkClient, SurvivesDamagedMessages) {
  ConnectedClient connected;
  std::mt19937 random(1);
  const auto randomBelow = [&](size_t limit) { return random() % limit; };
  constexpr uint32_t kReplyCommands[] = {11,  21,  31,  41,  51,  61,  81, 91,
                                         101, 111, 121, 131, 141, 151, 161};
  for (int i = 0; i < 20'000; ++i) {
    std::string payload(randomBelow(80), '\0');
    for (char& byte : payload) byte = static_cast<char>(randomBelow(4) ? 0 : random());
    std::string message =
        randomBelow(2)
            ? LinkSession::MakeReply(kReplyCommands[randomBelow(std::size(kReplyCommands))], 1, 0,
                                     payload)
            : LinkSession::MakeFrame(randomBelow(3), {static_cast<int>(randomBelow(3)), payload, 0},
                                     randomBelow(130), kFormat);
    if (message.starts_with("MARF") && randomBelow(2)) {
      message = LinkSession::MakeNumberedFrame(static_cast<uint32_t>(i), message);
    }
    if (randomBelow(2)) message[randomBelow(message.size())] = static_cast<char>(random());
    if (randomBelow(4) == 0) message.resize(randomBelow(message.size()));
    connected.Send(message + std::string(randomBelow(3), 'x'));
  }
  EXPECT_TRUE(connected.WaitUntilAllReceived());
}

// A close waits a second for a device that no longer answers. All sessions must be closed at the
// same time, so that vlnk_exit doesn't wait a second for each session.
TEST(LinkClient, ClosesAllSessionsAtTheSameTime) {
  base::Settings settings;
  settings.linkType = 1;
  base::SetSettings(settings);
  ConnectedClient connected;
  Client otherClients[4];
  for (const Client& client : otherClients) {
    EXPECT_EQ(vlnk_connect(client.handle(), nullptr, "127.0.0.1", connected.device.port()), 0);
  }
  connected.device.LoseEveryNthDatagram(1);
  const auto start = base::Clock::now();
  vlnk_exit();
  EXPECT_LT(base::Clock::now() - start, 3s);
  base::SetSettings({});
}

std::atomic<bool> isClosed = false;

TEST(LinkClient, MayCloseItsSessionInOnError) {
  vlnk_callbacks_t callbacks = Client::Callbacks();
  callbacks.on_error = [](proc_context_t* session, auto...) {
    vlnk_close(session);
    isClosed = true;
    isClosed.notify_all();
  };
  ConnectedClient connected(callbacks);
  connected.device.ForEachLink([](LinkClient& link) { link.SendMessage(std::string(40, 'x')); });
  isClosed.wait(false);
  EXPECT_TRUE(connected.client.WaitForEvent("disconnect -10"));
}

}  // namespace
