// AvClient and AvServer together, over a network that loses, repeats and delays datagrams.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <future>
#include <map>
#include <thread>

#include "../lossy_network.h"
#include "canal.h"
#include "test_devices/clip.h"
#include "uidl/connect/connect_attempt.h"
#include "uidl/device/session_acceptor.h"
#include "uidl/media/av_client.h"
#include "uidl/media/av_server.h"

namespace uidl {
namespace {

using std::chrono::seconds;
using Bytes = std::vector<uint8_t>;

// The acceptor and each connect attempt get this same id, so the client looks for exactly the
// device that the fixture runs.
constexpr char kUid[] = "MEDIADEVICE000000001";
// The numbers aren't percentages. The dead network has lost = 1 and the poor one lost = 20, so
// apart from 0, which turns a fault off, a smaller number means a worse network.
constexpr LossyNetwork::Faults kPoorNetwork{.lost = 20, .duplicated = 50, .delayed = 20};
constexpr LossyNetwork::Faults kPerfectNetwork{0, 0, 0};
constexpr LossyNetwork::Faults kDeadNetwork{.lost = 1, .duplicated = 0, .delayed = 0};
// Goes to calls that take a stop flag. As it stays false, those waits end only with a result or at
// their deadline.
const std::atomic<bool> kNoStop = false;

// Each call counts its 60 seconds from now. A loop must therefore store the result once; calling
// this in the loop's condition would move the end forward forever.
Clock::time_point MakeDeadline() {
  return Clock::now() + seconds(60);
}

// The device passes 0. The client passes the port of the simulated network, so that its search
// goes through that network instead of straight to the device.
Endpoint::Options LocalOptions(uint16_t searchPort) {
  Endpoint::Options options;
  options.broadcastAddress = "127.0.0.1";
  options.searchPort = searchPort;
  options.masters = {};
  return options;
}

// Each test starts with a connected session but without a media channel. StartChannel then puts an
// AvServer on the device's end and an AvClient on the client's end, both on channel 1, and logs
// in. Tests choose the moment of SetFaults themselves: before StartChannel, the log-in suffers
// from the faults too.
class AvEnds : public testing::Test {
 protected:
  // A constructor can't use ASSERT_EQ, which returns from the function, so a failed connection is
  // only recorded here.
  AvEnds() { EXPECT_EQ(Connect(), 0); }
  // The media ends go first because they work on the session that Close ends.
  ~AvEnds() override {
    client_.reset();
    server_.reset();
    attempt_->Close();
  }

  int Connect() {
    // Connect may be called again for a new session. The previous attempt is closed first, so the
    // caller must already have destroyed the client and server that used it.
    if (attempt_) attempt_->Close();
    attempt_ = ConnectAttempt::Start(clientEndpoint_, {kUid, {}, {}},
                                     clientEndpoint_->ReserveSessionSlot());
    // The client's result comes first, and only after a success is the device's end fetched. A
    // missing session becomes -1, so callers need to check for 0 only.
    if (const int error = attempt_->WaitForResult(kNoStop); error != 0) return error;
    session_ = (*acceptor_)->AcceptSession(MakeDeadline(), kNoStop);
    return session_ ? 0 : -1;
  }

  // Creates both ends and logs the client in.
  void StartChannel(bool resends) {
    // A test may call StartChannel repeatedly. emplace destroys the previous server before it
    // builds the next one, so the two never hold channel 1 together.
    server_.emplace(
        session_, 1,
        AvServer::Options{
            .checkPassword = {}, .serviceType = 7, .canResend = true, .onStatus = onStatus_});
    // LogIn below blocks this thread until the answer comes, so the server must already be
    // receiving by then.
    server_->StartReceiving();
    client_.emplace(attempt_->link(), 1);
    // A failed ASSERT leaves only StartChannel. The calling test continues, and its own checks
    // must then fail.
    ASSERT_EQ(client_->LogIn("admin", "secret", MakeDeadline(), resends), 0);
    ASSERT_EQ(client_->loginAnswer()->resends, resends);
    ASSERT_EQ(client_->loginAnswer()->serviceType, 7u);
    ASSERT_EQ(server_->WaitForClientLogin(MakeDeadline()), 0);
  }

