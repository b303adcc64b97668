// Tests that a device that stops answering delays neither the next camera nor the browser's main
// thread when the embed is destroyed.
#include <gmock/gmock.h>
#include <netinet/in.h>
#include <unistd.h>

#include "base/settings.h"
#include "page.h"
#include "test_devices/link_camera.h"
#include "test_devices/udp_peer.h"

using namespace std::chrono_literals;

namespace {

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
// Sanitizers slow the code down, so each time limit below is multiplied by this factor: the limit
// of 2 seconds becomes 40, and the limit of 0.5 seconds becomes 10.
constexpr double kSlowness = 20;
#else
constexpr double kSlowness = 1;
#endif

constexpr int kStart = 1'700'000'000;
constexpr test_devices::Recording kRecording{.start = kStart, .end = kStart + 6};

// Hides the camera's type, so that SilentDevice can pick a device by name at run time. The fixture
// deletes it through this class, which is why the destructor is virtual.
class Device {
 public:
  virtual ~Device() = default;
  virtual std::string GetAddress() const = 0;
  virtual void StopAnswering() = 0;
};

template <class Camera>
class DirectDevice : public Device {
 public:
  std::string GetAddress() const override { return "127.0.0.1:" + std::to_string(camera_.port()); }
  void StopAnswering() override { camera_.SetFaults({.sendsNothing = true}); }

 private:
  Camera camera_{{.recordings = {kRecording}}};
};

// A device that is found by its id on the local network, which is only this machine.
class LinkDevice : public Device {
 public:
  // The members are set up before this body runs, so the port of network_ is already known.
  // SilentDevice declares device_ before host_, so these settings are in place before the browser
  // starts.
  LinkDevice() {
    base::Settings settings;
    settings.lanBroadcast = "127.0.0.1";
    settings.linkSearchPort = network_.port();
    settings.linkType = 0;
    base::SetSettings(settings);
  }
  std::string GetAddress() const override { return "12345678"; }
  void StopAnswering() override { camera_.SetFaults({.sendsNothing = true}); }

 private:
  // The order of these three members matters: port_ is made from camera_, and the answer of
  // network_ reads port_. On destruction network_ goes first, so port_ outlives it.
  test_devices::LinkCamera camera_{{.recordings = {kRecording}}};
  const std::string port_ = std::to_string(camera_.port());
  // Answers any search with the same text. Its sn field ends in the id from GetAddress, and both
  // ports lead to camera_.
  test_devices::UdpPeer network_{[this](const std::string&) {
    return R"({"sn":"MODEL_12345678","ip":"127.0.0.1","max_ch":1,"udpport":)" + port_ +
           R"(,"tcpport":)" + port_ + "}";
  }};
};

// Names other than bubble and soup yield the device that is found by its id, so a new kind needs
// its own line above the last return.
std::unique_ptr<Device> MakeDevice(const std::string& kind) {
  if (kind == "bubble") return std::make_unique<DirectDevice<test_devices::BubbleCamera>>();
  if (kind == "soup") return std::make_unique<DirectDevice<test_devices::SoupCamera>>();
  return std::make_unique<LinkDevice>();
}

double SecondsSince(base::Clock::time_point start) {
  return std::chrono::duration<double>(base::Clock::now() - start).count();
}

using Case = std::tuple<const char*, const char*>;

class SilentDevice : public testing::TestWithParam<Case> {
 protected:
  // Shows the device's video. Then the device stops answering, and the page sends a request to it.
  SilentDevice() {
    host_.SendCommand(
        "connectvideo",
        {{"connstr", device_->GetAddress()}, {"verify", "admin:pw"}, {"winindex", 0}});
    // Waiting for the first frame makes sure that the connection works before the device falls
    // silent.
    conn_ = host_.WaitForEvent("OnFirstFrame").values.Get("conn").AsString();
    EXPECT_NE(conn_, "");
    device_->StopAnswering();
    host_.SendCommand(std::get<1>(GetParam()), {{"conn", conn_},
                                                {"winindex", 0},
                                                {"stream", 1},
                                                {"starttime", kStart},
                                                {"endtime", kStart + 3600},
                                                {"type", 2},
                                                {"data", "{}"}});
    // The condition is never true, so this runs the browser for the full 300 ms. That gives the
    // plug-in time to send the request and to start waiting for an answer.
    host_.RunUntil([] { return false; }, 300ms);
  }

  const std::unique_ptr<Device> device_ = MakeDevice(std::get<0>(GetParam()));
  browser::Host host_{{.size = kFourWindows}};
  std::string conn_;
};

INSTANTIATE_TEST_SUITE_P(All, SilentDevice,
                         testing::Combine(testing::Values("bubble", "soup", "link"),
                                          testing::Values("openvideo", "closevideo", "searchrecord",
                                                          "startplayback", "senddata", "ptzctrl")),
                         [](const auto& info) {
                           return std::string(std::get<0>(info.param)) + "_" +
                                  std::get<1>(info.param);
                         });

TEST_P(SilentDevice, DelaysNeitherTheNextCameraNorTheBrowser) {
  test_devices::BubbleCamera nextCamera;
  host_.TakeEvents();
  // The clock starts before the disconnect, so the limit covers both closing the silent connection
  // and showing the next camera.
  const auto start = base::Clock::now();
  host_.SendCommand("disconnect", {{"conn", conn_}});
  // The next camera must get the same id as the silent one, so the old connection has to give its
  // id back without an answer from the device.
  EXPECT_EQ(ShowLiveVideo(host_, nextCamera, 0), conn_);
  EXPECT_LT(SecondsSince(start), 2 * kSlowness);
  const auto destroyStart = base::Clock::now();
  host_.DestroyEmbed(0);
  EXPECT_LT(SecondsSince(destroyStart), 0.5 * kSlowness);
}

// The device accepts the connection but never answers. For port 10000, the plug-in uses the library
// p2p_link.
TEST(SilentConnect, EmbedIsDestroyedAtOnce) {
  const int listener = socket(AF_INET, SOCK_STREAM, 0);
  const int on = 1;
  setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(10000)};
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  ASSERT_EQ(bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
  // The kernel completes connections to a listening socket by itself. As accept is never called,
  // the plug-in can connect but gets no data.
  ASSERT_EQ(listen(listener, 8), 0);
  browser::Host host({.size = kFourWindows});
  host.SendCommand("connect", {{"connstr", "127.0.0.1:10000"}, {"verify", "admin:pw"}});
  host.RunUntil([] { return false; }, 300ms);
  const auto start = base::Clock::now();
  host.DestroyEmbed(0);
  EXPECT_LT(SecondsSince(start), 0.5 * kSlowness);
  close(listener);
}

}  // namespace
