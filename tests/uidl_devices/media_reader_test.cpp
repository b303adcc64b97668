#include "uidl_devices/media_reader.h"

#include <gmock/gmock.h>

#include <future>

#include "media_device.h"
#include "test_devices/wire.h"

namespace {

using test_devices::LittleEndian;
using testing::ElementsAre;

// Each sound frame has its own sample rate, sample width and number of channels.
TEST(MediaReader, ReportsTheSamplingOfEachSoundFrame) {
  using Sampling = std::tuple<uint32_t, uint32_t, uint32_t>;  // rate, width, channels
  MediaDevice device({});
  const auto client = std::make_shared<uidl::AvClient>(device.Connect(), 0);
  ASSERT_EQ(client->LogIn("admin", "secret", base::Clock::now() + std::chrono::seconds(60)), 0);
  std::vector<Sampling> samplings;
  std::promise<void> allReceived;
  const uidl::MediaReader reader(
      client, uidl::MediaSource::kLive, [&](const uidl::MediaFrame& frame) {
        if (samplings.size() == 3) return;
        samplings.emplace_back(frame.sampleRate, frame.sampleWidth, frame.channels);
        if (samplings.size() == 3) allReceived.set_value();
      });
  constexpr uint8_t kFlags[] = {0x0B, 0x20, 0x24};
  // MediaReader reads sound only while at least 30 frames are queued, so send more than the three
  // frames that are checked.
  for (uint32_t number = 0; number < 40; ++number) {
    AV_FrameInfo info{.codec = 138, .flags = kFlags[number % 3]};
    const std::string datagram = std::string("\1\4\x8\0", 4) + LittleEndian(number) +
                                 LittleEndian(uint32_t{4}) + LittleEndian(uint16_t{0}) +
                                 LittleEndian(uint16_t{sizeof info}) + LittleEndian(uint16_t{4}) +
                                 LittleEndian(uint16_t{0}) + LittleEndian(uint32_t{0}) +
                                 std::string(reinterpret_cast<char*>(&info), sizeof info) + "data";
    device.SendRaw(0, {datagram.begin(), datagram.end()});
  }
  ASSERT_EQ(allReceived.get_future().wait_for(std::chrono::seconds(20)), std::future_status::ready);
  EXPECT_THAT(samplings,
              ElementsAre(Sampling(12000, 16, 2), Sampling(48000, 8, 1), Sampling(9, 8, 1)));
}

}  // namespace
