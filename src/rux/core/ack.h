// Encodes and decodes the payload of ack packets. An ack contains the index of the next expected
// packet and reports which of the later packets have arrived. It describes the later packets as
// runs: a run is a series of consecutive packets that have all arrived, or that are all missing. An
// ack without runs is called a short ack.
//
// Version 1:
//   10  u16  index of the first packet in the runs; in a short ack, of the next expected packet
//   12  u16  number of runs
//   14       one byte for each run: bit 0 is 1 if its packets have arrived; bits 1 to 7 are the
//            number of its packets
//
// Version 2:
//   10  u16  index of the first packet in the runs; in a short ack, of the next expected packet
//   12  u16  little-endian; bits 0 to 11: number of runs; bits 12 to 15: exponent
//   14  u16  rate at which data arrives, in bytes per second, divided by 10 to the power of the
//            exponent
//   16       one byte for each run: bit 0 is 1 if its packets have arrived; bits 2 to 7 are the
//            number of its packets or, if bit 1 is 1, the number of packets divided by 63
//
// All other numbers are little-endian in a short ack, and big-endian in an ack with runs.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "rux/core/packet.h"

namespace rux {

// Consecutive packets that have all arrived, or that are all missing.
struct PacketRun {
  bool isReceived;
  size_t length;
};

struct AckPayload {
  uint16_t firstIndex = 0;
  int64_t bytesPerSecond = 0;  // rate at which data arrives at the receiver; version 2 only
  std::vector<PacketRun> runs;
};

// Encodes the payload of an ack packet. If ack.runs is empty, the result is a short ack, and
// ack.firstIndex must be the index of the next expected packet.
std::string EncodeAckPayload(const AckPayload& ack, Version version);
// Decodes the payload of an ack packet. The result has no runs if the packet is a short ack or if
// its payload is incomplete.
AckPayload DecodeAckPayload(const Packet& ack, Version version);

}  // namespace rux
