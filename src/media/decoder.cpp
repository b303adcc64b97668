/*
 * Turns compressed frames into RGBA pictures, keeps the lens circle up to date and writes
 * requested snapshots. DecodeVideo lets DecodeToRgba decode, update the circle and convert, and
 * then serves the waiting snapshot requests. Other threads only leave requests and settings in
 * atomics or in fields guarded by the mutex, and the decoding thread picks them up with its next
 * frame. Snapshot callbacks run without the mutex, so they may call this object again.
 */
#include "media/decoder.h"

#include <algorithm>
#include <utility>

#include "media/decoder_slot.h"
#include "media/picture_convert.h"
#include "media/snapshot.h"
#include "media/video_decoder.h"

using media::LensCircle;
using media::Picture;

namespace {

int Scale(int64_t value, int from, int to) {
  // Multiplies in 64 bits, and before dividing, to keep precision: 960 scaled from 1920 to 1280
  // gives 640. "from" must not be 0.
  return static_cast<int>(value * to / from);
}

}  // namespace

VUDerev::VUDerev()
    : video_(std::make_unique<media::VideoDecoder>()),
      converter_(std::make_unique<media::PictureConverter>()) {}

VUDerev::~VUDerev() = default;

std::optional<Picture> VUDerev::DecodeVideo(const MediaFrame& frame) {
  const std::optional<Picture> picture = DecodeToRgba(frame);
  if (picture) WriteRequestedSnapshots(*picture);
  return picture;
}

std::optional<Picture> VUDerev::DecodeToRgba(const MediaFrame& frame) {
  const media::DecoderSlot slot;
  // Reads and clears the flag in one step, so a restart requested at the same moment isn't lost.
  if (mustRestart_.exchange(false)) video_->ResetForNewStream();
  const AVFrame* const decoded = video_->Decode(frame);
  if (!decoded) return std::nullopt;
  UpdateLensCircle(*decoded);

  // The cast makes the multiplication use size_t, so large pictures don't overflow an int. RGBA
  // takes 4 bytes per pixel.
  const std::shared_ptr<uint8_t> rgba =
      picturePool_.AllocatePixels(size_t(decoded->width) * decoded->height * 4);
  if (!converter_->ConvertToRgba(*decoded, rgba.get())) return std::nullopt;
  return Picture{.width = decoded->width,
                 .height = decoded->height,
                 .rgba = rgba,
                 .ms = static_cast<uint64_t>(decoded->best_effort_timestamp)};
}

void VUDerev::RestartDecodingAtKeyFrame() {
  // Sets only a flag, because the decoder itself belongs to the decoding thread.
  mustRestart_ = true;
  const std::lock_guard lock(mutex_);
  // The queued pictures belong to the previous stream, so they will never be decoded.
  queuedPictures_ = 0;
}

void VUDerev::ReleaseMemory() {
  video_->ResetForNewStream();
  converter_ = std::make_unique<media::PictureConverter>();
  picturePool_ = {};
}

void VUDerev::ResetData() {
  std::vector<Capture> captures;
  {
    const std::lock_guard lock(mutex_);
    circle_ = announcedCircle_ = {};
    detectsCircle_ = false;
    wallMode_ = false;
    captures.swap(captures_);
  }
  for (const Capture& capture : captures)
    if (capture.done) capture.done(false);
}

void VUDerev::UpdateCircleParameter(const LensCircle& circle, int olderPicturesToDecodeFirst) {
  const std::lock_guard lock(mutex_);
  circle_ = announcedCircle_ = circle;
  // Size 0 makes the next decoded picture supply the size that the circle refers to.
  announcedWidth_ = announcedHeight_ = 0;
  queuedPictures_ = olderPicturesToDecodeFirst;
  detectsCircle_ = false;
}

void VUDerev::DetectCircle() {
  const std::lock_guard lock(mutex_);
  // A circle that is already known takes precedence over detection.
  if (circle_.radius == 0) detectsCircle_ = true;
}

void VUDerev::UpdateLensCircle(const AVFrame& picture) {
  const bool sizeChanged = picture.width != width_ || picture.height != height_;
  width_ = picture.width;
  height_ = picture.height;
  {
    const std::lock_guard lock(mutex_);
    // With 2 older pictures, the first sets the size because it is 0, and the count stays 2. The
    // second and third lower it to 1 and 0 and set the size again. The third is the one meant, so
    // the fourth is scaled.
    if (announcedWidth_ == 0 ||
        std::exchange(queuedPictures_, std::max(queuedPictures_ - 1, 0)) > 0) {
      announcedWidth_ = width_;
      announcedHeight_ = height_;
    }
    // Scale the announced circle to this picture. A device may announce its circle only once, and
    // later send a stream with another picture size.
    if (announcedCircle_.radius > 0) {
      circle_ = {.x = Scale(announcedCircle_.x, announcedWidth_, width_),
                 .y = Scale(announcedCircle_.y, announcedHeight_, height_),
                 .radius = Scale(announcedCircle_.radius, announcedHeight_, height_)};
    }
    if (!detectsCircle_) return;
    // A detected circle is in pixels of the old size, so detection starts over.
    if (sizeChanged) circle_ = {};
  }
  if (!picture.key_frame) return;
  const LensCircle found = media::FindLensCircle(media::GetLumaPlane(picture));
  // The search ran without the lock. Meanwhile another thread may have set a circle, so
  // detectsCircle_ is tested again.
  const std::lock_guard lock(mutex_);
  // Replace the circle only by a larger one. In a dark scene only a part of the lens is bright, so
  // the detected circle is too small.
  if (detectsCircle_ && found.radius > circle_.radius) circle_ = found;
}

LensCircle VUDerev::GetFisheyeParameter() const {
  const std::lock_guard lock(mutex_);
  return circle_;
}

void VUDerev::SetWallMode(bool isOnWall) {
  wallMode_ = isOnWall;
}

bool VUDerev::WallMode() const {
  return wallMode_;
}

void VUDerev::CaptureImage(const std::string& path, bool fullSize, std::function<void(bool)> done) {
  const std::lock_guard lock(mutex_);
  captures_.push_back({path, fullSize, std::move(done)});
}

void VUDerev::WriteRequestedSnapshots(const Picture& picture) {
  std::vector<Capture> captures;
  {
    const std::lock_guard lock(mutex_);
    // Takes the requests out under the lock, so each is served once and writing files doesn't
    // block other threads.
    captures.swap(captures_);
  }
  for (const Capture& capture : captures) {
    const int width = capture.fullSize ? picture.width : 100;
    const int height = capture.fullSize ? picture.height : 100;
    const bool written = media::WritePNG(picture, width, height, capture.path);
    if (capture.done) capture.done(written);
  }
}
