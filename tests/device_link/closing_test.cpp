// Tests that connections, playbacks and the library can be closed at any time and from any
// callback.
#include <gtest/gtest.h>

#include <atomic>
#include <barrier>
#include <future>
#include <latch>
#include <memory>
#include <set>
#include <thread>
#include <vector>

#include "application.h"
#include "base/settings.h"
#include "routes.h"
#include "test_devices/camera.h"
#include "test_devices/udp_peer.h"
#include "test_support/names.h"

namespace device_link {
namespace {

// The limit for calls that must return immediately. It is generous for a busy machine, but shorter
// than any timeout.
constexpr base::milliseconds kMaxCloseTime{1000};

// Returns how long ke_p2p_close takes while another thread tries to connect to an unreachable
// device.
base::milliseconds MeasureCloseTime(const char* id, const char* host, uint16_t port) {
  Application application;
  const P2PHandle device = ke_p2p_create_p2phandle(nullptr, nullptr);
  std::thread connectThread([&] { EXPECT_NE(ke_p2p_connect3(device, id, host, port), 0); });
  std::this_thread::sleep_for(std::chrono::milliseconds(500));
  const auto start = base::Clock::now();
  ke_p2p_close(device);
  const auto closeTime = std::chrono::ceil<base::milliseconds>(base::Clock::now() - start);
  connectThread.join();
  return closeTime;
}

}  // namespace

TEST(Closing, CloseReturnsImmediatelyDuringConnect) {
  const test_devices::UdpPeer silentPeer([](const std::string&) { return std::string(); });
  base::Settings settings;
  settings.lanBroadcast = settings.gatewayHost = "127.0.0.1";
  settings.bubbleSearchPort = settings.soupDiscoverPort = settings.gatewayPort = silentPeer.port();
  base::SetSettings(settings);
  EXPECT_LT(MeasureCloseTime("", kSlowName, 80), kMaxCloseTime)
      << "while looking up the device's name";
  EXPECT_LT(MeasureCloseTime("SIMDEV01", "", 0), kMaxCloseTime) << "while the cloud doesn't answer";
  EXPECT_LT(MeasureCloseTime("12345678901234567890", "", 0), kMaxCloseTime)
      << "while searching for a UID";
  settings.relayProxyHost = kSlowName;
  base::SetSettings(settings);
  EXPECT_LT(MeasureCloseTime("SIMDEV02", "", 0), kMaxCloseTime)
      << "while looking up the relay's name";
  base::SetSettings({});
}

TEST(Closing, ExitClosesAllConnectionsImmediately) {
  const test_devices::UdpPeer silentPeer([](const std::string&) { return std::string(); });
  base::Settings settings;
  settings.gatewayHost = "127.0.0.1";
  settings.bubbleSearchPort = settings.soupDiscoverPort = settings.gatewayPort = silentPeer.port();
  base::SetSettings(settings);
  const Application application;
  std::vector<std::thread> connectThreads;
  for (int i = 0; i < 64; ++i) {
    connectThreads.emplace_back([i] {
      const P2PHandle device = ke_p2p_create_p2phandle(nullptr, nullptr);
      EXPECT_NE(ke_p2p_connect3(device, ("DEV" + std::to_string(i)).c_str(), "", 0), 0);
    });
  }
  std::this_thread::sleep_for(std::chrono::milliseconds(500));
  const auto start = base::Clock::now();
  ke_p2p_exit();
  EXPECT_LT(base::Clock::now() - start, kMaxCloseTime);
  for (std::thread& thread : connectThreads) thread.join();
  base::SetSettings({});
}

// When the network fails, all connections may notify the application at the same time.
TEST(Closing, SeveralCallbacksMayCallExitAtTheSameTime) {
  static std::barrier bothAreLost(2);
  static std::atomic<int> exitCount;
  exitCount = 0;
  P2PCallBack callbacks{};
  callbacks.OnDisconnect = [](P2PHandle, int reason) {
    if (reason != kP2PClosedByPeer) return;
    bothAreLost.arrive_and_wait();
    ke_p2p_exit();
    ++exitCount;
  };
  ASSERT_EQ(ke_p2p_init(&callbacks), 0);
  {
    const test_devices::BubbleCamera camera;
    for (int i = 0; i < 2; ++i) {
      const P2PHandle device = ke_p2p_create_p2phandle(nullptr, nullptr);
      ASSERT_EQ(ke_p2p_connect3(device, "", "127.0.0.1", camera.port()), 0);
    }
  }
  for (int i = 0; i < 1000 && exitCount < 2; ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  ASSERT_EQ(exitCount, 2);
  EXPECT_EQ(ke_p2p_init(&callbacks), 0) << "the library can be initialised again";
  ke_p2p_exit();
}

// Some applications connect again whenever they lose a connection.
TEST(Closing, CallbacksCannotConnectDuringExit) {
  static std::atomic<int> port;
  static std::promise<void> isLost;
  isLost = {};
  P2PCallBack callbacks{};
  callbacks.OnDisconnect = [](P2PHandle, int reason) {
    if (reason != kP2PClosedByPeer) return;
    isLost.set_value();
    // Meanwhile, ke_p2p_exit waits for this callback.
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    const P2PHandle next = ke_p2p_create_p2phandle(nullptr, nullptr);
    EXPECT_NE(ke_p2p_connect3(next, "", "127.0.0.1", static_cast<uint16_t>(port)), 0);
  };
  ASSERT_EQ(ke_p2p_init(&callbacks), 0);
  test_devices::BubbleCamera camera;
  port = camera.port();
  const P2PHandle device = ke_p2p_create_p2phandle(nullptr, nullptr);
  ASSERT_EQ(ke_p2p_connect3(device, "", "127.0.0.1", camera.port()), 0);
  camera.DropLinks();
  isLost.get_future().wait();
  ke_p2p_exit();
  EXPECT_TRUE(camera.WaitForLinks(0));
}

// When ke_p2p_close, ke_p2p_rec_PlaybackStop or ke_p2p_exit has returned, the application may
// delete the data that its callbacks use. These functions must therefore wait for a running
// callback, even if this callback itself has already closed the connection or stopped the playback.
TEST(Closing, CloseStopAndExitWaitForTheRunningCallback) {
  constexpr int kStart = 1'700'000'000;
  static std::atomic<bool> isClosed, hasReturned;
  static std::atomic<unsigned long> playback;
  static const auto finishCallback = [] {
    isClosed = true;
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    hasReturned = true;
  };
  P2PCallBack callbacks{};
  callbacks.OnRecvFrameEx = [](P2PHandle device, unsigned short, void*, int, unsigned long long,
                               unsigned int, unsigned int, unsigned int, unsigned int, unsigned int,
                               char*) {
    ke_p2p_close(device);
    finishCallback();
  };
  const auto stopPlayback = [](void*, int, int, int, int, const char*, int, int, int, int,
                               unsigned long long, unsigned int, void*) {
    while (!playback) std::this_thread::yield();
    ke_p2p_rec_PlaybackStop(playback);
    finishCallback();
  };
  const test_devices::BubbleCamera camera({.recordings = {{.start = kStart, .end = kStart + 60}}});
  enum Call { kClose, kStop, kExit };
  for (const Call call : {kClose, kStop, kExit}) {
    isClosed = hasReturned = false;
    playback = 0;
    ASSERT_EQ(ke_p2p_init(&callbacks), 0);
    const P2PHandle device = ke_p2p_create_p2phandle(nullptr, nullptr);
    ASSERT_EQ(ke_p2p_connect3(device, "", "127.0.0.1", camera.port()), 0);
    ASSERT_EQ(ke_p2p_login(device, "admin", "pw"), 0);
    char channel = 0;
    if (call == kStop) {
      playback = reinterpret_cast<unsigned long>(ke_p2p_rec_PlaybackStart(
          device, &channel, 1, kStart, kStart + 60, 15, stopPlayback, nullptr));
    } else {
      ke_p2p_open_channel(device, 0, 0, 1);
    }
    while (!isClosed) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    if (call == kClose) ke_p2p_close(device);
    if (call == kStop) ke_p2p_rec_PlaybackStop(playback);
    if (call == kExit) ke_p2p_exit();
    EXPECT_TRUE(hasReturned) << call;
    ke_p2p_exit();
  }
}

TEST(Closing, FrameCallbacksMayCloseEachOthersStreams) {
  static std::barrier bothHaveFrames(2);
  static std::atomic<P2PHandle> devices[2];
  static std::atomic<int> frames, closedStreams;
  frames = closedStreams = 0;
  P2PCallBack callbacks{};
  callbacks.OnRecvFrameEx = [](P2PHandle device, unsigned short, void*, int, unsigned long long,
                               unsigned int, unsigned int, unsigned int, unsigned int, unsigned int,
                               char*) {
    if (++frames > 2) return;
    bothHaveFrames.arrive_and_wait();
    ke_p2p_open_channel(devices[device == devices[0]], 0, 0, 0);
    ++closedStreams;
  };
  ASSERT_EQ(ke_p2p_init(&callbacks), 0);
  const test_devices::BubbleCamera camera;
  for (auto& device : devices) {
    device = ke_p2p_create_p2phandle(nullptr, nullptr);
    ASSERT_EQ(ke_p2p_connect3(device, "", "127.0.0.1", camera.port()), 0);
    ASSERT_EQ(ke_p2p_login(device, "admin", "pw"), 0);
    ASSERT_EQ(ke_p2p_open_channel(device, 0, 0, 1), 0);
  }
  for (int i = 0; i < 1000 && closedStreams < 2; ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  ASSERT_EQ(closedStreams, 2);
  ke_p2p_exit();
}

// In a connection's callback, ke_p2p_connect3 must fail for the same connection. Otherwise, it
// would wait for the callback from which it is called.
TEST(Closing, CallbacksCannotConnectTheirOwnConnection) {
  static std::atomic<int> port, refused;
  refused = 0;
  P2PCallBack callbacks{};
  static const auto connect = [](P2PHandle device) {
    refused += ke_p2p_connect3(device, "", "127.0.0.1", static_cast<uint16_t>(port)) == -1;
  };
  callbacks.OnConnect = [](P2PHandle device, const char*) { connect(device); };
  callbacks.OnDisconnect = [](P2PHandle device, int) { connect(device); };
  ASSERT_EQ(ke_p2p_init(&callbacks), 0);
  const Connection connection;
  test_devices::BubbleCamera camera;
  port = camera.port();
  EXPECT_EQ(ke_p2p_connect3(connection, "", "127.0.0.1", camera.port()), 0);
  EXPECT_EQ(refused, 1);
  camera.DropLinks();
  for (int i = 0; i < 1000 && refused < 2; ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  EXPECT_EQ(refused, 2);
  ke_p2p_exit();
}

// A callback and another thread may close the same object, one after the other. This must not close
// a newer object.
TEST(Closing, HandlesAreNeverReused) {
  constexpr int kStart = 1'700'000'000;
  Application application;
  const test_devices::SoupCamera camera({.recordings = {{.start = kStart, .end = kStart + 60}}});
  Connection connection;
  ASSERT_EQ(connection.Connect(camera.port()), 0);
  ASSERT_EQ(ke_p2p_login(connection, "admin", "pw"), 0);
  const auto startPlayback = [&] {
    char channel = 0;
    const auto ignoreFrame = [](void*, int, int, int, int, const char*, int, int, int, int,
                                unsigned long long, unsigned int, void*) {};
    return reinterpret_cast<unsigned long>(ke_p2p_rec_PlaybackStart(
        connection, &channel, 1, kStart, kStart + 60, 15, ignoreFrame, nullptr));
  };
  std::set<unsigned long> handles;
  constexpr size_t kHandleCount = 200;
  while (handles.size() < kHandleCount) {
    const P2PHandle device = ke_p2p_create_p2phandle(nullptr, nullptr);
    ASSERT_TRUE(handles.insert(device).second) << "handles so far: " << handles.size();
    ke_p2p_close(device);
    const unsigned long playback = startPlayback();
    ASSERT_TRUE(handles.insert(playback).second) << "handles so far: " << handles.size();
    EXPECT_EQ(ke_p2p_rec_PlaybackStop(playback), 0);
    VCON_HANDLE* const vcon = ke_p2p_vcon_create(connection, "clock");
    ASSERT_TRUE(handles.insert(reinterpret_cast<unsigned long>(vcon)).second)
        << "handles so far: " << handles.size();
    EXPECT_EQ(ke_p2p_vcon_destroy(vcon), 0);
  }
}

// The user stops a playback while its callback stops it, too. Then the callback starts the next
// playback, which must continue.
TEST(Closing, StoppingAPlaybackTwiceDoesNotStopTheNextOne) {
  constexpr int kStart = 1'700'000'000;
  struct Viewer {
    unsigned long Play(PlaybackData* callback) {
      char channel = 0;
      return reinterpret_cast<unsigned long>(ke_p2p_rec_PlaybackStart(
          connection, &channel, 1, kStart, kStart + 60, 15, callback, this));
    }
    Connection connection;
    std::promise<unsigned long> firstPlayback;
    std::future<int> userStop;
    std::atomic<int> frames = 0;
    std::promise<void> isNextStarted;
  };
  const Application application;
  const test_devices::RelayCamera camera({.recordings = {{.start = kStart, .end = kStart + 60}}});
  Viewer viewer;
  ASSERT_EQ(viewer.connection.ConnectThroughRelay(camera.port()), 0);
  ASSERT_EQ(ke_p2p_login(viewer.connection, "admin", "pw"), 0);
  const auto playNext = [](void*, int, int, int, int, const char*, int, int, int, int,
                           unsigned long long, unsigned int, void* user) {
    Viewer& viewer = *static_cast<Viewer*>(user);
    const unsigned long firstPlayback = viewer.firstPlayback.get_future().get();
    viewer.userStop = std::async(std::launch::async, ke_p2p_rec_PlaybackStop, firstPlayback);
    // Give the user's thread time to call ke_p2p_rec_PlaybackStop, which waits for this callback.
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    ke_p2p_rec_PlaybackStop(firstPlayback);
    const auto countFrame = [](void*, int, int, int, int, const char*, int, int, int, int,
                               unsigned long long, unsigned int,
                               void* user) { ++static_cast<Viewer*>(user)->frames; };
    EXPECT_NE(viewer.Play(countFrame), 0);
    viewer.isNextStarted.set_value();
  };
  viewer.firstPlayback.set_value(viewer.Play(playNext));
  viewer.isNextStarted.get_future().get();
  viewer.userStop.wait();
  const int framesBefore = viewer.frames;
  for (int i = 0; i < 1000 && viewer.frames < framesBefore + 10; ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  EXPECT_GE(viewer.frames, framesBefore + 10);
}

// An application may close a stream, vcon or playback in the callback that receives the first data.
template <class Route>
class EndsInCallbacks : public testing::Test {};
TYPED_TEST_SUITE(EndsInCallbacks, AllRoutes);

TYPED_TEST(EndsInCallbacks, StreamsVconsAndPlaybacksCanBeClosed) {
  constexpr int kStart = 1'700'000'000;
  static std::atomic<int> frames, answers, replayedFrames;
  frames = answers = replayedFrames = 0;
  P2PCallBack callbacks{};
  callbacks.OnRecvFrameEx = [](P2PHandle device, unsigned short, void*, int, unsigned long long,
                               unsigned int, unsigned int, unsigned int, unsigned int, unsigned int,
                               char*) {
    EXPECT_EQ(ke_p2p_open_channel(device, 0, 0, 0), 0);
    ++frames;
  };
  callbacks.OnVconRecv2 = [](VCON_HANDLE* vcon, void*, int) {
    EXPECT_EQ(ke_p2p_vcon_destroy(vcon), 0);
    ++answers;
  };
  ASSERT_EQ(ke_p2p_init(&callbacks), 0);
  TypeParam route({.recordings = {{.start = kStart, .end = kStart + 60}}, .dataAnswer = "answer"});
  {
    Connection connection;
    ASSERT_EQ(LogIn(route, connection), 0);
    EXPECT_EQ(ke_p2p_open_channel(connection, 0, 0, 1), 0);
    VCON_HANDLE* vcon = ke_p2p_vcon_create(connection, "clock");
    char question[] = "question";
    EXPECT_EQ(ke_p2p_vcon_send(vcon, sizeof question, question), 0);

    static std::promise<unsigned long> playback;
    playback = {};
    char channel = 0;
    const auto stopPlayback = [](void*, int, int, int, int, const char*, int, int, int, int,
                                 unsigned long long, unsigned int, void*) {
      EXPECT_EQ(ke_p2p_rec_PlaybackStop(playback.get_future().get()), 0);
      ++replayedFrames;
    };
    playback.set_value(reinterpret_cast<unsigned long>(ke_p2p_rec_PlaybackStart(
        connection, &channel, 1, kStart, kStart + 60, 15, stopPlayback, nullptr)));
    for (int i = 0; i < 1000 && (frames == 0 || answers == 0 || replayedFrames == 0); ++i) {
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    // No callback may be called after closing.
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    EXPECT_EQ(frames, 1);
    EXPECT_EQ(answers, 1);
    EXPECT_EQ(replayedFrames, 1);
  }
  ke_p2p_exit();
}

// The recordings of several cameras may end at the same time.
TYPED_TEST(EndsInCallbacks, PlaybacksCanStopEachOther) {
  constexpr int kStart = 1'700'000'000;
  struct Viewer {
    explicit Viewer(const test_devices::CameraOptions& options) : route(options) {}
    TypeParam route;
    Connection connection;
    std::promise<unsigned long> playback;
    Viewer* otherViewer = nullptr;
    std::latch* bothPlay = nullptr;
    std::atomic<int> frames = 0;
    std::promise<int> stopResult;
  };
  const Application application;
  const test_devices::CameraOptions options{.recordings = {{.start = kStart, .end = kStart + 60}}};
  std::latch bothPlay(2);
  std::unique_ptr<Viewer> viewers[2];
  for (auto& viewer : viewers) {
    viewer = std::make_unique<Viewer>(options);
    viewer->bothPlay = &bothPlay;
    ASSERT_EQ(LogIn(viewer->route, viewer->connection), 0);
  }
  viewers[0]->otherViewer = viewers[1].get();
  viewers[1]->otherViewer = viewers[0].get();
  const auto stopOther = [](void*, int, int, int, int, const char*, int, int, int, int,
                            unsigned long long, unsigned int, void* user) {
    Viewer& viewer = *static_cast<Viewer*>(user);
    if (++viewer.frames > 1) return;
    viewer.bothPlay->arrive_and_wait();
    viewer.stopResult.set_value(
        ke_p2p_rec_PlaybackStop(viewer.otherViewer->playback.get_future().get()));
  };
  for (const auto& viewer : viewers) {
    char channel = 0;
    viewer->playback.set_value(reinterpret_cast<unsigned long>(ke_p2p_rec_PlaybackStart(
        viewer->connection, &channel, 1, kStart, kStart + 60, 15, stopOther, viewer.get())));
  }
  for (const auto& viewer : viewers) {
    auto stopResult = viewer->stopResult.get_future();
    ASSERT_EQ(stopResult.wait_for(std::chrono::seconds(10)), std::future_status::ready);
    EXPECT_EQ(stopResult.get(), 0);
  }
}

}  // namespace device_link
