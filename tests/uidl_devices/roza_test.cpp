// Tests the online check, from the exported functions to a simulated device.
#include "roza.h"

#include <gmock/gmock.h>

#include <deque>
#include <future>
#include <thread>

#include "../uidl/plain_device.h"
#include "base/bytes.h"
#include "media_device.h"
#include "test_devices/uidl_device.h"
#include "uidl.h"
#include "uidl_devices/process_devices.h"

namespace {

using test_devices::UidlDevice;

// Passes what the media device sends on one channel to the client, over the simulated connection.
class AnswerForwarder final : uidl::ChannelSink {
 public:
  AnswerForwarder(uidl::Session& device, uint8_t channel, UidlDevice& link)
      : device_(device), channel_(channel), link_(link) {
    device_.TurnOnChannel(channel_, *this);
  }
  ~AnswerForwarder() { device_.TurnOffChannel(channel_); }

 private:
  void OnMessage(std::span<const uint8_t> message) override {
    link_.Send(channel_, {reinterpret_cast<const char*>(message.data()), message.size()});
  }
  void OnSessionEnd(uidl::SessionStatus) override {}

  uidl::Session& device_;
  const uint8_t channel_;
  UidlDevice& link_;
};

std::promise<std::string> online;
std::promise<std::string> offline;

void Report(char* uid, unsigned status, unsigned channels, int error) {
  (status == 1 ? online : offline)
      .set_value(std::string(uid) + " " + std::to_string(channels) + " " + std::to_string(error));
}

TEST(OnlineCheck, FindsADeviceAndItsChannels) {
  constexpr std::chrono::seconds kReportTimeout{60};
  constexpr uint8_t kChannels = 4;
  MediaDevice device({.channels = kChannels});
  const std::shared_ptr<uidl::Session> session = device.Connect();
  UidlDevice link([&](uint8_t channel, std::string_view message) {
    session->Write(channel, base::AsBytes(message));
  });
  std::deque<AnswerForwarder> forwarders;
  for (uint8_t channel = 0; channel < kChannels; ++channel) {
    forwarders.emplace_back(*session, channel, link);
  }
  link.MakeClientsSearchHere();

  static std::atomic<unsigned> channelsReportedToPage = 0;
  SetOnlineCallback(uidl::OnlineListener::kPages, [](char*, unsigned, unsigned channels, int) {
    channelsReportedToPage = channels;
  });
  initCallBack(Report);
  initCallBack(nullptr);  // keeps the first callback
  _roza_device_login_s login{"", "admin", "secret"};
  std::copy_n(UidlDevice::kUid, sizeof(UidlDevice::kUid), login.uid);
  EXPECT_EQ(roza_online(nullptr), -2);
  EXPECT_EQ(roza_online(&login), 0);
  auto report = online.get_future();
  ASSERT_EQ(report.wait_for(kReportTimeout), std::future_status::ready);
  EXPECT_EQ(report.get(), std::string(UidlDevice::kUid) + " 4 0");
  EXPECT_EQ(channelsReportedToPage, 4u);

  link.Close();
  report = offline.get_future();
  ASSERT_EQ(report.wait_for(kReportTimeout), std::future_status::ready);
  EXPECT_EQ(report.get(), std::string(UidlDevice::kUid) + " 4 -22");
}

// An online check searches the local network for 20 s, and its session survives 60 s without data.
// This device answers after 11 s, and then sends nothing for 20 s.
TEST(OnlineCheck, WaitsForSlowDevices) {
  PlainDevice device;
  _roza_device_login_s login{};
  std::copy_n(PlainDevice::kUid, 20, login.uid);
  UIDL_Initialize2(0);
  // The library may already be initialised, with another port.
  UIDL_Set_LanSearchPort(base::settings().uidlSearchPort);
  ASSERT_EQ(roza_online(&login), 0);
  std::this_thread::sleep_for(std::chrono::seconds(11));
  ASSERT_TRUE(device.AcceptClient(base::Clock::now() + std::chrono::seconds(8)));
  std::this_thread::sleep_for(std::chrono::seconds(20));
  while (device.Receive(base::Clock::now())) {
  }
  const auto deadline = base::Clock::now() + std::chrono::seconds(5);
  int command = 0;
  while (command != 0x0407) {  // skips keep-alives
    const auto message = device.Receive(deadline);
    ASSERT_TRUE(message) << "the client should still try to log in";
    command = test_devices::ReadUidlCommand(*message);
  }
}

}  // namespace
