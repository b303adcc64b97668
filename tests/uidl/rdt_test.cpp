// Checks the packets that RdtChannel sends to a simulated device.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <condition_variable>
#include <mutex>
#include <thread>

#include "test_devices/uidl_device.h"
#include "test_devices/wire.h"
#include "uidl/connect.h"
#include "uidl/rdt/rdt_channel.h"

namespace uidl {
namespace {

constexpr ConnectTimeouts kTimeouts{.lan = std::chrono::seconds(5),
                                    .p2p = std::chrono::seconds(10),
                                    .total = std::chrono::seconds(10),
                                    .session = std::chrono::seconds(5)};

using namespace std::string_literals;
using test_devices::LittleEndian;
using test_devices::ReadLittle32;
using test_devices::UidlDevice;
using testing::ElementsAre;
using testing::StartsWith;

constexpr char kDeviceStreamNumber = 9;

// A stream with a simulated device. The device answers heartbeats. It also keeps a note of each
// packet that it receives, except heartbeats and their answers. A note has these numbers:
//   - the packet's type (rdt::MsgType)
//   - its sequence number
//   - for data (type 2): the length of the data
//   - for an acknowledged range (type 69): the number of ranges, which is always 1, and the first
//     and the last packet of the range
class ReliableStream : public testing::Test {
 protected:
  ReliableStream() {
    device_.MakeClientsSearchHere();
    session_ = Connect(UidlDevice::kUid, kTimeouts, stop_).session;
    channel_ = std::make_unique<RdtChannel>(session_, 3);
  }

  void Send(int type, uint64_t sequence, const std::string& data = {}) {
    const char streamNumber = type == 0x01 ? deviceStreamNumber_ : clientStreamNumber_;
    device_.Send(3, "\x5A\x97\xC2\xF1"s + char(type) + '\x05' +
                        LittleEndian(uint16_t(data.size())) + LittleEndian(sequence) + '\0' +
                        streamNumber + "\0\0"s + data);
  }

  void OnPacket(std::string_view packet) {
    ASSERT_TRUE(packet.starts_with("\x5A\x97\xC2\xF1"));
    ASSERT_EQ(packet.size(), 20u + uint8_t(packet[6]) + 256 * uint8_t(packet[7]));
    const int type = packet[4];
    if (type == 0x01) {
      clientStreamNumber_ = packet[17];
      if (answersHeartbeats_) Send(0x41, 0);
      Send(0x01, 0);
    }
    if (type == 0x01 || type == 0x41) return;
    EXPECT_EQ(packet[17], kDeviceStreamNumber);
    std::string note = std::to_string(type) + " " + std::to_string(ReadLittle32(packet, 8));
    if (type == 0x02) note += " " + std::to_string(packet.size() - 20);
    if (type == 0x45) {
      for (const int offset : {24, 28, 36})
        note += " " + std::to_string(ReadLittle32(packet, offset));
    }
    const std::lock_guard lock(mutex_);
    notes_.push_back(std::move(note));
    added_.notify_all();
  }

  // Waits until there are this many notes. Returns all notes since the last call.
  std::vector<std::string> TakeNotes(size_t count) {
    std::unique_lock lock(mutex_);
    added_.wait_for(lock, std::chrono::seconds(20), [&] { return notes_.size() >= count; });
    return std::exchange(notes_, {});
  }

  // Waits for this note, and removes it and all notes before it.
  void WaitForNote(const std::string& note) {
    std::unique_lock lock(mutex_);
    size_t checked = 0;
    const bool isFound = added_.wait_for(lock, std::chrono::seconds(20), [&] {
      while (checked < notes_.size()) {
        if (notes_[checked++] == note) return true;
      }
      return false;
    });
    EXPECT_TRUE(isFound) << note;
    notes_.erase(notes_.begin(), notes_.begin() + ptrdiff_t(checked));
  }

  std::string Read(size_t length) {
    std::string text(length, '\0');
    const std::span buffer(reinterpret_cast<uint8_t*>(text.data()), length);
    return channel_->ReadFully(buffer) ? text : "ended";
  }

