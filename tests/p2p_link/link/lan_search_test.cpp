// Tests the search for devices on the local network, which is simulated on this machine.
#include "p2p_link/link/lan_search.h"

#include <gmock/gmock.h>

#include <future>

#include "base/settings.h"
#include "iot.h"
#include "log_file.h"
#include "test_devices/camera.h"
#include "test_devices/udp_peer.h"

namespace {

using namespace std::chrono_literals;
using p2p_link::LanSearch;
using p2p_link::LanSearchResult;
using test_devices::UdpPeer;

void SearchOnThisMachine(const UdpPeer& linkDevice, const UdpPeer& soupDevice) {
  base::Settings settings;
  settings.lanBroadcast = "127.0.0.1";
  settings.linkSearchPort = linkDevice.port();
  settings.soupDiscoverPort = soupDevice.port();
  base::SetSettings(settings);
}

std::string DeviceAnswer(const char* serialNumber, const char* port) {
  return std::string("{\"sn\":\"") + serialNumber + "\",\"ip\":\"127.0.0.5\",\"udpport\":" + port +
         ",\"tcpport\":\"80\"}";
}

TEST(LanSearch, FindsSlowDevices) {
  const UdpPeer linkDevice([](const std::string&) {
    std::this_thread::sleep_for(700ms);
    return DeviceAnswer("MODEL_077", "81");
  });
  const UdpPeer soupDevice([](const std::string&) { return ""; });
  SearchOnThisMachine(linkDevice, soupDevice);
  const std::atomic<bool> stop = false;
  LanSearch search;
  EXPECT_EQ(search.FindDevice("77", stop).kind, LanSearchResult::kNotFound);
  LanSearchResult result = search.FindDevice("77", stop);
  for (int i = 0; i < 20 && result.kind == LanSearchResult::kNotFound; ++i)
    result = search.FindDevice("77", stop);
  EXPECT_EQ(result.kind, LanSearchResult::kDevice);
  EXPECT_EQ(base::FormatIpAddress(result.address.udpAddress()), "127.0.0.5");
  EXPECT_EQ(result.address.udpPort, 81);
  EXPECT_EQ(result.address.tcpPort, 80);
}

// A hostile host sends 1,000 forged answers before the real device answers.
TEST(LanSearch, FindsADeviceAfterManyForgedAnswers) {
  base::UdpSocket device;
  base::Settings settings;
  settings.lanBroadcast = "127.0.0.1";
  settings.linkSearchPort = device.port();
  base::SetSettings(settings);
  const std::atomic<bool> stop = false;
  LanSearch search;
  EXPECT_EQ(search.FindDevice("1", stop).kind, LanSearchResult::kNotFound);
  const auto request = device.Receive(base::Clock::now() + 10s);
  ASSERT_TRUE(request);
  for (int id = 1000; id < 2000; ++id) {
    device.Send(DeviceAnswer(("MODEL_" + std::to_string(id)).c_str(), "81"), request->from);
    if (id % 50 == 0) std::this_thread::sleep_for(2ms);
  }
  LanSearchResult result;
  for (int i = 0; i < 20 && result.kind == LanSearchResult::kNotFound; ++i) {
    device.Send(DeviceAnswer("MODEL_77", "81"), request->from);
    result = search.FindDevice("77", stop);
  }
  EXPECT_EQ(result.kind, LanSearchResult::kDevice);
}

TEST(LanSearch, LogsTimeoutsButNotCancelledSearches) {
  const UdpPeer silentPeer([](const std::string&) { return ""; });
  SearchOnThisMachine(silentPeer, silentPeer);
  const auto searchAndReadLog = [&](const char* uid, const std::atomic<bool>& stop) {
    const LogFile log;
    EXPECT_EQ(LanSearch().FindDevice(uid, stop).kind, LanSearchResult::kNotFound);
    return log.ReadText();
  };
  EXPECT_THAT(searchAndReadLog("77", false),
              testing::ContainsRegex("INFO .* uid:77 timeout:[0-9]+\n"));
  EXPECT_THAT(searchAndReadLog("MODEL", false), testing::HasSubstr("uid=MODEL&timeout&time=500\n"));
  EXPECT_EQ(searchAndReadLog("77", true), "") << "the search was cancelled";
}

TEST(LanSearch, ReportsEveryDevice) {
  const UdpPeer linkDevice([](const std::string&) { return DeviceAnswer("MODEL_12", "81"); });
  const UdpPeer soupDevice([](const std::string& request) {
    return request.find("yoraid=\"34\"") == request.npos ? ""
                                                         : "<SOUP><Discover yoraid=\"34\"/></SOUP>";
  });
  SearchOnThisMachine(linkDevice, soupDevice);
  const std::atomic<bool> stop = false;
  test_devices::RequestLog reports;
  LanSearch search;
  EXPECT_EQ(search.FindDevice("34", stop).kind, LanSearchResult::kSoupDevice);
  EXPECT_TRUE(search.StartReportingDevices([&](const std::string& uid) { reports.Add(uid); }));
  EXPECT_FALSE(search.StartReportingDevices([](const std::string&) {}));
  EXPECT_TRUE(reports.WaitForRequest("12", 2, 20s));
  EXPECT_TRUE(reports.WaitForRequest("34", 2, 20s));
  search.StopReportingDevices();
  EXPECT_TRUE(
      search.StartReportingDevices([&](const std::string&) { search.StopReportingDevices(); }));
}

TEST(LanSearch, ApplicationsMayCallDeinitInTheSearchCallback) {
  const UdpPeer linkDevices([count = 0](const std::string&) mutable {
    return DeviceAnswer(++count % 2 == 0 ? "MODEL_12" : "MODEL_34", "81");
  });
  const UdpPeer soupDevice([](const std::string&) { return ""; });
  SearchOnThisMachine(linkDevices, soupDevice);
  const iot_init_info_t client{.role = IOT_CLIENT};
  const iot_link_ops_t callbacks{};
  struct Search {
    iot_t* iot;
    std::promise<void> hasEnded;
  };
  const auto callDeinit = [](const char*, void* user) {
    auto& search = *static_cast<Search*>(user);
    IOT_Deinit(&search.iot);
    search.hasEnded.set_value();
  };
  std::vector<Search> searches(20);
  for (Search& search : searches) {
    search.iot = IOT_Init(nullptr, 0, &client, &callbacks);
    ASSERT_EQ(IOT_SearchDeviceStart(search.iot, callDeinit, &search), 0);
  }
  for (Search& search : searches) search.hasEnded.get_future().wait();
}

}  // namespace
