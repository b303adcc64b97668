#include "uidl/media/av_client.h"

#include <gmock/gmock.h>

#include "media_device.h"

namespace {

using base::Clock;
using std::chrono::seconds;
using uidl::AvClient;

Clock::time_point MakeDeadline() {
  return Clock::now() + seconds(60);
}

TEST(AvClient, LogInSucceedsOnlyIfTheDeviceAcceptsTheAccount) {
  const std::string longName(16, 'n');
  const struct {
    const char* name;
    DeviceSetup device;
    std::string account;
    int result;
    seconds timeout = seconds(60);
  } cases[] = {
      {"right", {}, "admin", 0},
      {"wrong", {}, "guest", AV_ER_BAD_ACCOUNT},
      {"refused", {.refusal = 1}, "guest", AV_ER_LOGIN_REFUSED},
      {"long name", {.account = longName}, longName, 0},
      {"longer than the field", {}, std::string(257, 'n'), AV_ER_ACCOUNT_TOO_LONG},
      {"old device", {.account = longName.substr(1), .old = true}, longName.substr(1), 0},
      {"old device, long name", {.old = true}, longName, AV_ER_ACCOUNT_TOO_LONG},
      {"poor link", {.poorLink = true}, "admin", 0},
      {"silent", {.silent = true}, "admin", AV_ER_TIMED_OUT, seconds(0)},
  };
  for (const auto& [name, setup, account, result, timeout] : cases) {
    SCOPED_TRACE(name);
    MediaDevice device(setup);
    AvClient client(device.Connect(), 3, {});
    EXPECT_EQ(client.LogIn(account, "secret", Clock::now() + timeout), result);
  }
}

TEST(AvClient, MessagesArriveOnceAndInOrderOverAPoorLink) {
  MediaDevice device({.poorLink = true});
  AvClient client(device.Connect(), 0, {});
  client.StartReceiving();
  ASSERT_EQ(client.LogIn("admin", "secret", MakeDeadline()), 0);

  std::vector<MediaDevice::IOCtrl> messages;
  for (uint8_t i = 0; i < 20; ++i) messages.push_back({0, 0x1000u + i, Bytes(i * 50, i)});
  for (const auto& message : messages) device.Send(message);
  for (const auto& message : messages) {
    ASSERT_EQ(client.SendIOCtrl(message.type, message.data, MakeDeadline()), 0);
  }
  EXPECT_EQ(device.Received(), messages);

  for (const auto& message : messages) {
    uidl::IOCtrl received;
    ASSERT_EQ(client.RecvIOCtrl(received, MakeDeadline()), 0);
    EXPECT_EQ(received.type, message.type);
    EXPECT_EQ(received.data, message.data);
  }
  EXPECT_TRUE(device.WaitForAllSent());
  uidl::IOCtrl none;
  EXPECT_EQ(client.RecvIOCtrl(none, Clock::now()), AV_ER_TIMED_OUT);
}

TEST(AvClient, TheLongestMessageHas1020Bytes) {
  MediaDevice device({});
  AvClient client(device.Connect(), 0, {});
  client.StartReceiving();
  EXPECT_EQ(client.SendIOCtrl(0x1000, Bytes(1021), MakeDeadline()), AV_ER_TOO_BIG);
  EXPECT_EQ(client.SendIOCtrl(0x1000, Bytes(1020), MakeDeadline()), 0);
  ASSERT_EQ(device.Received().size(), 1u);
  EXPECT_EQ(device.Received()[0].data.size(), 1020u);
}

TEST(AvClient, BrokenDatagramsAreDropped) {
  MediaDevice device({});
  AvClient client(device.Connect(), 0, {});
  client.StartReceiving();
  Bytes message(28);
  message[1] = 112;
  message[4] = 1;
  message[16] = 4;
  message[25] = 0x10;
  const auto withByte = [&](size_t offset, uint8_t value) {
    Bytes changed = message;
    changed[offset] = value;
    return changed;
  };
  const Bytes broken[] = {
      {}, Bytes(23), withByte(16, 5), withByte(17, 1), withByte(16, 3), withByte(0, 1)};
  for (const Bytes& datagram : broken) device.SendRaw(0, datagram);
  Bytes emptyLogin(24);
  emptyLogin[1] = 20;
  device.SendRaw(0, emptyLogin);
  device.SendRaw(0, message);

  uidl::IOCtrl received;
  EXPECT_EQ(client.RecvIOCtrl(received, MakeDeadline()), 0);
  EXPECT_EQ(received.type, 0x1000u);
  EXPECT_EQ(client.RecvIOCtrl(received, Clock::now()), AV_ER_TIMED_OUT);
  EXPECT_EQ(client.LogIn("admin", "secret", MakeDeadline()), 0);
}

TEST(AvClient, WaitingCallsReturnWhenTheSessionEndsOrAStopIsRequested) {
  MediaDevice device({.silent = true});
  std::stop_source stop;
  AvClient client(device.Connect(), 0, stop.get_token());
  client.StartReceiving();
  uidl::IOCtrl message;

  std::thread stopThread([&] { stop.request_stop(); });
  EXPECT_EQ(client.RecvIOCtrl(message, AvClient::kNoDeadline), AV_ER_CLIENT_ABORTED);
  EXPECT_EQ(client.LogIn("admin", "secret", AvClient::kNoDeadline), AV_ER_CLIENT_ABORTED);
  stopThread.join();

  AvClient secondClient(device.Connect(), 1, {});
  secondClient.StartReceiving();
  std::thread endThread([&] { device.End(uidl::kRemoteTimeout); });
  EXPECT_EQ(secondClient.LogIn("admin", "secret", AvClient::kNoDeadline),
            AV_ER_REMOTE_TIMEOUT_DISCONNECT);
  endThread.join();
  EXPECT_EQ(secondClient.RecvIOCtrl(message, AvClient::kNoDeadline),
            AV_ER_REMOTE_TIMEOUT_DISCONNECT);
  EXPECT_EQ(secondClient.SendIOCtrl(0x1000, {}, AvClient::kNoDeadline),
            AV_ER_REMOTE_TIMEOUT_DISCONNECT);
}

}  // namespace
