// Limits how many threads decode video at the same time.
#pragma once

namespace media {

// A thread must own a DecoderSlot while it decodes video. The constructor waits until a slot is
// free. There are a few slots for each processor, and the thread that has waited longest gets the
// next one.
//
// Cameras can send more video than the computer can decode. The slots then leave enough processor
// time for the page, the drawing and the network, and all cameras get an equal share of the
// decoding. Don't wait for anything else while you own a slot.
class DecoderSlot {
 public:
  DecoderSlot();
  ~DecoderSlot();
  DecoderSlot(const DecoderSlot&) = delete;
  DecoderSlot& operator=(const DecoderSlot&) = delete;
};

}  // namespace media
