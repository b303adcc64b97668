// Tests the search for devices on the local network.
#include <gtest/gtest.h>

#include <thread>

#include "base/clock.h"
#include "base/settings.h"
#include "test_devices/uidl_device.h"
#include "uidl.h"
#include "uidl/api/module.h"

namespace {

using test_devices::UidlDevice;

TEST(DeviceSearch, FindsEachDeviceOnce) {
  UidlDevice device;
  device.MakeClientsSearchHere();
  UIDL_LanSearchResult found[2]{};
  EXPECT_EQ(UIDL_Search_Device_Start(5000, 0), -12);
  // The port may be set before the library is initialised.
  base::Settings settings = base::settings();
  settings.uidlSearchPort = 1;
  base::SetSettings(settings);
  EXPECT_EQ(UIDL_Set_LanSearchPort(device.port()), 0);
  EXPECT_EQ(UIDL_Initialize2(0), 0);
  EXPECT_EQ(UIDL_Search_Device_Result(found, 2, 0), -56);
  ASSERT_EQ(UIDL_Search_Device_Start(0, 10), 0);  // without a time limit
  EXPECT_EQ(UIDL_Search_Device_Start(60000, 10), -57);

  const auto end = base::Clock::now() + std::chrono::seconds(20);
  int count = 0;
  while (count == 0 && base::Clock::now() < end) {
    std::this_thread::sleep_for(base::milliseconds(5));
    count = UIDL_Search_Device_Result(found, 2, 0);
  }
  ASSERT_EQ(count, 1);
  EXPECT_STREQ(found[0].uid, UidlDevice::kUid);
  EXPECT_STREQ(found[0].ip, "127.0.0.1");
  EXPECT_STREQ(found[0].device_name, UidlDevice::kName);
  EXPECT_TRUE(device.WaitForCommand(0x0603));

  EXPECT_EQ(UIDL_Search_Device_Result(found, 2, 0), 0);  // nothing new
  EXPECT_EQ(UIDL_Search_Device_Result(found, 2, 1), 1);
  EXPECT_EQ(UIDL_Search_Device_Stop(), 0);
  EXPECT_EQ(UIDL_Search_Device_Stop(), -56);
  EXPECT_EQ(UIDL_DeInitialize(), 0);
  EXPECT_EQ(UIDL_DeInitialize(), -12);
  uidl::Preferences::Get().searchPort = -1;
}

// UIDL_Lan_Search2_Ex sends only search messages that all devices answer (command 0x0601). The
// other search functions also send messages that only some of the devices answer (command 0x0603).
TEST(DeviceSearch, CanAskAllDevicesEachTime) {
  UidlDevice device;
  device.MakeClientsSearchHere();
  ASSERT_EQ(UIDL_Initialize(), 0);
  LanSearchInfo2 found[2]{};
  EXPECT_EQ(UIDL_Lan_Search2_Ex(found, 2, 200, 10), 1);
  EXPECT_STREQ(found[0].device_name, UidlDevice::kName);
  EXPECT_EQ(device.GetReceivedCommands(), std::vector{0x0601});
  EXPECT_EQ(UIDL_DeInitialize(), 0);
}

// Any host can send any number of answers.
TEST(DeviceSearch, KeepsALimitedNumberOfAnswers) {
  uidl::DeviceSearch search(nullptr, {}, {});
  uidl::Message answer(uidl::MSG_LAN_SEARCH_R, uidl::kToClient, 200);
  for (int i = 0; i < 10'010; ++i) {
    answer.SetText(16, std::to_string(i));
    search.OnMessage(answer, {});
  }
  EXPECT_EQ(search.GetFoundDevices(20'000, true).size(), 10'000u);
}

}  // namespace
