// Tests the functions of iot.h with a device, and with clients that connect to its address.
#include "iot.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <future>
#include <latch>

#include "base/udp.h"
#include "long_callback.h"
#include "test_devices/udp_peer.h"

namespace {

using namespace std::chrono_literals;

// A fixture with a device and a client on this machine. Each test provides the callbacks.
class Links : public testing::Test {
 protected:
  Links() { IOT_GetLinkHdrSize(); }
  // This runs after the test's body, whose local variables are gone by then, while callbacks can
  // still run until the handles are closed. So callbacks use static objects, or the test closes
  // the client itself. In that case, IOT_Deinit gets the address of the same handle a second time.
  ~Links() override {
    IOT_Deinit(&client_);
    IOT_Deinit(&device_);
  }

  // Overwrites both handles, so a test that calls this twice must close them in between, as
  // logAtLevel does. A failed ASSERT_TRUE only leaves this function and not the test.
  void Start(const iot_link_ops_t& deviceCallbacks, const iot_link_ops_t& clientCallbacks) {
    const iot_init_info_t deviceInfo{.role = IOT_DEVICE, .sn = "MODEL_12345678", .max_ch = 1};
    const iot_init_info_t clientInfo{.role = IOT_CLIENT};
    device_ = IOT_Init(nullptr, port_, &deviceInfo, &deviceCallbacks);
    client_ = IOT_Init(nullptr, 0, &clientInfo, &clientCallbacks);
    ASSERT_TRUE(device_ && client_);
  }
  // Returns the result unchecked, because OpenLink expects 0, while
  // DeliverNoDataBeforeOnConnectHasReturned ignores the results of its repeated attempts.
  int Connect(iot_link_t* link) const {
    return IOT_LINK_Connect(link, nullptr, ("127.0.0.1:" + std::to_string(port_)).c_str(), 5000);
  }
  // Creates a link for the client and connects it to the device.
  iot_link_t* OpenLink(void* user = nullptr) {
    iot_link_t* link = IOT_LINK_Create(client_, user);
    EXPECT_EQ(Connect(link), 0);
    return link;
  }
  // The payload starts at byte 32, because the packet's header has 32 bytes and needs room in
  // front of the data. The function is static, so that callbacks without captures can call it.
  static void Send(iot_link_t* link) {
    char message[64] = {};
    EXPECT_EQ(IOT_LINK_Send(link, message + 32, 4, 0), 4);
  }

