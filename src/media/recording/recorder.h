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

// A Recorder may be used only by the thread that reads the connection's frames.
class Recorder {
 public:
  explicit Recorder(MediaBuffer::Reader& frames);
  ~Recorder();  // finishes a running recording

  // Must be called for each frame that the reader has read. Writes the frame if a recording is
  // running.
  void WriteIfRecording(const MediaFrame& frame);

  // Finishes the previous recording and starts a new one. The file format is AVI if the path ends
  // in ".avi" or ".AVI", otherwise QuickTime.
  //
  // If the file can't be created, tries again every second. If the stream changes its codec,
  // continues in another file, for example in "x 2.mp4" after "x.mp4".
  void StartRecording(const std::string& path);
  // Finishes the recording. Returns the total size of its files in bytes, or nullopt if it has no
  // file. Deletes the files if their total size is less than "minSizeToKeep".
  std::optional<uint64_t> StopRecording(uint64_t minSizeToKeep = 0);
  // Returns true from the start of a recording to its end, even while it has no file yet.
  bool IsRecording() const { return !path_.empty(); }
  // Returns false if frames are missing from the recording because they couldn't be written.
  bool HasRecordedAllFrames() const;

 private:
  void TryToBeginFirstFile();
  void AppendToFile(const MediaFrame& frame);
  bool BeginFile(const MediaFrame& keyFrame);
  std::string FindPathForNextFile(Codec codec) const;
  void LogFailure(const std::string& path, const std::string& reason);

  MediaBuffer::Reader& frames_;
  std::string path_;  // empty while there is no recording
  // How many key frames have arrived for the recording's first file, which begins with the first of
  // them. Not used after this file has been created.
  int keyFrameCount_ = 0;
  base::Clock::time_point nextAttempt_;   // when to try again to create a file
  bool hasLoggedFailure_ = false;         // so that only the first failed attempt is logged
  bool hasMissedFrames_ = false;          // frames are missing, because a file was created too late
  std::optional<AdtsHeader> aacFormat_;   // the sound's format, if the recording began with AAC
  std::vector<std::string> paths_;        // empty until the first file exists
  std::unique_ptr<MP4_FileWriter> file_;  // writes the newest file
};

}  // namespace media
