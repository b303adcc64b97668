// The codecs that the system knows.
#pragma once

#include <optional>
#include <string_view>

namespace media {

enum class Codec { kH264, kHevc, kAac, kAlaw, kMulaw };

struct CodecTraits {
  Codec codec;
  const char* name;  // what devices call it
  int ffmpegId;      // an AVCodecID
  bool isVideo;
  bool fitsQuickTime;  // recordings take it as it comes
  bool fitsAvi;
};

const CodecTraits& GetCodecTraits(Codec codec);

// By the devices' name for it, in capitals or not. Devices also name codecs that nobody knows here.
std::optional<Codec> FindVideoCodec(std::string_view name);
std::optional<Codec> FindSoundCodec(std::string_view name);

}  // namespace media
