// Uses devices over every route in the way that applications do: record search, playbacks that
// start again while frames of the previous playback still arrive, vcons, and voice calls.
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <thread>

#include "application.h"
#include "routes.h"
#include "test_devices/camera.h"
#include "test_devices/uidl_camera.h"

namespace device_link {
namespace {

constexpr int kStart = 1'700'000'000;
constexpr int kAnyType = 15;
constexpr int kRecordingCount = 250;

test_devices::CameraOptions MakeCameraOptions() {
  test_devices::CameraOptions options{.replaySpeed = 0, .dataAnswer = "answer"};
  for (int i = 0; i < kRecordingCount; ++i) {
    options.recordings.push_back(
        {.type = 2, .start = kStart + 60 * i, .end = kStart + 60 * i + 50});
  }
  return options;
}

void CountFrame(void*, int, int, int, int, const char*, int, int, int, int, unsigned long long,
                unsigned, void* frames) {
  ++*static_cast<std::atomic<int>*>(frames);
}

void SearchRecordings(P2PHandle device) {
  char channel = 0;
  PlaybackSearchTask* task = ke_p2p_rec_FindFileTaskStart(device, &channel, 1, kStart,
                                                          kStart + 60 * kRecordingCount, kAnyType);
  ASSERT_TRUE(task);
  const auto handle = reinterpret_cast<unsigned long>(task);
  int found = 0;
  while (const int count = ke_p2p_rec_FindFileNext(handle)->count) found += count;
  EXPECT_EQ(found, kRecordingCount);
  ke_p2p_rec_FindFileTaskClose(&task);
}

void RestartPlayback(P2PHandle device) {
  for (int i = 0; i < 5; ++i) {
    std::atomic<int> frames = 0;
    char channel = 0;
    const auto playback = reinterpret_cast<unsigned long>(ke_p2p_rec_PlaybackStart(
        device, &channel, 1, kStart, kStart + 5, kAnyType, CountFrame, &frames));
    ASSERT_TRUE(playback);
    std::this_thread::sleep_for(std::chrono::milliseconds(30));
    EXPECT_EQ(ke_p2p_rec_PlaybackSeek(playback, kStart + 60, kStart + 65, kAnyType), 0);
    for (int k = 0; k < 1000 && frames == 0; ++k) {
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    EXPECT_GT(frames, 0);
    EXPECT_EQ(ke_p2p_rec_PlaybackStop(playback), 0);
  }
}

void SendDataAndSound(P2PHandle device) {
  char question[3000] = "question";
  VCON_HANDLE* vcon = ke_p2p_vcon_create(device, "clock");
  ASSERT_TRUE(vcon);
  EXPECT_EQ(ke_p2p_vcon_send(vcon, sizeof question, question), 0);
  EXPECT_EQ(ke_p2p_vcon_destroy(vcon), 0);
  char sound[320] = {};
  EXPECT_EQ(ke_p2p_vop2p_call(device, 0), 0);
  for (int i = 0; i < 10; ++i) {
    EXPECT_EQ(ke_p2p_vop2p_talk_send(device, sound, sizeof sound, 40 * i, "G711A", 8000, 16, 1, 2),
              0);
  }
  EXPECT_EQ(ke_p2p_vop2p_hangup(device), 0);
}

void UseDevice(const char* id, uint16_t port = 0) {
  Application application;
  const P2PHandle device = ke_p2p_create_p2phandle(nullptr, nullptr);
  ASSERT_EQ(ke_p2p_connect3(device, id, port ? "127.0.0.1" : "", port), 0);
  ASSERT_EQ(ke_p2p_login(device, "admin", "pw"), 0);
  using std::chrono::seconds;
  RunWithTimeout(seconds(30), "record search", [&] { SearchRecordings(device); });
  RunWithTimeout(seconds(30), "playback", [&] { RestartPlayback(device); });
  RunWithTimeout(seconds(30), "vcon and voice call", [&] { SendDataAndSound(device); });
  RunWithTimeout(seconds(5), "closing", [&] { ke_p2p_close(device); });
}

}  // namespace

TEST(Routes, Tcp) {
  const test_devices::SoupCamera camera{MakeCameraOptions()};
  UseDevice("", camera.port());
}

// The second device loses every twentieth datagram.
TEST(Routes, ReliableUdp) {
  for (const int lossInterval : {0, 20}) {
    const test_devices::SoupCamera camera{MakeCameraOptions()};
    const PunchedDevice device(camera.port(), false, lossInterval);
    const SimulatedCloud cloud(device.port(), "");
    UseDevice(lossInterval ? "rudp-loss" : "rudp");
  }
}

TEST(Routes, Rux) {
  for (const auto version : {rux::Version::kOne, rux::Version::kTwo}) {
    const test_devices::SoupCamera camera{MakeCameraOptions()};
    const RuxDevice device(camera.port(), version);
    const std::string versionNumber = std::to_string(static_cast<int>(version));
    const SimulatedCloud cloud(device.port(), versionNumber);
    UseDevice(("rux" + versionNumber).c_str());
  }
}

TEST(Routes, Uidl) {
  for (const int lossInterval : {0, 20}) {
    base::Settings settings;
    settings.lanBroadcast = "127.0.0.1";
    base::SetSettings(settings);
    test_devices::UidlCamera camera(MakeCameraOptions(), lossInterval);
    camera.device().MakeClientsSearchHere();
    UseDevice(test_devices::UidlDevice::kUid);
    base::SetSettings({});
  }
}

template <class Route>
class EveryRoute : public testing::Test {};
TYPED_TEST_SUITE(EveryRoute, AllRoutes);

// Applications can send a whole file in one call. Devices don't accept messages of this length, so
// the library must divide the data.
TYPED_TEST(EveryRoute, TransmitsLargeData) {
  Application application;
  TypeParam route({.echoesData = true});
  Connection connection;
  ASSERT_EQ(LogIn(route, connection), 0);
  VCON_HANDLE* const vcon = ke_p2p_vcon_create(connection, "clock");
  std::string data(1'200'000, ' ');
  for (size_t i = 0; i < data.size(); ++i) data[i] = static_cast<char>('a' + i / 1000 % 26);
  EXPECT_EQ(ke_p2p_vcon_send(vcon, static_cast<int>(data.size()), data.data()), 0);
  EXPECT_EQ(application.WaitForVconData(data.size()), data);
}

}  // namespace device_link
