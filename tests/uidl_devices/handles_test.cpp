// Tests the functions of roza.h that take a connection handle, and playing recordings.
#include <gmock/gmock.h>

#include <barrier>
#include <future>
#include <semaphore>

#include "base/device_frame.h"
#include "base/settings.h"
#include "roza.h"
#include "simulated_recorder.h"
#include "uidl.h"

namespace {

// Released each time that a callback reports the end of a recording.
std::counting_semaphore<> recordingEnds(0);

std::function<void(_roza_handle_s*)> onLiveVideo;
std::function<void()> onRecordingFrame;

// These callbacks can be set only once in a process.
_roza_callback_s callbacks{
    .on_frame =
        [](_roza_handle_s* handle, void*, unsigned short type, void*, int, unsigned long long,
           unsigned, unsigned, unsigned, unsigned, unsigned, char*) {
          if (type != base::kSound) onLiveVideo(handle);
        },
    .on_record_frame =
        [](_roza_handle_s*, unsigned short, void*, void*, int, unsigned, unsigned long long,
           unsigned, unsigned, unsigned, unsigned, unsigned char, unsigned progress, const char*) {
          if (onRecordingFrame) onRecordingFrame();
          if (progress == 100) recordingEnds.release();
        }};

bool WaitForRecordingEnd() {
  return recordingEnds.try_acquire_for(std::chrono::seconds(60));
}

// Has to run first, because it tests calls before roza_init.
TEST(RecorderHandles, ReturnErrorCodesForInvalidCalls) {
  int user;
  EXPECT_EQ(roza_connect3_online(nullptr, SimulatedRecorder::kUid, "", 0), -1300);
  EXPECT_EQ(roza_close_p2phandle(nullptr), -1300);
  EXPECT_EQ(roza_create_p2phandle(&user), nullptr);  // roza_init wasn't called yet
  EXPECT_EQ(roza_init(nullptr), -1210);
  EXPECT_EQ(roza_init(&callbacks), 0);
  EXPECT_EQ(roza_init(&callbacks), -1200);
  _roza_handle_s* const handle = roza_create_p2phandle(&user);
  ASSERT_TRUE(handle);
  EXPECT_EQ(roza_connect3_online(handle, nullptr, "", 0), -1500);
  EXPECT_EQ(roza_connect3_online(handle, SimulatedRecorder::kUid, "", 0), -1);
  EXPECT_EQ(roza_login_online(handle, "admin", "secret"), -1330);
  EXPECT_EQ(open_stream_online(handle, 0, 2, 1), -1500);
  EXPECT_EQ(open_stream_online(handle, 0, 0, 1), -1640);
  EXPECT_EQ(roza_rec_find_file_start2(handle, 0, nullptr, 0, 1, 15), nullptr);
  EXPECT_EQ(roza_rec_find_file_count(nullptr), -1900);
  EXPECT_EQ(roza_rec_play_stop2(nullptr), -2000);
  EXPECT_EQ(roza_close_p2phandle(handle), 0);
  EXPECT_EQ(roza_close_p2phandle(handle), -1320);
}

TEST(RecorderHandles, PlayRecordings) {
  constexpr int kStart = SimulatedRecorder::kRecordingStart;
  SimulatedRecorder device;
  device.MakeClientsSearchHere();
  roza_init(&callbacks);
  // The UIDL library reads the search port from the settings only when it is initialised, and an
  // earlier test may have initialised it already. So also set the port directly.
  UIDL_Set_LanSearchPort(base::settings().uidlSearchPort);
  int user;
  _roza_handle_s* const handle = roza_create_p2phandle(&user);
  ASSERT_EQ(roza_connect3(handle, SimulatedRecorder::kUid, "", 0), 0);
  ASSERT_EQ(roza_login(handle, "admin", "secret"), 0);

  EXPECT_EQ(roza_rec_play_start_bad("NOSUCHDEVICE00000001", kStart), nullptr);
  EXPECT_FALSE(device.hasPlaybackViewer());
  EXPECT_EQ(roza_rec_play_start_bad(SimulatedRecorder::kUid, kStart), nullptr);
  EXPECT_TRUE(device.hasPlaybackViewer());
  EXPECT_TRUE(device.WaitUntilNothingPlays());

  unsigned char channels[] = {0, 1};
  auto* playback = roza_rec_play_start2(handle, 1, channels, kStart, kStart + 60, 15);
  ASSERT_TRUE(playback);
  EXPECT_TRUE(WaitForRecordingEnd());
  EXPECT_EQ(roza_rec_play_stop2(playback), 0);
  EXPECT_TRUE(device.WaitUntilNothingPlays());

  playback = roza_rec_play_start(handle, 2, channels, kStart, kStart + 60, 15);
  ASSERT_TRUE(playback);
  EXPECT_TRUE(WaitForRecordingEnd() && WaitForRecordingEnd());
  EXPECT_EQ(roza_rec_play_stop(playback), 0);
  EXPECT_TRUE(device.WaitUntilNothingPlays());

  auto* const search = roza_rec_find_file_start(handle, 2, channels, kStart, kStart + 60, 15);
  EXPECT_EQ(roza_rec_find_file_count(search), 2);
  EXPECT_EQ(roza_rec_find_file_stop(search), 0);

  // The device starts to play, but refuses this account on the playback channel.
  EXPECT_EQ(roza_login_online(handle, "admin", "wrong"), 0);
  playback = roza_rec_play_start2(handle, 1, channels, kStart, kStart + 60, 15);
  EXPECT_TRUE(playback);
  EXPECT_TRUE(device.WaitUntilNothingPlays());
  EXPECT_EQ(roza_rec_play_stop2(playback), 0);
  EXPECT_EQ(roza_close_p2phandle(handle), 0);
}

TEST(RecorderHandles, GetNoPlaybackFramesAfterClose) {
  SimulatedRecorder device;
  device.MakeClientsSearchHere();
  roza_init(&callbacks);
  UIDL_Set_LanSearchPort(base::settings().uidlSearchPort);
  std::counting_semaphore<> receivedFrames(0);
  onRecordingFrame = [&] {
    receivedFrames.release();
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  };
  int user;
  _roza_handle_s* const handle = roza_create_p2phandle(&user);
  ASSERT_EQ(roza_connect3(handle, SimulatedRecorder::kUid, "", 0), 0);
  ASSERT_EQ(roza_login(handle, "admin", "secret"), 0);
  unsigned char channel = 0;
  constexpr int kStart = SimulatedRecorder::kRecordingStart;
  auto* const playback = roza_rec_play_start2(handle, 1, &channel, kStart, kStart + 60, 15);
  ASSERT_TRUE(playback);
  receivedFrames.acquire();
  EXPECT_EQ(roza_close_p2phandle(handle), 0);
  while (receivedFrames.try_acquire()) {
  }
  EXPECT_FALSE(receivedFrames.try_acquire_for(std::chrono::milliseconds(500)));
  EXPECT_EQ(roza_rec_play_stop2(playback), 0);
  onRecordingFrame = nullptr;
}

TEST(RecorderHandles, CanCloseEachOtherInTheirCallbacks) {
  SimulatedRecorder device;
  device.MakeClientsSearchHere();
  roza_init(&callbacks);
  UIDL_Set_LanSearchPort(base::settings().uidlSearchPort);
  int user;
  _roza_handle_s* const handles[] = {roza_create_p2phandle(&user), roza_create_p2phandle(&user)};
  std::barrier bothInCallback(2);
  std::promise<int> results[2];
  onLiveVideo = [&](_roza_handle_s* handle) {
    const int self = handle == handles[1];
    bothInCallback.arrive_and_wait();
    results[self].set_value(roza_close_p2phandle(handles[1 - self]));
  };
  for (int channel = 0; channel < 2; ++channel) {
    ASSERT_EQ(roza_connect3(handles[channel], SimulatedRecorder::kUid, "", 0), 0);
    ASSERT_EQ(roza_login(handles[channel], "admin", "secret"), 0);
    ASSERT_EQ(open_stream(handles[channel], channel, 0, 1), 0);
  }
  for (std::promise<int>& result : results) {
    auto closeResult = result.get_future();
    ASSERT_EQ(closeResult.wait_for(std::chrono::seconds(30)), std::future_status::ready);
    EXPECT_EQ(closeResult.get(), 0);
  }
}

}  // namespace
