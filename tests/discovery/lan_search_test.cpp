#include "discovery/lan_search.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <net/if.h>
#include <netinet/if_ether.h>
#include <netpacket/packet.h>
#include <sys/socket.h>

#include <atomic>
#include <cstdlib>
#include <thread>
#include <vector>

#include "base/settings.h"
#include "discovery/camera_search.h"
#include "own_network.h"
#include "test_devices/udp_peer.h"

namespace {

using test_devices::UdpPeer;
using testing::HasSubstr;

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

// Creates a virtual network cable (a veth pair). This machine has the given addresses at one end.
// Returns a socket that receives everything sent through the cable.
base::Socket PlugInCable(const std::string& name, const std::vector<std::string>& addresses) {
  const std::string end = name + "_end";
  std::string plugIn = "ip link add " + name + " type veth peer name " + end;
  for (const std::string& address : addresses)
    plugIn += " && ip address add " + address + "/24 dev " + name;
  plugIn += " && ip link set " + name + " up && ip link set " + end + " up";
  if (system(plugIn.c_str()) != 0) return {};
  base::Socket socket(::socket(AF_PACKET, SOCK_DGRAM | SOCK_NONBLOCK, htons(ETH_P_IP)));
  const sockaddr_ll there{.sll_family = AF_PACKET,
                          .sll_protocol = htons(ETH_P_IP),
                          .sll_ifindex = static_cast<int>(if_nametoindex(end.c_str()))};
  bind(socket.fd(), reinterpret_cast<const sockaddr*>(&there), sizeof there);
  return socket;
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
        // Like real cameras, send the answer to the multicast group.
        base::UdpSocket().Send("HDS/1.0 200 OK\r\n" + client +
                                   "\r\nDevice-Model=X1\r\nYora-ID=other\r\nIP=127.0.0.1\r\n"
                                   "Http-Port=81\r\nChannel-Cnt=1\r\n",
                               *base::ResolveIpv4("239.255.255.250", 8002));
        return {};
      },
      8002, "239.255.255.250");

  testing::internal::CaptureStderr();
  const auto found = Search();
  const std::string log = testing::internal::GetCapturedStderr();
  EXPECT_THAT(log, HasSubstr("Got a Dvr/nvr SearchRes:["));
  EXPECT_THAT(log, HasSubstr("Got a IPC SearchRes:[X1][other][127.0.0.1]"));
  EXPECT_THAT(log, HasSubstr("DispatchRes:[MODEL:X1][CH:"));
  ASSERT_EQ(found.size(), 1u);
  EXPECT_STREQ(found[0].ip, "127.0.0.1");
  EXPECT_STREQ(found[0].model, "X1");
  // The other fields are from the first answer, which can be the recorder's or the camera's.
  const bool recorderFirst = found[0].port == 88;
  EXPECT_STREQ(found[0].id, recorderFirst ? "AB12" : "other");
  EXPECT_EQ(found[0].port, recorderFirst ? 88 : 81);
  EXPECT_EQ(found[0].channel_count, recorderFirst ? 4u : 1u);
}

TEST(LanSearch, SearchesAllNetworksOfThisMachine) {
  if (!EnterOwnNetwork()) GTEST_SKIP() << "needs a network namespace";
  const std::vector<std::string> addresses[] = {{"192.168.1.2"}, {"192.168.2.2", "10.9.0.2"}};
  const base::Socket cables[] = {PlugInCable("first", addresses[0]),
                                 PlugInCable("second", addresses[1])};
  if (!cables[0] || !cables[1]) GTEST_SKIP() << "needs network interfaces";
  Search();
  for (int i = 0; i < 2; ++i) {
    std::string sent;
    char packet[2048];
    for (ssize_t size; (size = recv(cables[i].fd(), packet, sizeof packet, 0)) > 0;)
      sent.append(packet, size);
    EXPECT_THAT(sent, HasSubstr("SEARCHDEV"));
    EXPECT_THAT(sent, HasSubstr("SEARCH * HDS/1.0"));
    for (const std::string& address : addresses[i]) {
      const in_addr from = base::ParseIpv4(address, 0)->sin_addr;
      EXPECT_THAT(sent, HasSubstr(std::string(reinterpret_cast<const char*>(&from), sizeof from)));
    }
  }
}

TEST(LanSearch, ASecondSearchAtTheSameTimeFails) {
  if (!EnterOwnNetwork()) GTEST_SKIP() << "needs a network namespace";
  std::thread first([] { EXPECT_TRUE(Search().empty()); });
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
  EXPECT_EQ(search_device(nullptr, nullptr), -1);
  first.join();
}

