// Tests the exported functions with a simulated camera that uses the bubble protocol.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

#include "application.h"
#include "base/digest.h"
#include "base/text_codec.h"
#include "media/decoder.h"
#include "test_devices/camera.h"
#include "test_devices/plain_client.h"

namespace device_link {
namespace {

using std::chrono::seconds;
using test_devices::BubbleCamera;
using test_devices::FromHex;
using testing::ElementsAre;

class BubbleDevice : public testing::Test {
 protected:
  void ConnectAndLogIn() {
    ASSERT_EQ(connection_.Connect(camera_.port()), 0);
    ASSERT_EQ(ke_p2p_login(connection_, "admin", "pw"), 0);
  }

  BubbleCamera camera_{
      {.channels = {test_devices::GetTestStreams(), test_devices::GetTestStreams()},
       .liveSpeed = 10,
       .dataAnswer = "answer"}};
  Application application_;
  Connection connection_;
};

// Returns the frame number that the decoded test picture shows, or -1 if decoding fails.
int DecodedFrameNumber(VUDerev& decoder, const Application::Frame& frame) {
  std::string paddedData = frame.data + std::string(MediaFrame::kPadding, '\0');
  const std::span data(reinterpret_cast<const uint8_t*>(paddedData.data()), frame.data.size());
  const auto decoded = decoder.DecodeVideo(media::MakeMediaFrame(
      data, static_cast<media::FrameType>(frame.type), frame.timeMs, 0, frame.codec));
  if (!decoded) return -1;
  test_support::Picture picture(decoded->width, decoded->height);
  std::copy_n(decoded->rgba.get(), picture.rgba.size(), picture.rgba.begin());
  return test_support::ReadFrameNumber(picture);
}

TEST_F(BubbleDevice, LiveStreamArrivesUnchanged) {
  ConnectAndLogIn();
  EXPECT_STREQ(ke_p2p_GetConnectProto(connection_), "bubble");
  EXPECT_EQ(ke_p2p_getChannelCount(connection_), 2);
  ASSERT_EQ(ke_p2p_open_channel(connection_, 0, 0, 1), 0);

  const test_devices::Clip& clip = *camera_.options().channels[0][0];
  const std::vector<Application::Frame> frames = application_.TakeFrames(150);
  ExpectClip(frames, clip);
  VUDerev decoder;
  size_t pictures = 0;
  for (const Application::Frame& frame : frames) {
    if (frame.type == 0) {
      ASSERT_EQ(frame.data.size(), 36u + 320);
      EXPECT_EQ(frame.data.substr(0, 8), FromHex("01000000 40010000"));
      EXPECT_STREQ(&frame.data[20], "G711");
      EXPECT_EQ(frame.data.substr(28, 8), FromHex("401F0000 10000000"));
    } else {
      const size_t number = pictures++ % clip.frames.size();
      EXPECT_EQ(DecodedFrameNumber(decoder, frame), static_cast<int>(number));
    }
  }

  EXPECT_EQ(ke_p2p_open_channel(connection_, 0, 0, 0), 0);
  application_.DiscardFrames();
  EXPECT_TRUE(camera_.WaitForRequest("close channel=0 stream=0"));
  ke_p2p_close(connection_);
  EXPECT_TRUE(application_.TakeFrames(0).empty());
  EXPECT_THAT(application_.Events(), ElementsAre("connect bubble", "login 0", "disconnect 4"));
}

TEST_F(BubbleDevice, OpensTheRequestedStream) {
  ConnectAndLogIn();
  ASSERT_EQ(ke_p2p_open_channel(connection_, 1, 1, 1), 0);
  EXPECT_EQ(application_.TakeFrames(10).front().width, 160u);
  EXPECT_TRUE(camera_.WaitForRequest("GET /bubble/live?ch=1&stream=1 HTTP/1.1"));
  // The list has no third stream, so the camera opens the channel's first stream.
  ASSERT_EQ(ke_p2p_open_channel(connection_, 1, 2, 1), 0);
  EXPECT_TRUE(camera_.WaitForRequest("open channel=1 stream=0"));

  EXPECT_EQ(ke_p2p_open_channel(connection_, 0, -1, 1), -1);
  EXPECT_EQ(ke_p2p_open_channel(connection_, 0, -1, 0), -1);
  EXPECT_EQ(ke_p2p_open_channel(connection_, 0, 0, 2), -1);
}

TEST_F(BubbleDevice, CommandsReachTheCamera) {
  ConnectAndLogIn();
  const std::pair<int, const char*> kActions[] = {{0, "command=0"},
                                                  {12, "command=8"},
                                                  {29, "command=14"},
                                                  {30, "command=15"},
                                                  {5, "command=16"}};
  for (const auto& [action, command] : kActions) {
    EXPECT_EQ(ke_p2p_ptz_ctrl(connection_, 1, action, 1, 7, 0), 0);
    EXPECT_TRUE(
        camera_.WaitForRequest("ptz channel=1 " + std::string(command) + " start=1 speed=7"));
  }

  // "velkorn" has its own port, on which nothing listens here. "spook" uses the port of the video.
  ke_p2p_vcon_destroy(ke_p2p_vcon_create(connection_, "velkorn"));
  VCON_HANDLE* vcon = ke_p2p_vcon_create(connection_, "spook");
  ASSERT_TRUE(vcon);
  char question[] = "question";
  EXPECT_EQ(ke_p2p_vcon_send(vcon, 8, question), 0);
  EXPECT_TRUE(camera_.WaitForRequest("data question"));
  EXPECT_TRUE(application_.WaitForEvent("vcon answer"));
  EXPECT_EQ(ke_p2p_vcon_destroy(vcon), 0);
  EXPECT_EQ(ke_p2p_vcon_send(vcon, 8, question), -1);
}

TEST_F(BubbleDevice, WrongPasswordAndUnreachableAddressGiveDifferentErrors) {
  ASSERT_EQ(connection_.Connect(camera_.port()), 0);
  EXPECT_EQ(ke_p2p_open_channel(connection_, 0, 0, 1), -1);  // before the login
  EXPECT_EQ(ke_p2p_login(connection_, "admin", "wrong"), 2);
  EXPECT_EQ(ke_p2p_open_channel(connection_, 0, 0, 1), -1);

  // This port is in use, but nothing listens on it.
  const base::Socket boundSocket(socket(AF_INET, SOCK_STREAM, 0));
  sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
  socklen_t size = sizeof address;
  ASSERT_EQ(bind(boundSocket.fd(), reinterpret_cast<sockaddr*>(&address), size), 0);
  getsockname(boundSocket.fd(), reinterpret_cast<sockaddr*>(&address), &size);
  Connection failedConnection;
  EXPECT_LT(failedConnection.Connect(ntohs(address.sin_port)), 0);
  EXPECT_EQ(ke_p2p_login(failedConnection, "admin", "pw"), -1);
  EXPECT_THAT(application_.Events(), ElementsAre("connect bubble", "login 2", "disconnect 3"));
}

TEST_F(BubbleDevice, LoginWithoutAnswerTimesOutAfterTenSeconds) {
  camera_.SetFaults({.ignoresLogin = true});
  ASSERT_EQ(connection_.Connect(camera_.port()), 0);
  EXPECT_EQ(ke_p2p_login(connection_, "admin", "pw"), 1);
  EXPECT_TRUE(camera_.WaitForRequest("heartbeat"));
}

TEST_F(BubbleDevice, TokenReplacesUserAndPassword) {
  // Returns a token as VerifyDecode expects it, encrypted with a key of zeros.
  const auto makeToken = [](std::string text) {
    text.resize(32);
    std::string cipherText;
    for (const size_t offset : {0, 16}) {
      base::AesBlock block;
      std::copy_n(text.begin() + offset, block.size(), block.begin());
      const base::AesBlock cipher = base::AesEncrypt(base::AesKey{}, block);
      cipherText.append(cipher.begin(), cipher.end());
    }
    return base::BASE64_encode(cipherText);
  };
  const auto connectWithToken = [&](const std::string& token) {
    const Connection connection;
    return ke_p2p_connect2(connection, "", "127.0.0.1", camera_.port(), token.c_str());
  };
  EXPECT_EQ(connectWithToken(makeToken("1700000000&admin&pw&")), 0);
  EXPECT_EQ(connectWithToken(makeToken("1700000000&admin&wrong&")), 2);
  EXPECT_EQ(connectWithToken("no token"), 2);
}

TEST_F(BubbleDevice, LostConnectionIsReportedOnce) {
  ConnectAndLogIn();
  ASSERT_EQ(ke_p2p_open_channel(connection_, 0, 0, 1), 0);
  EXPECT_FALSE(application_.TakeFrames(10).empty());
  camera_.DropLinks();
  EXPECT_TRUE(application_.WaitForEvent("disconnect 5"));
  EXPECT_EQ(ke_p2p_open_channel(connection_, 0, 0, 1), -1);
  EXPECT_EQ(ke_p2p_open_channel(connection_, 0, 0, 0), 0);
  EXPECT_EQ(ke_p2p_getChannelCount(connection_), -1);
  EXPECT_STREQ(ke_p2p_GetConnectProto(connection_), "BadProtoName");

  ConnectAndLogIn();
  ke_p2p_close(connection_);
  EXPECT_THAT(application_.Events(), ElementsAre("connect bubble", "login 0", "disconnect 5",  //
                                                 "connect bubble", "login 0", "disconnect 4"));
}

TEST_F(BubbleDevice, ClosingCancelsLoginAndConnect) {
  const auto start = base::Clock::now();
  {
    camera_.SetFaults({.ignoresLogin = true});
    ASSERT_EQ(connection_.Connect(camera_.port()), 0);
    auto login = std::async([&] { return ke_p2p_login(connection_, "admin", "pw"); });
    EXPECT_TRUE(camera_.WaitForRequest("login"));
    ke_p2p_close(connection_);
    EXPECT_EQ(login.get(), 1);
  }
  {
    camera_.SetFaults({.sendsNothing = true});
    Connection pendingConnection;
    auto connect = std::async([&] { return pendingConnection.Connect(camera_.port()); });
    while (camera_.CountLinks() == 0) std::this_thread::yield();
    ke_p2p_close(pendingConnection);
    EXPECT_LT(connect.get(), 0);
  }
  EXPECT_LT(base::Clock::now() - start, seconds(8));
}

TEST_F(BubbleDevice, SurvivesMalformedPackets) {
  camera_.SetFaults({.lengthError = 1000, .chunks = {.size = 700, .pause = {}}});
  ConnectAndLogIn();
  ASSERT_EQ(ke_p2p_open_channel(connection_, 0, 0, 1), 0);
  const std::vector<uint8_t>& sent = camera_.options().channels[0][0]->frames[0].data;
  const std::vector<Application::Frame> frames = application_.TakeFrames(50);
  EXPECT_EQ(frames.front().data, std::string(sent.begin(), sent.end()));
  for (const Application::Frame& frame : frames) {
    if (frame.type == 0) {
      EXPECT_EQ(frame.data.size(), 36u + 320);
    }
  }
  ke_p2p_open_channel(connection_, 0, 0, 0);
  EXPECT_TRUE(camera_.WaitForRequest("close channel=0"));

  for (const char* packet : {
           "AA 00000000",                       // neither type nor clock
           "AA 00000005 00 00000000",           // a message without its length
           "AA 00000009 00 00000000 7FFFFFFF",  // a message that announces bytes, but has none
           "AA 0000000E 00 00000000 00000005 03000000 01",     // a message too short for its kind
           "AA 0000000A 01 00000000 00000064 00",              // a frame with an incomplete header
           "AA 0000000F 01 00000000 FFFFFFFF 00 00 FFFFFFFF",  // sound with an incomplete header
           "AA 0000000C 01 00000000 FFFFFFFF 01 00 42",        // a video frame of one byte
           "AA 00000005 63 00000000",                          // an unknown packet type
       }) {
    camera_.SendBytes(FromHex(packet));
  }
  EXPECT_EQ(ke_p2p_getChannelCount(connection_), 2);
  camera_.SendBytes(FromHex("AA 00400001"));  // announces more than the maximum length
  EXPECT_TRUE(application_.WaitForEvent("disconnect 5"));
}

TEST(BubbleDeviceWithoutText, ConnectsAgainAndStartsWithPackets) {
  BubbleCamera camera(
      {.liveSpeed = 10,
       .streamReply = "bubble\r\nContent-Type: flv-application/octet-stream\r\n\r\n"});
  Application application;
  Connection connection;
  ASSERT_EQ(connection.Connect(camera.port()), 0);
  ASSERT_EQ(ke_p2p_login(connection, "admin", "pw"), 0);
  ASSERT_EQ(ke_p2p_open_channel(connection, 0, 0, 1), 0);
  const auto frames = application.TakeFrames(10);
  ASSERT_FALSE(frames.empty());
  EXPECT_EQ(frames.front().codec, "H264");
  EXPECT_EQ(frames.front().width, 320u);
}

}  // namespace
}  // namespace device_link
