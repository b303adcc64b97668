/*
 * Runs search_device inside a private network, where small UDP servers play the recorders and
 * cameras, and compares the reported devices with their answers. The tests first call
 * EnterOwnNetwork and skip if it fails, so that broadcasts don't leave the machine and every
 * 127.x.x.x address can act as a device. Recorders answer SEARCHDEV on port 9013, while cameras
 * listen on port 8002 in the multicast group 239.255.255.250. Search collects the results through
 * the callback, and PlugInCable makes the sent packets readable. The last test plays a camera
 * itself to read the datagram that SetupDeviceNetwork sends.
 */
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

// Runs one complete search and returns the devices in the order in which they were reported. The
// check for 0 is in here, so a search that fails also fails tests that ignore the returned list.
std::vector<SearchDeviceResult> Search() {
  std::vector<SearchDeviceResult> found;
  EXPECT_EQ(search_device(
                [](SearchDeviceResult* device, void* user) {
                  // The callback is a plain function pointer that can't capture anything, so the
                  // vector arrives through the user pointer. The device is copied, because nothing
                  // here says how long the pointer stays valid.
                  static_cast<std::vector<SearchDeviceResult>*>(user)->push_back(*device);
                },
                &found),
            0);
  return found;
}

// Creates a virtual network cable (a veth pair). This machine has the given addresses at one end.
// Returns a socket that receives everything sent through the cable.
base::Socket PlugInCable(const std::string& name, const std::vector<std::string>& addresses) {
  // Linux limits interface names to 15 characters, so the name may have at most 11 characters
  // before this suffix.
  const std::string otherEnd = name + "_end";
  std::string command = "ip link add " + name + " type veth peer name " + otherEnd;
  // The commands are joined with &&, so the first failure stops the rest and makes the exit status
  // nonzero.
  for (const std::string& address : addresses)
    command += " && ip address add " + address + "/24 dev " + name;
  // Both ends must be up, because a veth interface has no carrier while its other end is down.
  command += " && ip link set " + name + " up && ip link set " + otherEnd + " up";
  // The empty socket tests as false, by which the caller notices that the cable doesn't exist.
  if (system(command.c_str()) != 0) return {};
  // With SOCK_DGRAM the link header is removed, so received data begins with the IP header, which
  // contains the sender's address. SOCK_NONBLOCK lets a reader stop when no more packets are
  // queued.
  base::Socket socket(::socket(AF_PACKET, SOCK_DGRAM | SOCK_NONBLOCK, htons(ETH_P_IP)));
  const sockaddr_ll otherEndAddress{
      .sll_family = AF_PACKET,
      .sll_protocol = htons(ETH_P_IP),
      .sll_ifindex = static_cast<int>(if_nametoindex(otherEnd.c_str()))};
  // Without this bind the socket would receive the IPv4 packets of all interfaces, and a test
  // couldn't tell two cables apart.
  bind(socket.fd(), reinterpret_cast<const sockaddr*>(&otherEndAddress), sizeof otherEndAddress);
  return socket;
}

}  // namespace

