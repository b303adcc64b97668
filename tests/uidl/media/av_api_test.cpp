// The functions of av.h, called by a device and its client in one process.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "av.h"
#include "base/settings.h"
#include "uidl_device.h"

namespace {

using std::chrono::milliseconds;

constexpr char kUid[] = "AVAPIDEVICE000000001";
constexpr int kTimeoutMs = 60000;

TEST(AvApiErrors, CallsFailBeforeInitialization) {
  char buffer[8];
  int number;
  uint32_t frame;
  EXPECT_EQ(avDeInitialize(), -20019);
  EXPECT_EQ(avClientStart(0, "", "", 1, nullptr, 0), -20019);
  EXPECT_EQ(avServStart(0, "", "", 1, 0, 0), -20019);
  EXPECT_EQ(avSendIOCtrl(0, 0x1000, nullptr, 0), -20019);
  EXPECT_EQ(avRecvIOCtrl(0, &frame, buffer, sizeof buffer, 0), -20019);
  EXPECT_EQ(avRecvFrameData2(0, buffer, 8, &number, &number, nullptr, 0, &number, &frame), -20019);
  EXPECT_EQ(avClientRecvBufUsageRate(0), -20019.0f);
  EXPECT_EQ(AvCheckChannelLastStatus(0), -1);
  EXPECT_EQ(avGetAVApiVer(), 0x03010521);
}

TEST(AvApiErrors, CallsFailForAnUnusedIndex) {
  const std::string data(2000, 'x');
  EXPECT_EQ(avInitialize(1), 1);
  EXPECT_EQ(avSendIOCtrl(0, 1000, data.data(), 1021), -20006);
  EXPECT_EQ(avSendIOCtrl(1, 1000, data.data(), 1021), -20000);
  EXPECT_EQ(avSendIOCtrl(0, 1000, data.data(), 1020), -20010);
  EXPECT_EQ(avSendAudioData(0, data.data(), 1281, nullptr, 0), -20006);
  EXPECT_EQ(avSendAudioData(0, data.data(), 1000, data.data(), 281), -20006);
  EXPECT_EQ(avSendFrameData(0, data.data(), 1000, nullptr, 0), -20020);
  EXPECT_EQ(avDeInitialize(), 0);
}

int IsAdmin(const char* account, const char* password) {
  return std::string(account) == "admin" && std::string(password) == "secret";
}

class AvApi : public testing::Test {
 protected:
  AvApi() {
    base::Settings settings = base::settings();
    settings.lanBroadcast = "127.0.0.1";
    settings.uidlSearchPort = 0;  // any free port
    settings.uidlMasters = {};
    base::SetSettings(settings);
  }
  ~AvApi() override {
    avDeInitialize();
    UIDL_DeInitialize();
  }

  void SetUp() override {
    ASSERT_EQ(UIDL_Initialize2(0), 0);
    ASSERT_EQ(avInitialize(4), 4);
    UIDL_Device_LoginNB(
        kUid, nullptr, nullptr, [](int, int, void*) {}, nullptr);
    client_ = UIDL_Connect_ByUID(kUid);
    ASSERT_GE(client_, 0);
    device_ = UIDL_Listen(kTimeoutMs);
    ASSERT_GE(device_, 0);
  }

  // Starts both ends of an AV channel. Returns the client's and the device's AV index.
  std::pair<int, int> StartChannel(uint8_t channel = 1) {
    int resend = 0;
    auto server = std::async(std::launch::async, [&] {
      int resends;
      return avServStart3(device_, IsAdmin, 60, 7, channel, &resends);
    });
    uint32_t type = 0;
    const int client = avClientStart2(client_, "admin", "secret", 60, &type, channel, &resend);
    EXPECT_EQ(type, 7u);
    EXPECT_EQ(resend, 1);
    return {client, server.get()};
  }

