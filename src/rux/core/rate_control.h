// Decides how fast a stream may send. The decision is based on the stream's acks, which show the
// delays and the lost packets.
#pragma once

#include <memory>

#include "rux/core/options.h"

namespace rux {

// Data that the channels of a stream and its rate control exchange.
struct Traffic {
  RoundTrip roundTrip;
  // Totals of both channels since the rate control last set them to 0:
  int64_t sent = 0;  // includes retransmissions
  int64_t lost = 0;
  // State of the data channel:
  int64_t onItsWay = 0;   // sent but not acknowledged yet
  int64_t newData = 0;    // all bytes sent so far, without retransmissions
  uint16_t sequence = 0;  // number of the latest transmission

  bool messagesWait = false;  // queued because the rate allows no more at the moment

  // Requests of the rate control. Each is reset when it has been carried out:
  bool forgivesLosses = false;  // don't count losses among the packets in flight
  bool asksForAck = false;      // the next data packet must request an ack
  bool dropsAllowance = false;  // drop the unused part of the sending allowance
};

// The information in an ack that the rate control uses.
struct AckNews {
  bool isOfData;  // the ack is for the data channel, not for the message channel
  size_t bytes;
  uint16_t latestArrived;
  int64_t receiveRate;  // in bytes per second; version 2 only
  // How many acks in a row have reported that nothing new arrived, although data is in flight.
  int idleAcks;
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
  // Called when the rate allows more data but the data channel sends nothing.
  virtual void OnNothingToSend() = 0;
  // Called when a keep-alive packet arrives, which means that nothing was sent for a while.
  virtual void OnTick(Time /*now*/) {}
  // Returns whether the rate still grows quickly because the limit of the network isn't known yet.
  virtual bool IsGrowing() const = 0;
  // Returns the send buffer size that suits the rate, or nullopt while the rate isn't steady yet.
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
