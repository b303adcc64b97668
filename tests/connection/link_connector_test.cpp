// The sessions of the P2P link SDK, shared by connections; a stand-in takes the SDK's place.
#include <gmock/gmock.h>

#include <algorithm>
#include <atomic>

#include "base/digest.h"
#include "base/settings.h"
#include "base/text_codec.h"
#include "connection/connectors/link_connector.h"
#include "p2p_link/vlnk.h"

using connection::DeviceFrame;
using connection::RUV2OVonnectorVLNKSDK;
using testing::ElementsAre;
using testing::IsEmpty;

struct proc_context_s {
  int number;
};
struct replay_search_context_s {
  bool done = false;
};
struct replay_play_context_s {};

namespace {

// Notes the calls, one text each, with the session's number in front.
struct Sdk {
  // Held while the SDK reports a lost session, and needed by its functions.
  std::mutex sessions;
  vlnk_callbacks_t callbacks{};

  std::mutex mutex;
  // Guarded by mutex:
  std::vector<std::string> calls;
  std::vector<proc_context_t*> open;
  int created = 0;

  void Note(const std::string& call) {
    const std::lock_guard lock(mutex);
    calls.push_back(call);
  }
  std::vector<std::string> TakeCalls() {
    const std::lock_guard lock(mutex);
    return std::exchange(calls, {});
  }
  proc_context_t* Session(int number) {
    const std::lock_guard lock(mutex);
    for (proc_context_t* session : open) {
      if (session->number == number) return session;
    }
    return nullptr;
  }

  void SendLive(proc_context_t* session, uint32_t channel) {
    uint8_t data[] = {1, 2, 3};
    callbacks.on_live_frame(session, nullptr, 1, data, sizeof data, channel, 40, 320, 240, 0, 0, 0,
                            "H264");
  }
  void SendReplay(proc_context_t* session) {
    uint8_t data[] = {1, 2, 3};
    callbacks.on_replay_frame(session, nullptr, 1, data, sizeof data, 0, 40, 320, 240, 0, 0, 0, 0,
                              "H264");
  }
  void Lose(proc_context_t* session) {
    const std::lock_guard lock(sessions);
    callbacks.on_disconnect(session, nullptr, VLNK_LOST);
  }
};

Sdk& sdk() {
  static Sdk one;
  return one;
}

std::atomic<int> connectResult{0};
std::atomic<int> loginResult{0};
std::function<void()> duringLogin;

int Call(proc_context_t* session, const std::string& text) {
  const std::lock_guard lock(sdk().sessions);
  sdk().Note(std::to_string(session->number) + " " + text);
  return 0;
}

// Counts what a connection gets.
struct Receiver : connection::DeviceEvents {
  void OnDisconnect(int reason) override { lostFor = reason; }
  void OnRecvFrame(const DeviceFrame&) override { ++liveFrames; }
  void OnRecvRecFrame(const DeviceFrame&) override { ++recordedFrames; }
  void OnVconRecv(void*, std::string_view) override { ++answers; }
  void OnRecvAlarmMsg(const connection::AlarmPicture&, size_t) override {}

  std::atomic<int> lostFor = 0;
  std::atomic<int> liveFrames = 0;
  std::atomic<int> recordedFrames = 0;
  std::atomic<int> answers = 0;
};

struct Viewer {
  std::shared_ptr<Receiver> received = std::make_shared<Receiver>();
  RUV2OVonnectorVLNKSDK connector{received};
};

// For the user "user" with the password "pw".
std::string Token() {
  base::AesBlock text{};
  std::ranges::copy(std::string_view("0&user&pw&"), text.begin());
  const base::AesBlock cipherText = base::AesEncrypt(base::settings().tokenKey, text);
  return base::BASE64_encode({reinterpret_cast<const char*>(cipherText.data()), cipherText.size()});
}

class LinkConnector : public testing::Test {
 protected:
  void SetUp() override { sdk().TakeCalls(); }
};

}  // namespace