  int client_ = -1;  // sessions
  int device_ = -1;
};

TEST_F(AvApi, InvalidCallsFail) {
  const auto [client, server] = StartChannel();
  ASSERT_GE(client, 0);
  ASSERT_GE(server, 0);
  char buffer[1500] = {};
  uint32_t number;
  EXPECT_EQ(avInitialize(7), 4);
  EXPECT_EQ(avClientStart(client_, "", "", 1, nullptr, 1), -20027);
  EXPECT_EQ(avClientStart(client_, std::string(257, 'a').c_str(), "", 1, nullptr, 2), -20024);
  EXPECT_EQ(avClientStart(-1, "", "", 1, nullptr, 1), -20000);
  EXPECT_EQ(avClientStart(99, "", "", 1, nullptr, 1), -14);
  EXPECT_EQ(avServStart(device_, nullptr, nullptr, 1, 0, 2), -20011);
  EXPECT_EQ(avServStart(99, nullptr, nullptr, 1, 0, 2), -20010);
  EXPECT_EQ(avSendIOCtrl(4, 0x1000, nullptr, 0), -20000);
  EXPECT_EQ(avSendIOCtrl(3, 0x1000, nullptr, 0), -20010);
  EXPECT_EQ(avSendIOCtrl(client, 0x1000, buffer, 1021), -20006);
  EXPECT_EQ(avRecvIOCtrl(client, nullptr, nullptr, 0, 0), -20000);
  EXPECT_EQ(avRecvIOCtrl(client, &number, buffer, 8, 0), -20012);
  EXPECT_EQ(avRecvIOCtrl(client, &number, buffer, 8, 50), -20011);
  EXPECT_EQ(avSendFrameData(client, buffer, 8, nullptr, 0), -20020);
  EXPECT_EQ(avSendFrameData(server, buffer, 0, nullptr, 0), -20000);
  EXPECT_EQ(avSendAudioData(server, buffer, 1265, buffer, 16), -20006);
  EXPECT_EQ(avRecvAudioData(client, buffer, 8, nullptr, 0, &number), -20012);
  EXPECT_EQ(avDASASetting(server, 1, 3, 40, 5, 3, 50, 4), -20000);
  EXPECT_EQ(avDASASetting(server, 1, 3, 50, 5, 3, 50, 4), 0);
  EXPECT_EQ(avDASACheck(server), 4);
  EXPECT_EQ(avDASACheck(client), -20020);
}

TEST_F(AvApi, MessagesArriveInBothDirections) {
  const auto [client, server] = StartChannel();
  char buffer[4];
  uint32_t type = 0;
  EXPECT_EQ(avSendIOCtrl(client, 0x1001, "question", 8), 0);
  EXPECT_EQ(avSendIOCtrl(client, 0x1002, "ask", 3), 0);
  EXPECT_EQ(avRecvIOCtrl(server, &type, buffer, sizeof buffer, kTimeoutMs), -20001);
  EXPECT_EQ(avRecvIOCtrl(server, &type, buffer, sizeof buffer, kTimeoutMs), 3);
  EXPECT_EQ(type, 0x1002u);
  EXPECT_EQ(avSendIOCtrl(server, 0x1003, nullptr, 0), 0);
  EXPECT_EQ(avRecvIOCtrl(client, &type, buffer, sizeof buffer, kTimeoutMs), 0);
  EXPECT_EQ(type, 0x1003u);
}

// A client logs out and in again, while the device continues to serve the channel.
TEST_F(AvApi, AnotherLoginGetsOnlyNewMessagesAndFrames) {
  const auto [client, server] = StartChannel();
  char buffer[16];
  uint32_t type = 0;
  uint32_t number = 0;
  int size;
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(avSendIOCtrl(client, 0x1001, "1", 1), 0);
    EXPECT_EQ(avRecvIOCtrl(server, &type, buffer, sizeof buffer, kTimeoutMs), 1);
    EXPECT_EQ(avSendFrameData(server, "old", 3, nullptr, 0), 0);
  }
  avClientStop(client);
  const int secondClient = avClientStart2(client_, "admin", "secret", 60, nullptr, 1, nullptr);
  ASSERT_GE(secondClient, 0);
  EXPECT_EQ(avSendIOCtrl(secondClient, 0x1002, "2", 1), 0);
  EXPECT_EQ(avRecvIOCtrl(server, &type, buffer, sizeof buffer, kTimeoutMs), 1);
  EXPECT_EQ(type, 0x1002u);
  EXPECT_EQ(avSendFrameData(server, "new", 3, nullptr, 0), 0);
  int result;
  while ((result = avRecvFrameData2(secondClient, buffer, sizeof buffer, &size, &size, nullptr, 0,
                                    nullptr, &number)) == -20012) {
    std::this_thread::sleep_for(milliseconds(1));
  }
  EXPECT_EQ(result, 3);
  EXPECT_EQ(std::string(buffer, 3), "new");
}

template <class Call>
std::future<int> RunInBackground(Call call) {
  return std::async(std::launch::async, call);
}

// Calls `stop` until the waiting call returns, and returns that call's result.
template <class Stop>
int StopCall(std::future<int>& call, Stop stop) {
  while (call.wait_for(milliseconds(10)) != std::future_status::ready) stop();
  return call.get();
}

TEST_F(AvApi, WaitingCallsReturnWhenStoppedOrWhenTheSessionCloses) {
  const auto [client, server] = StartChannel();
  char buffer[8];
  uint32_t type;
  auto message = RunInBackground([&, client = client] {
    return avRecvIOCtrl(client, &type, buffer, sizeof buffer, kTimeoutMs);
  });
  auto login = RunInBackground([&] { return avClientStart(client_, "", "", 60, nullptr, 2); });
  auto start = RunInBackground([&] { return avServStart(device_, nullptr, nullptr, 0, 0, 3); });
  EXPECT_EQ(StopCall(login, [&] { avClientExit(client_, 2); }), -20018);
  EXPECT_EQ(StopCall(start, [&] { avServExit(device_, 3); }), -20017);

  avServStop(server);  // the device no longer answers messages
  auto unanswered =
      RunInBackground([client = client] { return avSendIOCtrl(client, 0x1000, nullptr, 0); });
  EXPECT_EQ(StopCall(unanswered, [client = client] { avSendIOCtrlExit(client); }), -20022);

  UIDL_Session_Close(client_);
  EXPECT_EQ(message.get(), -20010);
  EXPECT_EQ(avSendIOCtrl(client, 0x1000, nullptr, 0), -20025);
  EXPECT_EQ(AvCheckChannelLastStatus(client), -20025);
  avClientStop(client);
  EXPECT_EQ(AvCheckChannelLastStatus(client), 0);
}

