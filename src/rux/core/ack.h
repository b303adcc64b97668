// What an ack tells of the places behind the next expected one: runs of what has come and what is
// missing, from the first place that has come.
//
// Version 1:
//   10  u16  first place          | short ack: the next expected one, little-endian
//   12  u16  number of run bytes  | short ack: 0
//   14       run bytes: bit 0: has come; bits 1 to 7: length
//
// Version 2:
//   10  u16  first place          | short ack: the next expected one, little-endian
//   12  u16  little-endian; bits 0 to 11: number of run bytes; from bit 12 on: exponent
//   14  u16  bytes that come each second, divided by 10 to the exponent (short: little-endian)
//   16       run bytes: bit 0: has come; bit 1: length counts 63s; bits 2 to 7: length
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "rux/core/packet.h"

namespace rux {

struct Run {
  bool hasCome;
  size_t length;
};

struct Runs {
  uint16_t first = 0;
  int64_t bytesPerSecond = 0;  // of version 2
  std::vector<Run> list;
};

// Without runs it is a short ack's payload, and first the next expected place.
std::string WriteRuns(const Runs& runs, Version version);
Runs ReadRuns(const Packet& ack, Version version);

}  // namespace rux
