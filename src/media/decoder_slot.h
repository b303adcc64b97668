// Keeps decoders from crowding out the rest of the process.
#pragma once

namespace media {

// While one lives, its thread may decode. There are a few for each processor, and whoever has
// waited longest is next. So when cameras send more than the machine can decode, the page, the
// drawing and the network needn't wait behind dozens of decoders, and all cameras are shown alike.
// Not to be held while waiting for anything else.
class DecoderSlot {
 public:
  DecoderSlot();
  ~DecoderSlot();
  DecoderSlot(const DecoderSlot&) = delete;
  DecoderSlot& operator=(const DecoderSlot&) = delete;
};

}  // namespace media
