/*
 * Tests in which order CMediaPush sends queued frames of audio, video and data, and which ones it
 * drops. A stream without free slots makes the frames wait. SendQueuedFrames then grants some
 * slots and returns what was sent as short texts, such as 1v4 for a key frame of source 1 with the
 * content 4. Missing texts show which frames were dropped.
 */
#include "rux/services/media_push.h"

#include <gmock/gmock.h>

namespace rux {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

enum Kind { kAudio, kKeyFrame, kVideo, kData };

// A simulated stream that accepts as many frames as it has free slots. It records each frame as
// text: the source, a letter for the type, and the content.
struct FakeStream : StreamOutput {
  bool IsConnected() override { return isConnected; }
  bool CanSendData() override { return freeSlots > 0; }
  bool HasUndeliveredData() override { return false; }
  bool SendData(std::string_view piece) override {
    if (freeSlots == 0) return false;
    --freeSlots;
    // The fourth byte is the lowest byte of the source. The low two bits of the fifth are the
    // Kind, so these letters must have the same order as the enum.
    sent.push_back(std::to_string(piece[3]) + "avVd"[piece[4] & 3] + std::string(piece.substr(5)));
    lastPiece = piece;
    return true;
  }
  void SendMessage(std::string_view) override {}

  bool isConnected = true;
  int freeSlots = 0;
  std::vector<std::string> sent;
  std::string lastPiece;
};

class MediaPush : public testing::TestWithParam<Version> {
 protected:
  void QueueFrame(unsigned source, Kind kind, std::string text = "", int tag = 0) {
    push_.SendFrame(source, reinterpret_cast<unsigned char*>(text.data()),
                    static_cast<int>(text.size()), kind, tag);
  }
  std::vector<std::string> SendQueuedFrames(int freeSlots = 10'000) {
    stream_.freeSlots = freeSlots;
    push_.SendFrames();
    // Without free slots, frames that are queued later wait for the next call.
    stream_.freeSlots = 0;
    return std::exchange(stream_.sent, {});
  }