int vlnk_init(const vlnk_callbacks_t* callbacks) {
  sdk().callbacks = *callbacks;
  return 0;
}
proc_context_t* vlnk_create(void*) {
  const std::lock_guard lock(sdk().mutex);
  sdk().open.push_back(new proc_context_t{++sdk().created});
  return sdk().open.back();
}
int vlnk_close(proc_context_t* session) {
  Call(session, "close");
  const std::lock_guard lock(sdk().mutex);
  std::erase(sdk().open, session);
  delete session;
  return 0;
}
int vlnk_connect(proc_context_t* session, const char* id, const char* address, int32_t port) {
  Call(session, std::string("connect ") + id + address + ":" + std::to_string(port));
  return connectResult;
}
int vlnk_connect2(proc_context_t* session, const char* id, const char*, int32_t, const char*) {
  Call(session, std::string("connect ") + id + " with token");
  return connectResult;
}
int vlnk_login(proc_context_t* session, const char* user, const char* password) {
  Call(session, std::string("login ") + user + ":" + password);
  if (duringLogin) duringLogin();
  const std::lock_guard lock(sdk().sessions);
  return loginResult;
}
int vlnk_open_stream(proc_context_t* session, uint32_t channel, uint32_t stream) {
  return Call(session, "open " + std::to_string(channel) + "/" + std::to_string(stream));
}
int vlnk_close_stream(proc_context_t* session, uint32_t channel, uint32_t stream) {
  return Call(session, "shut " + std::to_string(channel) + "/" + std::to_string(stream));
}
int vlnk_ptz_ctrl(proc_context_t* session, uint32_t channel, uint32_t action, uint32_t, uint32_t) {
  return Call(session, "ptz " + std::to_string(channel) + " " + std::to_string(action));
}
int vlnk_remote_setup(proc_context_t* session, const void* data, uint64_t size) {
  return Call(session, "data " + std::string(static_cast<const char*>(data), size));
}
int vlnk_vop2p_call(proc_context_t* session, uint32_t channel) {
  return Call(session, "call " + std::to_string(channel));
}
int vlnk_vop2p_hangup(proc_context_t* session) {
  return Call(session, "hang up");
}
int vlnk_vop2p_send(proc_context_t* session, const void*, uint64_t, uint64_t, const char*, uint32_t,
                    uint32_t, uint32_t, float) {
  return Call(session, "say");
}
replay_search_context_t* vlnk_rec_find_file_start(proc_context_t* session, uint32_t,
                                                  const uint8_t* channels, uint64_t from,
                                                  uint64_t to, uint8_t) {
  Call(session, "find " + std::to_string(channels[0]) + " " + std::to_string(from) + " " +
                    std::to_string(to));
  return new replay_search_context_t;
}
replay_page_t* vlnk_rec_find_file_next(replay_search_context_t* search) {
  static struct {
    uint32_t count = 2;
    replay_record records[2] = {{0, 1, 100, 200, 0}, {0, 2, 300, 400, 0}};
  } page;
  if (std::exchange(search->done, true)) return nullptr;
  return reinterpret_cast<replay_page_t*>(&page);
}
int vlnk_rec_find_file_stop(replay_search_context_t* search) {
  delete search;
  return 0;
}
replay_play_context_t* vlnk_rec_play_start(proc_context_t* session, uint32_t, const uint8_t*,
                                           uint64_t, uint64_t, uint32_t) {
  Call(session, "play");
  return new replay_play_context_t;
}
int vlnk_rec_play_pause(replay_play_context_t*) {
  return 0;
}
int vlnk_rec_play_continue(replay_play_context_t*) {
  return 0;
}
int vlnk_rec_play_stop(replay_play_context_t* playback) {
  delete playback;
  return 0;
}

