// One device's recording that is being played.
#pragma once

#include <atomic>
#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "media/lens_circle.h"
#include "media/picture_convert.h"
#include "media/players/player_clock.h"
#include "media/players/record_file.h"
#include "media/sound_decoder.h"
#include "media/video_decoder.h"
#include "record_player.h"

// Any thread may call it, also its own, on which the callbacks come. That thread keeps it alive until
// the last callback has returned.
class FilePlayer : public std::enable_shared_from_this<FilePlayer> {
 public:
  // Null when the file can't be read.
  static std::shared_ptr<FilePlayer> Open(const std::string& path, const PLAYERCALLBACK& callbacks,
                                          void* user);
  FilePlayer(media::RecordFile file, const PLAYERCALLBACK& callbacks, void* user);

  int GetDuration() const { return duration_; }
  bool Start();  // false when the system has no thread left
  void SeekToTime(int seconds);
  void SetPause(bool paused);
  void Close();

 private:
  struct Sound {
    uint64_t ms;
    std::vector<int16_t> samples;
  };

  void Run();
  void SeekInFile(int second);
  void PlayFrame(const MediaFrame& frame);
  void ShowRemainingPictures();
  void ShowPicture(const AVFrame& picture);
  void PlaySoundUntil(uint64_t ms);
  void PlayRemainingSound();
  void ReportEnd() const;

  const int duration_;
  const PLAYERCALLBACK callbacks_;
  void* const user_;
  media::PlayerClock clock_;
  std::atomic<bool> started_ = false;

  // Its thread's own:
  media::RecordFile file_;
  media::VideoDecoder video_;
  media::Codec codec_ = media::Codec::kH264;
  media::SoundDecoder sound_;
  std::deque<Sound> queuedSounds_;  // whose pictures are still being decoded
  media::PictureConverter converter_;
  std::vector<uint8_t> rgba_;
  media::PixelBox lensBox_;  // in pictures of the following size
  int width_ = 0;
  int height_ = 0;
};
