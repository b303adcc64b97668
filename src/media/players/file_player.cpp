#include "media/players/file_player.h"

#include <algorithm>
#include <thread>
#include <utility>

#include "base/thread.h"
#include "media/audio_output.h"
#include "media/players/picture_crop.h"

using media::FfmpegHandle;
using media::PixelBox;

namespace {

// Returns the part of the picture that the fisheye lens fills. Returns the complete picture if no
// lens is found, or if the camera has two lenses.
PixelBox FindLensOrWholePicture(const AVFrame& picture) {
  constexpr int kThreshold = 130;
  const PixelBox whole{0, 0, picture.width, picture.height};
  const media::GreyPicture luma = media::GetLumaPlane(picture);
  if (!luma.pixels || picture.width == 2 * picture.height) return whole;
  return media::RoundUpToEvenSize(picture, media::FindLensBox(luma, kThreshold)).value_or(whole);
}

// Returns the number of processors, but at most 16, because FFmpeg advises against more threads.
int GetDecoderThreadCount() {
  return static_cast<int>(std::clamp(std::thread::hardware_concurrency(), 1u, 16u));
}

}  // namespace

std::shared_ptr<FilePlayer> FilePlayer::Open(const std::string& path,
                                             const PLAYERCALLBACK& callbacks, void* user) {
  std::optional<media::RecordFile> file = media::RecordFile::Open(path);
  if (!file) return nullptr;
  return std::make_shared<FilePlayer>(std::move(*file), callbacks, user);
}

FilePlayer::FilePlayer(media::RecordFile file, const PLAYERCALLBACK& callbacks, void* user)
    : duration_(file.duration()),
      callbacks_(callbacks),
      user_(user),
      file_(std::move(file)),
      video_(GetDecoderThreadCount()) {}

bool FilePlayer::StartPlaying() {
  if (started_.exchange(true)) return true;
  started_ = base::StartDetachedThread("file_player",
                                       [self = shared_from_this()] { self->PlayUntilClosed(); });
  return started_;
}

void FilePlayer::SeekToTime(int seconds) {
  if (seconds >= 0 && seconds <= duration_) clock_.Seek(seconds);
}

void FilePlayer::SetPause(bool paused) {
  clock_.SetPause(paused);
  if (paused) KE_OpenAL::SharedInstance().clearQueue();
}

void FilePlayer::Close() {
  clock_.StopPlayback();
}

void FilePlayer::PlayUntilClosed() {
  while (!clock_.IsStopped()) {
    if (const std::optional<int> second = clock_.TakeSeekRequest()) SeekInFile(*second);
    if (const std::optional<MediaFrame> frame = file_.ReadNextFrame()) {
      PlayFrame(*frame);
    } else {
      PlayRemainingPicturesAndSound();
      clock_.WaitForSeekOrStop();
    }
  }
  video_.ResetForNewStream();
  KE_OpenAL::SharedInstance().clearQueue();
  ReportPlaybackEnd();
}

void FilePlayer::SeekInFile(int second) {
  if (!file_.Seek(second)) return;
  video_.ResetForNewStream();
  queuedSounds_.clear();
  KE_OpenAL::SharedInstance().clearQueue();
}

void FilePlayer::PlayFrame(const MediaFrame& frame) {
  if (!frame.IsVideo()) {
    const std::span<const int16_t> samples = sound_.Decode(frame);
    queuedSounds_.push_back({frame.ms, {samples.begin(), samples.end()}});
    return;
  }
  if (std::exchange(codec_, frame.codec) != frame.codec) PlayRemainingPicturesAndSound();
  if (const AVFrame* const decoded = video_.Decode(frame)) ShowPicture(*decoded);
}

// Shows the pictures that are still in the decoder after the last frame, then plays the queued
// sound. There can be several such pictures, because a decoder with several threads returns each
// picture a few frames late.
void FilePlayer::PlayRemainingPicturesAndSound() {
  while (const AVFrame* const decoded = video_.DecodeRemainingPicture()) ShowPicture(*decoded);
  PlayRemainingSound();
}

// Plays all queued sound. Usually sound is played when the pictures of the same time are shown.
// Here no pictures are left, so the sound's own timestamps say when to play it.
void FilePlayer::PlayRemainingSound() {
  while (!queuedSounds_.empty()) {
    const Sound sound = std::move(queuedSounds_.front());
    queuedSounds_.pop_front();
    const base::milliseconds length(sound.samples.size() * 1000 / media::SoundDecoder::kSampleRate);
    if (!clock_.WaitUntilFrameIsDue(static_cast<int64_t>(sound.ms), length)) return;
    KE_OpenAL::SharedInstance().openAudio(sound.samples);
  }
}

void FilePlayer::ShowPicture(const AVFrame& picture) {
  if (picture.width != width_ || picture.height != height_) {
    lensBox_ = FindLensOrWholePicture(picture);
    width_ = picture.width;
    height_ = picture.height;
  }
  const FfmpegHandle<AVFrame> lens = media::CropPicture(picture, lensBox_);
  rgba_.resize(size_t(lens->width) * lens->height * 4);
  const auto ms = static_cast<uint64_t>(picture.best_effort_timestamp);
  if (!converter_.ConvertToRgba(*lens, rgba_.data())) return;
  if (!clock_.WaitUntilFrameIsDue(picture.best_effort_timestamp, file_.pictureDuration())) return;
  PlaySoundUntil(ms);
  // The difference is negative if the device's clock was set back during the recording.
  const auto progress =
      std::max<int64_t>(static_cast<int64_t>(ms - file_.recordingStartUnixMs()) / 1000, 0);
  if (callbacks_.onVideoBuf) {
    callbacks_.onVideoBuf(rgba_.data(), picture.pkt_size, lens->width, lens->height, duration_,
                          static_cast<int>(progress), ms, user_);
  }
}

void FilePlayer::PlaySoundUntil(uint64_t timestampMs) {
  // If more sounds than this are queued, play the oldest ones even if their time hasn't come: the
  // timestamps of sound and pictures may come from different clocks.
  constexpr size_t kMaxQueuedSounds = 100;
  while (!queuedSounds_.empty() &&
         (queuedSounds_.front().ms <= timestampMs || queuedSounds_.size() > kMaxQueuedSounds)) {
    KE_OpenAL::SharedInstance().openAudio(queuedSounds_.front().samples);
    queuedSounds_.pop_front();
  }
}

// Applications expect three calls of onThreadDone, in this order: the first reports the end of
// reading, the second also the end of the video, and the third also the end of the sound.
void FilePlayer::ReportPlaybackEnd() const {
  if (!callbacks_.onThreadDone) return;
  callbacks_.onThreadDone(0, 0, 1, user_);
  callbacks_.onThreadDone(1, 0, 1, user_);
  callbacks_.onThreadDone(1, 1, 1, user_);
}
