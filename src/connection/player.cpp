#include "connection/player.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/log.h"
#include "ke_p2p.h"
#include "vlnk.h"

namespace connection {
namespace {

constexpr uint64_t kShortestRecording = 50'000;  // bytes

// If the page names a file at most this long before a download, the file is meant for the download.
constexpr std::chrono::seconds kNamedAhead{3};

// If live video is delayed for longer than this, because the machine can't decode it fast enough,
// the video continues with the newest key frame.
constexpr base::milliseconds kLongestWait{500};
// Without a newer key frame, late video is still decoded. But once the buffer is full, frames would
// be missing in a recording. So if more bytes than this are unread during a recording, decoding
// pauses until the next key frame.
constexpr size_t kMostUnreadInRecording = 7'000'000;  // bytes

// Returns whether the frame marks the end of a download. Parameter sets can precede the marker if
// their picture was never recorded.
bool EndsDownload(const MediaFrame& frame) {
  static constexpr std::array<uint8_t, 8> kMarker = {0, 0, 0, 1, 0, 0, 0, 0};
  return frame.IsVideo() && frame.data.size() >= kMarker.size() &&
         std::ranges::equal(frame.data.last(kMarker.size()), kMarker);
}

std::optional<Status> StatusOfLoss(int reason) {
  switch (reason) {
    case kP2PClosedByPeer:
    case VLNK_LOST:
      return NET_STATUS_DISCONNECTED;
    case kP2PClosedHere:
    case VLNK_CLOSED:
      return NET_STATUS_PEERCLOSED;
    default:
      return std::nullopt;
  }
}

}  // namespace

void Player::BeginDevice(Window window) {
  window_ = std::move(window);
  connected_ = false;
  devicePictureShown_ = false;
  loss_.reset();
}

void Player::EndDevice() {
  StopRecord();
  if (mode_ != Mode::kNothing) ReportStatus(NET_STATUS_CHANNELCLOSE);
  if (connected_) ReportStatus(NET_STATUS_CLOSED);
  connected_ = false;
  decoder_.ResetData();
  hasFisheyeLens_ = false;
  isWallMode_ = false;
}

void Player::ReportStatus(Status status, int code) {
  if (!silent_) events_.OnStatus(conn_, *window_, status, code);
  if (status != NET_STATUS_CONNECTED || connected_) return;
  connected_ = expectsPictures_ = true;
  if (loss_) ReportLoss(*loss_);
}

// Reports the loss of the device only after the login. A device that refuses the login often closes
// the link before the refusal is known here, and this isn't a loss.
void Player::ReportLoss(int reason) {
  if (!connected_) {
    loss_ = reason;
  } else if (const auto status = StatusOfLoss(reason)) {
    ReportStatus(*status, reason);
  }
}

void Player::BeginStream(Mode mode, base::Clock::time_point asked) {
  // A file contains either live video or one download. If the page has sent the path shortly before
  // the download, the download is written to this path.
  if (IsRecording() && (mode == Mode::kDownload || mode_ == Mode::kDownload)) {
    const std::string path = recordPath_;
    const bool isAhead = mode_ != Mode::kDownload || filesNamed_ > 1;
    if (mode == Mode::kDownload && isAhead && asked < recordNamed_ + kNamedAhead) {
      recorder_.Stop(UINT64_MAX);  // deletes what the file contains so far
      recorder_.Start(path);
    } else if (!StopRecord() && mode == Mode::kDownload) {
      StartRecord(path);
    }
  }
  filesNamed_ = IsRecording() ? 1 : 0;
  mode_ = mode;
  expectsPictures_ = mode != Mode::kNothing;
  paused_ = false;
  keyFrameSeen_ = false;
  pictureShown_ = false;
  lastSecond_ = 0;
  isResting_ = false;
  picture_.reset();
  pacer_.Restart(mode == Mode::kPlayback ? Pacer::Pace::kRecording : Pacer::Pace::kLive);
  decoder_.ReopenAtKeyFrame();
  sound_.Reopen();
  liveSound_.reset();
}

void Player::Pause(bool on) {
  paused_ = on;
  if (StandsStill() && mode_ == Mode::kLive) picture_.reset();
}

void Player::ReportTime(const MediaFrame& frame) {
  // If something is missing in the file, report nothing, so that the page doesn't take it for
  // complete.
  if (mode_ == Mode::kDownload && !recorder_.IsWhole()) return;
  const bool hasBegun = keyFrameSeen_ || frame.type == media::FrameType::kKeyFrame;
  if (EndsDownload(frame)) {
    if (mode_ == Mode::kDownload) {
      Report(&Events::OnLoadDownProgressUpdate, uint64_t{kDownloadDone} * 1000, kDownloadDone);
    }
  } else if (!frame.IsVideo() || !hasBegun) {
    return;
  } else if (mode_ == Mode::kDownload) {
    Report(&Events::OnLoadDownProgressUpdate, frame.ms, long{frame.second});
  } else if (mode_ == Mode::kPlayback && frame.second == 0) {
    Report(&Events::OnPlaybackTimeUpdate, frame.ms, 0L);
  } else if (mode_ == Mode::kPlayback) {
    if (frame.second > lastSecond_) {
      Report(&Events::OnPlaybackTimeUpdate, uint64_t{0}, long{frame.second});
    }
    // The time can be lower than before, if the recorder's clock was set back.
    lastSecond_ = frame.second;
  }
}

void Player::Take(const MediaFrame& frame) {
  if (EndsDownload(frame)) return;
  Record(frame);
  if (!keyFrameSeen_) return;

  if (mode_ == Mode::kLive) PlayLiveSound();
  if (frame.IsVideo()) {
    TakeVideo(frame);
  } else if (mode_ == Mode::kPlayback) {
    PlaySound(frame);
  }
}

void Player::TakeUnseen(const MediaFrame& frame) {
  Record(frame);
  if (keyFrameSeen_ && frame.IsVideo()) TakeVideo(frame);
}

void Player::Record(const MediaFrame& frame) {
  if (frame.type == media::FrameType::kKeyFrame) keyFrameSeen_ = true;
  // A recording continues with sound until the new stream has its first picture.
  if (keyFrameSeen_ || !frame.IsVideo()) recorder_.Write(frame);
}

// Plays all live sound that has arrived, without waiting for pictures that take long to decode.
void Player::PlayLiveSound() {
  // Start at the newest key frame. Older sound has been waiting for the first picture, and would
  // now be played all at once.
  if (!liveSound_) liveSound_.emplace(frames_.buffer());
  while (const auto frame = liveSound_->Read(base::Clock::now())) {
    if (!frame->IsVideo()) PlaySound(*frame);
  }
}

void Player::PlaySound(const MediaFrame& frame) {
  if (paused_) return;
  const std::span<const int16_t> pcm = sound_.Decode(frame);
  if (!pcm.empty()) Report(&Events::OnAudioData, pcm);
}

void Player::TakeVideo(const MediaFrame& frame) {
  if (mode_ == Mode::kDownload) return;
  if (IsLate() || !IsSeen()) {
    isResting_ = true;
    return;
  }
  if (isResting_) {
    if (frame.type != media::FrameType::kKeyFrame) return;
    isResting_ = false;
  }
  picture_ = decoder_.DecodeVideo(frame);
  if (StandsStill()) picture_.reset();
  pictureSecond_ = frame.second;
  if (picture_) pictureDue_ = pacer_.Due(picture_->ms, base::Clock::now());
}

bool Player::IsLate() const {
  if (mode_ != Mode::kLive) return false;
  return frames_.CanSkipAhead(kLongestWait) ||
         (IsRecording() && frames_.CountUnread().bytes > kMostUnreadInRecording);
}

// Returns whether the next picture has to be decoded. The first picture of a stream is always
// needed, because the page may be waiting for it.
bool Player::IsSeen() const {
  return *window_ >= 0 || !pictureShown_ || capturesWaiting_ > 0 || events_.TakesUnseenPictures();
}

std::optional<base::Clock::time_point> Player::PictureDue() const {
  if (!picture_) return std::nullopt;
  return pictureDue_;
}

void Player::ShowPicture() {
  isWallMode_ = decoder_.WallMode();
  const Picture picture{std::move(*picture_), !pictureShown_, !devicePictureShown_,
                        pictureSecond_,       isWallMode_,    decoder_.GetFisheyeParameter()};
  picture_.reset();
  pictureShown_ = devicePictureShown_ = true;
  if (!silent_) events_.OnPicture(conn_, *window_, picture);
}

void Player::CaptureImage(const std::string& path, bool fullSize) {
  if (!expectsPictures_) return;
  Capture(path, fullSize);
  Report(&Events::OnLoadDownProgressUpdate, uint64_t{0}, kCaptureAccepted);
}

void Player::CaptureCurImage(const std::string& path) {
  if (expectsPictures_) Capture(path, true);
}

void Player::Capture(const std::string& path, bool fullSize) {
  ++capturesWaiting_;
  decoder_.CaptureImage(path, fullSize, [this, path](bool written) {
    --capturesWaiting_;
    if (!written) {
      base::pluginLog(base::kLogResult, "[connection] can't write the picture %s", path.c_str());
    }
    Report(&Events::OnImageCapture, written, path);
  });
}

void Player::StartRecord(const std::string& path) {
  StopRecord();
  recordPath_ = path;
  recordNamed_ = base::Clock::now();
  ++filesNamed_;
  recorder_.Start(path);
}

bool Player::StopRecord() {
  const std::string path = std::exchange(recordPath_, {});
  const std::optional<uint64_t> size = recorder_.Stop(kShortestRecording);
  if (size) {
    base::pluginLog(base::kLogResult, "end StopRecord  %s  nfileSize=%llu", path.c_str(),
                    static_cast<unsigned long long>(*size));
  }
  if (size && *size < kShortestRecording) {
    Report(&Events::OnLoadDownProgressUpdate, uint64_t{kRecordingDeleted} * 1000,
           kRecordingDeleted);
  }
  if (!path.empty()) Report(&Events::OnVideoRecord, size.value_or(0) >= kShortestRecording, path);
  return size.has_value();
}

void Player::SetLens(const media::LensCircle& circle) {
  decoder_.UpdateCircleParameter(circle);
  if (circle.radius == 0 && hasFisheyeLens_) decoder_.SearchCircle();
}

void Player::SetDeviceLens(const media::LensCircle& circle, bool onWall) {
  constexpr int kAtDecoder = 4;  // the decoder can still contain this many frames
  hasFisheyeLens_ = true;
  if (circle.radius > 0) {
    decoder_.UpdateCircleParameter(circle, frames_.CountUnread().videoFrames + kAtDecoder);
    decoder_.SetWallMode(onWall);
  } else {
    decoder_.SearchCircle();
  }
}

}  // namespace connection
