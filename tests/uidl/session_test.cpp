// Tests sessions with a simulated device.
#include "uidl/connect.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <condition_variable>
#include <mutex>
#include <semaphore>

#include "plain_device.h"
#include "test_devices/uidl_device.h"
#include "uidl/connect/connect_attempt.h"

namespace uidl {
namespace {

constexpr ConnectTimeouts kTimeouts{.lan = std::chrono::seconds(5),
                                    .p2p = std::chrono::seconds(10),
                                    .total = std::chrono::seconds(10),
                                    .session = std::chrono::seconds(5)};

using namespace std::string_literals;
using test_devices::LittleEndian;
using test_devices::UidlDevice;
using testing::Contains;
using testing::ElementsAre;
using testing::Not;

constexpr int kCloseFromClient = 0x0417;

// Records the messages of a channel and the end of the session.
class Listener final : public ChannelSink {
 public:
  void OnMessage(std::span<const uint8_t> message) override {
    AddEntry({message.begin(), message.end()});
  }
  void OnSessionEnd(SessionStatus status) override { AddEntry("end " + std::to_string(status)); }

  std::vector<std::string> WaitForEntries(size_t count) {
    std::unique_lock lock(mutex_);
    added_.wait_for(lock, std::chrono::seconds(40), [&] { return entries_.size() >= count; });
    return entries_;
  }

 private:
  void AddEntry(std::string text) {
    const std::lock_guard lock(mutex_);
    entries_.push_back(std::move(text));
    added_.notify_all();
  }

