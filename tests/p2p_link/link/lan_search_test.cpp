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

void SearchOnThisMachine(const UdpPeer& links, const UdpPeer& soup) {
  base::Settings settings;
  settings.lanBroadcast = "127.0.0.1";
  settings.linkSearchPort = links.port();
  settings.soupDiscoverPort = soup.port();
  base::SetSettings(settings);
}

std::string DeviceAnswer(const char* serialNumber, const char* port) {
  return std::string("{\"sn\":\"") + serialNumber + "\",\"ip\":\"127.0.0.5\",\"udpport\":" + port +
         ",\"tcpport\":\"80\"}";
}

TEST(LanSearch, FindsSlowDevices) {
  const UdpPeer links([](const std::string&) {
    std::this_thread::sleep_for(700ms);
    return DeviceAnswer("MODEL_077", "81");
  });
  const UdpPeer soup([](const std::string&) { return ""; });
  SearchOnThisMachine(links, soup);
  const std::atomic<bool> stop = false;
  LanSearch search;
  EXPECT_EQ(search.FindDevice("77", stop).kind, LanSearchResult::kNotFound);
  LanSearchResult found = search.FindDevice("77", stop);
  for (int i = 0; i < 20 && found.kind == LanSearchResult::kNotFound; ++i)
    found = search.FindDevice("77", stop);
  EXPECT_EQ(found.kind, LanSearchResult::kDevice);
  EXPECT_EQ(base::FormatIpAddress(found.address.udpAddress()), "127.0.0.5");
  EXPECT_EQ(found.address.udpPort, 81);
  EXPECT_EQ(found.address.tcpPort, 80);
}

// A hostile host sends 1,000 forged answers before the real device answers.
TEST(LanSearch, FindsADeviceAfterManyForgedAnswers) {
  base::UdpSocket links;
  base::Settings settings;
  settings.lanBroadcast = "127.0.0.1";
  settings.linkSearchPort = links.port();
  base::SetSettings(settings);
  const std::atomic<bool> stop = false;
  LanSearch search;
  EXPECT_EQ(search.FindDevice("1", stop).kind, LanSearchResult::kNotFound);
  const auto question = links.Receive(base::Clock::now() + 10s);
  ASSERT_TRUE(question);
  for (int id = 1000; id < 2000; ++id) {
    links.Send(DeviceAnswer(("MODEL_" + std::to_string(id)).c_str(), "81"), question->from);
    if (id % 50 == 0) std::this_thread::sleep_for(2ms);
  }
  LanSearchResult found;
  for (int i = 0; i < 20 && found.kind == LanSearchResult::kNotFound; ++i) {
    links.Send(DeviceAnswer("MODEL_77", "81"), question->from);
    found = search.FindDevice("77", stop);
  }
  EXPECT_EQ(found.kind, LanSearchResult::kDevice);
}

TEST(LanSearch, LogsTimeoutsButNotCancelledSearches) {
  const UdpPeer nobody([](const std::string&) { return ""; });
  SearchOnThisMachine(nobody, nobody);
  const auto logOf = [&](const char* uid, const std::atomic<bool>& stop) {
    const LogFile log;
    EXPECT_EQ(LanSearch().FindDevice(uid, stop).kind, LanSearchResult::kNotFound);
    return log.ReadText();
  };
  EXPECT_THAT(logOf("77", false), testing::ContainsRegex("INFO .* uid:77 timeout:[0-9]+\n"));
  EXPECT_THAT(logOf("MODEL", false), testing::HasSubstr("uid=MODEL&timeout&time=500\n"));
  EXPECT_EQ(logOf("77", true), "") << "whoever waited has been closed";
}

TEST(LanSearch, ReportsEveryDevice) {
  const UdpPeer links([](const std::string&) { return DeviceAnswer("MODEL_12", "81"); });
  const UdpPeer soup([](const std::string& question) {
    return question.find("yoraid=\"34\"") == question.npos
               ? ""
               : "<SOUP><Discover yoraid=\"34\"/></SOUP>";
  });
  SearchOnThisMachine(links, soup);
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
  const UdpPeer links([count = 0](const std::string&) mutable {
    return DeviceAnswer(++count % 2 == 0 ? "MODEL_12" : "MODEL_34", "81");
  });
  const UdpPeer soup([](const std::string&) { return ""; });
  SearchOnThisMachine(links, soup);
  const iot_init_info_t client{.role = IOT_CLIENT};
  const iot_link_ops_t callbacks{};
  struct Search {
    iot_t* iot;
    std::promise<void> hasEnded;
  };
  const auto end = [](const char*, void* user) {
    auto& search = *static_cast<Search*>(user);
    IOT_Deinit(&search.iot);
    search.hasEnded.set_value();
  };
  std::vector<Search> searches(20);
  for (Search& search : searches) {
    search.iot = IOT_Init(nullptr, 0, &client, &callbacks);
    ASSERT_EQ(IOT_SearchDeviceStart(search.iot, end, &search), 0);
  }
  for (Search& search : searches) search.hasEnded.get_future().wait();
}

}  // namespace
