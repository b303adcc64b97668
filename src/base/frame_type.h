// What a frame from a device holds. The numbers are the devices' own, whatever protocol they speak;
// some have further ones.
#pragma once

#include <cstdint>

namespace base {

enum class FrameType : uint32_t { kSound = 0, kKeyFrame = 1, kVideo = 2, kDeviceInformation = 15 };

}  // namespace base
