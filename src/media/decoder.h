// What one connection makes of its device's frames: pictures, sound, snapshots and recordings.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "media/frame.h"
#include "media/lens_circle.h"
#include "media/picture.h"

struct AVFrame;

namespace media {
class PictureConverter;
class Recorder;
class SoundDecoder;
class VideoDecoder;
}  // namespace media

class VUDerev {
 public:
  VUDerev();
  ~VUDerev();  // finishes a recording

  // --- For the thread that reads the device's frames.

  // The frame's picture, if it completes one. Nothing comes before the first key frame.
  std::optional<media::Picture> DecodeVideo(const MediaFrame& frame);

  // The frame's sound: one channel, 8000 samples a second, good until the next call. Empty when it
  // can't be decoded.
  std::span<const int16_t> DecodeAudio(const MediaFrame& frame);

  // Takes every frame, video and sound, whether a recording runs or not: a recording begins with
  // the key frame before its start.
  void WriteFrame(const MediaFrame& frame);

  // --- For any thread.

  // The next frames belong to another stream: DecodeVideo waits for a key frame and starts afresh,
  // and so does a recording that has no file yet.
  void ReopenAtKeyFrame();
  // Forgets what the last device or channel said about its lens.
  void ResetData();

  // The lens circle that the device announced or the user set; it stays until ResetData.
  void UpdateCircleParameter(const media::LensCircle& circle);
  // The device has a fisheye lens but doesn't say where: the next bright picture shows it.
  void SearchCircle();
  media::LensCircle GetFisheyeParameter() const;
  void SetWallMode(bool on);  // a 360-degree camera on a wall
  bool WallMode() const;

  // Writes the next picture to a PNG file, in full size or with 100 x 100 pixels, and reports
  // whether that worked, on the decoding thread.
  void CaptureImage(const std::string& path, bool fullSize,
                    std::function<void(bool written)> done = nullptr);

  // Records to a file: AVI if the name ends in ".avi" or ".AVI", QuickTime otherwise. The file is
  // made when there is a key frame for it. A recording that runs already is finished first.
  void StartRecord(const std::string& path);
  // Finishes the file and returns its size in bytes; nothing if this recording has made no file.
  std::optional<uint64_t> StopRecord();
  // From StartRecord to StopRecord, or until the file can't be made.
  bool IsRecord() const;

 private:
  struct Capture {
    std::string path;
    bool fullSize;
    std::function<void(bool)> done;
  };

  void FindCircle(const AVFrame& frame);
  void WriteCaptures(const media::Picture& picture);

  // The decoding thread's own:
  const std::unique_ptr<media::VideoDecoder> video_;
  const std::unique_ptr<media::PictureConverter> converter_;
  const std::unique_ptr<media::SoundDecoder> sound_;
  media::PicturePool pictures_;

  const std::unique_ptr<media::Recorder> recorder_;
  std::atomic<bool> reopen_ = false;
  std::atomic<bool> wallMode_ = false;

  mutable std::mutex mutex_;
  // Guarded by mutex_:
  media::LensCircle circle_;
  bool searchesCircle_ = false;
  std::vector<Capture> captures_;
};
