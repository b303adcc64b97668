#include "media/codec.h"

#include <strings.h>

#include <algorithm>
#include <iterator>

extern "C" {
#include <libavcodec/codec_id.h>
}

namespace media {
namespace {

// A codec has an entry for each of its names. GetCodecTraits returns the first of these entries, so
// the usual name must come first.
constexpr CodecTraits kCodecs[] = {
    // Columns: codec, name, FFmpeg's id, isVideo, fitsQuickTime, fitsAvi
    {Codec::kH264, "H264", AV_CODEC_ID_H264, true, true, true},
    {Codec::kHevc, "H265", AV_CODEC_ID_HEVC, true, true, false},
    {Codec::kAac, "AAC", AV_CODEC_ID_AAC, false, true, false},
    {Codec::kAac, "AAC1", AV_CODEC_ID_AAC, false, true, false},
    {Codec::kAlaw, "G711A", AV_CODEC_ID_PCM_ALAW, false, false, false},
    {Codec::kMulaw, "G711U", AV_CODEC_ID_PCM_MULAW, false, false, false},
};

std::optional<Codec> FindCodec(std::string_view name, bool isVideo) {
  const auto found = std::ranges::find_if(kCodecs, [&](const CodecTraits& traits) {
    const std::string_view known = traits.name;
    return traits.isVideo == isVideo && known.size() == name.size() &&
           strncasecmp(known.data(), name.data(), name.size()) == 0;
  });
  if (found == std::end(kCodecs)) return std::nullopt;
  return found->codec;
}

}  // namespace

const CodecTraits& GetCodecTraits(Codec codec) {
  return *std::ranges::find(kCodecs, codec, &CodecTraits::codec);
}

std::optional<Codec> FindVideoCodec(std::string_view name) {
  return FindCodec(name, true);
}

std::optional<Codec> FindSoundCodec(std::string_view name) {
  return FindCodec(name, false);
}

}  // namespace media
