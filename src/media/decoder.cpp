#include "media/decoder.h"

#include <algorithm>
#include <utility>

#include "media/decoding_turn.h"
#include "media/picture_convert.h"
#include "media/snapshot.h"
#include "media/video_decoder.h"

using media::LensCircle;
using media::Picture;

namespace {

int Scale(int64_t value, int from, int to) {
  return static_cast<int>(value * to / from);
}

}  // namespace

VUDerev::VUDerev()
    : video_(std::make_unique<media::VideoDecoder>()),
      converter_(std::make_unique<media::PictureConverter>()) {}

VUDerev::~VUDerev() = default;

std::optional<Picture> VUDerev::DecodeVideo(const MediaFrame& frame) {
  const std::optional<Picture> picture = Decode(frame);
  if (picture) WriteCaptures(*picture);
  return picture;
}

std::optional<Picture> VUDerev::Decode(const MediaFrame& frame) {
  const media::DecodingTurn turn;
  if (reopen_.exchange(false)) video_->Reopen();
  const AVFrame* const decoded = video_->Decode(frame);
  if (!decoded) return std::nullopt;
  UpdateCircle(*decoded);

  const std::shared_ptr<uint8_t> rgba =
      pictures_.Take(size_t(decoded->width) * decoded->height * 4);
  if (!converter_->ToRgba(*decoded, rgba.get())) return std::nullopt;
  return Picture{.width = decoded->width,
                 .height = decoded->height,
                 .rgba = rgba,
                 .ms = static_cast<uint64_t>(decoded->best_effort_timestamp)};
}

void VUDerev::ReopenAtKeyFrame() {
  reopen_ = true;
  const std::lock_guard lock(mutex_);
  olderPictures_ = 0;  // pictures of the previous stream won't be decoded any more
}

void VUDerev::GiveBackMemory() {
  video_->Reopen();
  converter_ = std::make_unique<media::PictureConverter>();
  pictures_ = {};
}

void VUDerev::ResetData() {
  std::vector<Capture> captures;
  {
    const std::lock_guard lock(mutex_);
    circle_ = told_ = {};
    searchesCircle_ = false;
    wallMode_ = false;
    captures.swap(captures_);
  }
  for (const Capture& capture : captures)
    if (capture.done) capture.done(false);
}

void VUDerev::UpdateCircleParameter(const LensCircle& circle, int olderPictures) {
  const std::lock_guard lock(mutex_);
  circle_ = told_ = circle;
  toldWidth_ = toldHeight_ = 0;
  olderPictures_ = olderPictures;
  searchesCircle_ = false;
}

void VUDerev::SearchCircle() {
  const std::lock_guard lock(mutex_);
  if (circle_.radius == 0) searchesCircle_ = true;
}

// Updates circle_ for a new picture. An announced circle is scaled to the size of the picture,
// because devices may announce their circle only once, for the stream that they send at that time.
// A detected circle is replaced only by a larger one, because in a dark scene only a part of the
// lens is bright.
void VUDerev::UpdateCircle(const AVFrame& frame) {
  const bool sizeChanged = frame.width != width_ || frame.height != height_;
  width_ = frame.width;
  height_ = frame.height;
  {
    const std::lock_guard lock(mutex_);
    if (toldWidth_ == 0 || std::exchange(olderPictures_, std::max(olderPictures_ - 1, 0)) > 0) {
      toldWidth_ = width_;
      toldHeight_ = height_;
    }
    if (told_.radius > 0) {
      circle_ = {.x = Scale(told_.x, toldWidth_, width_),
                 .y = Scale(told_.y, toldHeight_, height_),
                 .radius = Scale(told_.radius, toldHeight_, height_)};
    }
    if (!searchesCircle_) return;
    if (sizeChanged) circle_ = {};
  }
  if (!frame.key_frame) return;
  const LensCircle found = media::FindLensCircle(media::LumaOf(frame));
  const std::lock_guard lock(mutex_);
  if (searchesCircle_ && found.radius > circle_.radius) circle_ = found;
}

LensCircle VUDerev::GetFisheyeParameter() const {
  const std::lock_guard lock(mutex_);
  return circle_;
}

void VUDerev::SetWallMode(bool on) {
  wallMode_ = on;
}

bool VUDerev::WallMode() const {
  return wallMode_;
}

void VUDerev::CaptureImage(const std::string& path, bool fullSize, std::function<void(bool)> done) {
  const std::lock_guard lock(mutex_);
  captures_.push_back({path, fullSize, std::move(done)});
}

void VUDerev::WriteCaptures(const Picture& picture) {
  std::vector<Capture> captures;
  {
    const std::lock_guard lock(mutex_);
    captures.swap(captures_);
  }
  for (const Capture& capture : captures) {
    const int width = capture.fullSize ? picture.width : 100;
    const int height = capture.fullSize ? picture.height : 100;
    const bool written = media::WritePNG(picture, width, height, capture.path);
    if (capture.done) capture.done(written);
  }
}
