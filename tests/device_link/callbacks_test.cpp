// Tests callbacks that block, for example because they wait for the device, or for a thread that
// waits for the device.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <future>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

#include "application.h"
#include "base/bytes.h"
#include "device_link/api/callback_thread.h"
#include "routes.h"
#include "slow_application.h"

namespace device_link {
namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

constexpr int kStart = 1'700'000'000;
constexpr seconds kTimeout{30};
constexpr seconds kMaxCallTime{5};  // a call that takes this long has timed out

template <class Route>
class Callbacks : public testing::Test {
 protected:
  static unsigned long Play(P2PHandle device, PlaybackData* callback) {
    char channel = 0;
    return reinterpret_cast<unsigned long>(
        ke_p2p_rec_PlaybackStart(device, &channel, 1, kStart, kStart + 60, 15, callback, nullptr));
  }

  Route route_{{.recordings = {{.type = 2, .start = kStart, .end = kStart + 600}},
                .replaySpeed = 1,
                .echoesData = true}};
};
TYPED_TEST_SUITE(Callbacks, AllRoutes);

// Many programs use a single lock for everything.
TYPED_TEST(Callbacks, MayWaitForALockThatIsHeldDuringApiCalls) {
  static std::mutex lock;
  static std::atomic<int> frames;
  frames = 0;
  P2PCallBack callbacks{};
  callbacks.OnRecvFrameEx = [](P2PHandle, unsigned short, void*, int, unsigned long long,
                               unsigned int, unsigned int, unsigned int, unsigned int, unsigned int,
                               char*) {
    const std::lock_guard guard(lock);
    ++frames;
  };
  ASSERT_EQ(ke_p2p_init(&callbacks), 0);
  {
    Connection connection;
    ASSERT_EQ(LogIn(this->route_, connection), 0);
    ASSERT_EQ(ke_p2p_open_channel(connection, 0, 0, 1), 0);
    base::Clock::duration longestCall{};
    RunWithTimeout(kTimeout, "a call that holds a lock", [&] {
      for (int i = 0; i < 10; ++i) {
        const std::lock_guard guard(lock);
        std::this_thread::sleep_for(milliseconds(50));  // frames are queued by now
        const auto start = base::Clock::now();
        EXPECT_EQ(ke_p2p_ptz_ctrl(connection, 0, i % 4, 1, 5, 0), 0);
        EXPECT_EQ(ke_p2p_getChannelCount(connection), 1);
        longestCall = std::max(longestCall, base::Clock::now() - start);
      }
    });
    RunWithTimeout(kTimeout, "the video", [] {
      while (frames < 10) std::this_thread::sleep_for(milliseconds(1));
    });
    EXPECT_LT(longestCall, kMaxCallTime);
  }
  ke_p2p_exit();
}

TYPED_TEST(Callbacks, MaySendRequestsToTheDevice) {
  static std::atomic<bool> isDone;
  static std::atomic<int> channelCount, recordingCount;
  isDone = false;
  P2PCallBack callbacks{};
  callbacks.OnRecvFrameEx = [](P2PHandle device, unsigned short, void*, int, unsigned long long,
                               unsigned int, unsigned int, unsigned int, unsigned int, unsigned int,
                               char*) {
    if (isDone) return;
    channelCount = ke_p2p_getChannelCount(device);
    char channel = 0;
    PlaybackSearchTask* task =
        ke_p2p_rec_FindFileTaskStart(device, &channel, 1, kStart, kStart + 600, 15);
    recordingCount = ke_p2p_rec_FindFileCount(reinterpret_cast<unsigned long>(task));
    ke_p2p_rec_FindFileTaskClose(&task);
    isDone = true;
  };
  ASSERT_EQ(ke_p2p_init(&callbacks), 0);
  {
    Connection connection;
    ASSERT_EQ(LogIn(this->route_, connection), 0);
    ASSERT_EQ(ke_p2p_open_channel(connection, 0, 0, 1), 0);
    RunWithTimeout(kTimeout, "a callback that sends requests", [] {
      while (!isDone) std::this_thread::sleep_for(milliseconds(1));
    });
    EXPECT_EQ(channelCount, 1);
    EXPECT_EQ(recordingCount, 1);
  }
  ke_p2p_exit();
}

// The user pauses a playback while the playback's callback stops it, and a vcon keeps the
// connection busy.
TYPED_TEST(Callbacks, MayStopAPlaybackThatIsBeingPaused) {
  static std::atomic<unsigned long> playback;
  static std::atomic<bool> isInCallback, mayStop, isStopped;
  const Application application;
  Connection connection;
  ASSERT_EQ(LogIn(this->route_, connection), 0);
  VCON_HANDLE* const vcon = ke_p2p_vcon_create(connection, "clock");
  const auto stopPlayback = [](void*, int, int, int, int, const char*, int, int, int, int,
                               unsigned long long, unsigned int, void*) {
    if (isStopped || !playback) return;
    isInCallback = true;
    while (!mayStop) std::this_thread::sleep_for(milliseconds(1));
    EXPECT_EQ(ke_p2p_rec_PlaybackStop(playback), 0);
    isStopped = true;
  };
  for (const bool isConnectionBusy : {false, true}) {
    playback = 0;
    isInCallback = mayStop = isStopped = false;
    playback = this->Play(connection, stopPlayback);
    ASSERT_NE(playback, 0u);
    RunWithTimeout(kTimeout, "pausing a playback that its callback stops", [&] {
      while (!isInCallback) std::this_thread::sleep_for(milliseconds(1));
      std::thread sendThread([&] {
        std::string data(5000, 'x');
        for (int i = 0; isConnectionBusy && i < 5; ++i) {
          EXPECT_EQ(ke_p2p_vcon_send(vcon, static_cast<int>(data.size()), data.data()), 0);
        }
      });
      std::this_thread::sleep_for(milliseconds(50));
      std::thread pauseThread([&] { ke_p2p_rec_PlaybackPause(playback); });
      std::this_thread::sleep_for(milliseconds(5));
      mayStop = true;
      while (!isStopped) std::this_thread::sleep_for(milliseconds(1));
      pauseThread.join();
      sendThread.join();
    });
  }
}

// The application closes the connection in the callback of a playback that delivers frames faster
// than the callback handles them.
TYPED_TEST(Callbacks, MayCloseTheirConnection) {
  static std::atomic<P2PHandle> device;
  static std::atomic<int> frames;
  static std::promise<base::Clock::duration> closeTime;
  frames = 0;
  closeTime = {};
  const Application application;
  TypeParam route{{.recordings = {{.start = kStart, .end = kStart + 60'000}}, .replaySpeed = 0}};
  Connection connection;
  ASSERT_EQ(LogIn(route, connection), 0);
  device = connection;
  const auto closeConnection = [](void*, int, int, int, int, const char*, int, int, int, int,
                                  unsigned long long, unsigned int, void*) {
    std::this_thread::sleep_for(milliseconds(20));
    if (++frames != 30) return;
    const auto start = base::Clock::now();
    ke_p2p_close(device);
    closeTime.set_value(base::Clock::now() - start);
  };
  ASSERT_NE(this->Play(connection, closeConnection), 0u);
  RunWithTimeout(kTimeout, "a callback that closes the connection",
                 [] { EXPECT_LT(closeTime.get_future().get(), kMaxCallTime); });
}

// The application detects by itself that the connection is lost. It connects again before
// OnDisconnect is called.
TEST(SlowCallbacks, MayWaitForTheNextConnect) {
  static std::recursive_mutex lock;
  static std::atomic<bool> isWaiting;
  isWaiting = false;
  P2PCallBack callbacks{};
  callbacks.OnRecvFrameEx = [](P2PHandle, unsigned short, void*, int, unsigned long long,
                               unsigned int, unsigned int, unsigned int, unsigned int, unsigned int,
                               char*) {
    isWaiting = true;
    const std::lock_guard guard(lock);
  };
  ASSERT_EQ(ke_p2p_init(&callbacks), 0);
  test_devices::SoupCamera camera;
  {
    Connection connection;
    ASSERT_EQ(connection.Connect(camera.port()), 0);
    ASSERT_EQ(ke_p2p_login(connection, "admin", "pw"), 0);
    const std::lock_guard guard(lock);
    ASSERT_EQ(ke_p2p_open_channel(connection, 0, 0, 1), 0);
    while (!isWaiting) std::this_thread::sleep_for(milliseconds(1));
    camera.DropLinks();
    while (ke_p2p_GetConnectProto(connection) != std::string("BadProtoName")) {
      std::this_thread::sleep_for(milliseconds(1));
    }
    EXPECT_EQ(connection.Connect(camera.port()), 0);
    EXPECT_EQ(ke_p2p_login(connection, "admin", "pw"), 0);
  }
  ke_p2p_exit();
}

// The camera restarts during a playback, and each packet of received data contains many frames.
TEST(SlowCallbacks, DontDelayTheDetectionOfALostConnection) {
  static std::mutex lock;
  const Application application;
  test_devices::BubbleCamera camera(
      {.recordings = {{.start = kStart, .end = kStart + 60'000}}, .replaySpeed = 0});
  Connection connection;
  ASSERT_EQ(connection.Connect(camera.port()), 0);
  ASSERT_EQ(ke_p2p_login(connection, "admin", "pw"), 0);
  const auto waitForLock = [](void*, int, int, int, int, const char*, int, int, int, int,
                              unsigned long long, unsigned int,
                              void*) { const std::lock_guard guard(lock); };
  const std::lock_guard guard(lock);
  char channel = 0;
  ASSERT_TRUE(ke_p2p_rec_PlaybackStart(connection, &channel, 1, kStart, kStart + 60'000, 15,
                                       waitForLock, nullptr));
  std::this_thread::sleep_for(seconds(1));  // by now, the queue for frames is full
  camera.DropLinks();
  RunWithTimeout(kTimeout, "the detection of the lost connection", [&] {
    while (ke_p2p_GetConnectProto(connection) != std::string("BadProtoName")) {
      std::this_thread::sleep_for(milliseconds(100));
    }
  });
  EXPECT_EQ(connection.Connect(camera.port()), 0);
  EXPECT_EQ(ke_p2p_login(connection, "admin", "pw"), 0);
}

// The device has sent a lot of data before it answers the request.
TEST(SlowCallbacks, MaySendRequestsToAFastDevice) {
  static std::promise<int> channelCount;
  static std::atomic<int> frames;
  channelCount = {};
  frames = 0;
  const Application application;
  const test_devices::SoupCamera camera(
      {.recordings = {{.start = kStart, .end = kStart + 60'000}}, .replaySpeed = 0});
  static P2PHandle device;
  Connection connection;
  device = connection;
  ASSERT_EQ(connection.Connect(camera.port()), 0);
  ASSERT_EQ(ke_p2p_login(connection, "admin", "pw"), 0);
  const auto requestChannelCount = [](void*, int, int, int, int, const char*, int, int, int, int,
                                      unsigned long long, unsigned int, void*) {
    if (++frames > 1) return;
    std::this_thread::sleep_for(seconds(2));
    channelCount.set_value(ke_p2p_getChannelCount(device));
  };
  char channel = 0;
  ASSERT_TRUE(ke_p2p_rec_PlaybackStartV2(connection, &channel, 1, kStart, kStart + 60'000, 15, 1,
                                         requestChannelCount, nullptr));
  EXPECT_EQ(channelCount.get_future().get(), 1);
}

// Frames arrive faster than the application handles them when the user stops the playback.
TEST(SlowCallbacks, StopWithTheirPlayback) {
  static std::atomic<int> frames;
  const Application application;
  const test_devices::SoupCamera camera(
      {.recordings = {{.start = kStart, .end = kStart + 60'000}}, .replaySpeed = 0});
  Connection connection;
  ASSERT_EQ(connection.Connect(camera.port()), 0);
  ASSERT_EQ(ke_p2p_login(connection, "admin", "pw"), 0);
  const auto handleFrameSlowly = [](void*, int, int, int, int, const char*, int, int, int, int,
                                    unsigned long long, unsigned int, void*) {
    ++frames;
    std::this_thread::sleep_for(milliseconds(60));
  };
  for (int i = 0; i < 8; ++i) {
    frames = 0;
    char channel = 0;
    const auto playback = reinterpret_cast<unsigned long>(ke_p2p_rec_PlaybackStart(
        connection, &channel, 1, kStart, kStart + 60'000, 15, handleFrameSlowly, nullptr));
    ASSERT_NE(playback, 0u);
    while (frames < 8) std::this_thread::sleep_for(milliseconds(1));
    const int framesBeforeStop = frames;
    EXPECT_EQ(ke_p2p_rec_PlaybackStop(playback), 0);
    EXPECT_LE(frames - framesBeforeStop, 3);
  }
}

// A device may send data faster than the application handles it, in very small packets.
TEST(CallbackThread, PostWaitsWhenTheQueueIsFull) {
  constexpr int kTooManyCallbacks = 1'000'000;
  std::promise<void> mayReturn;
  CallbackThread callbacks;
  callbacks.Post({}, [&](auto) { mayReturn.get_future().wait(); });
  int postedCount = 0;
  for (base::Clock::duration waitTime{};
       waitTime < milliseconds(500) && postedCount < kTooManyCallbacks; ++postedCount) {
    const auto start = base::Clock::now();
    callbacks.Post(base::AsBytes("x"), [](auto) {});
    waitTime = base::Clock::now() - start;
  }
  EXPECT_LT(postedCount, kTooManyCallbacks);
  mayReturn.set_value();
}

// Frames arrive faster than the application can show them, while the user moves the camera.
TEST(CallbackThread, QueueStaysShortWhenCallbacksAreSlow) {
  const std::string picture(20'000, 'x');
  base::Clock::duration longestDelay{};
  std::promise<void> isBusy, isOver;
  CallbackThread callbacks;
  // Post waits for space in the queue only while a callback is running. So keep the thread busy
  // with a first callback before posting the pictures.
  callbacks.Post({}, [&](auto) {
    isBusy.set_value();
    std::this_thread::sleep_for(milliseconds(100));
  });
  isBusy.get_future().wait();
  for (int i = 0; i < 300; ++i) {
    callbacks.GetDeviceForBlockingRequest(std::make_shared<int>());
    callbacks.Post(base::AsBytes(picture), [&, start = base::Clock::now()](auto) {
      longestDelay = std::max(longestDelay, base::Clock::now() - start);
      std::this_thread::sleep_for(milliseconds(10));
    });
  }
  callbacks.Post({}, [&](auto) { isOver.set_value(); });
  isOver.get_future().wait();
  EXPECT_LT(longestDelay, milliseconds(1500));
}

// Frames arrive while a callback is running. Requests that the device answers immediately must not
// let frames queue up. During a long request, the queue has to grow, because the answer may arrive
// after the frames.
TEST(CallbackThread, QueueGrowsOnlyDuringLongRequests) {
  constexpr int kShortQueue = 50;
  const auto device = std::make_shared<int>();
  CallbackThread callbacks;
  const SlowApplication application(
      [&](auto data, auto callback) { callbacks.Post(data, std::move(callback)); });

  constexpr milliseconds kShortRequest{10};
  int queuedDuringShortRequests = 0;
  base::Clock::duration longestRequest{};  // on a busy machine, any request can take long
  for (int i = 0; i < 300 && longestRequest < kShortRequest; ++i) {
    queuedDuringShortRequests = application.queuedFrameCount();
    const auto start = base::Clock::now();
    auto request = callbacks.GetDeviceForBlockingRequest(device);
    while (base::Clock::now() - start < milliseconds(1)) {
    }
    request.reset();
    longestRequest = std::max(longestRequest, base::Clock::now() - start);
  }
  EXPECT_LT(queuedDuringShortRequests, kShortQueue);

  const auto request = callbacks.GetDeviceForBlockingRequest(device);
  while (application.queuedFrameCount() < kShortQueue) std::this_thread::sleep_for(milliseconds(1));
}

}  // namespace
}  // namespace device_link