TEST(LanSearch, FindsHundredsOfRecorders) {
  if (!EnterOwnNetwork()) GTEST_SKIP() << "needs a network namespace";
  constexpr int kRecorders = 400;
  std::atomic<bool> isThere = false;
  std::thread crowd([&] {
    base::UdpSocket questions(9013);
    isThere = true;
    const auto question = questions.Receive(base::Clock::now() + std::chrono::seconds(5));
    ASSERT_TRUE(question);
    for (int i = 0; i < kRecorders; ++i) {
      const std::string ip =
          "127.0." + std::to_string(1 + i / 200) + "." + std::to_string(1 + i % 200);
      const base::Socket recorder(socket(AF_INET, SOCK_DGRAM, 0));
      const sockaddr_in address = *base::ResolveIpv4(ip, 0);
      bind(recorder.fd(), reinterpret_cast<const sockaddr*>(&address), sizeof address);
      // Some recorders write their address with leading zeros.
      const auto pad = [](int number) { return std::to_string(1000 + number).substr(1); };
      const std::string answer = "KEIP127.000." + pad(1 + i / 200) + "." + pad(1 + i % 200) +
                                 "&IDDEV" + std::to_string(i) + "&PORT88&HTTP80&CH4";
      sendto(recorder.fd(), answer.data(), answer.size(), 0,
             reinterpret_cast<const sockaddr*>(&question->from), sizeof question->from);
    }
  });
  while (!isThere) std::this_thread::yield();
  EXPECT_EQ(Search().size(), static_cast<size_t>(kRecorders));
  crowd.join();
}

TEST(LanSearch, ReadsAnIdThatContainsKeyNames) {
  if (!EnterOwnNetwork()) GTEST_SKIP() << "needs a network namespace";
  const UdpPeer recorder(
      [](const std::string&) { return "KEIP127.0.0.1&IDACH77PORT5&PORT88&HTTP80&CH4"; }, 9013);
  const auto found = Search();
  ASSERT_EQ(found.size(), 1u);
  EXPECT_STREQ(found[0].id, "ACH77PORT5");
  EXPECT_EQ(found[0].port, 88);
  EXPECT_EQ(found[0].channel_count, 4u);
}

TEST(LanSearch, ReadsAnAddressWithLeadingZerosAndALineBreak) {
  if (!EnterOwnNetwork()) GTEST_SKIP() << "needs a network namespace";
  const UdpPeer recorder(
      [](const std::string&) { return "IDA&PORT88&HTTP80&CH4&KEIP127.000.000.001\r\n"; }, 9013);
  const auto found = Search();
  ASSERT_EQ(found.size(), 1u);
  EXPECT_STREQ(found[0].ip, "127.0.0.1");
}

TEST(LanSearch, ASearchFromWithinTheCallbackFails) {
  if (!EnterOwnNetwork()) GTEST_SKIP() << "needs a network namespace";
  const UdpPeer recorder([](const std::string&) { return "KEIP127.0.0.1&IDA&PORT88&HTTP80&CH4"; },
                         9013);
  int inner = 0;
  search_device([](SearchDeviceResult*,
                   void* result) { *static_cast<int*>(result) = search_device(nullptr, nullptr); },
                &inner);
  EXPECT_EQ(inner, -1);
}

TEST(CameraNetwork, SendsTheNetworkSettingsToTheCamera) {
  if (!EnterOwnNetwork()) GTEST_SKIP() << "needs a network namespace";
  base::Settings settings;
  settings.cameraSetupUri = "maker.example";
  settings.cameraSetupResponse = "0123456789abcdef0123456789abcdef";
  base::SetSettings(settings);
  base::UdpSocket camera(8002);
  ASSERT_TRUE(camera.JoinMulticastGroup(*base::ParseIpv4("239.255.255.250", 8002)));
  const auto request = [&](bool dhcp, const char* ssid) {
    if (!SetupDeviceNetwork("CAM7", ssid, "secret", dhcp, "10.0.0.5", "255.0.0.0", "10.0.0.1",
                            "10.0.0.2", "10.0.0.3")) {
      return std::string("refused");
    }
    const auto datagram = camera.Receive(base::Clock::now() + std::chrono::seconds(5));
    std::string text = datagram ? datagram->data : "";
    const size_t time = text.find("KemuMobileConfigDevice") + 22;
    EXPECT_EQ(text.find("\r\n", time), time + 10);
    return text.replace(time, 10, "TIME");
  };
  const std::string head =
      "CMD * HDS/1.0\r\nCSeq:0\r\nClient-ID:KemuMobileConfigDeviceTIME\r\n"
      "Accept-Type:text/HDP\r\nAuthorization:Digest username=\"admin\",realm=\"G1\","
      "uri=\"maker.example\",nonce=\"\",response=\"0123456789abcdef0123456789abcdef\","
      "algorithm=\"MD5\"\r\nDevice-ID:CAM7\r\n";
  EXPECT_EQ(request(true, "home"),
            head +
                "Content-Length:82\r\n\r\nnetconf set -wirelessStationDhcp true "
                "-wirelessApEssId home -wirelessApPsk secret ");
  EXPECT_EQ(request(false, "home"),
            head +
                "Content-Length:172\r\n\r\nnetconf set -wirelessStationDhcp false "
                "-wirelessApEssId home -wirelessApPsk secret -ipaddr 10.0.0.5 -netmask "
                "255.0.0.0 -gateway 10.0.0.1 -fdnsip 10.0.0.2 -sdnsip 10.0.0.3\r\n");
  EXPECT_EQ(request(true, "home -x"), "refused");
}
