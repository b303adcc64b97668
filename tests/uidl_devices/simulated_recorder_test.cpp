// Tests the connection manager with a simulated recorder: connects to it, shows live video, and
// searches and plays recordings.
#include <gmock/gmock.h>

#include <future>
#include <stdexcept>

#include "connection/manager.h"
#include "connection_test_support/event_log.h"
#include "roza.h"
#include "simulated_recorder.h"

namespace {

using testing::IsSupersetOf;

// The callback captures nothing, so it reaches the promise through this global.
std::promise<unsigned> online;

class Recorder : public testing::Test {
 protected:
  Recorder() {
    device_.MakeClientsSearchHere();
    // Each test needs a new promise, as a value can be set only once. It is replaced before the
    // login, which leads to the report.
    online = {};
    initCallBack([](char*, unsigned status, unsigned channels, int) {
      if (status == 1) online.set_value(channels);
    });
    _roza_device_login_s login{"", "admin", "secret"};
    std::copy_n(SimulatedRecorder::kUid, sizeof SimulatedRecorder::kUid, login.uid);
    EXPECT_EQ(roza_online(&login), 0);
    std::future<unsigned> channels = online.get_future();
    if (channels.wait_for(std::chrono::seconds(60)) != std::future_status::ready) {
      // ASSERT_TRUE can't be used in a constructor, and without a device the test body would go on
      // for nothing. The exception makes the test fail here.
      throw std::runtime_error("the device isn't online");
    }
    EXPECT_EQ(channels.get(), unsigned{SimulatedRecorder::kChannels});
    EXPECT_EQ(roza_login_online(&login), SimulatedRecorder::kChannels);
  }

  SimulatedRecorder device_;
  EventLog events_;
  // Ignores the library that the manager asks for, so every connection goes through kUidlDevices.
  ConnectManager2 manager_{events_, {.makeConnector = [](connection::DeviceLibrary, auto events) {
                             return connection::MakeConnector(
                                 connection::DeviceLibrary::kUidlDevices, std::move(events));
                           }}};
  const long conn_ = manager_.CreateConnector();
};

TEST_F(Recorder, ShowsItsChannelsAndItsRecordings) {
  manager_.Connect(SimulatedRecorder::kUid, "admin:secret", conn_);
  manager_.OpenChannel(1, 0, 5, conn_);
  ASSERT_TRUE(events_.WaitForPictures(25));
  EXPECT_THAT(device_.RequestTypes(), IsSupersetOf({0x05B6u, 0x01FFu, 0x0300u}));
  EXPECT_EQ(events_.ShownPictures()[0].window, 5);
  EXPECT_EQ(events_.ShownPictures()[0].frameNumber, 0) << "waited for another key frame";

  manager_.SearchRec(SimulatedRecorder::kRecordingStart, SimulatedRecorder::kRecordingStart + 3600,
                     0, conn_);
  ASSERT_TRUE(events_.WaitFor("recordings end"));
  // The end is 6399 seconds after the start: from 22:13:20 to 23:59:59, the last second of that
  // day.
  EXPECT_TRUE(events_.WaitFor("recording 1700000000 to 1700006399 type 2"));

  const size_t before = events_.ShownPictures().size();
  manager_.StartPlayback(SimulatedRecorder::kRecordingStart,
                         SimulatedRecorder::kRecordingStart + 60, 0, 2, conn_);
  // Live pictures are in the same list, so the target is a total: with 30 before, it waits for 70.
  EXPECT_TRUE(events_.WaitForPictures(before + 40));
  manager_.StopPlayback(conn_);
  EXPECT_TRUE(events_.WaitFor("status 14 code 0 window 2"));

  EXPECT_EQ(roza_get_channel_number(SimulatedRecorder::kUid, "admin", "secret"),
            SimulatedRecorder::kChannels);
  // A wrong password must fail even though the device has already accepted the right one.
  EXPECT_EQ(roza_get_channel_number(SimulatedRecorder::kUid, "admin", "wrong"), -1);
}

}  // namespace
