// The functions of canal.h, called by a device and its client in one process.
#include "canal.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <condition_variable>
#include <map>
#include <thread>

#include "base/settings.h"
#include "uidl_device.h"

namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

constexpr char kUid[] = "CANALDEVICE000000001";
constexpr uint32_t kStartVideo = 511;
constexpr uint32_t kStartSound = 768;

// The events that callbacks have reported. Each event has a name and a number.
class Events {
 public:
  void Add(const std::string& name, int value) {
    const std::lock_guard lock(mutex_);
    events_.emplace(name, value);
    changed_.notify_all();
  }
  // Waits for an event with this name. Returns its number, or -99999 after a timeout.
  int Wait(const std::string& name) {
    std::unique_lock lock(mutex_);
    const bool hasHappened =
        changed_.wait_for(lock, seconds(60), [&] { return events_.contains(name); });
    return hasHappened ? events_.find(name)->second : -99999;
  }
  size_t Count(const std::string& name) {
    const std::lock_guard lock(mutex_);
    return events_.count(name);
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  std::multimap<std::string, int> events_;
};
Events* events;

int IsAdmin(const char* account, const char* password) {
  return std::string(account) == "admin" && std::string(password) == "secret";
}
void OnServer(int code, int value, int canal, int, const UIDL_SessionInfo*, void*) {
  events->Add("server " + std::to_string(code), canal >= 0 ? canal : value);
}
void OnClient(int code, int value, int canal, int, const UIDL_SessionInfo*, void*) {
  events->Add("client " + std::to_string(code), code == 2 ? canal : value);
}
void OnServerCanal(int, int code, int, const UIDL_SessionInfo*, void*) {
  events->Add("server's canal", code);
}
void OnClientCanal(int, int code, int, const UIDL_SessionInfo*, void*) {
  events->Add("client's canal", code);
}
constexpr uint32_t kQueryType = 0x2002;
void OnRequest(int canal, uint32_t type, const char*, int, void*, void*) {
  if (type == kQueryType) events->Add("answered", avSendIOCtrl(canal, kQueryType, "yes", 3));
  events->Add("request " + std::to_string(type), canal);
}

class CanalTest : public testing::Test {
 protected:
  CanalTest() {
    base::Settings settings = base::settings();
    settings.lanBroadcast = "127.0.0.1";
    settings.uidlSearchPort = 0;  // any free port
    settings.uidlMasters = {};
    base::SetSettings(settings);
    events = &events_;
  }
  ~CanalTest() override { DIDIZ2_ClientStop(); }

  // Starts the server, connects a client and returns the client's canal.
  int Connect(const char* password) {
    EXPECT_EQ(DIDIZ2_ServerStart(kUid, 2, 7, IsAdmin, OnServer, OnServerCanal, OnRequest), 0);
    EXPECT_EQ(events_.Wait("server 0"), 0);
    EXPECT_EQ(
        DIDIZ2_ClientConnectByUID(kUid, "admin", password, 60, 2, OnClientCanal, OnClient, this),
        0);
    return events_.Wait("client 2");
  }

