// Tests with cameras that use the bubble protocol a little differently from the usual simulated
// camera.
#include <dirent.h>
#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <fstream>
#include <thread>

#include "application.h"
#include "device_link/bubble/motion_poller.h"
#include "test_devices/bubble_session.h"
#include "test_devices/camera.h"
#include "test_devices/tcp_server.h"

namespace device_link {
namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;
using test_devices::BubbleCamera;

std::string GetStreamCodec(Application& application, P2PHandle device, int stream) {
  application.DiscardFrames();
  EXPECT_EQ(ke_p2p_open_channel(device, 0, stream, 1), 0);
  std::string codec = "no picture";
  for (const auto& frame : application.TakeFrames(10)) {
    if (frame.type != 0) codec = frame.codec;
  }
  ke_p2p_open_channel(device, 0, stream, 0);
  return codec;
}

// Interrupts all threads with this name by a signal, whose handler does nothing.
void InterruptThreads(const std::string& name) {
  struct sigaction action {};
  action.sa_handler = [](int) {};
  sigaction(SIGUSR1, &action, nullptr);
  DIR* tasks = opendir("/proc/self/task");
  while (const dirent* task = readdir(tasks)) {
    std::ifstream file(std::string("/proc/self/task/") + task->d_name + "/comm");
    std::string threadName;
    if (std::getline(file, threadName) && threadName == name) {
      syscall(SYS_tgkill, getpid(), std::atoi(task->d_name), SIGUSR1);
    }
  }
  closedir(tasks);
}

// Counts the HTTP requests, and answers each of them with a response that has no Content-Length.
class AnswerWithoutLength final : public test_devices::Session {
 public:
  AnswerWithoutLength(test_devices::Link& link, std::atomic<int>& requests)
      : Session(link), requests_(requests) {}

 private:
  size_t ConsumeMessage(std::string_view received) override {
    ++requests_;
    link_.Send("HTTP/1.1 200 OK\r\n\r\ntrue");
    return received.size();
  }

  std::atomic<int>& requests_;
};

class SilentSession final : public test_devices::Session {
 public:
  explicit SilentSession(test_devices::Link& link) : Session(link) {}

 private:
  size_t ConsumeMessage(std::string_view received) override { return received.size(); }
};

}  // namespace

// The application requests the second stream. The camera has only one stream and sends that one,
// which is H.265.
TEST(BubbleCameras, AStreamThatIsntListedHasTheCodecOfTheFirstStream) {
  const auto clip = test_devices::MakeClip(test_support::PaintTestPicture,
                                           {.codec = test_support::VideoCodec::kHevc});
  const BubbleCamera camera({.channels = {{clip}}, .liveSpeed = 10});
  Application application;
  const Connection connection;
  ASSERT_EQ(ke_p2p_connect3(connection, "", "127.0.0.1", camera.port()), 0);
  ASSERT_EQ(ke_p2p_login(connection, "admin", "pw"), 0);
  EXPECT_EQ(GetStreamCodec(application, connection, 0), "H265");
  EXPECT_EQ(GetStreamCodec(application, connection, 1), "H265");
}

TEST(BubbleCameras, AShortStreamListIsCompleteWhenItsRootElementEnds) {
  const BubbleCamera camera(
      {.liveSpeed = 10,
       .streamReply =
           "HTTP/1.1 200 OK\r\nContent-Type: text/xml\r\n\r\n<bubble version=\"1.1\">"
           "<vin0 stream=\"1\"><stream0 name=\"main.265\" size=\"320x240\"/></vin0></bubble>"});
  Application application;
  const Connection connection;
  const auto start = base::Clock::now();
  ASSERT_EQ(ke_p2p_connect3(connection, "", "127.0.0.1", camera.port()), 0);
  EXPECT_LT(base::Clock::now() - start, seconds(3));
  ASSERT_EQ(ke_p2p_login(connection, "admin", "pw"), 0);
  EXPECT_EQ(GetStreamCodec(application, connection, 0), "H265");
}