namespace {

TEST_F(LinkConnector, ConnectionsShareTheSessionOfTheirDevice) {
  Viewer first, second, other;
  EXPECT_EQ(first.connector.connect3("camera", "", 0), 0);
  EXPECT_EQ(second.connector.connect3("camera", "", 0), 0);
  EXPECT_EQ(second.connector.loginP2P("user", "pw"), 0);
  EXPECT_EQ(other.connector.connect3("", "1.2.3.4", 10000), 0);
  const int session = sdk().created - 1;
  const std::string name = std::to_string(session);
  EXPECT_THAT(sdk().TakeCalls(),
              ElementsAre(name + " connect camera:0", name + " login user:pw",
                          std::to_string(session + 1) + " connect 1.2.3.4:10000"));

  first.connector.openChannel(0, 0, true);
  second.connector.openChannel(1, 0, true);
  other.connector.openChannel(0, 0, true);
  sdk().SendLive(sdk().Session(session), 0);
  sdk().SendLive(sdk().Session(session), 1);
  sdk().SendLive(sdk().Session(session), 1);
  EXPECT_EQ(first.received->liveFrames, 1);
  EXPECT_EQ(second.received->liveFrames, 2);
  EXPECT_EQ(other.received->liveFrames, 0);

  // Who has asked gets the answer.
  second.connector.vconSend(nullptr, "{}");
  sdk().callbacks.on_remote_setup(sdk().Session(session), nullptr, "{}", 2);
  EXPECT_EQ(first.received->answers, 0);
  EXPECT_EQ(second.received->answers, 1);
}

TEST_F(LinkConnector, ChannelIsClosedWithItsLastWindow) {
  Viewer first, second;
  first.connector.connect3("two windows", "", 0);
  second.connector.connect3("two windows", "", 0);
  first.connector.openChannel(3, 0, true);
  second.connector.openChannel(3, 0, true);
  sdk().TakeCalls();
  first.connector.openChannel(3, 0, false);
  EXPECT_THAT(sdk().TakeCalls(), IsEmpty());
  second.connector.openChannel(3, 0, false);
  EXPECT_THAT(sdk().TakeCalls(), ElementsAre(testing::EndsWith(" shut 3/0")));
}

TEST_F(LinkConnector, FailedConnectLeavesNoSession) {
  Viewer viewer;
  connectResult = -13;
  EXPECT_EQ(viewer.connector.connect3("absent", "", 0), -13);
  connectResult = 0;
  EXPECT_EQ(sdk().Session(sdk().created), nullptr);
  EXPECT_EQ(viewer.connector.connect3("absent", "", 0), 0);
}

// The SDK reports the loss while it holds a lock that the log-in of another connection needs.
TEST_F(LinkConnector, LostDeviceIsReportedAndConnectedAnew) {
  Viewer first, second;
  first.connector.connect3("lost", "", 0);
  second.connector.connect3("lost", "", 0);
  proc_context_t* session = sdk().Session(sdk().created);
  duringLogin = [&] {
    duringLogin = nullptr;
    sdk().Lose(session);
  };
  first.connector.loginP2P("user", "pw");
  EXPECT_EQ(first.received->lostFor, VLNK_LOST);
  EXPECT_EQ(second.received->lostFor, VLNK_LOST);
  EXPECT_EQ(first.connector.openChannel(0, 0, true), -1);

  const int before = sdk().created;
  EXPECT_EQ(second.connector.connect3("lost", "", 0), 0);
  EXPECT_EQ(sdk().created, before + 1);
  EXPECT_EQ(sdk().Session(before), nullptr) << "the lost session is still open";
}

TEST_F(LinkConnector, EveryTokenLogsIn) {
  Viewer first, second, third;
  EXPECT_EQ(first.connector.connect2("token camera", "", 0, Token()), 0);
  sdk().TakeCalls();
  EXPECT_EQ(second.connector.connect2("token camera", "", 0, Token()), 0);
  EXPECT_THAT(sdk().TakeCalls(), ElementsAre(testing::EndsWith(" login user:pw")));
  EXPECT_EQ(third.connector.connect2("token camera", "", 0, "no token"), 2);
  loginResult = 2;
  EXPECT_EQ(third.connector.connect2("token camera", "", 0, Token()), 2);
  loginResult = 0;
}

TEST_F(LinkConnector, PlaybackHasASessionOfItsOwn) {
  Viewer viewer;
  viewer.connector.connect2("recorder", "", 0, Token());
  const int live = sdk().created;
  const std::string replay = std::to_string(live + 1);
  sdk().TakeCalls();
  ASSERT_TRUE(viewer.connector.playBackStart(0, 100, 200));
  sdk().SendReplay(sdk().Session(live + 1));
  EXPECT_EQ(viewer.received->recordedFrames, 1);
  viewer.connector.playBackStop();
  EXPECT_THAT(sdk().TakeCalls(), ElementsAre(replay + " connect recorder with token",
                                             replay + " play", replay + " close"));
  EXPECT_NE(sdk().Session(live), nullptr);

  std::vector<uint32_t> starts;
  EXPECT_TRUE(viewer.connector.findFiles(
      0, 1, 2, [&](const connection::Recording& found) { starts.push_back(found.start); }));
  EXPECT_THAT(starts, ElementsAre(100, 300));
}

}  // namespace
