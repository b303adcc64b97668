// The video and sound codecs that devices use.
#pragma once

#include <optional>
#include <string_view>

namespace media {

enum class Codec { kH264, kHevc, kAac, kAlaw, kMulaw };

struct CodecTraits {
  Codec codec;
  const char* name;  // the name that devices use for the codec
  int ffmpegId;      // FFmpeg's AVCodecID
  bool isVideo;
  // Whether these files can store the codec without re-encoding. For sound, only the values of AAC
  // have an effect: the recorder re-encodes all other sound.
  bool fitsQuickTime;
  bool fitsAvi;
};

const CodecTraits& GetCodecTraits(Codec codec);

// These functions find a codec by the name that a device uses for it, ignoring case. They return
// nullopt if the name is unknown.
std::optional<Codec> FindVideoCodec(std::string_view name);
std::optional<Codec> FindSoundCodec(std::string_view name);

}  // namespace media
