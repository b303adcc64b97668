#include "test_devices/wire.h"

namespace test_devices {

std::string GetAttribute(const TiXmlElement& element, const char* name) {
  const char* value = element.Attribute(name);
  return value ? value : "";
}

std::string GetVideoCodecName(const Clip& clip) {
  return clip.video.codec == test_support::VideoCodec::kHevc ? "H265" : "H264";
}

std::string GetSoundCodecName(const Clip& clip) {
  switch (clip.tone.codec) {
    case test_support::SoundCodec::kAlaw:
      return "G711A";
    case test_support::SoundCodec::kMulaw:
      return "ULAW";
    case test_support::SoundCodec::kAac:
      break;
  }
  return "AAC";
}

std::string MakeStreamList(int channel, const Streams& streams) {
  const std::string vin = "vin" + std::to_string(channel);
  std::string text = "<" + vin + " stream=\"" + std::to_string(streams.size()) + "\">";
  for (size_t i = 0; i < streams.size(); ++i) {
    const Clip& clip = *streams[i];
    text += "<stream" + std::to_string(i) + " name=\"" + (i == 0 ? "main." : "sub.") +
            GetVideoCodecName(clip).substr(1) + "\" size=\"" + std::to_string(clip.video.width) +
            "x" + std::to_string(clip.video.height) + "\"/>";
  }
  return text + "</" + vin + ">";
}

std::string MakeRecordingElement(size_t number, const Recording& recording) {
  std::string text = "<s>" + std::to_string(number) + "|0";
  for (const int64_t value :
       {int64_t{recording.channel}, int64_t{recording.type}, recording.start, recording.end}) {
    text += "|" + std::to_string(value);
  }
  return text + "</s>";
}

}  // namespace test_devices
