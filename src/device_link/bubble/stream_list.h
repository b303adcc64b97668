// The text at the beginning of every bubble connection: the client sends a request line, and the
// device answers with the list of its streams.
#pragma once

#include <string>
#include <string_view>

#include "device_link/device_types.h"

namespace device_link::bubble {

std::string MakeStreamRequest(int channel, int stream);
std::string MakeReplayStreamRequest(bool atFullSpeed);

struct StreamReply {
  enum Kind {
    kIncomplete,  // more data has to be received
    kStreamList,
    // The device has no stream list and understands only packets. To exchange packets with it, the
    // client must connect again, because this connection began with the request for the list.
    kPacketsOnly,
    kRefused,
  };
  Kind kind = kIncomplete;

  // Set only if the device has sent a stream list:
  std::string version;  // "1.0" or "1.1"; empty if the device doesn't send its version
  int streamCount = 0;  // as announced by the device; "description" can have fewer streams
  _tagStreamDes description;
  // False if the end of the list is missing. The end may still arrive, unless the device has cut it
  // off.
  bool isComplete = true;
  // The data that was received after the list. It contains packets.
  std::string remainingData;
};

StreamReply ReadStreamReply(std::string_view received);

}  // namespace device_link::bubble
