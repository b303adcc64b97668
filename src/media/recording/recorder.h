// The recordings of one connection.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "media/adts.h"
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
  // recording's start if that is still in the buffer. Whenever the stream changes its codec, another
  // file goes on behind it: "x 2.mp4" behind "x.mp4". A recording that runs already is finished first.
  void Start(const std::string& path);
  // Finishes the recording and returns its size in bytes, that of all its files; nothing if it has
  // made none. One that is shorter than wanted is removed.
  std::optional<uint64_t> Stop(uint64_t minSize = 0);
  // From Start to Stop.
  bool IsRecording() const { return !path_.empty(); }
  // False once its files lack something because it couldn't be written.
  bool IsComplete() const;

 private:
  void TryToBegin();
  void AppendToFile(const MediaFrame& frame);
  bool BeginFile(const MediaFrame& keyFrame);
  std::string FindNextPath(Codec codec) const;
  void LogFailure(const std::string& path, const std::string& reason);

  MediaBuffer::Reader& frames_;
  std::string path_;                      // empty while there is no recording
  int keyFrameCount_ = 0;                 // the recording begins so many key frames back
  base::Clock::time_point nextAttempt_;   // to make the next file
  bool hasLoggedFailure_ = false;         // the log says why that fails
  bool hasMissedFrames_ = false;          // a file could only be made later, or not at all
  std::optional<AdtsHeader> aacFormat_;   // what the sound was at the beginning
  std::vector<std::string> paths_;        // that the recording has made
  std::unique_ptr<MP4_FileWriter> file_;  // the last one of them
};

}  // namespace media
