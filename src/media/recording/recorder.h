// The recordings of one connection.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "media/frame_buffer.h"

class MP4_FileWriter;

namespace media {

// Belongs to the thread that reads the connection's frames.
class Recorder {
 public:
  explicit Recorder(MediaBuffer::Reader& frames);
  ~Recorder();  // finishes a recording

  // Takes each frame that the reader has read.
  void Write(const MediaFrame& frame);

  // Records to a file: AVI if the name ends in ".avi" or ".AVI", QuickTime otherwise. The file is
  // made as soon as there are frames for it and it can be, and begins with the key frame before the
  // recording's start if that is still in the buffer. A recording that runs already is finished first.
  void Start(const std::string& path);
  // Finishes the file and returns its size in bytes; nothing if this recording has made no file.
  std::optional<uint64_t> Stop();
  // From Start to Stop.
  bool IsRecording() const { return !path_.empty(); }

 private:
  void Begin();
  void Report(const std::string& whyNot);

  MediaBuffer::Reader& frames_;
  std::string path_;                 // empty while there is no recording
  int keyFrames_ = 0;                // the recording begins so many key frames back
  base::Clock::time_point nextTry_;  // to make the file
  bool reported_ = false;            // the log says why this recording doesn't begin
  std::unique_ptr<MP4_FileWriter> file_;
};

}  // namespace media
