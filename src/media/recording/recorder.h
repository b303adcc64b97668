// Records the video and sound of one connection to files.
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

// Used only by the thread that reads the connection's frames.
class Recorder {
 public:
  explicit Recorder(MediaBuffer::Reader& frames);
  ~Recorder();  // finishes a running recording

  // Must be called for each frame that the reader has read. Writes the frame if a recording is
  // running.
  void Write(const MediaFrame& frame);

  // Starts a recording, and finishes a previous one first. The file format is AVI if the path ends
  // in ".avi" or ".AVI", otherwise QuickTime.
  //
  // The file is created as soon as enough frames have arrived. It begins with the key frame before
  // the call of Start, if that is still in the buffer. If the folder or its disk isn't available,
  // creating the file is tried again later. When the stream changes its codec, the recording
  // continues in another file, for example in "x 2.mp4" after "x.mp4".
  void Start(const std::string& path);
  // Finishes the recording. Returns the total size of its files in bytes, or nullopt if it has no
  // file. Deletes the files if their total size is less than "minSize".
  std::optional<uint64_t> Stop(uint64_t minSize = 0);
  // Returns true from Start to Stop, even while no file has been created.
  bool IsRecording() const { return !path_.empty(); }
  // Returns false if frames are missing from the recording because they couldn't be written.
  bool IsComplete() const;

 private:
  void TryToBegin();
  void AppendToFile(const MediaFrame& frame);
  bool BeginFile(const MediaFrame& keyFrame);
  std::string FindNextPath(Codec codec) const;
  void LogFailure(const std::string& path, const std::string& reason);

  MediaBuffer::Reader& frames_;
  std::string path_;                      // empty while there is no recording
  int keyFrameCount_ = 0;                 // how many key frames ago the recording begins
  base::Clock::time_point nextAttempt_;   // when to try again to create a file
  bool hasLoggedFailure_ = false;         // the reason why no file can be created has been logged
  bool hasMissedFrames_ = false;          // frames are missing: a file was created too late
  std::optional<AdtsHeader> aacFormat_;   // the sound's format, if the recording began with AAC
  std::vector<std::string> paths_;        // the paths of all files of this recording
  std::unique_ptr<MP4_FileWriter> file_;  // writes the newest file
};

}  // namespace media
