#include "discovery/lan_search.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "own_network.h"
#include "test_devices/udp_peer.h"

namespace {

using test_devices::UdpPeer;

std::vector<SearchDeviceResult> Search() {
  std::vector<SearchDeviceResult> found;
  EXPECT_EQ(search_device(
                [](SearchDeviceResult* device, void* user) {
                  static_cast<std::vector<SearchDeviceResult>*>(user)->push_back(*device);
                },
                &found),
            0);
  return found;
}

}  // namespace

TEST(LanSearch, FindsRecordersAndCamerasAndMergesTheirAnswers) {
  if (!EnterOwnNetwork()) GTEST_SKIP() << "needs a network namespace";
  const UdpPeer recorder(
      [](const std::string& question) {
        return question == "SEARCHDEV" ? "keip127.0.0.1&IDab12&PORT88&HTTP80&CH4" : "";
      },
      9013);
  const UdpPeer liar([](const std::string&) { return "KEIP127.0.0.2&IDliar&PORT1"; }, 9013);
  const base::UdpSocket answers;
  const UdpPeer camera(
      [&](const std::string& question) -> std::string {
        if (question.rfind("SEARCH * HDS/1.0\r\nCSeq:1\r\nClient-ID:", 0) != 0) return {};
        const size_t id = question.find("Client-ID:");
        const std::string client = question.substr(id, question.find("\r\n", id) - id);
        // Cameras answer to everyone in the group.
        base::UdpSocket().Send("HDS/1.0 200 OK\r\n" + client +
                                   "\r\nDevice-Model=X1\r\nYora-ID=other\r\nIP=127.0.0.1\r\n"
                                   "Http-Port=81\r\nChannel-Cnt=1\r\n",
                               *base::ResolveIpv4("239.255.255.250", 8002));
        return {};
      },
      8002, "239.255.255.250");

  const auto found = Search();
  ASSERT_EQ(found.size(), 1u);
  EXPECT_STREQ(found[0].ip, "127.0.0.1");
  EXPECT_STREQ(found[0].model, "X1");
  // The rest is as the first answer said, whichever that was.
  const bool recorderFirst = found[0].port == 88;
  EXPECT_STREQ(found[0].id, recorderFirst ? "AB12" : "other");
  EXPECT_EQ(found[0].port, recorderFirst ? 88 : 81);
  EXPECT_EQ(found[0].channel_count, recorderFirst ? 4u : 1u);
}

TEST(LanSearch, OnlyOneRunsAtATime) {
  if (!EnterOwnNetwork()) GTEST_SKIP() << "needs a network namespace";
  std::thread first([] { EXPECT_TRUE(Search().empty()); });
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
  EXPECT_EQ(search_device(nullptr, nullptr), -1);
  first.join();
}