  // The device listens on this port, Connect builds its address from it, and a second device can
  // use it to provoke a conflict.
  const uint16_t port_ = test_devices::FindFreePort();
  iot_t* device_ = nullptr;
  iot_t* client_ = nullptr;
};

// The client's message starts a long callback on the device. Once it is running, the close must
// block until it ends, which ExpectFinished checks right after the close.
TEST_F(Links, CloseOfADevicesLinkWaitsForItsCallback) {
  static LongCallback callback;
  static std::promise<iot_link_t*> accepted;
  iot_link_ops_t deviceCallbacks{};
  // The device doesn't create its links itself, so the promise carries the handle from the
  // callback to the test. It can be set only once, so the test may open only one link.
  deviceCallbacks.on_connect = [](void*, iot_link_t* link, const iot_conn_info_t*, int32_t,
                                  const char*) { accepted.set_value(link); };
  deviceCallbacks.on_data = [](void*, iot_link_t*, const void*, unsigned long) { callback.Run(); };
  Start(deviceCallbacks, {});
  Send(OpenLink());
  callback.WaitUntilRunning();
  iot_link_t* deviceLink = accepted.get_future().get();
  EXPECT_EQ(IOT_LINK_Close(&deviceLink), 0);
  callback.ExpectFinished();
}

TEST_F(Links, DeinitWaitsForACallbackThatHasClosedItsLink) {
  LongCallback callback;
  iot_link_ops_t deviceCallbacks{};
  iot_link_ops_t clientCallbacks{};
  deviceCallbacks.on_data = [](void*, iot_link_t* link, const void*, unsigned long) { Send(link); };
  clientCallbacks.on_data = [](void* user, iot_link_t* link, const void*, unsigned long) {
    // The close can't wait for the callback that calls it, as it would wait forever. So it returns
    // early, and Run then keeps the callback busy after its link is closed. Only IOT_Deinit is
    // left to wait for it.
    IOT_LINK_Close(&link);
    static_cast<LongCallback*>(user)->Run();
  };
  Start(deviceCallbacks, clientCallbacks);
  Send(OpenLink(&callback));
  callback.WaitUntilRunning();
  IOT_Deinit(&client_);
  callback.ExpectFinished();
}

// The user pointer tells the links apart: the other link has the address of the callback, and the
// closing link has null. The device returns a message to each, so both callbacks run at the same
// time on the client.
TEST_F(Links, CloseInACallbackWaitsForTheOtherLinksCallback) {
  static LongCallback callback;
  static std::atomic<iot_link_t*> otherLink;
  static std::promise<void> closed;
  iot_link_ops_t deviceCallbacks{};
  iot_link_ops_t clientCallbacks{};
  deviceCallbacks.on_data = [](void*, iot_link_t* link, const void*, unsigned long) { Send(link); };
  clientCallbacks.on_data = [](void* isOtherLink, iot_link_t*, const void*, unsigned long) {
    if (isOtherLink) return callback.Run();
    callback.WaitUntilRunning();
    iot_link_t* link = otherLink;
    EXPECT_EQ(IOT_LINK_Close(&link), 0);
    closed.set_value();
  };
  Start(deviceCallbacks, clientCallbacks);
  // This must be stored before the second link's message is sent, because that link's callback
  // reads it on another thread.
  otherLink = OpenLink(&callback);
  Send(otherLink);
  Send(OpenLink());
  // Without this wait, ExpectFinished could run before the close has even begun.
  closed.get_future().wait();
  callback.ExpectFinished();
}

// If each callback waited for the other one, both would wait forever.
TEST_F(Links, CallbacksMayCloseEachOthersLinks) {
  static iot_link_t* links[2];
  static std::latch bothRun(2);
  static std::latch bothAreClosed(2);
  iot_link_ops_t deviceCallbacks{};
  iot_link_ops_t clientCallbacks{};
  deviceCallbacks.on_data = [](void*, iot_link_t* link, const void*, unsigned long) { Send(link); };
  clientCallbacks.on_data = [](void* otherLink, iot_link_t*, const void*, unsigned long) {
    // Both callbacks must be running before either one closes a link. Otherwise, the first could
    // finish its close before the other callback starts, and the test would miss a deadlock.
    bothRun.arrive_and_wait();
    EXPECT_EQ(IOT_LINK_Close(static_cast<iot_link_t**>(otherLink)), 0);
    bothAreClosed.count_down();
  };
  Start(deviceCallbacks, clientCallbacks);
  // Link 0 gets the address of links[1], which is still null at this time. That is fine, because
  // the callbacks read the element only after both messages are sent.
  for (int i : {0, 1}) links[i] = OpenLink(&links[1 - i]);
  // The list copies both handles first, so the loop doesn't read the array while the callbacks
  // pass its elements to IOT_LINK_Close.
  for (iot_link_t* link : {links[0], links[1]}) Send(link);
  bothAreClosed.wait();
}

// The address contains a single port number. With link type 1, the client must reach the device by
// UDP at this number, and the port of the protocol that isn't used stays 0.
TEST_F(Links, UseTheSamePortForUdpAndTcp) {
  Start({}, {});
  EXPECT_EQ(IOT_SetLinkType(client_, 1), 0);
  iot_conn_info_t info{};
  EXPECT_EQ(IOT_LINK_GetConnInfo(OpenLink(), &info), 0);
  EXPECT_EQ(info.peer.udp_port, port_);
  EXPECT_EQ(info.peer.tcp_port, 0);
}

TEST_F(Links, DeviceReportsThatItsPortIsInUse) {
  static std::promise<int> error;
  iot_link_ops_t callbacks{};
  callbacks.on_error = [](void*, iot_link_t*, int32_t code, const char*) { error.set_value(code); };
  Start({}, {});
  const iot_init_info_t info{.role = IOT_DEVICE};
  iot_t* secondDevice = IOT_Init(nullptr, port_, &info, &callbacks);
  // The error may be reported before this line, but the promise keeps it. The wait has a limit,
  // because get() would block forever if no error came.
  std::future<int> code = error.get_future();
  ASSERT_EQ(code.wait_for(20s), std::future_status::ready);
  EXPECT_EQ(code.get(), -1);
  IOT_Deinit(&secondDevice);
}

// An application can have 64 windows, each with its own link to the same recorder.
TEST_F(Links, CanAllBeOpenedAtTheSameTime) {
  constexpr size_t kWindows = 64;
  Start({}, {});
  for (const int type : {0, 1}) {
    EXPECT_EQ(IOT_SetLinkType(client_, type), 0);
    std::vector<std::future<iot_link_t*>> links(kWindows);
    // Without std::launch::async, the calls could be deferred and run one after the other in
    // get(), so the links wouldn't be opened at the same time.
    for (auto& link : links) link = std::async(std::launch::async, [this] { return OpenLink(); });
    for (auto& link : links) {
      iot_link_t* opened = link.get();
      EXPECT_EQ(IOT_LINK_Close(&opened), 0);
    }
  }
}

// The device is closed while the client's link is open.
TEST_F(Links, WriteToTheLogWhenTheyAreClosed) {
  static std::promise<void> linkClosed;
  iot_link_ops_t clientCallbacks{};
  clientCallbacks.on_close = [](void*, iot_link_t*, int32_t, const char*) {
    linkClosed.set_value();
  };
  const auto folder = std::filesystem::temp_directory_path() / ("end" + std::to_string(getpid()));
  std::filesystem::create_directory(folder);
  // Runs one device and one client at the given log level and returns the log. The promise is
  // replaced, because it was used up by the previous call. The device is closed first, so that the
  // client's link ends from the other side, and the client is closed only after on_close has
  // reported this.
  const auto logAtLevel = [&](uint32_t level) {
    IOT_SetLog(level, folder.c_str());
    linkClosed = {};
    Start({}, clientCallbacks);
    OpenLink();
    IOT_Deinit(&device_);
    linkClosed.get_future().wait();
    IOT_Deinit(&client_);
    std::ifstream file(folder / "VURUD.log");
    return std::string(std::istreambuf_iterator<char>(file), {});
  };
  const char* const deviceLine = "INFO \\| VURUD \\|  sid:-?[0-9]+ key:[0-9]+\n";
  const char* const clientLine = "INFO \\| VURUD \\|  ArqConnRemoteClose key:[0-9]+ proto:2";
  // Level 2 is tested before level 0, because both calls use the same folder. Debug lines left by
  // level 0 could break the check that "cmd:" is missing.
  EXPECT_THAT(logAtLevel(2),
              testing::AllOf(testing::ContainsRegex(deviceLine), testing::ContainsRegex(clientLine),
                             testing::Not(testing::HasSubstr("cmd:"))));
  const std::string closeMessage =
      "DEBUG \\| VURUD \\|  sid:-?[0-9]+ cmd:CLOSE_REQ key:[0-9]+ len:32";
  const std::string senderAddress = " addr\\[7f000001:" + std::to_string(port_) + "\\]\n";
  EXPECT_THAT(logAtLevel(0), testing::AllOf(testing::ContainsRegex(closeMessage + "\n"),
                                            testing::ContainsRegex(closeMessage + senderAddress)));
  IOT_SetLog(2, nullptr);
  std::filesystem::remove_all(folder);
}

// The device sends a message as soon as a client has connected. Meanwhile, another thread of the
// client tries again and again to connect the same link.
TEST_F(Links, DeliverNoDataBeforeOnConnectHasReturned) {
  static std::atomic<bool> isConnectReported;
  static std::atomic<int> earlyMessages = 0;
  iot_link_ops_t deviceCallbacks{};
  iot_link_ops_t clientCallbacks{};
  deviceCallbacks.on_connect = [](void*, iot_link_t* link, const iot_conn_info_t*, int32_t,
                                  const char*) { Send(link); };
  clientCallbacks.on_connect = [](void*, iot_link_t*, const iot_conn_info_t*, int32_t,
                                  const char*) {
    // The delay gives the device's message time to arrive while the callback is still running.
    // Without it, a message that is delivered too early would rarely be noticed.
    std::this_thread::sleep_for(3ms);
    isConnectReported = true;
  };
  clientCallbacks.on_data = [](void* received, iot_link_t*, const void*, unsigned long) {
    earlyMessages += !isConnectReported;
    static_cast<std::promise<void>*>(received)->set_value();
  };
  Start(deviceCallbacks, clientCallbacks);
  for (int i = 0; i < 20; ++i) {
    isConnectReported = false;
    std::promise<void> received;
    iot_link_t* link = IOT_LINK_Create(client_, &received);
    std::atomic<bool> stop = false;
    std::thread connectThread([&] {
      while (!stop) Connect(link);
    });
    Connect(link);
    received.get_future().wait();
    // The order matters: the thread must have ended before the link is closed, because it still
    // uses the handle. The link must be closed before the promise goes out of scope, because
    // on_data uses it.
    stop = true;
    connectThread.join();
    IOT_LINK_Close(&link);
  }
  EXPECT_EQ(earlyMessages, 0);
}

}  // namespace
