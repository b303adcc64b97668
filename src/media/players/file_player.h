// Plays the recording files that devices write.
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

// All functions are thread-safe, and can also be called inside the player's callbacks. The
// callbacks run on the player's own thread, which keeps the FilePlayer alive until the last
// callback has returned.
class FilePlayer : public std::enable_shared_from_this<FilePlayer> {
 public:
  // Returns null if the file can't be read.
  static std::shared_ptr<FilePlayer> Open(const std::string& path, const PLAYERCALLBACK& callbacks,
                                          void* user);
  FilePlayer(media::RecordFile file, const PLAYERCALLBACK& callbacks, void* user);

  int GetDuration() const { return duration_; }
  // Starts the player's thread. Returns false if the system can't create another thread.
  bool StartPlaying();
  void SeekToTime(int seconds);
  void SetPause(bool paused);
  void Close();

 private:
  struct Sound {
    uint64_t ms;
    std::vector<int16_t> samples;
  };

  void PlayUntilClosed();
  void SeekInFile(int second);
  void PlayFrame(const MediaFrame& frame);
  void PlayRemainingPicturesAndSound();
  void ShowPicture(const AVFrame& picture);
  void PlaySoundUntil(uint64_t timestampMs);
  void PlayRemainingSound();
  void ReportPlaybackEnd() const;

  const int duration_;
  const PLAYERCALLBACK callbacks_;
  void* const user_;
  media::PlayerClock clock_;
  std::atomic<bool> started_ = false;

  // Used only by the player's thread:
  media::RecordFile file_;
  media::VideoDecoder video_;
  media::Codec codec_ = media::Codec::kH264;
  media::SoundDecoder sound_;
  std::deque<Sound> queuedSounds_;  // played when the pictures of the same time are shown
  media::PictureConverter converter_;
  std::vector<uint8_t> rgba_;
  // The part of each picture that is shown. It is determined again when the picture size (width_ x
  // height_) changes.
  media::PixelBox lensBox_;
  int width_ = 0;
  int height_ = 0;
};
