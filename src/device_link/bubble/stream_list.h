// The text that opens every bubble connection: a request line, and the device's answer with the
// list of its streams.
#pragma once

#include <string>
#include <string_view>

#include "device_link/device_types.h"

namespace device_link::bubble {

std::string MakeStreamRequest(int channel, int stream);
std::string MakeReplayStreamRequest(bool download);

struct StreamReply {
  enum Kind {
    kIncomplete,  // more is to come
    kStreamList,
    kBareStream,  // the device wants packets from the start, on a new connection
    kRefused,
  };
  Kind kind = kIncomplete;

  // Of a stream list:
  std::string version;  // "1.0", "1.1"; empty when the device doesn't tell
  int streamCount = 0;  // as announced; the description ends at its own limit
  _tagStreamDes description;
  bool isWhole = true;  // else more may come, unless the device had no more room
  std::string rest;     // what came behind the text: packets
};

StreamReply ReadStreamReply(std::string_view received);

}  // namespace device_link::bubble
