// Both ends of a reliable stream, with a simulated network and a simulated clock.
#include "uidl/rdt/reliable_stream.h"

#include <gtest/gtest.h>

#include <array>
#include <deque>
#include <random>

#include "base/bytes.h"
#include "rdt.h"

namespace uidl::rdt {
namespace {

using namespace std::chrono_literals;
using base::milliseconds;

struct Line {
  double bytesPerSecond = 1e8;
  milliseconds delay{10};
  milliseconds maxWait{200};  // packets that would have to wait for longer are lost
  unsigned lost = 0;          // one in this many packets is lost; 0 stands for none
};

class Stream {
 public:
  Stream() {
    Run(1s);
    EXPECT_TRUE(client.isOpen() && device.isOpen());
  }

  // Simulates this span of time. The client writes data as fast as an application could.
  void Run(base::Clock::duration duration) {
    const Time end = now + duration;
    while (true) {
      constexpr size_t kMaxUnacknowledged = 1 << 20;
      for (; bytesToWrite > 0 && client.sender().unacknowledgedBytes() <= kMaxUnacknowledged;
           bytesToWrite -= kWriteSize) {
        client.sender().Write(std::string(kWriteSize, 'x'), now);
      }
      std::array<uint8_t, 1 << 16> buffer;
      while (isReading && device.receiver().hasDataToRead()) readBytes += device.Read(buffer);
      SendPackets(client, toDevice_);
      SendPackets(device, toClient_);
      const Time next = std::min({client.nextDueTime(), device.nextDueTime(),
                                  GetNextArrival(toDevice_), GetNextArrival(toClient_)});
      now = std::clamp(next, now, end);
      if (next > end) return;
      Deliver(toDevice_, device);
      Deliver(toClient_, client);
      client.SendDuePackets(now);
      device.SendDuePackets(now);
    }
  }
  // Closes the client's end, simulates the time until it has ended, and returns the result.
  int Close() {
    client.Close(now);
    for (const Time deadline = now + 10min; client.endReason() == 0 && now < deadline;) Run(10ms);
    return client.GetDeliveryError();
  }

  static constexpr int kWriteSize = 1 << 14;

  Time now = Time(1h);
  Line line;
  int bytesToWrite = 0;
  bool isReading = true;
  size_t readBytes = 0;
  ReliableStream client{{}, now};
  ReliableStream device{{}, now};

 private:
  struct Direction {
    std::deque<std::pair<Time, Packet>> packets;
    Time busyUntil;
  };

  void SendPackets(ReliableStream& from, Direction& direction) {
    constexpr size_t kHeaderSize = 48;  // bytes that the headers of the lower protocols add
    for (Packet& packet : std::exchange(from.outbox().packets, {})) {
      direction.busyUntil = std::max(direction.busyUntil, now);
      const bool isLost = line.lost != 0 && random_() % line.lost == 0;
      if (isLost || direction.busyUntil - now > line.maxWait) continue;
      const std::chrono::duration<double> time((packet->size() + kHeaderSize) /
                                               line.bytesPerSecond);
      direction.busyUntil += std::chrono::duration_cast<base::Clock::duration>(time);
      direction.packets.emplace_back(direction.busyUntil + line.delay, std::move(packet));
    }
  }
  static Time GetNextArrival(const Direction& direction) {
    return direction.packets.empty() ? Time::max() : direction.packets.front().first;
  }
  void Deliver(Direction& direction, ReliableStream& to) {
    for (; GetNextArrival(direction) <= now; direction.packets.pop_front()) {
      to.OnMessage(*rdt::ReadMessage(base::AsBytes(*direction.packets.front().second)), now);
    }
  }

