// Reads the files in which devices store their recordings.
#pragma once

#include <chrono>
#include <cstdint>
#include <fstream>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "media/frame.h"

namespace media {

class RecordFile {
 public:
  // Returns nullopt if the file can't be read or isn't a device's recording.
  static std::optional<RecordFile> Open(const std::string& path);

  int duration() const { return duration_; }  // seconds
  uint64_t recordingStartUnixMs() const { return startUnixMs_; }
  // Returns how long to show a picture, according to the frame rate in the newest picture's header.
  std::chrono::milliseconds pictureDuration() const { return pictureDuration_; }

  // Returns the next frame, which is valid until the next call. If a frame is damaged, continues at
  // the next key frame. Returns nullopt after the recording's last key frame, because the frames
  // after it may be invalid.
  std::optional<MediaFrame> ReadNextFrame();

  // Continues at a key frame near the given position in the recording. Returns false if the
  // recording is shorter, or if the file has no index of its key frames.
  bool Seek(int seconds);

 private:
  explicit RecordFile(std::ifstream file) : file_(std::move(file)) {}
  bool ReadKeyFrameIndex();
  void LogKeyFrameIndex(const uint8_t* index) const;
  bool ReadBytes(uint64_t position, uint8_t* bytes, size_t size);
  std::optional<MediaFrame> ReadFrameAtPosition(uint64_t maxEnd);

  std::ifstream file_;
  uint64_t framesEnd_ = 0;  // the position where the frames end and the index begins
  std::vector<uint64_t> keyFramePositions_;  // read from the file's index, in ascending order
  int duration_ = 0;
  uint64_t startUnixMs_ = 0;
  std::chrono::milliseconds pictureDuration_{40};

  uint64_t position_ = 0;
  bool lastKeyFrameRead_ = false;
  std::vector<uint8_t> data_;
};

}  // namespace media
