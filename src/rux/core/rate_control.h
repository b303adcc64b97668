// Decides how fast a stream may send. The decision is based on the stream's acks, which show the
// delays and the lost packets.
#pragma once

#include <memory>

#include "rux/core/options.h"

namespace rux {

// Data that is shared between the channels of a stream and its rate control.
struct Traffic {
  RoundTrip roundTrip;
  // Totals of both channels since the rate control last set them to 0:
  int64_t sentBytes = 0;  // size of all sent payloads, including retransmissions
  int64_t lostBytes = 0;
  // State of the data channel:
  int64_t bytesInFlight = 0;        // sent but not acknowledged yet
  int64_t newBytes = 0;             // all bytes sent so far, without retransmissions
  uint16_t latestTransmission = 0;  // transmission number of the latest packet

  bool areMessagesWaiting = false;  // some messages must wait until the rate allows sending them

  // The rate control sets these flags to request something from the stream. The stream resets a
  // flag when it has carried out the request:
  bool mustIgnoreLosses = false;  // don't count losses of packets that are in flight now
  bool mustRequestAck = false;    // the next data packet must request an ack
  // The stream must discard its allowance: the number of bytes that it may send immediately.
  bool mustResetAllowance = false;
};

// The parts of an ack that the rate control needs.
struct AckResult {
  bool isForData;  // the ack is for the data channel, not for the message channel
  size_t newlyAcknowledgedBytes;
  uint16_t latestArrivedTransmission;
  int64_t peerReceiveRate;  // in bytes per second; version 2 only
  // How many consecutive acks have reported that no new data has arrived, although data is in
  // flight.
  int idleAcks;
};

class RateControl {
 public:
  static constexpr int64_t kInitialRate = 15 * 1024;
  static constexpr int64_t kMinRate = 10 * 1024;
  static constexpr int64_t kMaxRate = 800 * 1024 * 1024;

  RateControl(Traffic& traffic, const Options& options) : traffic_(traffic), options_(options) {}
  virtual ~RateControl() = default;

  int64_t bytesPerSecond() const { return rate_; }

  virtual void OnAck(const AckResult& ack, Time now) = 0;
  // Called when the rate would allow sending data, but the data channel has nothing to send.
  virtual void OnNoDataToSend() = 0;
  // Called when a keep-alive packet arrives, which means that nothing was sent for a while.
  virtual void OnKeepAlive(Time now) {}
  // Returns whether the rate still grows quickly because the limit of the network isn't known yet.
  virtual bool IsRampingUp() const = 0;
  // Returns the send buffer size that suits the rate, or nullopt while the rate isn't steady yet.
  virtual std::optional<size_t> RecommendedSendBufferSize() const { return std::nullopt; }

 protected:
  int64_t toleratedLossPerMille() const { return std::max(options_.config.lossPerMille, 0); }
  void ResetLossCounts() { traffic_.sentBytes = traffic_.lostBytes = 0; }

  Traffic& traffic_;
  const Options& options_;
  int64_t rate_ = kInitialRate;
};

std::unique_ptr<RateControl> MakeVersionOneRateControl(Traffic& traffic, const Options& options,
                                                       Time now);
std::unique_ptr<RateControl> MakeVersionTwoRateControl(Traffic& traffic, const Options& options,
                                                       Time now);

}  // namespace rux
