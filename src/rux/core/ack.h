// Encodes and decodes the payload of ack packets. Besides the index of the next expected packet, an
// ack reports which of the later packets have arrived. It lists them as runs: consecutive packets
// that have all arrived, or that are all missing. An ack without runs is called a short ack.
//
// Version 1:
//   10  u16  index of the first packet in the runs; in a short ack, of the next expected packet
//   12  u16  number of run bytes
//   14       run bytes: bit 0 is 1 if the packets have arrived; bits 1 to 7 are their number
//
// Version 2:
//   10  u16  index of the first packet in the runs; in a short ack, of the next expected packet
//   12  u16  little-endian; bits 0 to 11: number of run bytes; bits 12 to 15: exponent
//   14  u16  bytes per second that the receiver gets, divided by 10 to the power of the exponent
//   16       run bytes: bit 0 is 1 if the packets have arrived; bits 2 to 7 are their number, or
//            the number of groups of 63 packets if bit 1 is 1
//
// Numbers are big-endian, but the numbers in a short ack are little-endian.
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
  int64_t bytesPerSecond = 0;  // how much data arrives at the receiver; version 2 only
  std::vector<PacketRun> runs;
};

// Encodes a short ack if "ack" has no runs. Its firstIndex must then be the next expected packet.
std::string EncodeAckPayload(const AckPayload& ack, Version version);
// Returns no runs if the packet is a short ack or if its payload is too short.
AckPayload DecodeAckPayload(const Packet& ack, Version version);

}  // namespace rux
