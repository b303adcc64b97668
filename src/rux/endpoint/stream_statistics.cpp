/*
 * Turns a connection's counts into the statistics that applications read, and derives speeds from
 * them. UpdateFrom copies the connection's state into the public fields, UpDateCurrentSpeed
 * computes speeds from the byte counts, and the getters read the results. Reset zeroes fields and
 * sets a flag, which makes the next UpdateFrom take new base values. Threads share these plain
 * fields, so LoadField and StoreField access them atomically.
 */
#include "rux/endpoint/stream_statistics.h"

#include <atomic>
#include <cstdio>
#include <cstring>
#include <utility>

namespace rux {
namespace {

// Relaxed order prevents half-written values but gives no order between fields: a reader can see a
// new bytesSent next to an old packetsSent.
template <typename Number>
Number LoadField(Number& field) {
  return std::atomic_ref(field).load(std::memory_order_relaxed);
}

template <typename Number>
void StoreField(Number& field, auto value) {
  std::atomic_ref(field).store(static_cast<Number>(value), std::memory_order_relaxed);
}

long long NowMs() {
  return std::chrono::duration_cast<base::milliseconds>(base::Clock::now().time_since_epoch())
      .count();
}

}  // namespace

CRuxInfo::CRuxInfo() {
  start = speedTick = NowMs();
}

void CRuxInfo::Reset() {
  for (auto field : {&IRuxInfo::bytesRead,       &IRuxInfo::bytesSent,
                     &IRuxInfo::spare,           &IRuxInfo::packetsAcknowledged,
                     &IRuxInfo::packetsSent,     &IRuxInfo::packetsResent,
                     &IRuxInfo::duplicates,      &IRuxInfo::outOfWindow,
                     &IRuxInfo::sendBase,        &IRuxInfo::sendEnd,
                     &IRuxInfo::readBase,        &IRuxInfo::readEnd,
                     &IRuxInfo::nextIndex,       &IRuxInfo::acksReceived,
                     &IRuxInfo::readSpeed,       &IRuxInfo::sendSpeed,
                     &IRuxInfo::ackCounterA,     &IRuxInfo::ackCounterB,
                     &IRuxInfo::spare2,          &IRuxInfo::inFlight,
                     &IRuxInfo::sendRate,        &IRuxInfo::credit,
                     &IRuxInfo::messagesSent,    &IRuxInfo::dataSent,
                     &IRuxInfo::messagesWritten, &IRuxInfo::dataWritten,
                     &IRuxInfo::messagesRead,    &IRuxInfo::dataRead,
                     &IRuxInfo::lastSent,        &IRuxInfo::lastRead}) {
    StoreField(this->*field, 0);
  }
  for (auto field : {&IRuxInfo::rtt, &IRuxInfo::minRtt, &IRuxInfo::roundSent, &IRuxInfo::roundLost,
                     &IRuxInfo::notifies}) {
    StoreField(this->*field, 0);
  }
  StoreField(start, NowMs());
  StoreField(speedTick, NowMs());
  // The base values belong to the worker thread, so the next UpdateFrom has to renew them. Because
  // the flag is set after the zeros, an update that writes old totals back in between is corrected
  // by the one after it.
  isResetPending_ = true;
}

// Adds in one atomic step, so that concurrent additions aren't lost. Use it for fields that
// UpdateFrom doesn't store, such as messagesSent, because an update would overwrite the sum.
void CRuxInfo::AddToCounter(long long IRuxInfo::*counter, long long amount) {
  std::atomic_ref(this->*counter).fetch_add(amount, std::memory_order_relaxed);
}

void CRuxInfo::UpdateFrom(const Connection& connection) {
  const SendChannel& sending = connection.sendChannel(kData);
  const ReceiveChannel& receiving = connection.receiveChannel(kData);
  const SendCounts& messages = connection.sendChannel(kMessages).counts;
  const SendCounts& data = sending.counts;
  const ReceiveCounts& read = receiving.counts;
  const ReceiveCounts& readMessages = connection.receiveChannel(kMessages).counts;
  const Traffic& traffic = connection.traffic();
  const int fixedRate = connection.options.config.fixedRate;
  // These counts are shown relative to the last Reset, while the fields stored after the loop show
  // the connection's own values. A new row needs a larger countsAtReset_, which is matched by
  // index.
  const std::pair<long long IRuxInfo::*, int64_t> counts[] = {
      {&IRuxInfo::bytesRead, read.bytes + readMessages.bytes},
      {&IRuxInfo::bytesSent, data.bytesDelivered + messages.bytesDelivered},
      {&IRuxInfo::packetsAcknowledged, data.packetsDelivered + messages.packetsDelivered},
      {&IRuxInfo::packetsSent, data.packetsSent + messages.packetsSent},
      {&IRuxInfo::packetsResent, data.packetsRetransmitted + messages.packetsRetransmitted},
      {&IRuxInfo::ackCounterA, -(data.packetsAcknowledged + messages.packetsAcknowledged)},
      {&IRuxInfo::duplicates, read.duplicates + readMessages.duplicates},
      {&IRuxInfo::outOfWindow, read.outOfWindow + readMessages.outOfWindow}};
  static_assert(std::size(counts) == std::tuple_size_v<decltype(countsAtReset_)>);
  // Reads and clears the flag in one step, so that a Reset during this call is kept for the next
  // update.
  const bool startsAnew = isResetPending_.exchange(false);
  for (size_t i = 0; i < countsAtReset_.size(); ++i) {
    const auto& [field, count] = counts[i];
    // If the count is 500 here, the field becomes 0, and a later count of 620 gives 120.
    if (startsAnew) countsAtReset_[i] = count;
    StoreField(this->*field, count - countsAtReset_[i]);
  }
  StoreField(sendBase, sending.windowStartIndex());
  // Packet indices have 16 bits and wrap around: a window of 32 packets that starts at 65530 ends
  // at 65562 - 65536 = 26.
  StoreField(sendEnd, static_cast<uint16_t>(sending.windowStartIndex() +
                                            connection.options.WindowSizeInPackets(kData)));
  StoreField(readBase, receiving.nextExpectedPacketIndex());
  StoreField(readEnd, static_cast<uint16_t>(receiving.nextExpectedPacketIndex() +
                                            ReceiveChannel::kWindowSize));
  StoreField(nextIndex,
             static_cast<uint16_t>(sending.windowStartIndex() + sending.packetsInWindow()));
  StoreField(rtt, traffic.roundTrip.latest.count());
  StoreField(minRtt, traffic.roundTrip.shortest.count());
  StoreField(roundSent, traffic.sentBytes);
  StoreField(roundLost, traffic.lostBytes);
  StoreField(ackCounterB, data.packetsAcknowledged + messages.packetsAcknowledged -
                              data.packetsDelivered - messages.packetsDelivered);
  StoreField(inFlight, sending.packetsInWindow());
  StoreField(sendRate, fixedRate ? fixedRate : connection.rateControl().bytesPerSecond());
  StoreField(credit, connection.sendAllowanceInBytes() / 1000);
  StoreField(notifies, data.ackRequestPackets);
}

// Keeps the old speeds until at least a second has passed, so it can be called often. 300,000
// bytes in 1,500 ms give 300,000 * 1000 / 1,500 = 200,000 bytes per second.
void CRuxInfo::UpDateCurrentSpeed() {
  const long long now = NowMs(), span = now - LoadField(speedTick);
  if (span < 1000) return;
  // Each total is read once, so that bytes counted meanwhile fall into the next interval instead
  // of getting lost.
  const long long sent = LoadField(bytesSent), read = LoadField(bytesRead);
  StoreField(speedTick, now);
  StoreField(sendSpeed, (sent - LoadField(lastSent)) * 1000 / span);
  StoreField(readSpeed, (read - LoadField(lastRead)) * 1000 / span);
  StoreField(lastSent, sent);
  StoreField(lastRead, read);
}

unsigned long long CRuxInfo::GetCurrentSpeed(int isSend) {
  return isSend ? LoadField(sendSpeed) : LoadField(readSpeed);
}

unsigned long long CRuxInfo::GetSpeed(int isSend) {
  const long long span = NowMs() - LoadField(start);
  // The span is 0 in the first millisecond after the start or a Reset, and must not become a
  // divisor.
  return span <= 0 ? 0 : (isSend ? LoadField(bytesSent) : LoadField(bytesRead)) * 1000 / span;
}

// A limit itself still belongs to the smaller unit: 1024 gives "1024B" and 1536 gives "1.50KB".
// The caller must provide enough room, because the buffer's size isn't known here.
void CRuxInfo::GetSpeedStr(char* out, int isSend, int current) {
  constexpr float kKilo = 1 << 10, kMega = 1 << 20;
  const unsigned long long speed = current ? GetCurrentSpeed(isSend) : GetSpeed(isSend);
  if (speed > 1 << 20) {
    std::sprintf(out, "%.2fMB", static_cast<float>(speed) / kMega);
  } else if (speed > 1 << 10) {
    std::sprintf(out, "%.2fKB", static_cast<float>(speed) / kKilo);
  } else {
    std::sprintf(out, "%dB", static_cast<int>(speed));
  }
}

char* CRuxInfo::GetInfo() {
  std::memset(text, 0, sizeof text);
  return text;
}

// Cuts the share of resent packets to four decimal places: 7 of 300 give 70,000 / 300 = 233, thus
// 0.0233.
float CRuxInfo::GetLostRate() {
  const long long sent = LoadField(packetsSent);
  return sent == 0 ? 0 : static_cast<float>(LoadField(packetsResent) * 10'000 / sent) / 10'000.0F;
}

}  // namespace rux
