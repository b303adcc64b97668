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

  // Stores a data packet and acknowledges it. If there is no space, the packet is ignored, and the
  // peer sends it again later. Old peers need a separate acknowledgement for each packet.
  void OnData(const Message& message, bool hasOldPeer, Time now);
  // Reads as much data as is available and fits into the buffer. Returns the number of bytes.
  size_t Read(std::span<uint8_t> room);
  // Acknowledges all packets that have arrived in order, even if that was done before.
  void Confirm();
  // Must be called after data was read. If an acknowledgement was withheld because too much data
  // was unread, this sends it, so that the peer continues to send.
  void LetGoOn();
  // Sets how many received packets may wait for a common acknowledgement.
  void HoldAcknowledgements(uint32_t packets) { heldAcknowledgements_ = packets; }
  // Sends the acknowledgements that have waited long enough. Must be called at nextDueTime().
  void Work(Time now);
  Time due() const;

  bool canRead() const { return readAt_ < ready_.size(); }
  // Returns the number of unread bytes, including those after a missing packet.
  size_t unread() const;

 private:
  struct Range {
    uint64_t first;
    uint64_t last;
  };

  void Store(const Message& message);
  void Acknowledge(uint64_t number, uint64_t expected);
  void SendAcknowledgement();
  void SendRange();
  Sequence LastInOrder() const { return ToSequence(expected_ == 0 ? 0 : expected_ - 1); }

  Outbox& out_;
  std::string ready_;  // the data that has arrived in order
  size_t readAt_ = 0;  // how much of ready_ was already read
  // Packets that have arrived before an earlier packet, by their numbers.
  std::map<uint64_t, std::string> early_;
  uint64_t expected_ = 0;  // the number of the first packet that hasn't arrived yet
  // A range of packets in outOfOrder_ that isn't acknowledged yet.
  std::optional<Range> range_;
  uint32_t rangeCount_ = 0;
  uint32_t owedAcknowledgements_ = 0;
  uint32_t heldAcknowledgements_ = 0;
  bool waitsForReader_ = false;
  Time lastData_;
};

}  // namespace uidl::rdt