  Events events_;
};

struct ReceivedMedia {
  std::vector<std::string> frames;
  std::vector<uint32_t> times;
};
ReceivedMedia video, sound;

uint32_t Time(const void* info) {
  return static_cast<const AV_FrameInfo*>(info)->time;
}

TEST_F(CanalTest, FramesAndMessagesReachTheirCallbacks) {
  constexpr int kFrames = 100;
  video = sound = {};
  const int client = Connect("secret");
  ASSERT_GE(client, 0);
  EXPECT_EQ(events_.Wait("client 3"), 7);
  const int server = events_.Wait("server 4");
  ASSERT_GE(server, 0);
  char uid[21];
  EXPECT_EQ(DIDIZ2_GetUIDByAVCanal(client, uid), 0);
  EXPECT_STREQ(uid, kUid);

  const auto onVideo = [](int, int result, const char* frame, int size, int, const void* info, int,
                          uint32_t, void*) {
    if (result < 0) return events->Add("damaged", result);
    video.frames.emplace_back(frame, size);
    video.times.push_back(Time(info));
    if (video.frames.size() == kFrames) events->Add("video", 0);
    if (video.frames.size() > kFrames) {
      events->Add("viewers", static_cast<const AV_FrameInfo*>(info)->viewers);
    }
  };
  const auto onSound = [](int, int result, const char* frame, int size, const void*, uint32_t,
                          void*) {
    if (result < 0) return events->Add("damaged", result);
    sound.frames.emplace_back(frame, size);
    if (sound.frames.size() == kFrames) events->Add("sound", 0);
  };
  EXPECT_EQ(DIDIZ2_ClientSetAVTimeSync(client, 1), 0);
  EXPECT_EQ(DIDIZ2_StartRecvFrame(client, 0, onVideo), 0);
  EXPECT_EQ(DIDIZ2_StartRecvAudio(client, 0, onSound), 0);
  ASSERT_EQ(events_.Wait("request " + std::to_string(kStartVideo)), server);
  ASSERT_EQ(events_.Wait("request " + std::to_string(kStartSound)), server);

  std::vector<std::string> frames;
  for (int i = 0; i < kFrames; ++i) {
    frames.emplace_back(i % 10 * 700 + 100, 'a' + i % 26);
    EXPECT_EQ(DIDIZ2_SendFrameData(server, 78, i == 0, frames[i].data(), int(frames[i].size())), 0);
    EXPECT_EQ(DIDIZ2_SendAudioData(server, 138, 0, frames[i].data(), 100), 0);
    std::this_thread::sleep_for(milliseconds(2));
  }
  EXPECT_EQ(events_.Wait("video"), 0);
  EXPECT_EQ(events_.Wait("sound"), 0);
  EXPECT_EQ(events_.Count("damaged"), 0u);
  EXPECT_EQ(video.frames, frames);
  AV_ServerStatistics statistics;
  EXPECT_EQ(DIDIZ2_GetStatisticalData(server, &statistics), 0);
  int sounds = 0;
  for (const AV_ServerSecond& second : statistics.seconds) sounds += second.audio_frames;
  EXPECT_EQ(sounds, kFrames);

  const auto onDone = [](int result, int, uint32_t, void*) { events->Add("done", result); };
  EXPECT_EQ(DIDIZ2_ServerSetIoCtrlBufSize(client, 1), 0);
  EXPECT_EQ(DIDIZ2_SendIOCtrlWithCallBack(client, 0x2000, "text", 4, onDone), 0);
  EXPECT_EQ(events_.Wait("request 8192"), server);
  EXPECT_EQ(events_.Wait("done"), 0);
  const auto onAnswer = [](int, uint32_t, const char*, int length, void*) {
    events->Add("answer", length);
  };
  EXPECT_EQ(DIDIZ2_RegRecvIoCtrlCB(client, onAnswer), 0);
  EXPECT_EQ(DIDIZ2_SendIOCtrl(client, kQueryType, nullptr, 0), 0);
  EXPECT_EQ(events_.Wait("answered"), 0);
  EXPECT_EQ(events_.Wait("answer"), 3);

  // Open another canal in the same session, as an application would for a second camera.
  const int secondServer = DIDIZ2_CreateChannelForSend(DIDIZ2_GetSessionIDByAVCanal(server), 60, 7,
                                                       3, 1, nullptr, OnServerCanal);
  ASSERT_GE(secondServer, 0);
  const int secondClient =
      DIDIZ2_CreateChannelForReceive(DIDIZ2_GetSessionIDByAVCanal(client), 3, 1, 60, OnClient,
                                     OnClientCanal, nullptr, nullptr, nullptr);
  ASSERT_GE(secondClient, 0);
  EXPECT_EQ(DIDIZ2_SendIOCtrl(secondClient, 0x2001, nullptr, 0), 0);
  EXPECT_EQ(events_.Wait("request 8193"), secondServer);
  EXPECT_EQ(DIDIZ2_SendFrameData(server, 78, 1, "x", 1), 0);
  EXPECT_EQ(events_.Wait("viewers"), 1);

  EXPECT_EQ(DIDIZ2_ServerCleanBuf(server, 60), 0);
  EXPECT_EQ(events_.Wait("server 5"), server);
  EXPECT_EQ(DIDIZ2_SendFrameData(server, 78, 0, "x", 1), AV_ER_WAIT_KEY_FRAME);
  EXPECT_EQ(DIDIZ2_ClientCleanVideoBuf(client, 60, 1), 0);

  EXPECT_EQ(DIDIZ2_ClientDisconnectAndCloseUIDL(client), 0);
  EXPECT_EQ(events_.Wait("server's canal"), AV_ER_SESSION_CLOSE_BY_REMOTE);
  EXPECT_EQ(DIDIZ2_ServerStopCanal(server), 0);
}

TEST_F(CanalTest, FramesCanBeAsLargeAsTheQueue) {
  const int client = Connect("secret");
  const int server = events_.Wait("server 4");
  ASSERT_GE(server, 0);
  const auto onVideo = [](int, int result, const char*, int size, int, const void*, int, uint32_t,
                          void*) { events->Add("bytes " + std::to_string(size), result); };
  EXPECT_EQ(DIDIZ2_StartRecvFrame(client, 0, onVideo), 0);
  EXPECT_EQ(DIDIZ2_ServerSetVideoPreBufSize(server, 1024), 0);
  const std::string picture(1'000'000, 'p');
  for (const int size : {300'000, 1'000'000}) {
    EXPECT_EQ(DIDIZ2_SendFrameData(server, 78, 1, picture.data(), size), 0);
    EXPECT_EQ(events_.Wait("bytes " + std::to_string(size)), size);
    EXPECT_EQ(DIDIZ2_ServerSetCongestionCtrlMode(server, DIDIZ2_AT_ONCE), 0);
  }
}

// Applications use this to let somebody speak through the device's loudspeaker.
TEST_F(CanalTest, AClientSendsSoundOnACanalWithSwappedRoles) {
  const int client = Connect("secret");
  ASSERT_GE(client, 0);
  const int device = events_.Wait("server 4");
  const int speaker = DIDIZ2_CreateChannelForSend(DIDIZ2_GetSessionIDByAVCanal(client), 60, 0, 3, 1,
                                                  OnClient, OnClientCanal);
  ASSERT_GE(speaker, 0);
  const auto onSound = [](int, int result, const char*, int size, const void*, uint32_t, void*) {
    events->Add("sound", result < 0 ? result : size);
  };
  ASSERT_GE(DIDIZ2_CreateChannelForReceive(DIDIZ2_GetSessionIDByAVCanal(device), 3, 1, 60, OnServer,
                                           OnServerCanal, nullptr, nullptr, onSound),
            0);
  EXPECT_EQ(events_.Wait("client 4"), 0);
  EXPECT_EQ(DIDIZ2_SendAudioData(speaker, 138, 2, "hello", 5), 0);
  EXPECT_EQ(events_.Wait("sound"), 5);
}

TEST_F(CanalTest, WaitsForThePeerUntilTheWaitIsAborted) {
  const int clientCanal = Connect("secret");
  ASSERT_GE(clientCanal, 0);
  const int clientSid = DIDIZ2_GetSessionIDByAVCanal(clientCanal);
  const int deviceSid = DIDIZ2_GetSessionIDByAVCanal(events_.Wait("server 4"));
  const auto receive = [&](uint8_t channel, int seconds) {
    return DIDIZ2_CreateChannelForReceive(clientSid, channel, 1, seconds, OnClient, OnClientCanal,
                                          nullptr, nullptr, nullptr);
  };
  const auto send = [&](uint8_t channel) {
    return DIDIZ2_CreateChannelForSend(deviceSid, 60, 7, channel, 1, nullptr, OnServerCanal);
  };
  // With a timeout of 0, the log-in fails because the device doesn't answer at once.
  EXPECT_EQ(DIDIZ2_ClientConnect(clientSid, "admin", "secret", 0, nullptr, 3, nullptr, nullptr),
            AV_ER_TIMED_OUT);
  // The device opens its end of the canal only after the client's timeout. The canal must still
  // work.
  const int lateClient = receive(3, 1);
  EXPECT_EQ(events_.Wait("client -2"), AV_ER_TIMED_OUT);
  const int server = send(3);
  EXPECT_EQ(DIDIZ2_SendIOCtrl(lateClient, 0x2000, nullptr, 0), 0);
  EXPECT_EQ(events_.Wait("request 8192"), server);

  ASSERT_GE(receive(4, 60), 0);
  EXPECT_EQ(DIDIZ2_ClientExit(clientSid, 4), 0);
  EXPECT_EQ(events_.Wait("client's canal"), AV_ER_CLIENT_ABORTED);
  const int serverWithoutClient = send(5);
  EXPECT_EQ(DIDIZ2_ServerCleanBuf(serverWithoutClient, 1), AV_ER_PEER_NOT_LOGGED_IN);
  EXPECT_EQ(DIDIZ2_ServerExitCanal(deviceSid, 5), 0);
  EXPECT_EQ(events_.Wait("server's canal"), AV_ER_SERVER_ABORTED);

  EXPECT_EQ(DIDIZ2_GetAVCanalBySIDChannel(clientSid, 2), clientCanal);
  UIDL_Session_Close(clientSid);
  EXPECT_EQ(DIDIZ2_GetAVCanalBySIDChannel(clientSid, 2), -1);
}

// Each canal's callback closes the other canal. Neither may wait until the other callback has
// returned.
TEST_F(CanalTest, CallbacksMayCloseEachOthersCanals) {
  static int client, server;
  static std::atomic<int> runningCallbacks;
  client = Connect("secret");
  server = events_.Wait("server 4");
  ASSERT_GE(std::min(client, server), 0);
  runningCallbacks = 0;
  const auto onDone = [](int, int canal, uint32_t, void*) {
    ++runningCallbacks;
    while (runningCallbacks < 2) std::this_thread::yield();
    events->Add("closed", DIDIZ2_ClientDisconnect(canal == client ? server : client));
    events->Add(canal == client ? "client callback done" : "server callback done", 0);
  };
  for (const int canal : {client, server}) {
    EXPECT_EQ(DIDIZ2_SendIOCtrlWithCallBack(canal, 0x2000, nullptr, 0, onDone), 0);
  }
  EXPECT_EQ(events_.Wait("client callback done"), 0);
  EXPECT_EQ(events_.Wait("server callback done"), 0);
}

TEST_F(CanalTest, AServerCanBeRestartedWithOtherSettings) {
  ASSERT_GE(Connect("secret"), 0);
  EXPECT_EQ(DIDIZ2_ServerStart(kUid, -1, 8, IsAdmin, OnServer, OnServerCanal, OnRequest), 0);
  const auto onSecond = [](int code, int value, int, int, const UIDL_SessionInfo*, void*) {
    events->Add("second " + std::to_string(code), value);
  };
  EXPECT_EQ(DIDIZ2_ClientConnectByUID(kUid, "admin", "secret", 60, 2, nullptr, onSecond, nullptr),
            0);
  EXPECT_EQ(events_.Wait("second 3"), 8);
}

TEST_F(CanalTest, ReportsWhyACallOrConnectionFails) {
  ASSERT_GE(Connect("wrong"), 0);
  EXPECT_EQ(events_.Wait("client -1"), AV_ER_BAD_ACCOUNT);
  EXPECT_EQ(DIDIZ2_ClientConnectByUID("NO-ID", "admin", "x", 1, 0, nullptr, OnClient, nullptr),
            -10);
  EXPECT_EQ(DIDIZ2_ClientConnectByUID(kUid, "", "x", 1, 0, nullptr, OnClient, nullptr), -20000);
  EXPECT_EQ(DIDIZ2_ServerInitial(1, 1, 0), AV_ER_ALREADY_STARTED);
  EXPECT_EQ(DIDIZ2_SendFrameData(99999, 78, 0, "x", 1), -20000);
  char version[20];
  EXPECT_EQ(DIDIZ2_GetVersion(version, sizeof version), 0);
  EXPECT_STREQ(version, "ZARODAR version[3.1");
}

}  // namespace
