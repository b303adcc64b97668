#include "rux/endpoint/info.h"

#include <atomic>
#include <cstdio>
#include <cstring>
#include <utility>

namespace rux {
namespace {

template <typename Number>
Number Get(Number& field) {
  return std::atomic_ref(field).load(std::memory_order_relaxed);
}

template <typename Number>
void Set(Number& field, auto value) {
  std::atomic_ref(field).store(static_cast<Number>(value), std::memory_order_relaxed);
}

long long Now() {
  return std::chrono::duration_cast<base::milliseconds>(base::Clock::now().time_since_epoch())
      .count();
}

}  // namespace

CRuxInfo::CRuxInfo() {
  std::memset(text, 0, sizeof text);
  Reset();
  startsAnew_ = false;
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
    Set(this->*field, 0);
  }
  for (auto field : {&IRuxInfo::rtt, &IRuxInfo::minRtt, &IRuxInfo::roundSent, &IRuxInfo::roundLost,
                     &IRuxInfo::notifies}) {
    Set(this->*field, 0);
  }
  Set(start, Now());
  Set(speedTick, Now());
  startsAnew_ = true;
}

void CRuxInfo::Add(long long IRuxInfo::*count, long long number) {
  std::atomic_ref(this->*count).fetch_add(number, std::memory_order_relaxed);
}

void CRuxInfo::Take(const Connection& connection) {
  const SendChannel& sending = connection.sending(kData);
  const ReceiveChannel& receiving = connection.receiving(kData);
  const SendCounts& messages = connection.sending(kMessages).counts;
  const SendCounts& data = sending.counts;
  const ReceiveCounts& read = receiving.counts;
  const ReceiveCounts& readMessages = connection.receiving(kMessages).counts;
  const Traffic& traffic = connection.traffic();
  const int fixedRate = connection.options.config.fixedRate;
  const std::pair<long long IRuxInfo::*, int64_t> counts[] = {
      {&IRuxInfo::bytesRead, read.bytes + readMessages.bytes},
      {&IRuxInfo::bytesSent, data.bytesArrived + messages.bytesArrived},
      {&IRuxInfo::packetsAcknowledged, data.packetsArrived + messages.packetsArrived},
      {&IRuxInfo::packetsSent, data.packetsSent + messages.packetsSent},
      {&IRuxInfo::packetsResent, data.packetsRepeated + messages.packetsRepeated},
      {&IRuxInfo::ackCounterA, -(data.packetsKnown + messages.packetsKnown)},
      {&IRuxInfo::duplicates, read.doubles + readMessages.doubles},
      {&IRuxInfo::outOfWindow, read.outOfWindow + readMessages.outOfWindow}};
  const bool startsAnew = startsAnew_.exchange(false);
  for (size_t i = 0; i < before_.size(); ++i) {
    const auto& [field, count] = counts[i];
    if (startsAnew) before_[i] = count;
    Set(this->*field, count - before_[i]);
  }
  Set(sendBase, sending.base());
  Set(sendEnd, static_cast<uint16_t>(sending.base() + connection.options.Window(kData)));
  Set(readBase, receiving.next());
  Set(readEnd, static_cast<uint16_t>(receiving.next() + ReceiveChannel::kWindow));
  Set(nextIndex, static_cast<uint16_t>(sending.base() + sending.window()));
  Set(rtt, traffic.roundTrip.latest.count());
  Set(minRtt, traffic.roundTrip.shortest.count());
  Set(roundSent, traffic.sent);
  Set(roundLost, traffic.lost);
  Set(ackCounterB,
      data.packetsKnown + messages.packetsKnown - data.packetsArrived - messages.packetsArrived);
  Set(inFlight, sending.window());
  Set(sendRate, fixedRate ? fixedRate : connection.rate().bytesPerSecond());
  Set(credit, connection.allowance() / 1000);
  Set(notifies, data.notifies);
}

void CRuxInfo::UpDateCurrentSpeed() {
  const long long now = Now(), span = now - Get(speedTick);
  if (span < 1000) return;
  const long long sent = Get(bytesSent), read = Get(bytesRead);
  Set(speedTick, now);
  Set(sendSpeed, (sent - Get(lastSent)) * 1000 / span);
  Set(readSpeed, (read - Get(lastRead)) * 1000 / span);
  Set(lastSent, sent);
  Set(lastRead, read);
}

unsigned long long CRuxInfo::GetCurrentSpeed(int isSend) {
  return isSend ? Get(sendSpeed) : Get(readSpeed);
}

unsigned long long CRuxInfo::GetSpeed(int isSend) {
  const long long span = Now() - Get(start);
  return span <= 0 ? 0 : (isSend ? Get(bytesSent) : Get(bytesRead)) * 1000 / span;
}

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

float CRuxInfo::GetLostRate() {
  const long long sent = Get(packetsSent);
  return sent == 0 ? 0 : static_cast<float>(Get(packetsResent) * 10'000 / sent) / 10'000.0F;
}

}  // namespace rux
