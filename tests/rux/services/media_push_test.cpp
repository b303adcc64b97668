#include "rux/services/media_push.h"

#include <gmock/gmock.h>

namespace rux {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

enum Kind { kAudio, kKeyFrame, kVideo, kData };

// A simulated stream that accepts as many frames as it has free slots. It records each frame as
// text: the source, a letter for the type, and the content.
struct Stream : Carrier {
  bool IsConnected() override { return isConnected; }
  bool HasRoom() override { return room > 0; }
  bool HasData() override { return false; }
  bool SendData(std::string_view piece) override {
    if (room == 0) return false;
    --room;
    sent.push_back(std::to_string(piece[3]) + "avVd"[piece[4] & 3] + std::string(piece.substr(5)));
    last = piece;
    return true;
  }
  void SendMessage(std::string_view) override {}

  bool isConnected = true;
  int room = 0;
  std::vector<std::string> sent;
  std::string last;
};

class MediaPush : public testing::TestWithParam<Version> {
 protected:
  void Push(unsigned source, Kind kind, std::string text = "", int tag = 0) {
    push_.SendFrame(source, reinterpret_cast<unsigned char*>(text.data()),
                    static_cast<int>(text.size()), kind, tag);
  }
  std::vector<std::string> SendAll(int room = 10'000) {
    stream_.room = room;
    push_.SendFrames();
    stream_.room = 0;
    return std::exchange(stream_.sent, {});
  }

  Stream stream_;
  std::vector<std::pair<int, int>> left_;
  CMediaPush push_{stream_, GetParam(),
                   [this](int kind, int audio) { left_.emplace_back(kind, audio); }};
};

INSTANTIATE_TEST_SUITE_P(Versions, MediaPush, testing::Values(Version::kOne, Version::kTwo));

TEST_P(MediaPush, VideoBeginsWithAKeyFrameThatReplacesQueuedFrames) {
  Push(1, kVideo, "lost");
  Push(1, kKeyFrame, "1");
  Push(1, kVideo, "2");
  Push(2, kVideo, "3");
  Push(1, kKeyFrame, "4");
  Push(1, kVideo, "5");
  EXPECT_THAT(SendAll(), testing::UnorderedElementsAre("1v4", "1V5", "2V3"));
  push_.Reset();
  Push(1, kVideo, "lost");
  EXPECT_THAT(SendAll(), IsEmpty());
}

TEST_P(MediaPush, DataIsSentFirstAndNeverDiscarded) {
  Push(3, kAudio, "a");
  Push(3, kKeyFrame, "b");
  for (int i = 0; i < 1000; ++i) Push(4, kData);
  EXPECT_THAT(SendAll(1000), testing::Each("4d"));
  EXPECT_THAT(SendAll(), ElementsAre("3aa", "3vb"));
}

TEST_P(MediaPush, DiscardsTheOldestAudioFrames) {
  EXPECT_EQ(push_.SetAudioFrameMaxCount(10), 50);
  for (int i = 0; i < 60; ++i) Push(1, kAudio, std::to_string(i));
  const auto sent = SendAll();
  EXPECT_EQ(sent.size(), 51u);
  EXPECT_EQ(sent.front(), "1a9");
  EXPECT_EQ(push_.SetAudioFrameMaxCount(800), 800);
}

TEST_P(MediaPush, OnlyVersionTwoAlternatesBetweenSources) {
  for (const unsigned source : {1, 2, 3}) {
    Push(source, kAudio, "x");
    Push(source, kAudio, "y");
  }
  left_.clear();
  if (GetParam() == Version::kOne) {
    EXPECT_THAT(SendAll(3), ElementsAre("1ax", "1ay", "2ax"));
    EXPECT_THAT(left_, ElementsAre(std::pair(0, 3)));
    EXPECT_THAT(SendAll(), ElementsAre("2ay", "3ax", "3ay"));
  } else {
    EXPECT_THAT(SendAll(1), ElementsAre("1ax"));
    EXPECT_THAT(SendAll(), ElementsAre("2ax", "3ax", "1ay", "2ay", "3ay"));
    EXPECT_THAT(left_, IsEmpty());
  }
}

// The stream has no free space for more than a second.
TEST_P(MediaPush, DiscardsLateFrames) {
  Push(1, kKeyFrame, "1");
  Push(2, kKeyFrame, "1");
  EXPECT_EQ(SendAll(1).size(), 1u);
  for (const unsigned source : {1, 2}) {
    Push(source, kVideo, "late");
    Push(source, kAudio, "late");
  }
  Push(1, kData, "never left out");
  std::this_thread::sleep_for(std::chrono::milliseconds(1100));
  Push(1, kAudio, "2");
  Push(1, kVideo, "needs the late one");
  EXPECT_THAT(SendAll(), ElementsAre("1dnever left out", "1a2", "2v1"));
  Push(1, kVideo, "so does this");
  Push(1, kKeyFrame, "3");
  Push(1, kVideo, "4");
  EXPECT_THAT(SendAll(), ElementsAre("1v3", "1V4"));
}

TEST_P(MediaPush, FramesBeginWithAHeaderOfFiveBytes) {
  stream_.room = 1;
  Push(0x01020304, kData, "", 0x55);
  EXPECT_EQ(stream_.last, "\x01\x02\x03\x04\x57");
  stream_.sent.clear();
  stream_.isConnected = false;
  Push(1, kData, "lost");
  stream_.isConnected = true;
  EXPECT_THAT(SendAll(), IsEmpty());
}

TEST_P(MediaPush, InvalidFramesDoNotBlockTheQueue) {
  std::string tooLong(64 << 20, 'x');
  push_.SendFrame(1, reinterpret_cast<unsigned char*>(tooLong.data()), 64 << 20, kData, 0);
  push_.SendFrame(1, nullptr, 5, kData, 0);
  Push(1, kData, "next");
  EXPECT_THAT(SendAll(), ElementsAre("1dnext"));
}

}  // namespace
}  // namespace rux