  std::mutex mutex_;
  std::condition_variable added_;
  std::vector<std::string> notes_;
  std::atomic<char> clientStreamNumber_ = 0;
  std::atomic<char> deviceStreamNumber_ = kDeviceStreamNumber;
  std::atomic<bool> answersHeartbeats_ = true;
  std::atomic<bool> stop_ = false;
  UidlDevice device_{[this](uint8_t, std::string_view packet) { OnPacket(packet); }};
  std::shared_ptr<Session> session_;
  std::unique_ptr<RdtChannel> channel_;
};

TEST_F(ReliableStream, AcknowledgesReceivedPackets) {
  ASSERT_EQ(channel_->Open(std::chrono::seconds(20), stop_), 0);
  Send(0x02, 0, "a");
  EXPECT_EQ(Read(1), "a");
  EXPECT_THAT(TakeNotes(1), ElementsAre("70 0"));
  for (const int sequence : {2, 3, 4, 5}) Send(0x02, sequence, std::to_string(sequence));
  EXPECT_THAT(TakeNotes(2), ElementsAre("69 0 1 2 3", "69 0 1 4 5"));
  // Packet 7 is acknowledged after a delay, in case packet 8 follows and can be acknowledged, too.
  Send(0x02, 7, "7");
  EXPECT_THAT(TakeNotes(1), ElementsAre("69 0 1 7 7"));
  Send(0x02, 1, "1");
  EXPECT_THAT(TakeNotes(1), ElementsAre("70 5"));
  EXPECT_EQ(Read(5), "12345");
  Send(0x02, 4, "4");
  EXPECT_THAT(TakeNotes(2), ElementsAre("70 5", "70 5"));  // the second note comes after a pause
}

TEST_F(ReliableStream, AcknowledgesPacketsTogether) {
  ASSERT_EQ(channel_->Open(std::chrono::seconds(20), stop_), 0);
  ASSERT_EQ(channel_->SetMaxPendingAcknowledgements(9), 0);
  for (int sequence = 0; sequence < 95; ++sequence) Send(0x02, sequence, "x");
  std::vector<std::string> notes;
  while (notes.empty() || notes.back() != "70 94") {  // the last acknowledgement, after a pause
    const std::vector<std::string> newNotes = TakeNotes(1);
    ASSERT_FALSE(newNotes.empty());
    notes.insert(notes.end(), newNotes.begin(), newNotes.end());
  }
  EXPECT_LT(notes.size(), 30u);  // usually 10, but more on a busy machine
}

TEST_F(ReliableStream, RetransmitsUnacknowledgedPackets) {
  ASSERT_EQ(channel_->Open(std::chrono::seconds(20), stop_), 0);
  ASSERT_EQ(channel_->WriteUrgent("now"), 0);
  for (int i = 0; i < 2; ++i) EXPECT_THAT(TakeNotes(1), testing::Contains("16 0"));
}

// The missing packet must be accepted even if the client already keeps as many later packets as it
// can.
TEST_F(ReliableStream, ContinuesOnceAMissingPacketArrives) {
  ASSERT_EQ(channel_->Open(std::chrono::seconds(20), stop_), 0);
  for (int i = 1; i <= 4200; ++i) {
    Send(0x02, i, "x");
    if (i % 20 == 0) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  Send(0x02, 0, "x");
  EXPECT_EQ(Read(2), "xx");
}

// The peer stops sending while it gets no acknowledgements. As soon as enough data was read, it
// must get the next acknowledgement.
TEST_F(ReliableStream, WithholdsAcknowledgementsWhileTooMuchIsUnread) {
  constexpr int kPackets = 3400;  // over 4 MiB
  constexpr size_t kSize = 1280;
  ASSERT_EQ(channel_->Open(std::chrono::seconds(20), stop_), 0);
  const auto end = base::Clock::now() + std::chrono::seconds(60);
  for (int i = 0; i < kPackets; ++i) {
    Send(0x02, i, std::string(kSize, 'x'));
    if (i % 20 != 19) continue;
    while (channel_->status().unreadBytes < (i + 1) * kSize) ASSERT_LT(base::Clock::now(), end);
  }
  EXPECT_EQ(TakeNotes(3276).back(), "70 3275");
  Read(200 * kSize);
  EXPECT_THAT(TakeNotes(1), ElementsAre("70 3399"));
}

TEST_F(ReliableStream, RetransmitsLostPacketsAtOnce) {
  ASSERT_EQ(channel_->Open(std::chrono::seconds(20), stop_), 0);
  ASSERT_TRUE(channel_->Write(std::string(3000, 'x')));
  WaitForNote("2 2 440");
  Send(0x45, 0, "\0\0\0\0\1\0\0\0"s + LittleEndian(uint64_t{1}) + LittleEndian(uint64_t{1}));
  WaitForNote("2 0 1280");
  Send(0x46, 1);
  WaitForNote("2 2 440");
}

// After a timeout, the first packet is retransmitted. Its acknowledgement shows that the others are
// lost, too. This must also work if earlier acknowledgements took longer.
TEST_F(ReliableStream, RecoversQuicklyWhenAllPacketsAreLost) {
  ASSERT_EQ(channel_->Open(std::chrono::seconds(20), stop_), 0);
  ASSERT_TRUE(channel_->Write("x"));
  WaitForNote("2 0 1");
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  Send(0x46, 0);
  ASSERT_TRUE(channel_->Write(std::string(16 * 1280, 'x')));
  WaitForNote("2 16 1280");
  const auto start = base::Clock::now();
  WaitForNote("2 1 1280");
  Send(0x46, 1);
  WaitForNote("2 2 1280");
  WaitForNote("2 16 1280");
  EXPECT_LT(base::Clock::now() - start, std::chrono::seconds(2));
}

TEST_F(ReliableStream, RetransmitsAPacketThatIsLostTwice) {
  ASSERT_EQ(channel_->Open(std::chrono::seconds(20), stop_), 0);
  ASSERT_TRUE(channel_->Write(std::string(3000, 'x')));
  WaitForNote("2 2 440");
  const auto start = base::Clock::now();
  for (const uint64_t arrived : {1, 2}) {
    Send(0x45, 0, "\0\0\0\0\1\0\0\0"s + LittleEndian(arrived) + LittleEndian(arrived));
    WaitForNote("2 0 1280");
  }
  EXPECT_LT(base::Clock::now() - start, std::chrono::seconds(2));
}

TEST_F(ReliableStream, DataCanStillBeReadAfterThePeerHasClosed) {
  ASSERT_EQ(channel_->Open(std::chrono::seconds(20), stop_), 0);
  Send(0x02, 0, "last");
  Send(0x03, ~uint64_t{0});
  EXPECT_THAT(TakeNotes(3), ElementsAre("70 0", StartsWith("67 "), "4 0"));
  // Open must still succeed if it is called after the stream has ended.
  EXPECT_EQ(channel_->Open(std::chrono::seconds(20), stop_), 0);
  EXPECT_EQ(Read(4), "last");
  EXPECT_EQ(Read(1), "ended");
  EXPECT_FALSE(channel_->Write("x"));
  Send(0x03, ~uint64_t{0});  // repeated, as if the answer got lost
  EXPECT_THAT(TakeNotes(1), ElementsAre(StartsWith("67 ")));
}

// The peer has closed the old stream, but its closing messages got lost. Late messages of a stream
// before the old one must have no effect.
TEST_F(ReliableStream, EndsWhenThePeerOpensANewStream) {
  ASSERT_EQ(channel_->Open(std::chrono::seconds(20), stop_), 0);
  deviceStreamNumber_ = kDeviceStreamNumber - 1;
  Send(0x01, 0);
  Send(0x02, 0, "last");
  EXPECT_EQ(Read(4), "last");
  deviceStreamNumber_ = kDeviceStreamNumber + 1;
  Send(0x01, 0);
  EXPECT_EQ(Read(1), "ended");
}

// At first, the device still has an earlier stream open. If the client's new stream opened now, the
// device would take the new data for data of the earlier stream. Once the device answers
// heartbeats, it is opening a new stream, too.
TEST_F(ReliableStream, DoesNotOpenWithThePeerOfAnEarlierStream) {
  ASSERT_EQ(channel_->Open(std::chrono::seconds(20), stop_), 0);
  channel_.reset();
  answersHeartbeats_ = false;
  deviceStreamNumber_ = kDeviceStreamNumber - 2;
  const RdtChannel::Options options{.previousPeerStreamNumber = kDeviceStreamNumber - 1};
  channel_ = std::make_unique<RdtChannel>(session_, 3, options);
  EXPECT_NE(channel_->Open(std::chrono::milliseconds(300), stop_), 0);
  answersHeartbeats_ = true;
  EXPECT_EQ(channel_->Open(std::chrono::seconds(2), stop_), 0);
  deviceStreamNumber_ = kDeviceStreamNumber;
  Send(0x01, 0);
  Send(0x02, 0, "new");
  EXPECT_EQ(Read(3), "new");
  EXPECT_EQ(channel_->peerStreamNumber(), kDeviceStreamNumber);
}

TEST_F(ReliableStream, StopOpeningEndsAnOpenStream) {
  ASSERT_EQ(channel_->Open(std::chrono::seconds(20), stop_), 0);
  channel_->StopOpeningStream();
  EXPECT_THAT(TakeNotes(2), ElementsAre("112 0", "4 0"));
  EXPECT_EQ(channel_->Write("x", true), -10006);
}

TEST_F(ReliableStream, AbortEndsTheStreamOnBothSides) {
  ASSERT_EQ(channel_->Open(std::chrono::seconds(20), stop_), 0);
  Send(0x20, 0);
  EXPECT_THAT(TakeNotes(2), ElementsAre("96 0", "4 0"));
  EXPECT_EQ(Read(1), "ended");

  // A new stream can be opened while the application still has the old one.
  channel_->AbortStream();
  const auto oldStream = std::exchange(channel_, std::make_unique<RdtChannel>(session_, 3));
  ASSERT_EQ(channel_->Open(std::chrono::seconds(20), stop_), 0);
  channel_.reset();
  EXPECT_THAT(TakeNotes(2), ElementsAre("32 0", "4 0"));
}

}  // namespace
}  // namespace uidl