TEST(LanSearch, FindsRecordersAndCamerasAndMergesTheirAnswers) {
  if (!EnterOwnNetwork()) GTEST_SKIP() << "needs a network namespace";
  // The lower-case "keip" and "ab12" check that the case of an answer doesn't matter and that the
  // ID is returned as AB12.
  const UdpPeer recorder(
      [](const std::string& request) {
        return request == "SEARCHDEV" ? "keip127.0.0.1&IDab12&PORT88&HTTP80&CH4" : "";
      },
      9013);
  // This answer names 127.0.0.2. Since exactly one device with another address is expected below,
  // it must not become a result.
  const UdpPeer spoofer([](const std::string&) { return "KEIP127.0.0.2&IDliar&PORT1"; }, 9013);
  const UdpPeer camera(
      [&](const std::string& request) -> std::string {
        // Searching backwards from position 0 can match only at the very beginning, so this is a
        // test for a prefix.
        if (request.rfind("SEARCH * HDS/1.0\r\nCSeq:1\r\nClient-ID:", 0) != 0) return {};
        // Cuts out the whole Client-ID line without its line break, so that the answer carries the
        // ID of this request.
        const size_t begin = request.find("Client-ID:");
        const std::string clientId = request.substr(begin, request.find("\r\n", begin) - begin);
        // Like real cameras, send the answer to the multicast group.
        base::UdpSocket().Send("HDS/1.0 200 OK\r\n" + clientId +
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
  const bool isRecorderFirst = found[0].port == 88;
  // The recorder's answer gives AB12, port 88 and 4 channels, the camera's gives other, port 81
  // and 1 channel. A mixture of the two would fail.
  EXPECT_STREQ(found[0].id, isRecorderFirst ? "AB12" : "other");
  EXPECT_EQ(found[0].port, isRecorderFirst ? 88 : 81);
  EXPECT_EQ(found[0].channel_count, isRecorderFirst ? 4u : 1u);
}

TEST(LanSearch, SearchesAllNetworksOfThisMachine) {
  if (!EnterOwnNetwork()) GTEST_SKIP() << "needs a network namespace";
  // The second cable has two addresses in different networks, so a search that uses only one
  // address per interface would fail.
  const std::vector<std::string> addresses[] = {{"192.168.1.2"}, {"192.168.2.2", "10.9.0.2"}};
  // The cables and their sockets must exist before the search, because a packet socket doesn't get
  // packets that were sent earlier.
  const base::Socket cables[] = {PlugInCable("first", addresses[0]),
                                 PlugInCable("second", addresses[1])};
  if (!cables[0] || !cables[1]) GTEST_SKIP() << "needs network interfaces";
  Search();
  for (int i = 0; i < 2; ++i) {
    std::string sent;
    char packet[2048];
    // Joins the packets into one string. When the queue is empty, the non-blocking recv returns -1
    // and the loop ends.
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

// A second call must return -1 at once or after a while, but without disturbing the first search,
// which still has to succeed and find nothing.
TEST(LanSearch, ASecondSearchAtTheSameTimeFails) {
  if (!EnterOwnNetwork()) GTEST_SKIP() << "needs a network namespace";
  std::thread firstSearch([] { EXPECT_TRUE(Search().empty()); });
  // Gives the other thread time to get into its search. The test relies on that search still
  // running after 300 ms.
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
  EXPECT_EQ(search_device(nullptr, nullptr), -1);
  firstSearch.join();
}

// The answers come in one burst from 400 addresses. The search must not lose any of them or merge
// different addresses.
TEST(LanSearch, FindsHundredsOfRecorders) {
  if (!EnterOwnNetwork()) GTEST_SKIP() << "needs a network namespace";
  constexpr int kRecorderCount = 400;
  // The main thread waits for this flag before it searches, because a request sent before the
  // socket is bound would be lost.
  std::atomic<bool> isListening = false;
  std::thread recorderThread([&] {
    base::UdpSocket listener(9013);
    isListening = true;
    const auto request = listener.Receive(base::Clock::now() + std::chrono::seconds(5));
    // A failed ASSERT leaves only this lambda. The test then goes on and also fails at the number
    // of devices.
    ASSERT_TRUE(request);
    for (int i = 0; i < kRecorderCount; ++i) {
      const std::string ip =
          "127.0." + std::to_string(1 + i / 200) + "." + std::to_string(1 + i % 200);
      // Each recorder gets its own socket, bound to its own address, so that the answer comes from
      // the address that it names.
      const base::Socket recorder(socket(AF_INET, SOCK_DGRAM, 0));
      const sockaddr_in address = *base::ResolveIpv4(ip, 0);
      bind(recorder.fd(), reinterpret_cast<const sockaddr*>(&address), sizeof address);
      // Some recorders write their address with leading zeros.
      const auto pad = [](int number) { return std::to_string(1000 + number).substr(1); };
      // The padding adds 1000 and drops the first digit, so 7 becomes 1007 and then "007". The
      // first answer therefore starts with KEIP127.000.001.001.
      const std::string answer = "KEIP127.000." + pad(1 + i / 200) + "." + pad(1 + i % 200) +
                                 "&IDDEV" + std::to_string(i) + "&PORT88&HTTP80&CH4";
      sendto(recorder.fd(), answer.data(), answer.size(), 0,
             reinterpret_cast<const sockaddr*>(&request->from), sizeof request->from);
    }
  });
  while (!isListening) std::this_thread::yield();
  EXPECT_EQ(Search().size(), static_cast<size_t>(kRecorderCount));
  recorderThread.join();
}

// The ID contains CH77 and PORT5. A parser that looks for keys anywhere in the text would read 77
// channels or port 5 instead of 4 and 88.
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

// The address is the last entry here, so the line break follows it directly and must not become
// part of it.
TEST(LanSearch, ReadsAnAddressWithLeadingZerosAndALineBreak) {
  if (!EnterOwnNetwork()) GTEST_SKIP() << "needs a network namespace";
  const UdpPeer recorder(
      [](const std::string&) { return "IDA&PORT88&HTTP80&CH4&KEIP127.000.000.001\r\n"; }, 9013);
  const auto found = Search();
  ASSERT_EQ(found.size(), 1u);
  EXPECT_STREQ(found[0].ip, "127.0.0.1");
}

// The callback runs while the search is still in progress. The inner call must fail instead of
// waiting for the outer search, which can't end before its callback returns.
TEST(LanSearch, ASearchFromWithinTheCallbackFails) {
  if (!EnterOwnNetwork()) GTEST_SKIP() << "needs a network namespace";
  const UdpPeer recorder([](const std::string&) { return "KEIP127.0.0.1&IDA&PORT88&HTTP80&CH4"; },
                         9013);
  // Starts with a value other than -1, so the test also fails if the callback isn't called.
  int innerResult = 0;
  search_device([](SearchDeviceResult*,
                   void* result) { *static_cast<int*>(result) = search_device(nullptr, nullptr); },
                &innerResult);
  EXPECT_EQ(innerResult, -1);
}

TEST(CameraNetwork, SendsTheNetworkSettingsToTheCamera) {
  if (!EnterOwnNetwork()) GTEST_SKIP() << "needs a network namespace";
  base::Settings settings;
  settings.cameraSetupUri = "maker.example";
  settings.cameraSetupResponse = "0123456789abcdef0123456789abcdef";
  base::SetSettings(settings);
  base::UdpSocket camera(8002);
  // The socket must be in the group before the first request, because a multicast datagram isn't
  // kept for later members.
  ASSERT_TRUE(camera.JoinMulticastGroup(*base::ParseIpv4("239.255.255.250", 8002)));
  // Sends the settings and returns the datagram that the camera got, or "refused" if
  // SetupDeviceNetwork returned false. The changing part of the Client-ID is replaced so that the
  // text can be compared as a whole.
  const auto captureRequest = [&](bool dhcp, const char* ssid) {
    if (!SetupDeviceNetwork("CAM7", ssid, "secret", dhcp, "10.0.0.5", "255.0.0.0", "10.0.0.1",
                            "10.0.0.2", "10.0.0.3")) {
      return std::string("refused");
    }
    const auto datagram = camera.Receive(base::Clock::now() + std::chrono::seconds(5));
    std::string text = datagram ? datagram->data : "";
    // The prefix has 22 characters, so this is the position right after it. Ten more characters
    // must follow before the line break.
    const size_t timeBegin = text.find("KemuMobileConfigDevice") + 22;
    EXPECT_EQ(text.find("\r\n", timeBegin), timeBegin + 10);
    return text.replace(timeBegin, 10, "TIME");
  };
  const std::string headers =
      "CMD * HDS/1.0\r\nCSeq:0\r\nClient-ID:KemuMobileConfigDeviceTIME\r\n"
      "Accept-Type:text/HDP\r\nAuthorization:Digest username=\"admin\",realm=\"G1\","
      "uri=\"maker.example\",nonce=\"\",response=\"0123456789abcdef0123456789abcdef\","
      "algorithm=\"MD5\"\r\nDevice-ID:CAM7\r\n";
  // The length of 82 includes the space at the end of the body. With DHCP no addresses are sent,
  // although the call passes them.
  EXPECT_EQ(captureRequest(true, "home"),
            headers +
                "Content-Length:82\r\n\r\nnetconf set -wirelessStationDhcp true "
                "-wirelessApEssId home -wirelessApPsk secret ");
  // The fixed addresses and the final line break, which counts as two bytes, bring the body to 172
  // bytes.
  EXPECT_EQ(captureRequest(false, "home"),
            headers +
                "Content-Length:172\r\n\r\nnetconf set -wirelessStationDhcp false "
                "-wirelessApEssId home -wirelessApPsk secret -ipaddr 10.0.0.5 -netmask "
                "255.0.0.0 -gateway 10.0.0.1 -fdnsip 10.0.0.2 -sdnsip 10.0.0.3\r\n");
  // Spaces separate the options of the command, so this network name would be read as "home" and a
  // further option. It has to be refused.
  EXPECT_EQ(captureRequest(true, "home -x"), "refused");
}
