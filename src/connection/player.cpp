#include "connection/player.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/log.h"
#include "ke_p2p.h"
#include "vlnk.h"

namespace connection {
namespace {

constexpr uint64_t kMinRecordingSize = 50'000;  // bytes

// If the page names a file and requests a download at most this long afterwards, the download is
// written to this file.
constexpr std::chrono::seconds kMaxTimeBeforeDownload{3};

// If live video is delayed for longer than this, because the machine can't decode it fast enough,
// the video continues with the newest key frame.
constexpr base::milliseconds kMaxLiveDelay{500};
// If more bytes than this are unread while live video is being recorded, frames are recorded
// without being decoded until the next key frame. Otherwise, the buffer could become full, and
// frames would be missing in the recording.
constexpr size_t kMaxUnreadWhileRecording = 7'000'000;  // bytes

// Returns whether the frame marks the end of a download. Only its last bytes are compared, because
// parameter sets without a picture can precede the marker.
bool IsDownloadEnd(const MediaFrame& frame) {
  static constexpr std::array<uint8_t, 8> kMarker = {0, 0, 0, 1, 0, 0, 0, 0};
  return frame.IsVideo() && frame.data.size() >= kMarker.size() &&
         std::ranges::equal(frame.data.last(kMarker.size()), kMarker);
}

std::optional<Status> GetLossStatus(int reason) {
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

void Player::ResetForNewDevice(SharedWindowIndex window) {
  window_ = std::move(window);
  isConnected_ = false;
  hasShownPictureOfDevice_ = false;
  earlyLossReason_.reset();
}

void Player::FinishDisconnect() {
  StopRecord();
  if (mode_ != StreamMode::kNothing) ReportStatus(NET_STATUS_CHANNELCLOSE);
  if (isConnected_) ReportStatus(NET_STATUS_CLOSED);
  isConnected_ = false;
  decoder_.ResetData();
  hasFisheyeLens_ = false;
  isWallMode_ = false;
}

void Player::ReportStatus(Status status, int code) {
  if (!areEventsStopped_) events_.OnStatus(conn_, *window_, status, code);
  if (status != NET_STATUS_CONNECTED || isConnected_) return;
  isConnected_ = expectsPictures_ = true;
  if (earlyLossReason_) ReportConnectionLoss(*earlyLossReason_);
}

// Reports a lost connection only after the login. A device that refuses the login often closes the
// connection too, and the page should then receive only the refusal.
void Player::ReportConnectionLoss(int reason) {
  if (!isConnected_) {
    earlyLossReason_ = reason;
  } else if (const auto status = GetLossStatus(reason)) {
    ReportStatus(*status, reason);
  }
}

void Player::StartStream(StreamMode mode, base::Clock::time_point requestTime) {
  // A file contains either live video or one download, so the current file ends here. But if the
  // page has just named this file for the new download, start the file again from the beginning.
  if (IsRecording() && (mode == StreamMode::kDownload || mode_ == StreamMode::kDownload)) {
    const std::string path = recordingPath_;
    const bool isForNextDownload = mode_ != StreamMode::kDownload || requestedFileCount_ > 1;
    if (mode == StreamMode::kDownload && isForNextDownload &&
        requestTime < recordingRequestTime_ + kMaxTimeBeforeDownload) {
      recorder_.StopRecording(UINT64_MAX);  // deletes the video that the file contains so far
      recorder_.StartRecording(path);
    } else if (!StopRecord() && mode == StreamMode::kDownload) {
      StartRecord(path);
    }
  }
  requestedFileCount_ = IsRecording() ? 1 : 0;
  mode_ = mode;
  runningVideo_ = mode == StreamMode::kDownload ? mode : StreamMode::kNothing;
  expectsPictures_ = mode != StreamMode::kNothing;
  isPaused_ = isSeekPending_ = false;
  hasReceivedKeyFrame_ = false;
  hasShownPicture_ = false;
  lastFrameSecond_ = 0;
  isWaitingForKeyFrame_ = false;
  pendingPicture_.reset();
  shownPicture_.reset();
  pacer_.StartStream(mode == StreamMode::kPlayback ? Pacer::Pace::kRecording : Pacer::Pace::kLive);
  decoder_.RestartDecodingAtKeyFrame();
  soundDecoder_.ResetForNewStream();
  liveSoundReader_.reset();
}

void Player::SetPaused(bool paused) {
  isPaused_ = paused;
  if (IsPictureFrozen() && mode_ == StreamMode::kLive) pendingPicture_.reset();
}

void Player::ReportPlaybackProgress(const MediaFrame& frame) {
  // If frames are missing in the file, report no progress. Otherwise, the page would think that the
  // download is complete.
  if (mode_ == StreamMode::kDownload && !recorder_.HasRecordedAllFrames()) return;
  const bool hasBegun = hasReceivedKeyFrame_ || frame.type == media::FrameType::kKeyFrame;
  if (IsDownloadEnd(frame)) {
    if (mode_ == StreamMode::kDownload) {
      runningVideo_ = StreamMode::kNothing;
      SendEvent(&Events::OnLoadDownProgressUpdate, uint64_t{kDownloadDone} * 1000, kDownloadDone);
    }
  } else if (!frame.IsVideo() || !hasBegun || isSeekPending_) {
    return;
  } else if (mode_ == StreamMode::kDownload) {
    SendEvent(&Events::OnLoadDownProgressUpdate, frame.ms, long{frame.unixSeconds});
  } else if (mode_ == StreamMode::kPlayback && frame.unixSeconds == 0) {
    SendEvent(&Events::OnPlaybackTimeUpdate, frame.ms, 0L);
  } else if (mode_ == StreamMode::kPlayback) {
    if (frame.unixSeconds > lastFrameSecond_) {
      SendEvent(&Events::OnPlaybackTimeUpdate, uint64_t{0}, long{frame.unixSeconds});
    }
    // Also store a time that is earlier than before, because the recorder's clock may have been set
    // back.
    lastFrameSecond_ = frame.unixSeconds;
  }
}

void Player::ProcessFrame(const MediaFrame& frame) {
  if (IsDownloadEnd(frame)) return;
  RecordFrame(frame);
  if (!hasReceivedKeyFrame_) return;

  if (mode_ == StreamMode::kLive) PlayLiveSound();
  if (frame.IsVideo()) {
    ProcessVideoFrame(frame);
  } else if (mode_ == StreamMode::kPlayback) {
    PlaySound(frame);
  }
}

void Player::ProcessFrameWithoutShowing(const MediaFrame& frame) {
  RecordFrame(frame);
  if (hasReceivedKeyFrame_ && frame.IsVideo()) ProcessVideoFrame(frame);
}

void Player::RecordFrame(const MediaFrame& frame) {
  if (frame.type == media::FrameType::kKeyFrame) hasReceivedKeyFrame_ = true;
  // Until the first key frame of a new stream, record only the sound.
  if (hasReceivedKeyFrame_ || !frame.IsVideo()) recorder_.WriteIfRecording(frame);
}

// Plays all live sound that has arrived, without waiting for pictures that take long to decode.
void Player::PlayLiveSound() {
  // A new reader skips the sound before the newest key frame. Otherwise, all sound that has arrived
  // before the first picture would be played at once.
  if (!liveSoundReader_) liveSoundReader_.emplace(frameReader_.buffer());
  while (const auto frame = liveSoundReader_->Read(base::Clock::now())) {
    if (!frame->IsVideo()) PlaySound(*frame);
  }
}

void Player::PlaySound(const MediaFrame& frame) {
  if (isPaused_ || isSeekPending_) return;
  const std::span<const int16_t> pcm = soundDecoder_.Decode(frame);
  if (!pcm.empty()) SendEvent(&Events::OnAudioData, pcm);
}

void Player::ProcessVideoFrame(const MediaFrame& frame) {
  if (mode_ == StreamMode::kDownload) return;
  if (IsLiveVideoLate() || !IsPictureNeeded()) {
    isWaitingForKeyFrame_ = true;
    shownPicture_.reset();
    return;
  }
  if (isWaitingForKeyFrame_) {
    if (frame.type != media::FrameType::kKeyFrame) return;
    isWaitingForKeyFrame_ = false;
  }
  pendingPicture_ = decoder_.DecodeVideo(frame);
  if (IsPictureFrozen()) pendingPicture_.reset();
  pendingPictureSecond_ = frame.unixSeconds;
  if (pendingPicture_)
    pictureShowTime_ = pacer_.GetShowTime(pendingPicture_->ms, base::Clock::now());
}

bool Player::IsLiveVideoLate() const {
  if (mode_ != StreamMode::kLive) return false;
  return frameReader_.CanSkipToNewerKeyFrame(kMaxLiveDelay) ||
         (IsRecording() && frameReader_.CountUnreadFrames().bytes > kMaxUnreadWhileRecording);
}

// Returns whether the next picture has to be decoded. The first picture of a stream is always
// needed, because the page may be waiting for it.
bool Player::IsPictureNeeded() const {
  return *window_ >= 0 || !hasShownPicture_ || pendingCaptures_ > 0 ||
         events_.NeedsPicturesOfHiddenVideo();
}

std::optional<base::Clock::time_point> Player::GetShowTimeOfPendingPicture() const {
  if (!pendingPicture_) return std::nullopt;
  return pictureShowTime_;
}

void Player::ShowPendingPicture() {
  isWallMode_ = decoder_.WallMode();
  if (mode_ == StreamMode::kPlayback) shownPicture_ = pendingPicture_;
  const Picture picture{
      std::move(*pendingPicture_), !hasShownPicture_, !hasShownPictureOfDevice_,
      pendingPictureSecond_,       isWallMode_,       decoder_.GetFisheyeParameter()};
  pendingPicture_.reset();
  if (!hasShownPicture_) runningVideo_ = mode_;
  hasShownPicture_ = hasShownPictureOfDevice_ = true;
  if (!areEventsStopped_) events_.OnPicture(conn_, *window_, picture);
}

void Player::CaptureImage(const std::string& path, bool fullSize) {
  if (!expectsPictures_) return;
  SendEvent(&Events::OnLoadDownProgressUpdate, uint64_t{0}, kCaptureAccepted);
  CapturePicture(path, fullSize);
}

void Player::CaptureCurImage(const std::string& path) {
  if (expectsPictures_) CapturePicture(path, true);
}

void Player::CapturePicture(const std::string& path, bool fullSize) {
  ++pendingCaptures_;
  decoder_.CaptureImage(path, fullSize, [this, path](bool written) {
    --pendingCaptures_;
    if (!written) {
      base::pluginLog(base::kLogResult, "[connection] can't write the picture %s", path.c_str());
    }
    SendEvent(&Events::OnImageCapture, written, path);
  });
  // Users pause a playback to save the picture that they see, so don't wait for the next picture.
  // If no picture is visible yet, save the first one, which is about to be shown.
  const auto& picture = shownPicture_ ? shownPicture_ : pendingPicture_;
  if (mode_ == StreamMode::kPlayback && picture) decoder_.WriteRequestedSnapshots(*picture);
}

void Player::StartRecord(const std::string& path) {
  StopRecord();
  recordingPath_ = path;
  recordingRequestTime_ = base::Clock::now();
  ++requestedFileCount_;
  recorder_.StartRecording(path);
}

bool Player::StopRecord() {
  const std::string path = std::exchange(recordingPath_, {});
  const std::optional<uint64_t> size = recorder_.StopRecording(kMinRecordingSize);
  if (size) {
    base::pluginLog(base::kLogResult, "end StopRecord  %s  nfileSize=%llu", path.c_str(),
                    static_cast<unsigned long long>(*size));
  }
  if (size && *size < kMinRecordingSize) {
    SendEvent(&Events::OnLoadDownProgressUpdate, uint64_t{kRecordingDeleted} * 1000,
              kRecordingDeleted);
  }
  if (!path.empty()) SendEvent(&Events::OnVideoRecord, size.value_or(0) >= kMinRecordingSize, path);
  return size.has_value();
}

void Player::SetUserLensCircle(const media::LensCircle& circle) {
  decoder_.UpdateCircleParameter(circle);
  if (circle.radius == 0 && hasFisheyeLens_) decoder_.DetectCircle();
}

void Player::SetDeviceLensCircle(const media::LensCircle& circle, bool isOnWall) {
  // The new circle doesn't apply to older frames. The decoder can still contain up to this many of
  // them.
  constexpr int kMaxFramesInDecoder = 4;
  hasFisheyeLens_ = true;
  if (circle.radius > 0) {
    decoder_.UpdateCircleParameter(
        circle, frameReader_.CountUnreadFrames().videoFrames + kMaxFramesInDecoder);
    decoder_.SetWallMode(isOnWall);
  } else {
    decoder_.DetectCircle();
  }
}

}  // namespace connection
