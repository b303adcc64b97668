// Puts what comes into its order, and says what has come.
#pragma once

#include <map>
#include <optional>
#include <span>

#include "uidl/rdt/outbox.h"

namespace uidl::rdt {

class Receiver {
 public:
  explicit Receiver(Outbox& out) : out_(out) {}

  // What there is no room for isn't taken, and comes again. Old ends want an answer to each message.
  void OnData(const Message& message, bool hasOldPeer, Time now);
  // As much as there is and fits.
  size_t Read(std::span<uint8_t> room);
  // Once more what has come in order.
  void Confirm();
  // The other end may go on, if it waits until something is read.
  void LetGoOn();
  // So many packets may wait to be acknowledged together.
  void HoldAcknowledgements(uint32_t packets) { heldAcknowledgements_ = packets; }
  // Acknowledges after a pause what was held back.
  void Work(Time now);
  Time due() const;

  bool canRead() const { return readAt_ < ready_.size(); }
  size_t unread() const;  // bytes, also behind a gap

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
  std::string ready_;  // in order; read up to readAt_
  size_t readAt_ = 0;
  std::map<uint64_t, std::string> early_;  // behind a gap
  uint64_t expected_ = 0;
  std::optional<Range> range_;  // of early ones, to be acknowledged
  uint32_t rangeCount_ = 0;
  uint32_t owedAcknowledgements_ = 0;
  uint32_t heldAcknowledgements_ = 0;
  bool waitsForReader_ = false;  // with an acknowledgement
  Time lastData_;
};

}  // namespace uidl::rdt
