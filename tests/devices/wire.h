// Converts numbers and names to the form in which devices send them.
#pragma once

#include <tinyxml.h>

#include <bit>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

#include "test_devices/camera.h"

namespace test_devices {

static_assert(std::endian::native == std::endian::little);

template <class T>
std::string LittleEndian(T number) {
  return {reinterpret_cast<const char*>(&number), sizeof number};
}

inline std::string BigEndian32(uint32_t number) {
  return LittleEndian(__builtin_bswap32(number));
}

// There must be at least four bytes from the offset on.
inline uint32_t ReadLittle32(std::string_view bytes, size_t offset) {
  uint32_t number;
  std::memcpy(&number, bytes.data() + offset, sizeof number);
  return number;
}

inline uint32_t ReadBig32(std::string_view bytes, size_t offset) {
  return __builtin_bswap32(ReadLittle32(bytes, offset));
}

// Returns an attribute's text, or an empty text if the element doesn't have this attribute.
std::string GetAttribute(const TiXmlElement& element, const char* name);

std::string GetVideoCodecName(const Clip& clip);
std::string GetSoundCodecName(const Clip& clip);

// Returns the element that describes the streams of a channel:
// <vin0 stream="2"><stream0 name="main.264" size="320x240"/>...</vin0>
std::string MakeStreamList(int channel, const Streams& streams);

// Returns an element such as <s>number|0|channel|type|start|end</s>.
std::string MakeRecordingElement(size_t number, const Recording& recording);

}  // namespace test_devices
