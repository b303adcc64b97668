// The recordings of one connection.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "media/frame.h"

class MP4_FileWriter;

namespace media {

// Frames come on one thread; recordings are started and stopped on any.
class Recorder {
 public:
  Recorder();
  ~Recorder();  // finishes a recording

  // Takes every frame of the stream. The frames since the newest key frame are kept, so that a
  // recording begins with them.
  void Write(const MediaFrame& frame);

  // The next frames belong to another stream. A recording that has begun goes on with them.
  void ForgetFrames();

  void Start(const std::string& path);
  // The size of the finished file; nothing if this recording has made none.
  std::optional<uint64_t> Stop();
  bool IsRecording() const;

 private:
  struct KeptFrame {
    explicit KeptFrame(const MediaFrame& from)
        : data(from.data.begin(), from.data.end()), frame(from) {
      frame.data = data;
    }

    std::vector<uint8_t> data;
    MediaFrame frame;
  };

  void Keep(const MediaFrame& frame);
  void Begin();

  mutable std::mutex mutex_;
  // Guarded by mutex_:
  std::vector<KeptFrame> kept_;  // from a key frame on
  size_t keptBytes_ = 0;
  std::optional<KeptFrame> newestSound_;
  std::string path_;  // of the recording; empty while there is none
  std::unique_ptr<MP4_FileWriter> file_;
};

}  // namespace media
