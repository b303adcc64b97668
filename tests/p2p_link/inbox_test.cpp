// Tests what happens to a device's messages before the callbacks receive them.
#include "p2p_link/inbox.h"

#include <gmock/gmock.h>

#include <thread>

#include "base/bytes.h"
#include "p2p_link/bandwidth.h"
#include "test_devices/link_session.h"
#include "test_devices/wire.h"

using base::milliseconds;
using p2p_link::Inbox;
using test_devices::LinkSession;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;

namespace {

// The inbox keeps live and recorded frames apart by this kind, even on the same channel.
constexpr uint32_t kLive = 0;
constexpr uint32_t kRecorded = 1;
const std::string kFormat(32, '\0');

// In these tests, type 1 is a key frame, 2 a picture that depends on earlier ones, 0 sound and 15
// information about the device.
std::string Frame(int type, std::string_view data, uint32_t channel = 0, uint32_t kind = kLive) {
  return LinkSession::MakeFrame(kind, {type, data, 0}, channel, kFormat);
}

// Returns the data of a frame or reply.
std::string GetContent(const std::vector<uint8_t>& message) {
  // What isn't a frame must be a valid reply, because the result of ReadReply is used without a
  // check.
  const auto frame = p2p_link::ReadFrame(message);
  const auto data = frame ? frame->data : p2p_link::ReadReply(message)->payload;
  return {data.begin(), data.end()};
}

// Adds all messages to the inbox, and then returns the data of all frames and replies that can be
// read from it.
std::vector<std::string> PassThroughInbox(Inbox& inbox, const std::vector<std::string>& messages) {
  for (const std::string& message : messages) inbox.AddRepliesAndFrames(base::AsBytes(message));
  // Lets the loop below end: once the queue is empty, WaitForMessage returns nothing instead of
  // waiting for more. The inbox can't be filled again afterwards.
  inbox.StopAcceptingMessages();
  std::vector<std::string> contents;
  while (const auto message = inbox.WaitForMessage()) contents.push_back(GetContent(*message));
  return contents;
}

std::vector<std::string> PassThroughInbox(const std::vector<std::string>& messages) {
  Inbox inbox;
  return PassThroughInbox(inbox, messages);
}

TEST(Inbox, JoinsTheFragmentsOfFrames) {
  const std::string frame = Frame(1, "picture");
  const std::string start = frame.substr(0, 66);
  const std::string reply = LinkSession::MakeReply(11, 1, 0, "reply");
  EXPECT_THAT(PassThroughInbox({frame}), ElementsAre("picture"));
  EXPECT_THAT(PassThroughInbox({start, frame.substr(66, 2), frame.substr(68)}),
              ElementsAre("picture"));
  // A reply between two fragments doesn't disturb the frame. It is delivered first because it is
  // complete first.
  EXPECT_THAT(PassThroughInbox({start, reply, frame.substr(66)}), ElementsAre("reply", "picture"));
  EXPECT_THAT(PassThroughInbox({frame.substr(66), frame}), ElementsAre("picture"))
      << "the start is missing";
  // A new start discards the unfinished frame, so one picture arrives, not two.
  EXPECT_THAT(PassThroughInbox({start, frame}), ElementsAre("picture")) << "the rest is missing";
  // A fragment longer than the missing rest invalidates the frame, but not the one after it.
  EXPECT_THAT(PassThroughInbox({start, "much too much", frame}), ElementsAre("picture"));
}

TEST(Inbox, JoinsTheFragmentsOfReplies) {
  using test_devices::LittleEndian;
  const std::string frame = Frame(1, "picture");
  const std::string frameStart = frame.substr(0, 66);
  const std::string frameEnd = frame.substr(66);
  // The number at the end of the payload announces four bytes of data after the reply, here
  // "data". They aren't part of the payload that GetContent returns.
  const std::string payload = std::string(32, '-') + LittleEndian(4);
  const std::string reply = LinkSession::MakeReply(151, 1, 0, payload);
  // While the reply lacks data, fragments belong to it and not to the frame begun earlier: "d",
  // "at" and "a" make up the four bytes, and then frameEnd completes the picture.
  EXPECT_THAT(PassThroughInbox({frameStart, reply + "d", "at", "a", frameEnd}),
              ElementsAre(payload, "picture"));
  // A complete frame may overtake a reply that still waits for data.
  EXPECT_THAT(PassThroughInbox({reply + "d", frame, "ata"}), ElementsAre("picture", payload));
  EXPECT_THAT(
      PassThroughInbox({LinkSession::MakeReply(41, 1, 0, "done") + Frame(1, std::string(90, 'x'))}),
      ElementsAre("done", std::string(90, 'x')))
      << "no data follows this reply";
  // A refused request has no data, although its payload still says 4. If the inbox believed that
  // number, it would take "?" and three bytes of frameEnd, and the picture would be lost.
  const std::string refusal = LinkSession::MakeReply(151, 1, -1, payload);
  EXPECT_THAT(PassThroughInbox({frameStart, refusal + "?", frameEnd}),
              ElementsAre(payload, "picture"));
}

TEST(Inbox, DropsInvalidFrames) {
  std::string hugeFrame = Frame(1, "picture");
  // The frame now claims an enormous size. It must be dropped at once, without taking "more" as
  // its next fragment.
  hugeFrame.replace(12, 4, "\xFF\xFF\xFF\xFF");
  EXPECT_THAT(PassThroughInbox({"", "KNL", "MARF", "NARF1234", hugeFrame, "more", Frame(1, "")}),
              IsEmpty());
}

TEST(Inbox, VideoContinuesWithAKeyFrameAfterALoss) {
  const auto numbered = [](uint32_t number, int type, const char* data, uint32_t channel = 0) {
    return LinkSession::MakeNumberedFrame(number, Frame(type, data, channel));
  };
  // Picture 7 comes before any key frame and is dropped. The empty frame 10 isn't delivered but
  // still counts, so 11 follows without a gap. Number 12 is missing, so 13 and 14 are dropped
  // until key frame 15. Sound and the other channel have their own numbers and aren't affected.
  // The step back from 15 to 2 is a new count and not a loss.
  EXPECT_THAT(PassThroughInbox({numbered(7, 2, "early"), numbered(8, 1, "K8"), numbered(9, 2, "P9"),
                                numbered(10, 2, ""), numbered(11, 2, "P11"), numbered(13, 2, "gap"),
                                numbered(14, 2, "still"), numbered(0, 0, "sound"),
                                numbered(1, 1, "other channel", 1), numbered(15, 1, "K15"),
                                numbered(2, 2, "counts anew"), numbered(3, 2, "P3")}),
              ElementsAre("K8", "P9", "P11", "sound", "other channel", "K15", "counts anew", "P3"));
}

TEST(Inbox, NewStreamBeginsWithAKeyFrame) {
  Inbox inbox;
  inbox.AddRepliesAndFrames(base::AsBytes(LinkSession::MakeNumberedFrame(1, Frame(1, "before"))));
  // "before" is already queued and stays. The skip affects what is added later, so "old" is
  // dropped although its number follows.
  inbox.SkipToNextKeyFrame(kLive, 0);
  // A channel number out of range must do no harm. For such a channel the inbox doesn't check the
  // order either, so "far channel" passes without a key frame.
  inbox.SkipToNextKeyFrame(kRecorded, 500);  // no such channel
  EXPECT_THAT(
      PassThroughInbox(
          inbox, {LinkSession::MakeNumberedFrame(2, Frame(2, "old")),
                  LinkSession::MakeNumberedFrame(9, Frame(2, "recorded, first", 0, kRecorded)),
                  Frame(2, "not numbered"), LinkSession::MakeNumberedFrame(1, Frame(1, "K")),
                  LinkSession::MakeNumberedFrame(2, Frame(2, "P")),
                  LinkSession::MakeNumberedFrame(9, Frame(2, "far channel", 500))}),
      ElementsAre("before", "not numbered", "K", "P", "far channel"));
}

// The messages aren't read for a while. The inbox must not grow without limit, and after a dropped
// frame the video must continue with a key frame.
TEST(Inbox, DropsLiveFramesWhenItIsFull) {
  constexpr size_t kMegabyte = 1 << 20;
  Inbox inbox;
  const std::string largeFrame = Frame(2, std::string(kMegabyte, 'x'));
  // Nobody reads meanwhile, so part of these 40 MB must be dropped.
  for (int i = 0; i < 40; ++i) inbox.AddRepliesAndFrames(base::AsBytes(largeFrame));
  for (int i = 0; i < 20; ++i) EXPECT_EQ(inbox.WaitForMessage()->size(), largeFrame.size());
  // Reading has made room again, but "broken" is still dropped, because it depends on frames that
  // are gone.
  const auto contents =
      PassThroughInbox(inbox, {Frame(2, "broken"), Frame(1, "key"), Frame(2, "next")});
  ASSERT_GT(contents.size(), 2);
  // At most 14 messages, two of them small, leave 12 large frames. With the 20 read before, the
  // inbox has kept between 21 and 32 of the 40.
  EXPECT_LT(contents.size(), 15);
  EXPECT_EQ(contents.end()[-3].size(), kMegabyte);
  EXPECT_EQ(contents.end()[-2], "key");
  EXPECT_EQ(contents.end()[-1], "next");
}

// The messages aren't read for more than two seconds.
TEST(Inbox, DropsLatePicturesButNoInformationAboutTheDevice) {
  Inbox inbox;
  inbox.AddRepliesAndFrames(base::AsBytes(Frame(15, "lens")));
  inbox.AddRepliesAndFrames(base::AsBytes(Frame(1, "late")));
  std::this_thread::sleep_for(milliseconds(2100));
  // "late" is too old, and "broken" depends on it, so video resumes with "key". "lens" is just as
  // old but must arrive, since no later message would replace it.
  EXPECT_THAT(PassThroughInbox(inbox, {Frame(2, "broken"), Frame(1, "key")}),
              ElementsAre("lens", "key"));
}

TEST(Inbox, RepeatedInformationAboutTheDeviceIsQueuedOnce) {
  Inbox inbox;
  // Each channel's information is compared with the last one of that channel. The second "lens"
  // delivered is therefore that of channel 1, and the last one counts as news because "moved" came
  // in between.
  EXPECT_THAT(PassThroughInbox(inbox, {Frame(15, "lens"), Frame(1, "key"), Frame(15, "lens"),
                                       Frame(15, "lens", 1), Frame(2, "next"), Frame(15, "moved"),
                                       Frame(15, "lens")}),
              ElementsAre("lens", "key", "lens", "next", "moved", "lens"));
}

TEST(Inbox, InformationAboutTheDeviceArrivesAgainForANewStream) {
  const std::string reply = LinkSession::MakeReply(31, 1, 0, "stream is open");
  // The successful reply 31 makes the inbox forget what it has delivered, so "lens" passes once
  // more. The third one is a repetition again.
  EXPECT_THAT(PassThroughInbox({Frame(15, "lens"), reply, Frame(15, "lens"), Frame(15, "lens")}),
              ElementsAre("lens", "stream is open", "lens"));
}

// The application needs 30 ms for each message. Live video must not wait until all recorded frames
// have been read. Live video gets more time than the recording, because it can't wait.
TEST(Inbox, LiveVideoAndRecordingsTakeTurns) {
  Inbox inbox;
  const auto add = [&](const std::string& message) {
    inbox.AddRepliesAndFrames(base::AsBytes(message));
  };
  for (int i = 1; i <= 3; ++i) add(Frame(1, "recorded " + std::to_string(i), 0, kRecorded));
  add(LinkSession::MakeReply(31, 1, 0, "live stream is open"));
  for (int i = 1; i <= 15; ++i) add(Frame(1, "live frame"));
  // This reply waits in line behind the recorded frames, whereas reply 31 for the live stream goes
  // with the live frames and precedes them.
  add(LinkSession::MakeReply(11, 1, 0, "login"));

  const auto readNext = [&] {
    const std::string content = GetContent(*inbox.WaitForMessage());
    std::this_thread::sleep_for(milliseconds(30));
    return content;
  };
  EXPECT_EQ(readNext(), "recorded 1");
  std::vector<std::string> live;
  // Each round reads live messages until something else gets its turn. The time includes that last
  // message, so more than 100 ms means about three live messages and one other, 4 * 30 = 120 ms.
  for (const char* next : {"recorded 2", "recorded 3", "login"}) {
    const auto start = base::Clock::now();
    std::string content = readNext();
    EXPECT_THAT(content, StartsWith("live"));
    for (; content.starts_with("live"); content = readNext()) live.push_back(content);
    EXPECT_EQ(content, next);
    EXPECT_GT(base::Clock::now() - start, milliseconds(100));
  }
  EXPECT_EQ(live.front(), "live stream is open");
}

// The application needs 15 ms for each message. Recorded frames that have waited for more than a
// second get as much time as live video.
TEST(Inbox, LateRecordingsGetMoreTime) {
  Inbox inbox;
  // With 60 messages of each kind and 40 reads, neither kind runs out, so the inbox has a choice
  // each time.
  for (int i = 0; i < 60; ++i) {
    inbox.AddRepliesAndFrames(base::AsBytes(Frame(1, "recorded", 0, kRecorded)));
    inbox.AddRepliesAndFrames(base::AsBytes(Frame(1, "live")));
  }
  // More than the second that makes recordings late, but with the 600 ms of reading below still
  // under the two seconds after which live pictures are dropped.
  std::this_thread::sleep_for(milliseconds(1100));
  int recorded = 0;
  for (int i = 0; i < 40; ++i) {
    recorded += GetContent(*inbox.WaitForMessage()) == "recorded";
    std::this_thread::sleep_for(milliseconds(15));
  }
  // Equal time means half of the 40 messages. The tolerance is needed because turns are measured
  // in time, not in messages.
  EXPECT_NEAR(recorded, 20, 5);
}

TEST(BandwidthReporter, ReportsChangesAndTriesHigherRates) {
  p2p_link::BandwidthReporter reporter;
  auto now = base::Clock::now();
  // Moves a simulated clock, so the test doesn't have to wait.
  const auto getRateAfter = [&](int seconds, uint32_t measuredRate) {
    now += std::chrono::seconds(seconds);
    return reporter.GetRateToReport(measuredRate, now);
  };
  EXPECT_EQ(getRateAfter(1, 1000), 1000);
  // A change of 4 % is too small to report.
  EXPECT_EQ(getRateAfter(1, 1040), std::nullopt);
  // The attempt is 5 % above the measured rate.
  EXPECT_EQ(getRateAfter(5, 1000), 1050) << "tries a higher rate on a steady link";
  EXPECT_EQ(getRateAfter(1, 900), std::nullopt) << "the device's reaction to the higher rate";
  // The lower rate has now lasted beyond the reaction to the attempt, so it counts as a real
  // change.
  EXPECT_EQ(getRateAfter(1, 900), 900);
}

}  // namespace