// The wait must also end if the application has set its own callback for the end of the session.
TEST_F(AvApi, WaitForAClientEndsWhenTheSessionCloses) {
  auto start = RunInBackground([&] { return avServStart(device_, nullptr, nullptr, 0, 0, 3); });
  std::this_thread::sleep_for(milliseconds(100));
  UIDL_Session_Set_CloseCb(device_, 3, nullptr, UIDL_GUARD);
  UIDL_Session_Close(device_);
  EXPECT_EQ(start.get(), -20010);
}

// In a callback, avSendIOCtrl doesn't wait for the peer. A lost message must be resent all the
// same.
TEST_F(AvApi, MessagesSentInCallbacksAreResentUntilTheyArrive) {
  constexpr uint8_t kOtherChannel = 0, kAvChannel = 1;
  static int server;
  int client;
  std::tie(client, server) = StartChannel(kAvChannel);
  UIDL_Session_Set_Channel_RcvCb(
      device_, kOtherChannel,
      [](int, uint8_t, const char*, int length, int) {
        if (length > 0) {  // otherwise, the session has ended
          EXPECT_EQ(avSendIOCtrl(server, 0x1000, "text", 4), 0);
        }
      },
      UIDL_GUARD);
  avClientStop(client);
  UIDL_Session_Channel_ON(client_, kAvChannel);
  UIDL_Session_Write(client_, "x", 1, kOtherChannel);
  char buffer[1500];
  const int lostBytes = UIDL_Session_Read(client_, buffer, sizeof buffer, kTimeoutMs, kAvChannel);
  EXPECT_GT(lostBytes, 0);

  uint32_t type;
  int resend;
  client = avClientStart2(client_, "admin", "secret", 60, &type, kAvChannel, &resend);
  EXPECT_EQ(avRecvIOCtrl(client, &type, buffer, sizeof buffer, kTimeoutMs), 4);
}

// No message can arrive while a callback runs, so calls that would wait must fail or return at
// once. The requests to clear and to reset the buffers are delivered after the callback.
TEST_F(AvApi, CallsInCallbacksNeverWait) {
  static int client, server, clientSession, deviceSession;
  static std::vector<int> results;
  static std::promise<void> done;
  done = {};
  std::tie(client, server) = StartChannel(1);
  clientSession = client_;
  deviceSession = device_;
  UIDL_Session_Set_Channel_RcvCb(
      client_, 0,
      [](int, uint8_t, const char*, int length, int) {
        if (length <= 0) return;
        char buffer[8];
        uint32_t type;
        const std::string frame(5000, 'x');
        results = {avClientStart(clientSession, "", "", 60, nullptr, 2),
                   avServStart(deviceSession, nullptr, nullptr, 0, 0, 2),
                   avServSetDelayInterval(server, 1, kTimeoutMs),
                   avSendFrameData(server, frame.data(), int(frame.size()), nullptr, 0),
                   avServSetDelayInterval(server, 0, 0),
                   avRecvIOCtrl(client, &type, buffer, sizeof buffer, kTimeoutMs),
                   avClientCleanBuf(client),
                   avServResetBuffer(server, 2, 0),
                   avSendFrameData(server, "x", 1, nullptr, 0)};
        done.set_value();
      },
      UIDL_GUARD);
  EXPECT_EQ(UIDL_Session_Write(device_, "x", 1, 0), 1);
  ASSERT_EQ(done.get_future().wait_for(std::chrono::seconds(15)), std::future_status::ready);
  EXPECT_THAT(results, testing::ElementsAre(-27, -27, 0, 0, 0, -27, 0, 0, -20029));
  int result;
  while ((result = avSendFrameData(server, "x", 1, nullptr, 0)) == -20029) {
    std::this_thread::sleep_for(milliseconds(1));
  }
  EXPECT_EQ(result, 0);
}

TEST_F(AvApi, WaitingCallsReturnWhenTheLibraryShutsDown) {
  const auto [client, server] = StartChannel();
  char buffer[8];
  uint32_t type;
  auto message = RunInBackground([&, client = client] {
    return avRecvIOCtrl(client, &type, buffer, sizeof buffer, kTimeoutMs);
  });
  std::this_thread::sleep_for(milliseconds(100));
  UIDL_DeInitialize();
  // The result depends on whether the call was already waiting.
  EXPECT_THAT(message.get(), testing::AnyOf(-20010, -20026));
  EXPECT_EQ(avSendIOCtrl(client, 0x1000, nullptr, 0), -20026);
}

}  // namespace
