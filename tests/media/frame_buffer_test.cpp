/*
 * Checks the buffer through which a device's frames reach their readers, and the functions that
 * prepare these frames. The helpers write frames that carry a number in their first bytes, and the
 * tests conclude from the numbers that come back which frames were skipped, evicted or repeated. A
 * reader that has lost video must continue at a key frame, whereas a reset lets it begin with
 * whatever is written next. The last two tests need no buffer: they check how codecs are
 * recognised, how sound headers are removed and how parameter sets are joined with their picture.
 */
#include "media/frame_buffer.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <random>
#include <set>
#include <thread>

#include "media/frame_joiner.h"
#include "test_support/test_video.h"

namespace {

using base::Clock;
using media::Codec;
using media::FrameType;
using test_support::AccessUnit;
using test_support::VideoCodec;
using namespace std::chrono_literals;

// Returns the data of a test frame. All of its bytes are derived from the frame's number, so that a
// test can recognise a frame and check that it is intact.
std::vector<uint8_t> MakePayload(uint32_t number, size_t size) {
  // The product is reduced to one byte: frame 9 is filled with 279 - 256 = 23. The number then
  // replaces the first four bytes, so the size must be at least 4.
  std::vector<uint8_t> data(size, static_cast<uint8_t>(number * 31));
  std::memcpy(data.data(), &number, sizeof number);
  return data;
}

uint32_t ReadNumber(const MediaFrame& frame) {
  uint32_t number;
  std::memcpy(&number, frame.data.data(), sizeof number);
  return number;
}

// Rebuilds the expected data from the frame's own number and size, so no list of the written
// frames is needed. The kPadding bytes lie behind the span: the buffer must provide them and set
// them to zero.
bool IsIntact(const MediaFrame& frame) {
  const std::vector<uint8_t> expected = MakePayload(ReadNumber(frame), frame.data.size());
  return std::ranges::equal(frame.data, expected) &&
         std::all_of(frame.data.end(), frame.data.end() + MediaFrame::kPadding,
                     [](uint8_t byte) { return byte == 0; });
}

// The payload is destroyed on return, so a later read can find it intact only if the buffer has
// its own copy.
bool Write(MediaBuffer& buffer, FrameType type, uint32_t number, size_t size = 1000) {
  const std::vector<uint8_t> data = MakePayload(number, size);
  return buffer.Write({.type = type, .data = data});
}

std::optional<uint32_t> ReadNow(MediaBuffer::Reader& reader) {
  const std::optional<MediaFrame> frame = reader.Read(Clock::now());
  if (!frame) return std::nullopt;
  return ReadNumber(*frame);
}

// Expects that the reader repeats all frames from a key frame up to the newest frame that it has
// read. Frames may be missing at the end if the writer evicts them meanwhile.
void ExpectReplayFromKeyFrame(MediaBuffer::Reader& reader, uint32_t newest) {
  // Zero means that no frame has been repeated yet. Callers must therefore number their frames
  // from 1.
  uint32_t last = 0;
  reader.ReplayFrames(1, [&](const MediaFrame& frame) {
    EXPECT_TRUE(IsIntact(frame));
    EXPECT_LE(ReadNumber(frame), newest);
    // Exactly the first repeated frame must be a key frame. A second one would show that the
    // replay began before the newest key frame.
    EXPECT_EQ(last == 0, frame.type == FrameType::kKeyFrame);
    if (last != 0) {
      EXPECT_EQ(ReadNumber(frame), last + 1);
    }
    last = ReadNumber(frame);
  });
}

TEST(FrameBuffer, SlowReadersGetIntactFramesAndContinueAtAKeyFrame) {
  constexpr uint32_t kFrames = 20'000;
  MediaBuffer buffer(60'000);  // has space for about 20 frames
  std::atomic<bool> isEverythingWritten = false;

  // Reads until the writer has finished and returns how often frames were missing. The timeout of
  // 10 ms lets the loop notice the end even if no further frame arrives.
  const auto read = [&](int framesPerPause, std::chrono::microseconds pause) {
    MediaBuffer::Reader reader(buffer);
    uint32_t last = 0;
    int gaps = 0;
    for (int count = 1;; ++count) {
      const std::optional<MediaFrame> frame = reader.Read(Clock::now() + 10ms);
      if (!frame && isEverythingWritten) break;
      if (!frame) continue;
      // The pause lies between the read and the check, so the writer continues while this frame is
      // in use. The frame must not be overwritten, although the buffer is refilled many times.
      if (count % framesPerPause == 0) std::this_thread::sleep_for(pause);
      EXPECT_TRUE(IsIntact(*frame));
      const uint32_t number = ReadNumber(*frame);
      EXPECT_GT(number, last);
      // Frames may be skipped, but the first one after a gap must be decodable without its
      // predecessors. If the thread starts late, a first frame other than number 1 counts as a gap
      // too.
      if (number != last + 1) {
        EXPECT_EQ(frame->type, FrameType::kKeyFrame);
        ++gaps;
      }
      last = number;
      if (count % 7 == 0) ExpectReplayFromKeyFrame(reader, number);
    }
    // The last frame is a key frame, since 20,000 is divisible by 8. Even a reader that has fallen
    // behind can therefore continue near the end.
    EXPECT_GT(last, kFrames - 20);
    return gaps;
  };
  std::thread fastReader([&] { read(1'000'000, 0us); });
  std::thread slowReader([&] { EXPECT_GT(read(10, 3ms), 3); });

  std::mt19937 random(1);
  for (uint32_t number = 1; number <= kFrames; ++number) {
    // Divisibility by 8 is tested first: frame 24 is a key frame, although it is also divisible by
    // 3. Frame 9 is sound and frame 10 is video.
    const FrameType type = number % 8 == 0   ? FrameType::kKeyFrame
                           : number % 3 == 0 ? FrameType::kSound
                                             : FrameType::kVideo;
    ASSERT_TRUE(Write(buffer, type, number, 100 + random() % 5000));
    if (number % 20 == 0) std::this_thread::sleep_for(200us);
  }
  // Must be set before the joins, because the readers leave their loops only when they see it.
  isEverythingWritten = true;
  fastReader.join();
  slowReader.join();
}

TEST(FrameBuffer, DoesNotCountEvictedFramesAsUnread) {
  MediaBuffer buffer(10'000);  // has space for 9 frames
  MediaBuffer::Reader reader(buffer);
  Write(buffer, FrameType::kKeyFrame, 1);
  Write(buffer, FrameType::kSound, 2);
  Write(buffer, FrameType::kVideo, 3);
  EXPECT_EQ(reader.CountUnreadFrames().videoFrames, 2);
  EXPECT_EQ(ReadNow(reader), 1);
  EXPECT_EQ(reader.CountUnreadFrames().videoFrames, 1);

  // A device is paused while there are too many unread frames. Evicted frames can't be read any
  // more. If they were counted, the device would stay paused forever.
  for (uint32_t number = 4; number < 20; ++number) Write(buffer, FrameType::kVideo, number);
  // The 16 new frames have evicted frames 2 and 3. The buffer still contains video, but the reader
  // has a gap and there is no key frame after it, so none of this video is readable for it.
  EXPECT_EQ(reader.CountUnreadFrames().videoFrames, 0);
  EXPECT_EQ(reader.CountUnreadFrames().bytes, 0);
  EXPECT_EQ(ReadNow(reader), std::nullopt);

  Write(buffer, FrameType::kKeyFrame, 20);
  Write(buffer, FrameType::kVideo, 21);
  EXPECT_EQ(reader.CountUnreadFrames().videoFrames, 2);
  EXPECT_EQ(ReadNow(reader), 20);
  EXPECT_EQ(ReadNow(reader), 21);
  EXPECT_EQ(reader.CountUnreadFrames().videoFrames, 0);
}

TEST(FrameBuffer, ReadingBeginsAtTheNewestKeyFrameOrAfterAReset) {
  MediaBuffer buffer(100'000);
  for (uint32_t number = 1; number <= 12; ++number)
    Write(buffer, number % 5 == 0 ? FrameType::kKeyFrame : FrameType::kVideo, number);
  // The key frames are 5 and 10. The reader is created after all writes and begins at 10, which
  // leaves 11 and 12 unread until the reset discards them.
  MediaBuffer::Reader reader(buffer);
  EXPECT_EQ(ReadNow(reader), 10);

  buffer.DiscardAllFrames();
  EXPECT_EQ(ReadNow(reader), std::nullopt);
  Write(buffer, FrameType::kSound, 13);
  EXPECT_EQ(ReadNow(reader), 13);
}

// If the reader keeps up, the buffer reuses memory instead of filling up. Otherwise, 64 windows
// would need the memory of 64 full buffers. But the frames since the second newest key frame must
// remain available, because a recording that was started a moment ago may begin there.
TEST(FrameBuffer, UsesLittleMemoryWhileTheReaderKeepsUp) {
  MediaBuffer buffer(100'000);
  MediaBuffer::Reader reader(buffer);
  std::set<const uint8_t*> addresses;
  for (uint32_t number = 0; number < 500; ++number) {
    if (number % 50 == 0) buffer.DiscardAllFrames();
    Write(buffer, number % 10 == 0 ? FrameType::kKeyFrame : FrameType::kVideo, number);
    const std::optional<MediaFrame> frame = reader.Read(Clock::now());
    ASSERT_TRUE(frame && IsIntact(*frame));
    addresses.insert(frame->data.data());

    // This start value is greater than any expected result, so the check below also fails if
    // nothing is repeated.
    uint32_t firstReplayed = number + 1;
    reader.ReplayFrames(2, [&](const MediaFrame& replayed) {
      firstReplayed = std::min(firstReplayed, ReadNumber(replayed));
    });
    const uint32_t sinceReset = number % 50;
    // Example: for frame 73, 23 frames after the reset at 50, the result is 73 - 3 - 10 = 60, the
    // second newest key frame. For frame 57 it is 57 - 7 = 50, because there is only one key frame
    // since the reset.
    EXPECT_EQ(firstReplayed, number - sinceReset % 10 - (sinceReset < 10 ? 0 : 10));
  }
  // At most 20 frames must remain available, for example 50 to 69. The limit leaves room for two
  // more, far below what the whole buffer can hold.
  EXPECT_LE(addresses.size(), 22);
}

TEST(FrameBuffer, ResetReleasesAllMemoryExceptTheFrameInUse) {
  constexpr size_t kSize = 100'000;
  MediaBuffer buffer(20 * kSize);
  MediaBuffer::Reader reader(buffer);
  std::vector<const uint8_t*> addresses;
  std::optional<MediaFrame> frame;
  for (uint32_t number = 0; number < 16; ++number) {
    // With a single key frame at the beginning, all 16 frames must remain available, so none of
    // their memory is reused before the reset.
    Write(buffer, number == 0 ? FrameType::kKeyFrame : FrameType::kVideo, number, kSize);
    frame = reader.Read(Clock::now());
    ASSERT_TRUE(frame);
    addresses.push_back(frame->data.data());
  }
  // mincore needs the start of a page, so the address is rounded down: with pages of 4096 bytes,
  // 10,000 becomes 8192. Only the page with the frame's first byte is examined.
  const auto isInMemory = [](const uint8_t* address) {
    const auto page = reinterpret_cast<uintptr_t>(address) / getpagesize() * getpagesize();
    unsigned char state = 0;
    EXPECT_EQ(mincore(reinterpret_cast<void*>(page), 1, &state), 0);
    return (state & 1) != 0;
  };
  EXPECT_EQ(std::ranges::count_if(addresses, isInMemory), 16);
  buffer.DiscardAllFrames();
  EXPECT_TRUE(IsIntact(*frame));
  // The frame in use stays in memory, and so do incomplete pages at both ends of the buffer.
  EXPECT_LE(std::ranges::count_if(addresses, isInMemory), 3);
}

TEST(FrameBuffer, VideoContinuesAtAKeyFrameAfterAFrameThatDoesNotFit) {
  MediaBuffer buffer(10'000);
  MediaBuffer::Reader reader(buffer);
  Write(buffer, FrameType::kKeyFrame, 1);
  EXPECT_EQ(ReadNow(reader), 1);
  EXPECT_FALSE(Write(buffer, FrameType::kVideo, 2, 10'000));
  // This frame is small enough, but it depends on the lost one, so it is refused. Sound doesn't
  // depend on other frames and is still accepted.
  EXPECT_FALSE(Write(buffer, FrameType::kVideo, 3));
  EXPECT_TRUE(Write(buffer, FrameType::kSound, 4));
  EXPECT_TRUE(Write(buffer, FrameType::kKeyFrame, 5));
  EXPECT_EQ(ReadNow(reader), 4);
  EXPECT_EQ(ReadNow(reader), 5);
}

TEST(FrameBuffer, WakeReadersEndsAWait) {
  MediaBuffer buffer(10'000);
  MediaBuffer::Reader reader(buffer);
  const Clock::time_point start = Clock::now();
  // This thread may run before Read begins to wait. The call must end the wait in that case too.
  std::thread wakeThread([&] { buffer.WakeReaders(); });
  EXPECT_FALSE(reader.Read(start + 60s));
  EXPECT_LT(Clock::now() - start, 50s);
  wakeThread.join();
}

TEST(Frame, RecognisesCodecsAndRemovesSoundHeaders) {
  const std::vector<uint8_t> samples(320, 0xd5);
  std::vector<uint8_t> withHeader(36 + samples.size(), 0);
  // The length is stored with its low byte first: 320 is 64 + 1 * 256.
  withHeader[4] = 320 & 0xff;
  withHeader[5] = 320 >> 8;
  std::ranges::copy(samples, withHeader.begin() + 36);

  // The same samples, described as 2 chunks of 160 bytes. The result must contain both chunks,
  // that is 320 bytes.
  std::vector<uint8_t> inChunks = withHeader;
  inChunks[0] = 2;
  inChunks[4] = 160;
  inChunks[5] = 0;

  std::vector<uint8_t> aac(200, 0x11);  // an AAC frame of 200 bytes with 8000 samples per second
  // The frame length is spread over three bytes: the fifth contains 200 / 8 = 25, and the
  // remainder 0 is in the upper three bits of the sixth.
  const uint8_t adts[] = {0xff, 0xf1, 0x6c, 0x40, 200 >> 3, (200 & 7) << 5 | 0x1f, 0xfc};
  std::ranges::copy(adts, aac.begin());

  std::vector<uint8_t> afterUnknownHeader(36, 7);
  // Must be copied before the samples are appended, so that both vectors begin with the same 36
  // bytes.
  std::vector<uint8_t> aacAfterUnknownHeader = afterUnknownHeader;
  afterUnknownHeader.insert(afterUnknownHeader.end(), samples.begin(), samples.end());
  aacAfterUnknownHeader.insert(aacAfterUnknownHeader.end(), aac.begin(), aac.end());

  const struct {
    const char* codecName;
    FrameType type;
    const std::vector<uint8_t>& data;
    Codec codec;
    size_t size;
  } cases[] = {
      {"H264", FrameType::kKeyFrame, samples, Codec::kH264, 320},
      {"h265", FrameType::kVideo, samples, Codec::kHevc, 320},
      {"G711A", FrameType::kSound, samples, Codec::kAlaw, 320},
      {"G711A", FrameType::kSound, withHeader, Codec::kAlaw, 320},
      {"G711U", FrameType::kSound, withHeader, Codec::kMulaw, 320},
      {"G711A", FrameType::kSound, inChunks, Codec::kAlaw, 320},
      {"G711A", FrameType::kSound, afterUnknownHeader, Codec::kAlaw, 320},
      {"AAC", FrameType::kSound, aacAfterUnknownHeader, Codec::kAac, 200},
      {"AAC", FrameType::kSound, samples, Codec::kAac, 320},
      {"G711", FrameType::kSound, aac, Codec::kAac, 200},
      {"", FrameType::kSound, std::vector<uint8_t>(160, 0xff), Codec::kMulaw, 160},
  };
  // The data can overrule the name: an ADTS header makes a frame AAC even if the device calls it
  // G711. Data without a known header keeps its full size.
  for (const auto& [codecName, type, data, codec, size] : cases) {
    const MediaFrame frame = media::MakeMediaFrame(data, type, 5, 7, codecName);
    EXPECT_EQ(frame.codec, codec) << codecName;
    EXPECT_EQ(frame.data.size(), size) << codecName;
  }
}

// Devices may send parameter sets as separate frames. These can be marked as key frames or not.
TEST(Frame, IsJoinedWithItsParameterSets) {
  for (const Codec codec : {Codec::kH264, Codec::kHevc}) {
    const bool isHevc = codec == Codec::kHevc;
    const std::vector<AccessUnit> units = test_support::EncodeVideo(
        test_support::PaintTestPicture, {.codec = isHevc ? VideoCodec::kHevc : VideoCodec::kH264,
                                         .frames = 6,
                                         .keyFrameDistance = 3});
    for (const FrameType setType : {FrameType::kKeyFrame, FrameType::kVideo}) {
      media::FrameJoiner joiner;
      for (const AccessUnit& unit : units) {
        const FrameType type = unit.key ? FrameType::kKeyFrame : FrameType::kVideo;
        std::span<const uint8_t> remaining = unit.data;
        // A key frame begins with two parameter sets in H.264 (SPS and PPS) and with three in
        // HEVC, which also has a VPS. Other frames are passed on whole.
        for (int missingSets = unit.key ? (isHevc ? 3 : 2) : 0; missingSets > 0; --missingSets) {
          const uint8_t start[] = {0, 0, 1};
          // The search begins at byte 4 to skip the set's own start code. If the next start code
          // has four bytes, its first zero stays with this set, which doesn't matter once the
          // pieces are joined.
          const size_t size =
              std::ranges::search(remaining.subspan(4), start).begin() - remaining.begin();
          EXPECT_FALSE(joiner.JoinWithParameterSets(
              {.type = setType, .codec = codec, .data = remaining.first(size)}));
          remaining = remaining.subspan(size);
        }
        const auto frame =
            joiner.JoinWithParameterSets({.type = type, .codec = codec, .data = remaining});
        ASSERT_TRUE(frame);
        EXPECT_EQ(frame->type, type);
        // The joined frame must equal the encoder's output byte for byte. This also shows that a
        // frame that isn't a key frame gets no sets put before it.
        EXPECT_TRUE(std::ranges::equal(frame->data, unit.data));
      }
    }
  }
}

}  // namespace
