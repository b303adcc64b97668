#include "media/players/file_player.h"

#include <algorithm>
#include <thread>
#include <utility>

#include "base/thread.h"
#include "media/audio_output.h"
#include "media/players/lens_cut.h"

using media::FfmpegHandle;
using media::PixelBox;

namespace {

// Returns the part of the picture that the fisheye lens fills. Returns the complete picture if no
// lens is found, or if the camera has two lenses.
PixelBox FindLens(const AVFrame& picture) {
  constexpr int kThreshold = 130;
  const PixelBox whole{0, 0, picture.width, picture.height};
  const media::GreyPicture luma = media::LumaOf(picture);
  if (!luma.pixels || picture.width == 2 * picture.height) return whole;
  return media::EvenPart(picture, media::FindLensBox(luma, kThreshold)).value_or(whole);
}

// Returns one thread for each processor, but at most 16. According to FFmpeg, more threads don't
// make decoding faster.
int DecoderThreads() {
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
      video_(DecoderThreads()) {}

bool FilePlayer::Start() {
  if (started_.exchange(true)) return true;
  started_ = base::StartDetachedThread("file_player", [self = shared_from_this()] { self->Run(); });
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
  clock_.Stop();
}

void FilePlayer::Run() {
  while (!clock_.IsStopped()) {
    if (const std::optional<int> second = clock_.TakeSeek()) Seek(*second);
    if (const std::optional<MediaFrame> frame = file_.Read()) {
      Play(*frame);
    } else {
      ShowHeldPictures();
      clock_.WaitForOwner();
    }
  }
  video_.Reopen();
  KE_OpenAL::SharedInstance().clearQueue();
  ReportEnd();
}

void FilePlayer::Seek(int second) {
  if (!file_.Seek(second)) return;
  video_.Reopen();
  sounds_.clear();
  KE_OpenAL::SharedInstance().clearQueue();
}

void FilePlayer::Play(const MediaFrame& frame) {
  if (!frame.IsVideo()) {
    const std::span<const int16_t> samples = sound_.Decode(frame);
    sounds_.push_back({frame.ms, {samples.begin(), samples.end()}});
    return;
  }
  if (std::exchange(codec_, frame.codec) != frame.codec) ShowHeldPictures();
  if (const AVFrame* const decoded = video_.Decode(frame)) Show(*decoded);
}

// Shows the last pictures, which a decoder with several threads still holds at the end of the
// video.
void FilePlayer::ShowHeldPictures() {
  while (const AVFrame* const decoded = video_.TakeHeld()) Show(*decoded);
  PlayLastSound();
}

// Plays the sound that is left at the end of the file, or all of it if the file has no pictures. No
// more pictures follow to keep the pace, so the sound is played by its own timestamps.
void FilePlayer::PlayLastSound() {
  while (!sounds_.empty()) {
    const Sound sound = std::move(sounds_.front());
    sounds_.pop_front();
    const base::milliseconds length(sound.samples.size() * 1000 / media::SoundDecoder::kSampleRate);
    if (!clock_.WaitForFrame(static_cast<int64_t>(sound.ms), length)) return;
    KE_OpenAL::SharedInstance().openAudio(sound.samples);
  }
}

void FilePlayer::Show(const AVFrame& decoded) {
  if (decoded.width != width_ || decoded.height != height_) {
    lens_ = FindLens(decoded);
    width_ = decoded.width;
    height_ = decoded.height;
  }
  const FfmpegHandle<AVFrame> lens = media::CutOut(decoded, lens_);
  rgba_.resize(size_t(lens->width) * lens->height * 4);
  const auto ms = static_cast<uint64_t>(decoded.best_effort_timestamp);
  if (!converter_.ToRgba(*lens, rgba_.data())) return;
  if (!clock_.WaitForFrame(decoded.best_effort_timestamp, file_.pictureTime())) return;
  PlaySoundUntil(ms);
  // The difference is negative if the device's clock was set back during the recording.
  const auto progress = std::max<int64_t>(static_cast<int64_t>(ms - file_.startMs()) / 1000, 0);
  if (callbacks_.onVideoBuf) {
    callbacks_.onVideoBuf(rgba_.data(), decoded.pkt_size, lens->width, lens->height, duration_,
                          static_cast<int>(progress), ms, user_);
  }
}

void FilePlayer::PlaySoundUntil(uint64_t ms) {
  // If more packets than this are waiting, play them anyway: the timestamps of sound and pictures
  // may come from different clocks.
  constexpr size_t kMostWaiting = 100;
  while (!sounds_.empty() && (sounds_.front().ms <= ms || sounds_.size() > kMostWaiting)) {
    KE_OpenAL::SharedInstance().openAudio(sounds_.front().samples);
    sounds_.pop_front();
  }
}

// Reports that reading has ended, then the video, then the sound. Applications expect a separate
// call for each of them.
void FilePlayer::ReportEnd() const {
  if (!callbacks_.onThreadDone) return;
  callbacks_.onThreadDone(0, 0, 1, user_);
  callbacks_.onThreadDone(1, 0, 1, user_);
  callbacks_.onThreadDone(1, 1, 1, user_);
}
