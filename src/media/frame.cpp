#include "media/frame.h"

#include "base/bytes.h"
#include "media/adts.h"

namespace media {
namespace {

// Removes the 36-byte header that precedes the sound of some devices. Live sound of device_link
// always has this header, because P2PSession adds it for applications. The numbers are
// little-endian:
//    0  u32  chunk count      16  u32  seconds       28  u32  sample rate
//    4  u32  chunk length     20  text codec         32  u32  sample width
//    8  u64  time
std::span<const uint8_t> RemoveSoundHeader(std::span<const uint8_t> data, std::string_view codec) {
  constexpr size_t kHeaderSize = 36;
  constexpr size_t kSamplesPer10Ms = 80;
  if (data.size() <= kHeaderSize || ReadAdtsHeader(data)) return data;
  const std::span<const uint8_t> sound = data.subspan(kHeaderSize);
  const uint64_t chunkCount = base::ReadLittleEndian32(&data[0]);
  const uint64_t chunkLength = base::ReadLittleEndian32(&data[4]);
  // Nothing announces whether the sound has this header. Usually its first two fields show that it
  // is there: the chunk count times the chunk length is the size of the sound after the header.
  // Some devices store the total length of all chunks in the second field.
  const bool hasRightLength =
      chunkLength == sound.size() || chunkCount * chunkLength == sound.size();
  // Otherwise the data after the header must look like sound: AAC with an ADTS header, or G.711
  // with a length that is a multiple of 10 ms.
  const bool isG711OfUsualLength =
      FindSoundCodec(codec) != Codec::kAac && sound.size() % kSamplesPer10Ms == 0;
  return hasRightLength || isG711OfUsualLength || ReadAdtsHeader(sound) ? sound : data;
}

// Recognises AAC by its header, because some recorders send AAC under the name of another codec.
// These recorders use 8000 or 16,000 samples per second.
bool LooksLikeAac(std::span<const uint8_t> data) {
  const std::optional<AdtsHeader> header = ReadAdtsHeader(data);
  return header && (header->sampleRate == 8000 || header->sampleRate == 16000);
}

Codec ChooseSoundCodec(std::string_view name, std::span<const uint8_t> data) {
  return LooksLikeAac(data) ? Codec::kAac : FindSoundCodec(name).value_or(Codec::kMulaw);
}

}  // namespace

MediaFrame MakeMediaFrame(std::span<const uint8_t> data, FrameType type, uint64_t timestampMs,
                          uint32_t unixSeconds, std::string_view codecName) {
  MediaFrame frame{.type = type, .ms = timestampMs, .unixSeconds = unixSeconds, .data = data};
  if (type == FrameType::kSound) {
    frame.data = RemoveSoundHeader(data, codecName);
    frame.codec = ChooseSoundCodec(codecName, frame.data);
  } else {
    frame.codec = FindVideoCodec(codecName).value_or(Codec::kH264);
  }
  return frame;
}

}  // namespace media
