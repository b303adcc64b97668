// The receiving half of a reliable stream: puts received packets in order and acknowledges them.
#pragma once

#include <map>
#include <optional>
#include <span>

#include "uidl/rdt/outbox.h"

namespace uidl::rdt {

class Receiver {
 public:
  explicit Receiver(Outbox& out) : out_(out) {}

  // Stores a data packet and acknowledges it. If there is no space, ignores the packet, and the
  // peer sends it again later. An old peer needs a separate acknowledgement for each packet.
  void ReceiveDataPacket(const Message& message, bool hasOldPeer, Time now);
  // Reads as much data as is available and fits into the buffer. Returns the number of bytes.
  size_t Read(std::span<uint8_t> buffer);
  // Acknowledges all packets that have arrived in order, even if they were acknowledged before.
  void AcknowledgeReceivedPackets();
  // Must be called after data was read. Acknowledgements are withheld while too much data is
  // unread. This function sends them when there is space again, so that the peer continues to send.
  void SendWithheldAcknowledgement();
  // Sets how many received packets may wait before they are acknowledged together.
  void SetMaxPendingAcknowledgements(uint32_t packets) { maxPendingAcknowledgements_ = packets; }
  // Sends the acknowledgements that have waited long enough. Must be called at nextDueTime().
  void SendDueAcknowledgements(Time now);
  Time nextDueTime() const;

  bool hasDataToRead() const { return readOffset_ < ready_.size(); }
  // Returns the number of unread bytes, including packets that have arrived out of order.
  size_t unreadBytes() const;

 private:
  struct Range {
    uint64_t first;
    uint64_t last;
  };

  void StorePacket(const Message& message);
  void AcknowledgePacket(uint64_t number, uint64_t expectedNumber);
  void SendAcknowledgement();
  void SendRangeAcknowledgement();
  Sequence LastSequenceBeforeGap() const {
    return ToSequenceNumber(expected_ == 0 ? 0 : expected_ - 1);
  }

  Outbox& out_;
  std::string ready_;      // the data that has arrived in order
  size_t readOffset_ = 0;  // how much of ready_ was already read
  // Packets that have arrived out of order, by packet number. They wait for a missing packet.
  std::map<uint64_t, std::string> outOfOrder_;
  uint64_t expected_ = 0;  // the number of the first packet that hasn't arrived yet
  // Consecutive packets in outOfOrder_ that aren't acknowledged yet.
  std::optional<Range> range_;
  uint32_t rangePackets_ = 0;
  uint32_t pendingAcknowledgements_ = 0;
  uint32_t maxPendingAcknowledgements_ = 0;
  bool isAcknowledgementWithheld_ = false;
  Time lastData_;
};

}  // namespace uidl::rdt
