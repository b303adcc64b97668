// Limits how many threads decode video at the same time.
#pragma once

namespace media {

// A thread must own a DecoderSlot while it decodes video. The constructor waits until one of the
// few slots is free. This leaves enough processor time for drawing and the network when cameras
// send more video than the computer can decode.
//
// Don't wait for anything else while you own a slot.
class DecoderSlot {
 public:
  DecoderSlot();
  ~DecoderSlot();
  DecoderSlot(const DecoderSlot&) = delete;
  DecoderSlot& operator=(const DecoderSlot&) = delete;
};

}  // namespace media