// This test takes ten seconds, until the request on the second connection times out.
TEST(BubbleCameras, ADeviceWithOneConnectionIsAskedForItsStreamsOnlyOnce) {
  test_devices::CameraState state{{.liveSpeed = 10}};
  int linkCount = 0;
  test_devices::TcpServer camera(
      0, [&](test_devices::Link& link) -> std::unique_ptr<test_devices::Session> {
        if (++linkCount > 1) return std::make_unique<SilentSession>(link);
        return std::make_unique<test_devices::BubbleSession>(state, link);
      });
  Application application;
  const Connection connection;
  ASSERT_EQ(ke_p2p_connect3(connection, "", "127.0.0.1", camera.port()), 0);
  ASSERT_EQ(ke_p2p_login(connection, "admin", "pw"), 0);
  EXPECT_EQ(ke_p2p_open_channel(connection, 0, 0, 1), 0);
  const auto start = base::Clock::now();
  EXPECT_EQ(GetStreamCodec(application, connection, 1), "H264");
  EXPECT_LT(base::Clock::now() - start, seconds(5));
}

// Some devices cut off the list after 1,024 bytes.
TEST(BubbleCameras, ACutOffStreamListIsAccepted) {
  constexpr int kStart = 1'700'000'000;
  std::string reply =
      "HTTP/1.1 200 OK\r\nContent-Type: text/xml\r\n\r\n<bubble version=\"1.1\">"
      "<vin0 stream=\"1\"><stream0 name=\"main.265\" size=\"320x240\"/>";
  while (reply.size() < 1024) reply += "<other/>";
  reply.resize(1024);
  const BubbleCamera camera({.recordings = {{.start = kStart, .end = kStart + 60}},
                             .liveSpeed = 10,
                             .streamReply = reply});
  Application application;
  const Connection connection;
  const auto start = base::Clock::now();
  ASSERT_EQ(ke_p2p_connect3(connection, "", "127.0.0.1", camera.port()), 0);
  EXPECT_LT(base::Clock::now() - start, seconds(3));
  ASSERT_EQ(ke_p2p_login(connection, "admin", "pw"), 0);
  EXPECT_EQ(GetStreamCodec(application, connection, 0), "H265");
  char channel = 0;
  const auto ignore = [](void*, int, int, int, int, const char*, int, int, int, int,
                         unsigned long long, unsigned int, void*) {};
  EXPECT_TRUE(
      ke_p2p_rec_PlaybackStart(connection, &channel, 1, kStart, kStart + 60, 15, ignore, nullptr));
}

TEST(BubbleCameras, ASignalDoesntCloseAVcon) {
  const BubbleCamera camera({.dataAnswer = "answer"});
  Application application;
  const Connection connection;
  ASSERT_EQ(ke_p2p_connect3(connection, "", "127.0.0.1", camera.port()), 0);
  ASSERT_EQ(ke_p2p_login(connection, "admin", "pw"), 0);
  VCON_HANDLE* vcon = ke_p2p_vcon_create(connection, "spook");
  ASSERT_TRUE(vcon);
  std::this_thread::sleep_for(milliseconds(200));
  InterruptThreads("bubble vcon");
  std::this_thread::sleep_for(milliseconds(200));
  char question[] = "question";
  EXPECT_EQ(ke_p2p_vcon_send(vcon, 8, question), 0);
  EXPECT_TRUE(application.WaitForEvent("vcon answer"));
}

// The malformed packet breaks only the main connection, because vcons don't interpret their data.
TEST(BubbleCameras, VconsCloseWithTheMainConnection) {
  BubbleCamera camera({.dataAnswer = "answer"});
  Application application;
  const Connection connection;
  ASSERT_EQ(ke_p2p_connect3(connection, "", "127.0.0.1", camera.port()), 0);
  ASSERT_TRUE(ke_p2p_vcon_create(connection, "spook"));
  ASSERT_TRUE(camera.WaitForLinks(2));
  camera.SendBytes("\xAA\xFF\xFF\xFF\xFF");
  EXPECT_TRUE(application.WaitForEvent("disconnect 5"));
  EXPECT_TRUE(camera.WaitForLinks(0));
}

TEST(BubbleCameras, MotionIsRequestedOnceASecond) {
  std::atomic<int> requests = 0;
  const test_devices::TcpServer camera(0, [&](test_devices::Link& link) {
    return std::make_unique<AnswerWithoutLength>(link, requests);
  });
  bubble::CIpcMotionDetection poller([](bool) {});
  ASSERT_TRUE(
      poller.startMotionDetection(*base::ResolveIpv4("127.0.0.1", camera.port()), {"a", "b"}));
  std::this_thread::sleep_for(seconds(5));
  poller.stopMotionDetection();
  EXPECT_GE(requests, 3);
  EXPECT_LE(requests, 6);
}

}  // namespace device_link
