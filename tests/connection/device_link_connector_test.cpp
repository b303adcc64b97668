// Tests the connector for the library device_link, while other connectors and an application use
// the same library.
#include <gmock/gmock.h>

#include <atomic>
#include <future>
#include <thread>

#include "connection/connectors/device_link_connector.h"
#include "test_devices/camera.h"

using namespace std::chrono_literals;
using connection::RUV2OVonnector;

namespace {

class FrameCounter : public connection::DeviceEvents {
 public:
  void OnDisconnect(int) override {}
  void OnRecvFrame(const connection::DeviceFrame&) override { ++count_; }
  void OnRecvRecFrame(const connection::DeviceFrame&) override {}
  void OnVconRecv(void*, std::string_view) override {}
  void OnVconClosed(void* vcon) override { closedVcon.set_value(vcon); }
  void OnRecvAlarmMsg(const connection::AlarmPicture&, size_t) override {}

  std::promise<void*> closedVcon;

  int CountInHalfASecond() const {
    const int before = count_;
    std::this_thread::sleep_for(500ms);
    return count_ - before;
  }

 private:
  std::atomic<int> count_ = 0;
};

void ConnectAndOpenChannel(RUV2OVonnector& connector, const test_devices::SimulatedCamera& camera) {
  ASSERT_EQ(connector.connect3("", "127.0.0.1", camera.port()), 0);
  ASSERT_EQ(connector.loginP2P("admin", "pw"), 0);
  ASSERT_EQ(connector.openChannel(0, 0, true), 0);
}

TEST(DeviceLinkConnector, CancelDoesntAffectOtherConnectors) {
  test_devices::BubbleCamera camera;
  auto cancelled = std::make_unique<RUV2OVonnector>(std::make_shared<FrameCounter>());
  cancelled->Cancel();
  const auto frames = std::make_shared<FrameCounter>();
  RUV2OVonnector connector(frames);
  ConnectAndOpenChannel(connector, camera);
  EXPECT_GT(frames->CountInHalfASecond(), 5);
  cancelled.reset();
  EXPECT_GT(frames->CountInHalfASecond(), 5);
}

std::atomic<int> applicationFrames = 0;

TEST(DeviceLinkConnector, ApplicationReceivesNoFramesOfThePlugin) {
  P2PCallBack callbacks{};
  callbacks.OnRecvFrameEx = [](P2PHandle, unsigned short, void*, int, unsigned long long, unsigned,
                               unsigned, unsigned, unsigned, unsigned,
                               char*) { ++applicationFrames; };
  ASSERT_EQ(ke_p2p_init(&callbacks), 0);
  test_devices::BubbleCamera camera;
  const auto frames = std::make_shared<FrameCounter>();
  RUV2OVonnector connector(frames);
  ConnectAndOpenChannel(connector, camera);
  EXPECT_GT(frames->CountInHalfASecond(), 5);
  EXPECT_EQ(applicationFrames, 0);
  ke_p2p_exit();  // closes the application's connections, but not those of the plug-in
  EXPECT_GT(frames->CountInHalfASecond(), 5);
}

TEST(DeviceLinkConnector, ReportsADataChannelThatTheDeviceHasClosed) {
  test_devices::BubbleCamera camera({.dataAnswer = "{\"half"});
  camera.SetFaults({.closesDataChannel = true});
  const auto events = std::make_shared<FrameCounter>();
  RUV2OVonnector connector(events);
  ConnectAndOpenChannel(connector, camera);
  void* const vcon = connector.vconCreate("RemoteSetup");
  EXPECT_EQ(connector.vconSend(vcon, "{\"ask\":1}"), 0);
  auto closed = events->closedVcon.get_future();
  ASSERT_EQ(closed.wait_for(60s), std::future_status::ready);
  EXPECT_EQ(closed.get(), vcon);
}

// If the device doesn't answer, the search ends after a timeout of 20 seconds. It must not return
// nullopt then. Otherwise, the page wouldn't be told that the search has ended.
TEST(DeviceLinkConnector, SearchEndsWhenTheDeviceDoesntAnswer) {
  test_devices::SoupCamera camera;
  RUV2OVonnector connector(std::make_shared<FrameCounter>());
  ASSERT_EQ(connector.connect3("", "127.0.0.1", camera.port()), 0);
  ASSERT_EQ(connector.loginP2P("admin", "pw"), 0);
  camera.SetFaults({.sendsNothing = true});
  EXPECT_TRUE(connector.findFiles(0, 1'700'000'000, 1'700'020'000,
                                  [](const connection::Recording&) { ADD_FAILURE(); }));
}

// A cancelled search ends immediately, without waiting for the device's answer.
TEST(DeviceLinkConnector, CancelEndsASearch) {
  test_devices::SoupCamera camera;
  RUV2OVonnector connector(std::make_shared<FrameCounter>());
  ASSERT_EQ(connector.connect3("", "127.0.0.1", camera.port()), 0);
  ASSERT_EQ(connector.loginP2P("admin", "pw"), 0);
  camera.SetFaults({.sendsNothing = true});
  std::thread cancelThread([&] {
    std::this_thread::sleep_for(200ms);
    const auto start = base::Clock::now();
    connector.Cancel();
    EXPECT_LT(base::Clock::now() - start, 100ms);
  });
  const auto start = base::Clock::now();
  connector.findFiles(0, 1'700'000'000, 1'700'020'000,
                      [](const connection::Recording&) { ADD_FAILURE(); });
  EXPECT_LT(base::Clock::now() - start, 5s);
  cancelThread.join();
}

}  // namespace
