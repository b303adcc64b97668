// A device and its client, both of this kit.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "test_devices/uidl_wire.h"
#include "uidl/connect/connecting.h"
#include "uidl/device/intake.h"

namespace uidl {
namespace {

using std::chrono::seconds;

constexpr char kUid[] = "KITDEVICE00000000001";
const std::atomic<bool> kNoStop = false;

std::span<const uint8_t> Bytes(std::string_view text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

Kit::Options LocalOptions(uint16_t searchPort) {
  Kit::Options options;
  options.broadcast = "127.0.0.1";
  options.searchPort = searchPort;
  options.masters = {};
  return options;
}

class TwoEnds : public testing::Test {
 protected:
  explicit TwoEnds(int sessions = 128) {
    Kit::Options options = LocalOptions(0);
    options.sessions = sessions;
    deviceKit_ = Kit::Start(options);
    intake_.emplace(deviceKit_, Intake::Options{kUid, "A device", {}});
    clientKit_ = Kit::Start(LocalOptions(deviceKit_->searchPort()));
  }

  // A session of the client. The device's end is the next that it accepts.
  int Connect() {
    const Limits limits{.lan = seconds(20), .all = seconds(20)};
    connecting_ = std::make_unique<Connecting>(clientKit_, kUid, limits, clientKit_->TakeSlot());
    client_ = connecting_->link();
    return connecting_->Run(kNoStop);
  }
  std::shared_ptr<Link> Accept() { return (*intake_)->Accept(Clock::now() + seconds(20), kNoStop); }

  static std::string Read(Link& link, uint8_t channel) {
    std::string text(Session::kLongestMessage, '\0');
    Inbox::Letter letter;
    const std::span room(reinterpret_cast<uint8_t*>(text.data()), text.size());
    const int length = link.Read(channel, room, seconds(20), letter);
    return length < 0 ? std::to_string(length) : text.substr(0, length);
  }

  std::shared_ptr<Kit> deviceKit_;
  std::optional<Joined<Intake>> intake_;
  std::shared_ptr<Kit> clientKit_;
  std::unique_ptr<Connecting> connecting_;
  std::shared_ptr<Link> client_;
};

TEST_F(TwoEnds, MeetOnTheLocalNetwork) {
  ASSERT_EQ(Connect(), 0);
  EXPECT_STREQ(client_->mode(), "LAN");
  const std::shared_ptr<Link> device = Accept();
  ASSERT_TRUE(device);
  EXPECT_EQ(device->info().version, kKitVersion);
  EXPECT_EQ(client_->info().version, kKitVersion);
  for (const uint8_t channel : {0, 31}) {
    ASSERT_EQ(client_->TurnOn(channel), 0);
    ASSERT_EQ(device->TurnOn(channel), 0);
    const std::string longest(Session::kLongestMessage, 'a' + channel);
    ASSERT_EQ(client_->Write(channel, Bytes(longest)), int(longest.size()));
    EXPECT_EQ(Read(*device, channel), longest);
    ASSERT_EQ(device->Write(channel, Bytes("answer")), 6);
    EXPECT_EQ(Read(*client_, channel), "answer");
  }
  connecting_.reset();
  EXPECT_EQ(Read(*device, 0), "-22");
}

}  // namespace
}  // namespace uidl
