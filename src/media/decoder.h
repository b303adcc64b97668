// Decodes the video of one connection, finds the lens circle in fisheye pictures and writes
// snapshots.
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

// DecodeVideo and ReleaseMemory may be called only on the thread that reads the device's frames.
// All other functions are thread-safe.
class VUDerev {
 public:
  VUDerev();
  ~VUDerev();

  // Decodes a frame. Returns the picture that the frame completes, or nullopt if it completes none.
  // Frames before the first key frame are skipped.
  std::optional<media::Picture> DecodeVideo(const MediaFrame& frame);
  // Frees the decoder's memory. Call this when no stream is open. The next stream then takes a
  // little longer to start.
  void ReleaseMemory();

  // Must be called when another stream begins. DecodeVideo then skips all frames up to the next key
  // frame and starts a new decoder there.
  void RestartDecodingAtKeyFrame();
  // Must be called when the connection changes to another device. Resets the lens circle and the
  // wall mode. Cancels the snapshots that haven't been written yet, and reports them as failed.
  void ResetData();

  // Sets the lens circle that the device has announced or the user has chosen, in pixels of the
  // newest received picture. The circle is scaled to later pictures that have another size.
  //
  // "olderPicturesToDecodeFirst" says how many older pictures will be decoded before the newest
  // one. The decoder needs this number to know which picture's size the circle refers to. If the
  // exact number isn't known, pass the highest possible one.
  void UpdateCircleParameter(const media::LensCircle& circle, int olderPicturesToDecodeFirst = 0);
  // Must be called when the device has a fisheye lens but doesn't announce where the lens circle
  // is. The circle is then detected in the decoded pictures, if they are bright enough.
  void DetectCircle();
  // Returns the lens circle in the newest picture. Its radius is 0 if the circle isn't known.
  media::LensCircle GetFisheyeParameter() const;
  // Stores whether the device is a 360-degree camera that is mounted on a wall.
  void SetWallMode(bool isOnWall);
  bool WallMode() const;

  // Writes the next picture to a PNG file, in full size or scaled to 100 x 100 pixels. Then calls
  // "done" and reports whether the file was written.
  void CaptureImage(const std::string& path, bool fullSize,
                    std::function<void(bool written)> done = nullptr);
  // Writes this picture to all files that CaptureImage has requested, instead of the next picture.
  void WriteRequestedSnapshots(const media::Picture& picture);

 private:
  struct Capture {
    std::string path;
    bool fullSize;
    std::function<void(bool)> done;
  };

  std::optional<media::Picture> DecodeToRgba(const MediaFrame& frame);
  void UpdateLensCircle(const AVFrame& picture);

  // Used only by the thread that decodes:
  const std::unique_ptr<media::VideoDecoder> video_;
  std::unique_ptr<media::PictureConverter> converter_;
  media::PicturePool picturePool_;
  int width_ = 0;  // size of the newest picture
  int height_ = 0;

  std::atomic<bool> mustRestart_ = false;
  std::atomic<bool> wallMode_ = false;

  mutable std::mutex mutex_;
  // Guarded by mutex_:
  media::LensCircle circle_;           // the lens circle in the newest picture
  media::LensCircle announcedCircle_;  // the circle that the device announced or the user chose
  // The size of the picture that announcedCircle_ refers to. 0 until a picture has been decoded
  // after the circle was set.
  int announcedWidth_ = 0;
  int announcedHeight_ = 0;
  // How many older pictures may still be decoded before the picture that announcedCircle_ refers
  // to. Until this is 0, announcedWidth_ and announcedHeight_ are set again for each decoded
  // picture.
  int queuedPictures_ = 0;
  bool detectsCircle_ = false;
  std::vector<Capture> captures_;
};
