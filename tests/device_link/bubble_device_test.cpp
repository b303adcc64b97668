// The API against a simulated camera that speaks the bubble protocol.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "application.h"
#include "test_devices/camera.h"

namespace device_link {
namespace {

using test_devices::BubbleCamera;
using testing::ElementsAre;

TEST(BubbleDevice, LiveStreamArrivesUnchanged) {
  const BubbleCamera camera({.liveSpeed = 10});
  Application application;
  {
    Connection connection;
    ASSERT_EQ(connection.Connect(camera.port()), 0);
    EXPECT_STREQ(ke_p2p_GetConnectProto(connection), "bubble");
    ASSERT_EQ(ke_p2p_login(connection, "admin", "pw"), 0);
    EXPECT_EQ(ke_p2p_getChannelCount(connection), 1);
    ASSERT_EQ(ke_p2p_open_channel(connection, 0, 0, 1), 0);

    const auto& sent = camera.options().channels[0][0]->frames;
    size_t pictures = 0;
    std::string sound;
    for (const Application::Frame& frame : application.TakeFrames(150)) {
      if (frame.type == 0) {
        EXPECT_EQ(frame.codec, "G711A");
        EXPECT_EQ(frame.sampleRate, 8000u);
        EXPECT_EQ(frame.sampleWidth, 16u);
        EXPECT_EQ(frame.channels, 1u);
        ASSERT_GT(frame.data.size(), 36u);
        EXPECT_STREQ(&frame.data[20], "G711");
        sound += frame.data.substr(36);
        continue;
      }
      const auto& unit = sent[pictures++ % sent.size()];
      EXPECT_EQ(frame.type, unit.key ? 1 : 2);
      EXPECT_EQ(frame.data, std::string(unit.data.begin(), unit.data.end()));
      EXPECT_EQ(frame.codec, "H264");
      EXPECT_EQ(frame.width, 320u);
      EXPECT_EQ(frame.height, 240u);
    }
    EXPECT_GT(pictures, sent.size());
    std::string sentSound;
    for (const auto& packet : camera.options().channels[0][0]->sound) {
      sentSound.append(packet.data.begin(), packet.data.end());
    }
    EXPECT_EQ(sound.substr(0, 1000), sentSound.substr(0, 1000));

    EXPECT_EQ(ke_p2p_open_channel(connection, 0, 0, 0), 0);
    application.ForgetFrames();
    EXPECT_TRUE(const_cast<BubbleCamera&>(camera).WaitForRequest("close channel=0 stream=0"));
  }
  EXPECT_THAT(application.Events(), ElementsAre("connect bubble", "login 0", "disconnect 4"));
  EXPECT_TRUE(application.TakeFrames(0).empty());
}

}  // namespace
}  // namespace device_link