  std::minstd_rand random_{1};
  Direction toDevice_, toClient_;
};

TEST(ReliableStreams, UseTheBandwidthFromTheStart) {
  constexpr struct {
    double mbit;
    milliseconds delay, maxWait;
    double minShare;  // the share of the bandwidth that the stream must use
  } kLines[] = {{1, 10ms, 200ms, 0.85}, {2, 10ms, 200ms, 0.85}, {5, 50ms, 200ms, 0.85},
                {20, 1ms, 20ms, 0.85},  {50, 10ms, 1s, 0.85},   {1, 10ms, 50ms, 0.6}};
  for (const auto& [mbit, delay, maxWait, minShare] : kLines) {
    Stream stream;
    stream.line = {.bytesPerSecond = mbit * 125'000, .delay = delay, .maxWait = maxWait};
    stream.bytesToWrite = 1 << 30;
    for (const char* when : {"at first", "then"}) {
      stream.readBytes = 0;
      stream.Run(5s);
      EXPECT_GT(stream.readBytes / 5.0 / stream.line.bytesPerSecond, minShare)
          << mbit << " Mbit " << when;
    }
  }
}

// Some networks always lose packets. A stream must not slow down because of that.
TEST(ReliableStreams, StayFastWhenPacketsGetLost) {
  constexpr size_t kSize = 10 << 20;
  for (const unsigned lost : {20, 100}) {
    Stream stream;
    stream.line.delay = 1ms;
    stream.line.lost = lost;
    stream.bytesToWrite = kSize;
    stream.Run(2s);
    EXPECT_EQ(stream.readBytes, kSize) << "one in " << lost;
  }
}

TEST(ReliableStreams, RetransmitSoonWithoutAnAcknowledgement) {
  Stream stream;
  ReliableStream& client = stream.client;
  const Time start = stream.now;
  client.sender().WriteUrgent("now", start);
  for (int sent = 0; sent < 3; stream.now = client.nextDueTime()) {
    ASSERT_LT(stream.now - start, 3s);
    client.SendDuePackets(stream.now);
    for (const Packet& packet : std::exchange(client.outbox().packets, {})) {
      if (ReadMessage(base::AsBytes(*packet))->type == RDT_MSG_URGENT_DATA && ++sent == 3) {
        // Without a measured round trip, the stream must not retransmit too soon.
        EXPECT_GT(stream.now - start, 400ms);
      }
    }
  }
}

TEST(ReliableStreams, CloseAfterEverythingHasArrived) {
  constexpr int kSize = 5 << 20;
  for (const auto pause : {8s, 45s, 100s}) {
    // The stream pauses because the network fails, or because the device's application doesn't
    // read.
    for (const bool isOutage : {true, false}) {
      SCOPED_TRACE(testing::Message()
                   << pause.count() << (isOutage ? " s without network" : " s without reading"));
      Stream stream;
      stream.bytesToWrite = kSize;
      stream.isReading = isOutage;
      stream.Run(isOutage ? 20ms : 10s);
      while (stream.bytesToWrite > 0 && isOutage) stream.Run(1ms);
      stream.client.Close(stream.now);
      stream.line.lost = isOutage;
      stream.Run(pause);
      EXPECT_EQ(stream.client.endReason(), 0);
      stream.isReading = true;
      stream.line.lost = 0;
      EXPECT_EQ(stream.Close(), 0);
      EXPECT_EQ(stream.readBytes, size_t(kSize));
    }
  }
}

TEST(ReliableStreams, CloseReportsUndeliveredData) {
  const auto closeAfter = [](auto prepare) {
    Stream stream;
    stream.client.sender().Write("text", stream.now);
    prepare(stream);
    return stream.Close();
  };
  EXPECT_EQ(closeAfter([](Stream& stream) { stream.line.lost = 1; }), RDT_ER_TIMED_OUT);
  EXPECT_EQ(closeAfter([](Stream& stream) { stream.client.EndStream(-23); }), RDT_ER_TIMED_OUT);
  EXPECT_EQ(closeAfter([](Stream& stream) { stream.device.AbortStream(); }),
            RDT_ER_ABORTED_BY_REMOTE);
  // The data has arrived, and only its acknowledgement got lost. The device closes its end, too.
  EXPECT_EQ(closeAfter([](Stream& stream) {
              stream.Run(25ms);
              stream.line.lost = 1;
              stream.Run(10ms);
              EXPECT_EQ(stream.readBytes, 4u);
              stream.line.lost = 0;
              stream.device.Close(stream.now);
            }),
            0);
}

}  // namespace
}  // namespace uidl::rdt