  // The stream and the list must be constructed before push_, which refers to both.
  FakeStream stream_;
  std::vector<std::pair<int, int>> framesLeft_;
  CMediaPush push_{stream_, GetParam(),
                   [this](int kind, int audio) { framesLeft_.emplace_back(kind, audio); }};
};

INSTANTIATE_TEST_SUITE_P(Versions, MediaPush, testing::Values(Version::kOne, Version::kTwo));

TEST_P(MediaPush, VideoBeginsWithAKeyFrameThatReplacesQueuedFrames) {
  QueueFrame(1, kVideo, "lost");
  QueueFrame(1, kKeyFrame, "1");
  QueueFrame(1, kVideo, "2");
  QueueFrame(2, kVideo, "3");
  // This key frame replaces 1 and 2. Source 2 keeps its frame 3, although it never had a key
  // frame: the first one of source 1 was enough to let its video in.
  QueueFrame(1, kKeyFrame, "4");
  QueueFrame(1, kVideo, "5");
  EXPECT_THAT(SendQueuedFrames(), testing::UnorderedElementsAre("1v4", "1V5", "2V3"));
  push_.Reset();
  QueueFrame(1, kVideo, "lost");
  EXPECT_THAT(SendQueuedFrames(), IsEmpty());
}

TEST_P(MediaPush, DataIsSentFirstAndNeverDiscarded) {
  QueueFrame(3, kAudio, "a");
  QueueFrame(3, kKeyFrame, "b");
  for (int i = 0; i < 1000; ++i) QueueFrame(4, kData);
  EXPECT_THAT(SendQueuedFrames(1000), testing::Each("4d"));
  EXPECT_THAT(SendQueuedFrames(), ElementsAre("3aa", "3vb"));
}

TEST_P(MediaPush, DiscardsTheOldestAudioFrames) {
  EXPECT_EQ(push_.SetAudioFrameMaxCount(10), 50);
  for (int i = 0; i < 60; ++i) QueueFrame(1, kAudio, std::to_string(i));
  const auto sent = SendQueuedFrames();
  EXPECT_EQ(sent.size(), 51u);
  // One frame more than the limit of 50 can wait. Frames 51 to 59 each push out the oldest, so 0
  // to 8 are lost.
  EXPECT_EQ(sent.front(), "1a9");
  EXPECT_EQ(push_.SetAudioFrameMaxCount(800), 800);
}

TEST_P(MediaPush, OnlyVersionTwoAlternatesBetweenSources) {
  for (const unsigned source : {1, 2, 3}) {
    QueueFrame(source, kAudio, "x");
    QueueFrame(source, kAudio, "y");
  }
  framesLeft_.clear();
  if (GetParam() == Version::kOne) {
    EXPECT_THAT(SendQueuedFrames(3), ElementsAre("1ax", "1ay", "2ax"));
    // Three of the six frames found a slot, so three of kind 0, audio, are left.
    EXPECT_THAT(framesLeft_, ElementsAre(std::pair(0, 3)));
    EXPECT_THAT(SendQueuedFrames(), ElementsAre("2ay", "3ax", "3ay"));
  } else {
    EXPECT_THAT(SendQueuedFrames(1), ElementsAre("1ax"));
    // The second call continues with source 2, not with source 1 again.
    EXPECT_THAT(SendQueuedFrames(), ElementsAre("2ax", "3ax", "1ay", "2ay", "3ay"));
    EXPECT_THAT(framesLeft_, IsEmpty());
  }
}

// The stream has no free space for more than a second.
TEST_P(MediaPush, DiscardsLateFrames) {
  QueueFrame(1, kKeyFrame, "1");
  QueueFrame(2, kKeyFrame, "1");
  EXPECT_EQ(SendQueuedFrames(1).size(), 1u);
  for (const unsigned source : {1, 2}) {
    QueueFrame(source, kVideo, "late");
    QueueFrame(source, kAudio, "late");
  }
  QueueFrame(1, kData, "never left out");
  std::this_thread::sleep_for(std::chrono::milliseconds(1100));
  QueueFrame(1, kAudio, "2");
  QueueFrame(1, kVideo, "needs the late one");
  // Late audio and video frames are dropped, but not data or the waiting key frame of source 2.
  // The new video frame of source 1 is dropped too, because it builds on a late one. Source 1 then
  // needs another key frame.
  EXPECT_THAT(SendQueuedFrames(), ElementsAre("1dnever left out", "1a2", "2v1"));
  QueueFrame(1, kVideo, "so does this");
  QueueFrame(1, kKeyFrame, "3");
  QueueFrame(1, kVideo, "4");
  EXPECT_THAT(SendQueuedFrames(), ElementsAre("1v3", "1V4"));
}

TEST_P(MediaPush, FramesBeginWithAHeaderOfFiveBytes) {
  stream_.freeSlots = 1;
  QueueFrame(0x01020304, kData, "", 0x55);
  // The source is big-endian. In the tag 0x55, the low two bits are set to the kind 3, which gives
  // 0x57.
  EXPECT_EQ(stream_.lastPiece, "\x01\x02\x03\x04\x57");
  stream_.sent.clear();
  stream_.isConnected = false;
  // A frame for a broken connection is dropped at once, so it isn't sent after the stream is
  // connected again.
  QueueFrame(1, kData, "lost");
  stream_.isConnected = true;
  EXPECT_THAT(SendQueuedFrames(), IsEmpty());
}

TEST_P(MediaPush, InvalidFramesDoNotBlockTheQueue) {
  std::string tooLong(64 << 20, 'x');
  push_.SendFrame(1, reinterpret_cast<unsigned char*>(tooLong.data()), 64 << 20, kData, 0);
  push_.SendFrame(1, nullptr, 5, kData, 0);
  QueueFrame(1, kData, "next");
  EXPECT_THAT(SendQueuedFrames(), ElementsAre("1dnext"));
}

}  // namespace
}  // namespace rux
