// The files in which devices keep their own recordings.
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
  // Nothing when the file can't be read or is none of this kind.
  static std::optional<RecordFile> Open(const std::string& path);

  int duration() const { return duration_; }  // seconds
  uint64_t startMs() const { return startMs_; }
  // How long a picture stands, by the frame rate that the newest one tells.
  std::chrono::milliseconds pictureDuration() const { return pictureDuration_; }

  // The next frame, good until the next call. Nothing behind the last key frame. Damaged places are
  // left out up to the next key frame.
  std::optional<MediaFrame> Read();

  // Goes on at the key frame for a second of the recording. False if there is none.
  bool Seek(int seconds);

 private:
  explicit RecordFile(std::ifstream file) : file_(std::move(file)) {}
  bool ReadIndex();
  void LogIndex(const uint8_t* index) const;
  bool ReadBytes(uint64_t position, uint8_t* bytes, size_t size);
  std::optional<MediaFrame> ReadFrameBefore(uint64_t limit);

  std::ifstream file_;
  uint64_t framesEnd_ = 0;                   // of the frames
  std::vector<uint64_t> keyFramePositions_;  // where they stand
  int duration_ = 0;
  uint64_t startMs_ = 0;
  std::chrono::milliseconds pictureDuration_{40};

  uint64_t position_ = 0;
  bool lastKeyFrameRead_ = false;
  std::vector<uint8_t> data_;
};

}  // namespace media