  std::mutex mutex_;
  std::condition_variable added_;
  std::vector<std::string> entries_;
};

std::span<const uint8_t> Bytes(std::string_view text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

class DeviceSession : public testing::Test {
 protected:
  DeviceSession() { device_.MakeClientsSearchHere(); }

  void Connect(const std::string& uid = UidlDevice::kUid) {
    const ConnectResult result = uidl::Connect(uid, kTimeouts, stop_);
    result_ = result.result;
    session_ = result.session;
  }

  // The device answers each message with the same text in reverse.
  UidlDevice device_{[this](uint8_t channel, std::string_view message) {
    device_.Send(channel, std::string(message.rbegin(), message.rend()));
  }};
  std::atomic<bool> stop_ = false;
  int result_ = 0;
  std::shared_ptr<Session> session_;
};

TEST_F(DeviceSession, ChannelsCarryMessagesOfEveryLength) {
  Connect("simdevice00000000001 and more");
  ASSERT_TRUE(session_);
  EXPECT_EQ(session_->status(), kConnected);
  EXPECT_STREQ(session_->routeName(), "LAN");
  EXPECT_FALSE(session_->HasOldDevice());
  Listener first, second;
  ASSERT_EQ(session_->TurnOnChannel(0, first), 0);
  ASSERT_EQ(session_->TurnOnChannel(31, second), 0);

  std::vector<std::string> reversed;
  for (const size_t length : {1, 2, 4, 8, 15, 16, 100, 1388}) {
    std::string text(length, 'x');
    text[0] = 'a';
    ASSERT_EQ(session_->Write(31, Bytes(text)), int(length));
    reversed.emplace_back(text.rbegin(), text.rend());
    second.WaitForEntries(reversed.size());
  }
  EXPECT_EQ(second.WaitForEntries(reversed.size()), reversed);
  EXPECT_THAT(first.WaitForEntries(0), ElementsAre());
  EXPECT_LT(session_->Write(31, Bytes(std::string(1389, 'x'))), 0);
  EXPECT_LT(session_->Write(5, Bytes("x")), 0);

  session_->TurnOffChannel(31);
  EXPECT_LT(session_->Write(31, Bytes("x")), 0);
  session_.reset();
  EXPECT_TRUE(device_.WaitForCommand(kCloseFromClient));
  EXPECT_THAT(device_.GetReceivedCommands(), Not(Contains(UidlDevice::kMalformed)));
}

TEST_F(DeviceSession, WorksWithOlderDevicesThatUseShortIds) {
  device_.ActAsOldVersion();
  Connect();
  ASSERT_TRUE(session_);
  EXPECT_TRUE(session_->HasOldDevice());
  Listener listener;
  ASSERT_EQ(session_->TurnOnChannel(7, listener), 0);
  ASSERT_EQ(session_->Write(7, Bytes("ab")), 2);
  EXPECT_THAT(listener.WaitForEntries(1), ElementsAre("ba"));
  device_.OmitSessionId();  // the oldest devices send no id at all
  device_.Send(7, "c");
  EXPECT_THAT(listener.WaitForEntries(2), ElementsAre("ba", "c"));
  device_.Close();
  EXPECT_THAT(listener.WaitForEntries(3), ElementsAre("ba", "c", "end -22"));
}

TEST_F(DeviceSession, EndsWhenTheDeviceClosesIt) {
  Connect();
  ASSERT_TRUE(session_);
  Listener listener;
  ASSERT_EQ(session_->TurnOnChannel(0, listener), 0);
  ASSERT_EQ(session_->Write(0, Bytes("ab")), 2);
  listener.WaitForEntries(1);
  device_.Close();
  EXPECT_THAT(listener.WaitForEntries(2), ElementsAre("ba", "end -22"));
  EXPECT_EQ(session_->status(), kClosedByRemote);
  EXPECT_EQ(session_->Write(0, Bytes("x")), kClosedByRemote);
}

TEST_F(DeviceSession, TimesOutWhenTheDeviceStopsSending) {
  ConnectTimeouts timeouts = kTimeouts;
  timeouts.session = std::chrono::seconds(1);
  session_ = uidl::Connect(UidlDevice::kUid, timeouts, stop_).session;
  ASSERT_TRUE(session_);
  Listener listener;
  ASSERT_EQ(session_->TurnOnChannel(0, listener), 0);
  ASSERT_EQ(session_->Write(0, Bytes("ab")), 2);
  // Wait for the device's answer. Without it, the client would first send punch messages for five
  // seconds, and the session would time out only after that.
  listener.WaitForEntries(1);
  device_.StopResponding();
  EXPECT_THAT(listener.WaitForEntries(2), ElementsAre("ba", "end -23"));
}

TEST_F(DeviceSession, ConnectReturnsTheReasonForAFailure) {
  Connect("SIMDEVICE-0000000001");
  EXPECT_EQ(result_, -10);
  constexpr ConnectTimeouts kShortTimeouts{.lan = std::chrono::seconds(1)};
  EXPECT_EQ(uidl::Connect("ANOTHERDEVICE0000001", kShortTimeouts, stop_).result, -2);
  device_.RefuseSessions();
  Connect();
  EXPECT_EQ(result_, -48);
  stop_ = true;
  Connect("ANOTHERDEVICE0000001");
  EXPECT_EQ(result_, -27);
  EXPECT_FALSE(session_);
}

// Blocks the endpoint's thread, so that several messages are waiting when it continues.
class ThreadBlocker final : public MessageHandler {
 public:
  explicit ThreadBlocker(const std::shared_ptr<Endpoint>&) {}
  void WaitUntilBlocked() { blocked_.acquire(); }
  void Unblock() { unblocked_.release(); }

  bool AcceptsMessage(const Message& message) const override {
    return message.command() == MSG_PROBE;
  }
  void OnMessage(const Message&, const Peer&) override {
    blocked_.release();
    unblocked_.acquire();
  }
  Clock::time_point RunDueTasks(Clock::time_point) override { return Clock::time_point::max(); }

 private:
  std::binary_semaphore blocked_{0};
  std::binary_semaphore unblocked_{0};
};

// The device accepts the session and closes it immediately, before the client has checked the
// result.
TEST(ConnectAttempt, FailsIfTheDeviceClosesTheSessionImmediately) {
  PlainDevice device;
  const auto endpoint = Endpoint::Start({});
  const RegisteredHandler<ThreadBlocker> blocker(endpoint);
  const auto attempt = ConnectAttempt::Start(endpoint,
                                             {.uid = PlainDevice::kUid,
                                              .timeouts = {.total = std::chrono::seconds(5)},
                                              .connectOptions = {}},
                                             endpoint->ReserveSessionSlot());
  const auto search = device.Receive(Clock::now() + std::chrono::seconds(20));
  ASSERT_TRUE(search);
  const std::string id = search->substr(56, 8);
  const std::string acceptance = PlainDevice::kUid + std::string(148, '\0') + "\x21\5\1\3" + id;
  const auto client = *base::ParseIpv4("127.0.0.1", endpoint->port());
  device.Send(client, test_devices::MakeUidlMessage(0xFFFF, 0x33, ""));
  blocker->WaitUntilBlocked();
  device.Send(client,
              test_devices::MakeUidlMessage(0x0602, 0x12, acceptance + LittleEndian(uint32_t{1})));
  device.Send(client, test_devices::MakeUidlMessage(0x0418, 0x12, id, 8));
  blocker->Unblock();
  EXPECT_EQ(attempt->WaitForResult(false), kClosedByRemote);
  attempt->Close();
}

// A device repeats each reliable message every 50 ms until it is acknowledged. A message that
// arrives too early is acknowledged as well. Fields of the message, by byte offset:
//   16  u32 number of the message
//   20  u32 first half of the random id
//   25  u8: 1 for an acknowledgement, 0 for data
//   28  u32 second half of the random id
//   32  data
TEST(ReliableMessages, AreAcknowledgedEvenIfTheyArriveOutOfOrder) {
  PlainDevice device;
  const PlainDevice::Client client = device.ConnectClient();
  ASSERT_TRUE(client.session);
  Counter counter;
  ASSERT_EQ(client.session->TurnOnChannel(3, counter), 0);
  const auto isAcknowledged = [&](uint32_t number) {
    std::string message =
        test_devices::MakeUidlMessage(0x0408, 0x12,
                                      LittleEndian(number) + client.id.substr(0, 4) + "\0\0\0\0"s +
                                          client.id.substr(4) + "text " + std::to_string(number),
                                      4 | 8);
    message[14] = 3;
    for (int i = 0; i < 20; ++i) {
      device.Send(client.address, message);
      const auto nextRepetition = base::Clock::now() + std::chrono::milliseconds(50);
      while (const auto answer = device.Receive(nextRepetition)) {
        if (test_devices::ReadUidlCommand(*answer) == 0x0407 && (*answer)[3] & 4 &&
            answer->size() == 32 && test_devices::ReadLittle32(*answer, 16) == number &&
            (*answer)[25] == 1) {
          return true;
        }
      }
    }
    return false;
  };
  EXPECT_TRUE(isAcknowledged(1));
  EXPECT_TRUE(isAcknowledged(0));
  client.session->TurnOffChannel(3);
}

}  // namespace
}  // namespace uidl
