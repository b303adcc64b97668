// How fast a stream may send, by what its acks tell: how long they took and what got lost.
#pragma once

#include <memory>

#include "rux/core/options.h"

namespace rux {

// What the channels of a stream and its rate control tell each other.
struct Traffic {
  RoundTrip roundTrip;
  // Of both channels, since the rate control last set them to 0:
  int64_t sent = 0;  // bytes, with repeats
  int64_t lost = 0;
  // Of the data channel:
  int64_t onItsWay = 0;   // bytes that haven't arrived
  int64_t newData = 0;    // bytes that have ever been sent, without repeats
  uint16_t sequence = 0;  // of the latest transmission

  bool messagesWait = false;  // until the rate lets them go

  // What the rate control asks for, until it is done:
  bool forgivesLosses = false;  // of what is on its way
  bool asksForAck = false;      // by the next data
  bool dropsAllowance = false;
};

struct AckNews {
  bool isOfData;
  size_t bytes;            // that weren't known to have arrived
  uint16_t latestArrived;  // sequence
  int64_t receiveRate;     // the other end's, bytes a second; only version 2 tells
  int idleAcks;            // in a row that told nothing new, although data is on its way
};

class RateControl {
 public:
  static constexpr int64_t kFirst = 15 * 1024;
  static constexpr int64_t kLowest = 10 * 1024;
  static constexpr int64_t kHighest = 800 * 1024 * 1024;

  RateControl(Traffic& traffic, const Options& options) : traffic_(traffic), options_(options) {}
  virtual ~RateControl() = default;

  int64_t bytesPerSecond() const { return rate_; }

  virtual void OnAck(const AckNews& ack, Time now) = 0;
  virtual void OnNothingToSend() = 0;   // for the data channel
  virtual void OnTick(Time /*now*/) {}  // nothing was sent for a while
  virtual bool IsGrowing() const = 0;   // towards the first rate that is too much
  // How much data may wait or be on its way; none while the rate isn't steady.
  virtual std::optional<size_t> Limit() const { return std::nullopt; }

 protected:
  int64_t lossPerMille() const { return std::max(options_.config.lossPerMille, 0); }
  void ResetCounts() { traffic_.sent = traffic_.lost = 0; }

  Traffic& traffic_;
  const Options& options_;
  int64_t rate_ = kFirst;
};

std::unique_ptr<RateControl> MakeRateControlOne(Traffic& traffic, const Options& options, Time now);
std::unique_ptr<RateControl> MakeRateControlTwo(Traffic& traffic, const Options& options, Time now);

}  // namespace rux
