// Tests for the KCP protocol. The file kcp_exchange.bin contains datagrams that were exchanged with
// another implementation of the protocol, while every tenth datagram was lost.
#include <gmock/gmock.h>

#include <cmath>
#include <deque>
#include <fstream>
#include <map>
#include <random>

#include "base/bytes.h"
#include "p2p_link/link/arq.h"

namespace {

using namespace std::chrono_literals;
using p2p_link::Arq;
using Time = base::Clock::time_point;
using testing::ElementsAre;

// An entry of the file consists of a u8 kind, the u32 time in milliseconds since the start, a u32
// size, and the bytes.
struct Entry {
  // A message that was sent to the peer, or a datagram in one of the two directions.
  enum Kind : uint8_t { kMessage = 0, kToPeer = 1, kFromPeer = 2 };
  Kind kind;
  base::milliseconds time;
  std::string bytes;
};

std::vector<Entry> ReadExchange() {
  std::ifstream file("tests/p2p_link/link/kcp_exchange.bin", std::ios::binary);
  const std::string content((std::istreambuf_iterator<char>(file)), {});
  const auto readNumber = [&](size_t at) {
    return base::ReadLittleEndian32(reinterpret_cast<const uint8_t*>(&content[at]));
  };
  std::vector<Entry> entries;
  for (size_t at = 0; at + 9 <= content.size(); at += 9 + readNumber(at + 5)) {
    entries.push_back({static_cast<Entry::Kind>(content[at]),
                       base::milliseconds(readNumber(at + 1)),
                       content.substr(at + 9, readNumber(at + 5))});
  }
  return entries;
}

// Adds the data segments of a datagram to the map, by sequence number. The stored text consists of
// the conversation id, the number of fragments that follow, and the data.
void AddFragments(std::string_view datagram, std::map<uint32_t, std::string>& fragments) {
  constexpr char kData = 81;
  const auto readNumber = [&](size_t at) {
    return base::ReadLittleEndian32(reinterpret_cast<const uint8_t*>(&datagram[at]));
  };
  while (datagram.size() >= Arq::kHeaderSize) {
    const size_t segmentSize = Arq::kHeaderSize + readNumber(20);
    if (datagram[4] == kData) {
      fragments[readNumber(12)] = std::string(datagram.substr(0, 4)) + datagram[5] +
                                  std::string(datagram.substr(Arq::kHeaderSize, readNumber(20)));
    }
    datagram.remove_prefix(segmentSize);
  }
}

std::string Pattern(size_t size) {
  std::string text(size, '\0');
  for (size_t i = 0; i < size; ++i) text[i] = static_cast<char>(i * 31 + i / 251);
  return text;
}

TEST(Arq, ExchangesMessagesWithAnotherKcpImplementation) {
  const std::vector<Entry> exchange = ReadExchange();
  ASSERT_FALSE(exchange.empty());
  std::map<uint32_t, std::string> expected;  // the data segments in the recorded datagrams
  std::map<uint32_t, std::string> sent;
  std::vector<size_t> sizes;
  constexpr uint32_t kConversation = 77;
  Arq arq(
      kConversation, [&](std::string_view datagram) { AddFragments(datagram, sent); }, 5120);
  const Time start = base::Clock::now();
  for (const Entry& entry : exchange) {
    const Time now = start + entry.time;
    if (entry.kind == Entry::kToPeer) AddFragments(entry.bytes, expected);
    if (entry.kind == Entry::kMessage) arq.Send(base::AsBytes(entry.bytes));
    if (entry.kind == Entry::kFromPeer) arq.ReceiveDatagram(base::AsBytes(entry.bytes), now);
    arq.SendDueDatagrams(now);
    while (const auto message = arq.TakeNextMessage()) {
      sizes.push_back(message->size());
      constexpr size_t kPacketHeaderSize = 32;
      if (message->size() < kPacketHeaderSize) continue;  // the answer to the open request
      const std::string_view text(reinterpret_cast<const char*>(message->data()), message->size());
      EXPECT_TRUE(text.substr(kPacketHeaderSize) == Pattern(message->size() - kPacketHeaderSize))
          << message->size();
    }
  }
  EXPECT_THAT(sizes, ElementsAre(16, 33, 446, 447, 5'032, 10'240, 113'730));
  EXPECT_EQ(arq.unacknowledgedFragments(), 0u);
  EXPECT_EQ(sent, expected);
}

// A peer that ignores the window can't fill the memory, and still no message is lost.
TEST(Arq, LimitsMemoryWhenThePeerIgnoresTheWindow) {
  constexpr uint32_t kMessages = 4 * Arq::kReceiveWindow;
  Arq arq(
      5, [](std::string_view) {}, 1);
  const Time now = base::Clock::now();
  uint32_t taken = 0;
  for (int round = 0; round < 4 && taken < kMessages; ++round) {
    for (uint32_t number = taken; number < kMessages; ++number) {
      std::string segment;
      base::AppendLittleEndian32(segment, 5);
      segment += std::string("\x51\0\x01\0", 4);  // a complete message, with a window of 1
      for (const uint32_t field : {0u, number, 0u, 4u, number}) {
        base::AppendLittleEndian32(segment, field);
      }
      arq.ReceiveDatagram(base::AsBytes(segment), now);
    }
    const uint32_t before = taken;
    while (const auto message = arq.TakeNextMessage()) {
      EXPECT_EQ(base::ReadLittleEndian32(message->data()), taken++);
    }
    EXPECT_LE(taken - before, 2 * Arq::kReceiveWindow);
  }
  EXPECT_EQ(taken, kMessages);
}

// A network path with a delay of 25 ms and a limited bandwidth. Datagrams that exceed the bandwidth
// wait up to 100 ms in a queue. If the queue is full, they are lost.
class NetworkPath {
 public:
  explicit NetworkPath(double bytesPerMs, double lossRate = 0)
      : bytesPerMs_(bytesPerMs), isLost_(lossRate) {}

  void Send(std::string_view bytes, Time now) {
    constexpr auto kMaxQueueTime = 100ms;
    sentBytes += bytes.size();
    if (isLost_(random_)) return;
    freeTime_ = std::max(freeTime_, now);
    if (freeTime_ > now + kMaxQueueTime) return;
    freeTime_ += std::chrono::nanoseconds(std::lround(1e6 * bytes.size() / bytesPerMs_));
    datagrams_.push_back({freeTime_ + 25ms, std::string(bytes)});
  }
  void Deliver(Arq& receiver, Time now) {
    for (; !datagrams_.empty() && datagrams_.front().arrival <= now; datagrams_.pop_front()) {
      receiver.ReceiveDatagram(base::AsBytes(datagrams_.front().bytes), now);
    }
  }

  size_t sentBytes = 0;

 private:
  struct Datagram {
    Time arrival;
    std::string bytes;
  };
  const double bytesPerMs_;
  std::bernoulli_distribution isLost_;
  std::minstd_rand random_;
  Time freeTime_{};
  std::deque<Datagram> datagrams_;
};

// Clients wait 3 seconds until the device accepts their link, but first the device must validate
// their address. The test runs in virtual time.
TEST(Arq, ValidatesPeersInTimeDespitePacketLoss) {
  Time now = Time() + 1h;
  NetworkPath pathToClient(1'000, 0.2);
  NetworkPath pathToDevice(1'000, 0.2);
  int lateLinks = 0;
  for (uint32_t key = 1; key <= 200; ++key) {
    Arq device(
        key, [&](std::string_view bytes) { pathToClient.Send(bytes, now); }, 5120);
    Arq client(
        key, [&](std::string_view bytes) { pathToDevice.Send(bytes, now); }, 128);
    device.RequirePeerValidation();
    client.Send(base::AsBytes(std::string_view("open")));
    bool isOpen = false;
    bool hasReceivedLink = false;
    for (const Time end = now + 3s; now < end && !hasReceivedLink; now += 1ms) {
      pathToClient.Deliver(client, now);
      pathToDevice.Deliver(device, now);
      if (client.TakeNextMessage()) client.Send(base::AsBytes(std::string_view("link")));
      if (!isOpen && device.TakeNextMessage()) {
        isOpen = true;
        device.Send(base::AsBytes(std::string_view("opened")));
      }
      hasReceivedLink = isOpen && device.isPeerValidated() && device.TakeNextMessage();
      device.SendDueDatagrams(now);
      client.SendDueDatagrams(now);
    }
    lateLinks += !hasReceivedLink;
  }
  EXPECT_LE(lateLinks, 2);
}

// Uses at least 80 % of the bandwidth, and repeats only few fragments. The test runs in virtual
// time.
TEST(Arq, UsesTheAvailableBandwidth) {
  constexpr size_t kMaxInFlight = 5120;
  for (const double bytesPerMs : {200.0, 1'000.0, 30'000.0}) {
    SCOPED_TRACE(bytesPerMs);
    Time now = Time() + 2'147'480s;  // the time in milliseconds exceeds 2^31 during the test
    NetworkPath pathToClient(bytesPerMs);
    NetworkPath pathToDevice(bytesPerMs);
    Arq device(
        5, [&](std::string_view bytes) { pathToClient.Send(bytes, now); }, kMaxInFlight);
    Arq client(
        5, [&](std::string_view bytes) { pathToDevice.Send(bytes, now); }, kMaxInFlight);
    const std::string picture(113'000, 'p');
    double received = 0;
    for (const Time end = now + 10s; now < end; now += 1ms) {
      if (device.queuedFragments() < kMaxInFlight) device.Send(base::AsBytes(picture));
      pathToClient.Deliver(client, now);
      pathToDevice.Deliver(device, now);
      while (const auto message = client.TakeNextMessage()) received += message->size();
      device.SendDueDatagrams(now);
      client.SendDueDatagrams(now);
    }
    EXPECT_GT(received, 0.8 * 10'000 * bytesPerMs);
    EXPECT_LT(pathToClient.sentBytes, 1.6 * received);
  }
}

// Live video isn't delayed when many datagrams are lost. The test runs in virtual time.
TEST(Arq, DeliversLiveVideoInTimeDespitePacketLoss) {
  Time now = Time() + 1h;
  NetworkPath pathToClient(12'000, 0.2);
  NetworkPath pathToDevice(12'000, 0.2);
  Arq device(
      5, [&](std::string_view bytes) { pathToClient.Send(bytes, now); }, 5120);
  Arq client(
      5, [&](std::string_view bytes) { pathToDevice.Send(bytes, now); }, 5120);
  const std::string picture(40'000, 'p');
  constexpr int kPictures = 500;
  int received = 0;
  for (int ms = 0; ms < 40 * kPictures + 2000; ++ms, now += 1ms) {
    if (ms % 40 == 0 && ms / 40 < kPictures) device.Send(base::AsBytes(picture));
    pathToClient.Deliver(client, now);
    pathToDevice.Deliver(device, now);
    while (client.TakeNextMessage()) ++received;
    device.SendDueDatagrams(now);
    client.SendDueDatagrams(now);
  }
  EXPECT_EQ(received, kPictures);
}

}  // namespace
