// Makes a recording in the file format that devices use for their own recordings.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "test_support/test_video.h"

namespace test_support {

// Contains 50 test pictures, 10 ms apart, and sound. Every tenth picture is a key frame.
struct DeviceRecording {
  std::string bytes;
  std::vector<uint32_t> keyFrameOffsets;  // where each key frame begins in "bytes"
  uint32_t keyFrameCount = 0;             // written to the file's index
  uint32_t seconds = 60;

  DeviceRecording() {
    int number = 0;
    for (const AccessUnit& unit :
         EncodeVideo(PaintTestPicture, {.width = 640, .height = 320, .keyFrameDistance = 10})) {
      if (unit.key) keyFrameOffsets.push_back(bytes.size());
      AppendFrame(96, number, unit.key, {unit.data.begin(), unit.data.end()});
      AppendFrame(8, number++, false, std::string(80, '\xd5'));
    }
    keyFrameCount = keyFrameOffsets.size();
  }

  void AppendFrame(uint32_t codec, int number, bool key, const std::string& data) {
    for (const uint32_t word : {codec, 0u, 0u, 0u, 1'000'000u + number * 10, 0u,
                                uint32_t(data.size()), uint32_t{key}, 25u, 640u, 320u, 0u})
      base::AppendLittleEndian32(bytes, word);
    bytes += data;
  }

  std::string FileContents() const {
    std::string index(32, '\0');
    for (const uint32_t word : {100u, keyFrameCount}) base::AppendLittleEndian32(index, word);
    for (const uint32_t offset : keyFrameOffsets) base::AppendLittleEndian32(index, offset);
    index.resize(1640);
    for (const uint32_t word : {100u, 100u + seconds}) base::AppendLittleEndian32(index, word);
    index.resize(2048);
    return bytes + index;
  }
};

}  // namespace test_support
