#include "media/players/file_player.h"

#include <thread>
#include <utility>

#include "media/audio_output.h"
#include "media/picture_convert.h"
#include "media/players/player_clock.h"
#include "media/players/record_file.h"
#include "media/sound_decoder.h"
#include "media/video_decoder.h"

using media::FfmpegHandle;
using media::PixelBox;

namespace {

// The part of the picture that the lens fills, or the whole picture if it has two lenses or none
// that can be found.
PixelBox FindLens(const AVFrame& picture) {
  constexpr int kThreshold = 130;
  const PixelBox whole{0, 0, picture.width, picture.height};
  const media::GreyPicture luma = media::LumaOf(picture);
  if (!luma.pixels || picture.width == 2 * picture.height) return whole;
  PixelBox box = media::FindLensBox(luma, kThreshold);
  box.right += box.Width() % 2;
  box.bottom += box.Height() % 2;
  const bool fits = box.left >= 0 && box.top >= 0 && box.right <= picture.width &&
                    box.bottom <= picture.height && box.Width() > 0 && box.Height() > 0;
  return fits ? box : whole;
}

class RecordPlayer : public FilePlayer {
 public:
  RecordPlayer(media::RecordFile file, Show show);
  ~RecordPlayer() override;

  int GetDuration() const override { return duration_; }
  void SeekToTime(int seconds) override { clock_.Seek(seconds); }

 private:
  void Run();
  void Play(const MediaFrame& frame);
  FfmpegHandle<AVFrame> CutOutLens(const AVFrame& decoded);

  const int duration_;
  const Show show_;
  media::PlayerClock clock_;

  // The thread's own:
  media::RecordFile file_;
  media::VideoDecoder video_;
  media::SoundDecoder sound_;
  media::PictureConverter converter_;
  media::PicturePool pictures_;
  PixelBox lens_;  // in pictures of the following size
  int width_ = 0;
  int height_ = 0;

  std::thread thread_;
};

RecordPlayer::RecordPlayer(media::RecordFile file, Show show)
    : duration_(file.duration()),
      show_(std::move(show)),
      file_(std::move(file)),
      thread_([this] { Run(); }) {}

RecordPlayer::~RecordPlayer() {
  clock_.Stop();
  thread_.join();
  KE_OpenAL::SharedInstance().clearQueue();
}

void RecordPlayer::Run() {
  base::NameThread("file_player");
  while (!clock_.IsStopped()) {
    if (const std::optional<int> second = clock_.TakeSeek(); second && file_.Seek(*second)) {
      video_.Reopen();
      KE_OpenAL::SharedInstance().clearQueue();
    }
    if (const std::optional<MediaFrame> frame = file_.Read()) {
      Play(*frame);
    } else {
      clock_.WaitForOwner();
    }
  }
}

void RecordPlayer::Play(const MediaFrame& frame) {
  if (!frame.IsVideo()) {
    KE_OpenAL::SharedInstance().openAudio(sound_.Decode(frame));
    return;
  }
  const AVFrame* const decoded = video_.Decode(frame);
  if (!decoded) return;
  const FfmpegHandle<AVFrame> lens = CutOutLens(*decoded);
  const std::shared_ptr<uint8_t> rgba = pictures_.Take(size_t(lens->width) * lens->height * 4);
  if (!converter_.ToRgba(*lens, rgba.get()) || !clock_.WaitForFrame(frame.ms)) return;
  const auto progress = static_cast<int>((frame.ms - file_.startMs()) / 1000);
  show_({.width = lens->width, .height = lens->height, .rgba = rgba}, progress, duration_);
}

FfmpegHandle<AVFrame> RecordPlayer::CutOutLens(const AVFrame& decoded) {
  if (decoded.width != width_ || decoded.height != height_) {
    lens_ = FindLens(decoded);
    width_ = decoded.width;
    height_ = decoded.height;
  }
  FfmpegHandle<AVFrame> lens(av_frame_clone(&decoded));
  lens->crop_left = lens_.left;
  lens->crop_top = lens_.top;
  lens->crop_right = width_ - lens_.right;
  lens->crop_bottom = height_ - lens_.bottom;
  av_frame_apply_cropping(lens.get(), AV_FRAME_CROP_UNALIGNED);
  return lens;
}

}  // namespace

std::unique_ptr<FilePlayer> FilePlayer::Open(const std::string& path, Show show) {
  std::optional<media::RecordFile> file = media::RecordFile::Open(path);
  if (!file) return nullptr;
  return std::make_unique<RecordPlayer>(std::move(*file), std::move(show));
}
