#include "media/frame.h"

#include "base/bytes.h"
#include "media/adts.h"

namespace media {
namespace {

// The head in front of sound, 36 bytes. It is there if it knows its frame's length: some tell that of
// the whole, others the number of pieces and their length.
//    0  u32  pieces     16  u32  seconds       28  u32  sample rate
//    4  u32  length     20  text codec         32  u32  sample width
//    8  u64  time       (all in little-endian order)
std::span<const uint8_t> WithoutSoundHead(std::span<const uint8_t> data) {
  constexpr size_t kHead = 36;
  if (data.size() <= kHead) return data;
  const size_t rest = data.size() - kHead;
  const uint64_t pieces = base::ReadLittle32(&data[0]);
  const uint64_t length = base::ReadLittle32(&data[4]);
  const bool hasHead = length == rest || pieces * length == rest;
  return hasHead ? data.subspan(kHead) : data;
}

// Some recorders send AAC of 8000 or 16,000 samples a second under another name.
bool LooksLikeAac(std::span<const uint8_t> data) {
  const std::optional<AdtsHeader> header = ReadAdtsHeader(data);
  return header && (header->sampleRate == 8000 || header->sampleRate == 16000);
}

Codec SoundCodec(std::string_view name, std::span<const uint8_t> data) {
  return LooksLikeAac(data) ? Codec::kAac : FindSoundCodec(name).value_or(Codec::kMulaw);
}

}  // namespace

MediaFrame FromDevice(std::span<const uint8_t> data, FrameType type, uint64_t ms, uint32_t second,
                      std::string_view codec) {
  MediaFrame frame{.type = type, .ms = ms, .second = second, .data = data};
  if (type == FrameType::kSound) {
    frame.data = WithoutSoundHead(data);
    frame.codec = SoundCodec(codec, frame.data);
  } else {
    frame.codec = FindVideoCodec(codec).value_or(Codec::kH264);
  }
  return frame;
}

}  // namespace media