  // The order of these members matters: the network needs the device's port, and the client's
  // endpoint needs the network's port. Destruction runs in reverse.
  std::shared_ptr<Endpoint> deviceEndpoint_ = Endpoint::Start(LocalOptions(0));
  std::optional<RegisteredHandler<SessionAcceptor>> acceptor_{
      std::in_place, deviceEndpoint_, SessionAcceptor::Options{kUid, "", {}}};
  LossyNetwork network_{deviceEndpoint_->port(), kPerfectNetwork};
  std::shared_ptr<Endpoint> clientEndpoint_ = Endpoint::Start(LocalOptions(network_.port()));
  std::shared_ptr<ConnectAttempt> attempt_;
  std::shared_ptr<Link> session_;  // the device's end
  // StartChannel copies this into the server's options, so a test has to set it before that call.
  std::function<void(int code, int value)> onStatus_;
  std::optional<AvServer> server_;
  std::optional<AvClient> client_;
};

// Returns a frame that begins with its number. All other bytes depend on the number and on their
// position, so that a test notices wrong or misplaced data.
Bytes MakeFrame(uint32_t number, size_t size) {
  Bytes frame(size);
  // The cast keeps the lowest 8 bits. For frame 2, the byte at position 10 is 14 + 310 = 324,
  // stored as 68.
  for (size_t i = 0; i < size; ++i) frame[i] = static_cast<uint8_t>(number * 7 + i * 31);
  // Overwrites the first four bytes, so "size" must be at least 4.
  std::memcpy(frame.data(), &number, sizeof number);
  return frame;
}

constexpr uint8_t kInfo[16] = {78, 0, 1};

// Retries only while the buffer is full. Any other result, good or bad, is returned at once, and
// after a minute the caller gets AV_ER_TOO_BIG.
int SendWhenBufferHasSpace(AvServer& server, const Bytes& frame) {
  const auto end = MakeDeadline();
  int result;
  while ((result = server.SendVideo(frame, kInfo)) == AV_ER_TOO_BIG && Clock::now() < end) {
    std::this_thread::sleep_for(milliseconds(2));
  }
  return result;
}

struct ReceivedFrame {
  int result;
  Bytes data;
  uint32_t number;
};

// Waits for the next frame, and returns it.
template <class Read>
ReceivedFrame ReadNext(Read read) {
  // Frames in these tests must fit into 65536 bytes.
  Bytes data(1 << 16), info(64);
  for (const auto end = MakeDeadline(); Clock::now() < end;) {
    FrameBuffers buffers{.data = data, .info = info};
    const int result = read(buffers);
    // Both results mean that nothing can be read yet: ReadSound returns 0 while it waits for a
    // missing reliable frame. An empty frame would therefore be skipped here.
    if (result == AV_ER_FRAME_NOT_READY || result == 0) {
      std::this_thread::sleep_for(milliseconds(1));
      continue;
    }
    // Cut to the received length, so that tests can compare whole vectors.
    data.resize(buffers.receivedBytes);
    return {result, data, buffers.number};
  }
  return {AV_ER_TIMED_OUT, {}, 0};
}

// The device's application may close the channel as soon as it has read a message. The client must
// then already have the acknowledgement.
TEST_F(AvEnds, MessagesAreAcknowledgedBeforeTheyCanBeRead) {
  for (int i = 0; i < 100; ++i) {
    StartChannel(true);
    // Closes the channel right after the read. If the acknowledgement were sent later than that,
    // SendIOCtrl below would fail in some of the 100 rounds.
    auto reader = std::async(std::launch::async, [&] {
      IOCtrl message;
      server_->RecvIOCtrl(message, MakeDeadline());
      server_->Close();
    });
    ASSERT_EQ(client_->SendIOCtrl(0x1000, {}, Clock::now() + seconds(5)), 0);
    // The thread uses server_, which the next StartChannel replaces, so it must have ended by
    // then.
    reader.get();
  }
}

TEST_F(AvEnds, ASecondClientOnTheSameChannelIsRefused) {
  StartChannel(true);
  EXPECT_EQ(AvClient(attempt_->link(), 1).LogIn("admin", "secret", MakeDeadline()),
            AV_ER_CHANNEL_TAKEN);
  // The refused client is destroyed by now. This must not have taken the channel from the first
  // one.
  EXPECT_EQ(client_->SendIOCtrl(0x1000, {}, MakeDeadline()), 0);
}

TEST_F(AvEnds, EveryFrameOfAClipArrivesWhenTheDeviceResends) {
  const test_devices::ClipPointer clip = test_devices::MakeClip();
  // Set before StartChannel, so the log-in also has to survive the losses.
  network_.SetFaults(kPoorNetwork);
  StartChannel(true);
  auto device = std::async(std::launch::async, [&] {
    size_t soundIndex = 0;
    for (const auto& frame : clip->frames) {
      if (const int error = SendWhenBufferHasSpace(*server_, frame.data); error < 0) return error;
      // Sends all sound up to the time of the frame just sent. With frames at 0 and 40 ms, sound
      // from 30 ms follows the second frame. The clip's sound must not last longer than its video,
      // or the reader would wait for sound that is never sent.
      for (; soundIndex < clip->sound.size() && clip->sound[soundIndex].ms <= frame.ms;
           ++soundIndex) {
        int error;
        while ((error = server_->SendSound(clip->sound[soundIndex].data, kInfo)) == AV_ER_TOO_BIG) {
          std::this_thread::sleep_for(milliseconds(2));
        }
        if (error != 0) return error;
      }
    }
    return 0;
  });
  // Returns the index of the first wrong sound frame, or the number of frames if all were right.
  auto soundReader = std::async(std::launch::async, [&] {
    for (uint32_t i = 0; i < clip->sound.size(); ++i) {
      const auto sound =
          ReadNext([&](FrameBuffers& buffers) { return client_->ReadSound(buffers); });
      if (sound.data != clip->sound[i].data || sound.number != i) return i;
    }
    return uint32_t(clip->sound.size());
  });
  for (uint32_t i = 0; i < clip->frames.size(); ++i) {
    const auto frame = ReadNext([&](FrameBuffers& buffers) { return client_->ReadVideo(buffers); });
    ASSERT_EQ(frame.number, i);
    ASSERT_EQ(frame.data, clip->frames[i].data) << frame.result;
  }
  EXPECT_EQ(device.get(), 0);
  EXPECT_EQ(soundReader.get(), clip->sound.size());
}

TEST_F(AvEnds, WithoutResendingIncompleteFramesAreReportedAsSuch) {
  constexpr uint32_t kFrames = 400;
  StartChannel(false);
  network_.SetFaults(kPoorNetwork);
  std::map<int, int> results;
  std::atomic<bool> hasAll = false;
  auto device = std::async(std::launch::async, [&] {
    for (uint32_t i = 0; !hasAll; ++i) {
      // Sizes run from 3000 to 6960 bytes and repeat after 100 frames. The reader computes the
      // expected size from the frame's number in the same way.
      server_->SendVideo(MakeFrame(i, 3000 + i % 100 * 40), kInfo);
      std::this_thread::sleep_for(milliseconds(1));
    }
  });
  uint32_t nextNumber = 0;
  while (nextNumber < kFrames) {
    const auto frame = ReadNext([&](FrameBuffers& buffers) { return client_->ReadVideo(buffers); });
    EXPECT_NE(frame.result, AV_ER_TIMED_OUT);
    EXPECT_GE(frame.number, nextNumber);
    // Leaves the loop instead of using ASSERT. A return from here would wait in the destructor of
    // "device" for a thread that stops only when hasAll is set.
    if (HasFailure()) break;
    nextNumber = frame.number + 1;
    // Complete frames have positive results, and min counts them all under 0. Errors keep their
    // own code as the key.
    ++results[std::min(frame.result, 0)];
    if (frame.result >= 0) {
      EXPECT_EQ(frame.data, MakeFrame(frame.number, 3000 + frame.number % 100 * 40));
    }
  }
  hasAll = true;
  device.get();
  EXPECT_GT(results[0], int(kFrames / 4));
  EXPECT_GT(results[AV_ER_FRAME_INCOMPLETE], 0);
}

TEST_F(AvEnds, AllReliableSoundArrivesOnAPoorNetwork) {
  constexpr uint32_t kFrames = 400;
  StartChannel(false);
  network_.SetFaults(kPoorNetwork);
  // Sound is resent from here on, although the client logged in without resending of video.
  ASSERT_EQ(server_->KeepSoundUntilAcknowledged(), 0);
  auto device = std::async(std::launch::async, [&] {
    for (uint32_t i = 0; i < kFrames;) {
      const int result = server_->SendSound(MakeFrame(i, 200), kInfo);
      // The number advances only when the frame was accepted, so a full buffer leads to another
      // try with the same frame.
      if (result == 0) ++i;
      if (result == AV_ER_BUFFER_TOO_SMALL) std::this_thread::sleep_for(milliseconds(2));
      if (result != 0 && result != AV_ER_BUFFER_TOO_SMALL) return result;
    }
    return 0;
  });
  for (uint32_t i = 0; i < kFrames; ++i) {
    const auto sound = ReadNext([&](FrameBuffers& buffers) { return client_->ReadSound(buffers); });
    EXPECT_EQ(sound.number, i);
    EXPECT_EQ(sound.data, MakeFrame(i, 200)) << sound.result;
    if (!HasFailure()) continue;
    // After a failure nobody reads any more. Closing makes SendSound fail, so that the device's
    // thread ends instead of waiting for space.
    server_->Close();
    break;
  }
  EXPECT_EQ(device.get(), 0);
}

// Either end can make the peer drop its buffered frames. All frames that arrive after that must be
// new and complete.
TEST_F(AvEnds, NewFramesArriveAfterBuffersWereClearedOrReset) {
  constexpr size_t kSize = 20000;
  StartChannel(true);
  network_.SetFaults(kPoorNetwork);
  // Skips frames that were still under way, and stops at the first result that isn't positive.
  const auto readUntil = [&](uint8_t firstByte) {
    ReceivedFrame frame;
    do {
      frame = ReadNext([&](FrameBuffers& buffers) { return client_->ReadVideo(buffers); });
    } while (frame.result > 0 && frame.data[0] != firstByte);
    return frame.data;
  };
  const auto send = [&](uint8_t firstByte) {
    for (uint8_t i = 0; i < 5; ++i) {
      ASSERT_EQ(SendWhenBufferHasSpace(*server_, Bytes(kSize, firstByte + i)), 0);
    }
  };
  send(0);
  ASSERT_EQ(client_->ClearVideoBuffers(MakeDeadline()), 0);
  send(10);
  EXPECT_EQ(readUntil(10), Bytes(kSize, 10));
  ASSERT_EQ(server_->ResetClientBuffers(kVideoAndAudio, MakeDeadline()), 0);
  send(20);
  // Nothing may be skipped here: after the reset, the very next frame must be 20, even if frames
  // 11 to 14 were still unread.
  for (uint8_t i = 20; i < 25; ++i) {
    EXPECT_EQ(ReadNext([&](FrameBuffers& buffers) { return client_->ReadVideo(buffers); }).data,
              Bytes(kSize, i));
  }
}

// Level 0 is the best quality, level 4 the lowest.
TEST_F(AvEnds, QualityLevelFollowsTheConnection) {
  int level = 2;
  onStatus_ = [&](int code, int value) {
    if (code == DIDIZ2_SERVER_QUALITY) level = value;
  };
  uint32_t number = 0;
  // Plays about 25 frames per second and empties the client's buffer after each. On a timeout it
  // returns the level that was reached, which the caller's check then prints.
  const auto playUntilLevel = [&](int expectedLevel) {
    for (const auto end = MakeDeadline(); level != expectedLevel && Clock::now() < end;) {
      server_->SendVideo(MakeFrame(number++, 4000), kInfo);
      std::this_thread::sleep_for(milliseconds(40));
      Bytes data(4000), info(64);
      FrameBuffers buffers{.data = data, .info = info};
      while (client_->ReadVideo(buffers) > 0) continue;
    }
    return level;
  };
  StartChannel(true);
  ASSERT_EQ(server_->StartQualityAdaptation({.level = level}), 0);
  EXPECT_EQ(playUntilLevel(1), 1);
  network_.SetFaults(kDeadNetwork);
  EXPECT_EQ(playUntilLevel(4), 4);
  network_.SetFaults(kPerfectNetwork);
  // Drops the frames that piled up during the outage, so that the level can recover with new ones.
  EXPECT_EQ(server_->ResetClientBuffers(kVideo, MakeDeadline()), 0);
  EXPECT_EQ(playUntilLevel(3), 3);
}

// While the resend buffer is full, all frames are refused. The first frame that is accepted after
// that must return AV_ER_DASA_CLEAN, however much time has passed.
TEST_F(AvEnds, AFullResendBufferIsReported) {
  StartChannel(true);
  ASSERT_EQ(server_->StartQualityAdaptation({}), 0);
  network_.SetFaults(kDeadNetwork);
  const Bytes frame = MakeFrame(0, 20000);
  for (const auto end = Clock::now() + milliseconds(1500); Clock::now() < end;) {
    server_->SendVideo(frame, kInfo);
    std::this_thread::sleep_for(milliseconds(1));
  }
  ASSERT_EQ(server_->SendVideo(frame, kInfo), AV_ER_TOO_BIG);
  // Makes room for one more frame while the network is still dead. The next call then succeeds in
  // storing its frame, but must return AV_ER_DASA_CLEAN instead of 0.
  server_->SetResendBufferLimit(server_->resendBufferLimit() + frame.size());
  EXPECT_EQ(server_->SendVideo(frame, kInfo), AV_ER_DASA_CLEAN);
}

// Returns the number of threads and open files of this process.
ptrdiff_t CountThreadsAndFiles() {
  const auto count = [](const char* folder) {
    // The iterator itself holds an open folder while it counts. Every call includes it, so
    // comparisons between two calls stay right.
    return std::distance(std::filesystem::directory_iterator(folder), {});
  };
  return count("/proc/self/task") + count("/proc/self/fd");
}

TEST_F(AvEnds, ReopeningLeaksNoThreadsOrFiles) {
  network_.SetFaults(kPoorNetwork);
  ptrdiff_t initialCount = 0;
  for (int i = 0; i < 200; ++i) {
    ASSERT_EQ(Connect(), 0);
    StartChannel(i % 2);
    ASSERT_EQ(client_->SendIOCtrl(0x1000, kInfo), 0);
    IOCtrl message;
    ASSERT_EQ(server_->RecvIOCtrl(message, MakeDeadline()), 0);
    client_.reset();
    server_.reset();
    // Measured after the first round, so that threads and files that are created once and kept
    // don't count as leaks.
    if (i == 0) initialCount = CountThreadsAndFiles();
  }
  // Threads and files may need a moment to go away after the last round, so the test waits before
  // it judges.
  for (const auto end = MakeDeadline();
       CountThreadsAndFiles() > initialCount && Clock::now() < end;) {
    std::this_thread::sleep_for(milliseconds(10));
  }
  EXPECT_LE(CountThreadsAndFiles(), initialCount);
}

}  // namespace
}  // namespace uidl
