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
  milliseconds queue{200};  // packets that would have to wait for longer are lost
  unsigned lost = 0;        // one in this many packets is lost; 0 stands for none
};

class Stream {
 public:
  Stream() {
    Run(1s);
    EXPECT_TRUE(client.isOpen() && device.isOpen());
  }

  // Simulates this span of time. The client writes data as fast as an application could.
  void Run(base::Clock::duration span) {
    const Time end = now + span;
    while (true) {
      constexpr size_t kMostUnsent = 1 << 20;
      for (; toWrite > 0 && client.sender().unacknowledgedBytes() <= kMostUnsent;
           toWrite -= kStep) {
        client.sender().Write(std::string(kStep, 'x'), now);
      }
      std::array<uint8_t, 1 << 16> room;
      while (isReading && device.receiver().hasDataToRead()) read += device.Read(room);
      Carry(client, toDevice_);
      Carry(device, toClient_);
      const Time next = std::min(
          {client.nextDueTime(), device.nextDueTime(), NextOn(toDevice_), NextOn(toClient_)});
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
    for (const Time limit = now + 10min; client.endReason() == 0 && now < limit;) Run(10ms);
    return client.GetDeliveryError();
  }

  static constexpr int kStep = 1 << 14;

  Time now = Time(1h);
  Line line;
  int toWrite = 0;
  bool isReading = true;
  size_t read = 0;
  ReliableStream client{{}, now};
  ReliableStream device{{}, now};

 private:
  struct Way {
    std::deque<std::pair<Time, Packet>> packets;
    Time free;
  };

  void Carry(ReliableStream& from, Way& way) {
    constexpr size_t kHeads = 48;  // bytes that the headers of the lower protocols add
    for (Packet& packet : std::exchange(from.outbox().packets, {})) {
      way.free = std::max(way.free, now);
      const bool isLost = line.lost != 0 && random_() % line.lost == 0;
      if (isLost || way.free - now > line.queue) continue;
      const std::chrono::duration<double> time((packet->size() + kHeads) / line.bytesPerSecond);
      way.free += std::chrono::duration_cast<base::Clock::duration>(time);
      way.packets.emplace_back(way.free + line.delay, std::move(packet));
    }
  }
  static Time NextOn(const Way& way) {
    return way.packets.empty() ? Time::max() : way.packets.front().first;
  }
  void Deliver(Way& way, ReliableStream& to) {
    for (; NextOn(way) <= now; way.packets.pop_front()) {
      to.OnMessage(*rdt::ReadMessage(base::AsBytes(*way.packets.front().second)), now);
    }
  }

  std::minstd_rand random_{1};
  Way toDevice_, toClient_;
};

TEST(ReliableStreams, UseTheBandwidthFromTheStart) {
  constexpr struct {
    double mbit;
    milliseconds delay, queue;
    double least;  // the share of the bandwidth that the stream must use
  } kLines[] = {{1, 10ms, 200ms, 0.85}, {2, 10ms, 200ms, 0.85}, {5, 50ms, 200ms, 0.85},
                {20, 1ms, 20ms, 0.85},  {50, 10ms, 1s, 0.85},   {1, 10ms, 50ms, 0.6}};
  for (const auto& [mbit, delay, queue, least] : kLines) {
    Stream stream;
    stream.line = {.bytesPerSecond = mbit * 125'000, .delay = delay, .queue = queue};
    stream.toWrite = 1 << 30;
    for (const char* when : {"at first", "then"}) {
      stream.read = 0;
      stream.Run(5s);
      EXPECT_GT(stream.read / 5.0 / stream.line.bytesPerSecond, least) << mbit << " Mbit " << when;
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
    stream.toWrite = kSize;
    stream.Run(2s);
    EXPECT_EQ(stream.read, kSize) << "one in " << lost;
  }
}

TEST(ReliableStreams, RetransmitSoonWithoutAnAcknowledgement) {
  Stream stream;
  ReliableStream& end = stream.client;
  const Time start = stream.now;
  end.sender().WriteUrgent("now", start);
  for (int sent = 0; sent < 3; stream.now = end.nextDueTime()) {
    ASSERT_LT(stream.now - start, 3s);
    end.SendDuePackets(stream.now);
    for (const Packet& packet : std::exchange(end.outbox().packets, {})) {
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
      SCOPED_TRACE(testing::Message() << pause.count() << (isOutage ? " s cut off" : " s unread"));
      Stream stream;
      stream.toWrite = kSize;
      stream.isReading = isOutage;
      stream.Run(isOutage ? 20ms : 10s);
      while (stream.toWrite > 0 && isOutage) stream.Run(1ms);
      stream.client.Close(stream.now);
      stream.line.lost = isOutage;
      stream.Run(pause);
      EXPECT_EQ(stream.client.endReason(), 0);
      stream.isReading = true;
      stream.line.lost = 0;
      EXPECT_EQ(stream.Close(), 0);
      EXPECT_EQ(stream.read, size_t(kSize));
    }
  }
}

TEST(ReliableStreams, CloseReportsUndeliveredData) {
  const auto close = [](auto prepare) {
    Stream stream;
    stream.client.sender().Write("text", stream.now);
    prepare(stream);
    return stream.Close();
  };
  EXPECT_EQ(close([](Stream& stream) { stream.line.lost = 1; }), RDT_ER_TIMED_OUT);
  EXPECT_EQ(close([](Stream& stream) { stream.client.EndStream(-23); }), RDT_ER_TIMED_OUT);
  EXPECT_EQ(close([](Stream& stream) { stream.device.AbortStream(); }), RDT_ER_ABORTED_BY_REMOTE);
  // The data has arrived, and only its acknowledgement got lost. The device closes its end, too.
  EXPECT_EQ(close([](Stream& stream) {
              stream.Run(25ms);
              stream.line.lost = 1;
              stream.Run(10ms);
              EXPECT_EQ(stream.read, 4u);
              stream.line.lost = 0;
              stream.device.Close(stream.now);
            }),
            0);
}

}  // namespace
}  // namespace uidl::rdt
