// The pictures of one connection: decodes its video, finds the lens in it and writes snapshots.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "media/frame.h"
#include "media/lens_circle.h"
#include "media/picture.h"

struct AVFrame;

namespace media {
class PictureConverter;
class VideoDecoder;
}  // namespace media

class VUDerev {
 public:
  VUDerev();
  ~VUDerev();

  // The frame's picture, if it completes one. Nothing comes before the first key frame. For the
  // thread that reads the device's frames; the other operations may come from any.
  std::optional<media::Picture> DecodeVideo(const MediaFrame& frame);
  // Between two streams, on the same thread. The next one begins a little later for it.
  void ReleaseMemory();

  // The next frames belong to another stream: DecodeVideo waits for a key frame and starts afresh.
  void RestartAtNextKeyFrame();
  // The next frames belong to another device: forgets its lens, and snapshots that still wait are
  // reported as not written.
  void ResetData();

  // The lens circle that the device announced or the user set, for pictures of the next one's size. In
  // others it is scaled. It stays until ResetData. So many older pictures may come first.
  void UpdateCircleParameter(const media::LensCircle& circle, int queuedPictures = 0);
  // The device has a fisheye lens but doesn't say where: pictures that are bright enough show it.
  void DetectCircle();
  media::LensCircle GetFisheyeParameter() const;
  void SetWallMode(bool on);  // a 360-degree camera on a wall
  bool WallMode() const;

  // Writes the next picture to a PNG file, in full size or with 100 x 100 pixels, and reports
  // whether that worked.
  void CaptureImage(const std::string& path, bool fullSize,
                    std::function<void(bool written)> done = nullptr);

 private:
  struct Capture {
    std::string path;
    bool fullSize;
    std::function<void(bool)> done;
  };

  std::optional<media::Picture> DecodeToRgba(const MediaFrame& frame);
  void UpdateCircleForPicture(const AVFrame& picture);
  void WriteRequestedSnapshots(const media::Picture& picture);

  // The decoding thread's own:
  const std::unique_ptr<media::VideoDecoder> video_;
  std::unique_ptr<media::PictureConverter> converter_;
  media::PicturePool picturePool_;
  int width_ = 0;  // of the newest picture
  int height_ = 0;

  std::atomic<bool> mustRestart_ = false;
  std::atomic<bool> wallMode_ = false;

  mutable std::mutex mutex_;
  // Guarded by mutex_:
  media::LensCircle circle_;           // in the newest picture
  media::LensCircle announcedCircle_;  // by the device or the user
  int announcedWidth_ = 0;             // of the pictures that it was told for; 0: none has come yet
  int announcedHeight_ = 0;
  int queuedPictures_ = 0;  // may come before those
  bool detectsCircle_ = false;
  std::vector<Capture> captures_;
};
