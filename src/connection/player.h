// Turns the frames of a connection into pictures, sound and recordings, and sends the connection's
// events.
#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <string>

#include "base/clock.h"
#include "connection/events.h"
#include "connection/frame_intake.h"
#include "connection/pacer.h"
#include "media/decoder.h"
#include "media/recording/recorder.h"
#include "media/sound_decoder.h"

namespace connection {

// The number of the window that shows the device's video, or -1. The manager can change it at any
// time.
using Window = std::shared_ptr<const std::atomic<int>>;

// Processes the frames of a connection. Unless stated otherwise, all functions are called on the
// decode thread, and all events are sent from there.
class Player {
 public:
  Player(long conn, Events& events, MediaBuffer::Reader& frames)
      : conn_(conn), events_(events), frames_(frames), recorder_(frames) {}

  // Prevents all further events. May be called from any thread.
  void Silence() { silent_ = true; }

  // --- The device

  void BeginDevice(Window window);
  void EndDevice();
  void ReportStatus(Status status, int code = 0);
  // Reports that the device is lost. During the login, the report is delayed until the login has
  // succeeded.
  void ReportLoss(int reason);
  // Sets the lens circle that the device has sent. If the radius is 0, the camera has a fisheye
  // lens, but doesn't know where the circle is.
  void SetDeviceLens(const media::LensCircle& circle, bool onWall);
  bool IsWallMode() const { return isWallMode_; }  // may be called from any thread
  template <class... Parameters, class... Values>
  void Report(void (Events::*event)(long, Parameters...), const Values&... values) {
    if (!silent_) (events_.*event)(conn_, values...);
  }

  // --- Frames

  // "requestTime" is when the page requested the stream. The device may have been busy since then.
  void BeginStream(Mode mode, base::Clock::time_point asked = base::Clock::now());
  // Reports the recording's time or the end of a download, if the frame contains one. Must be
  // called before ProcessFrame.
  void ReportTime(const MediaFrame& frame);
  void Take(const MediaFrame& frame);
  bool HasStream() const { return mode_ != Mode::kNothing; }
  // Releases the decoder's memory. Only called while there is no stream.
  void GiveBackMemory() { decoder_.GiveBackMemory(); }
  // Records and decodes a frame without showing or playing it, so that the next frame can be shown
  // again.
  void TakeUnseen(const MediaFrame& frame);
  // Returns when to show the picture that was decoded last, or nullopt if there is none.
  std::optional<base::Clock::time_point> PictureDue() const;
  void ShowPicture();

  // Freezes the picture or lets it continue. The first picture of a new stream is always shown.
  // Frozen live video is still received, so that recordings are complete.
  void Pause(bool on);
  bool WantsNoFrames() const { return StandsStill() && mode_ == Mode::kPlayback; }

  // --- Snapshots, recordings and the lens circle

  void CaptureImage(const std::string& path, bool fullSize);
  // Saves the next picture in full size. Unlike CaptureImage, doesn't report that the request was
  // accepted.
  void CaptureCurImage(const std::string& path);
  void StartRecord(const std::string& path);
  // Returns whether the recording had created a file.
  bool StopRecord();
  bool IsRecording() const { return !recordPath_.empty(); }
  bool RecordsLive() const { return IsRecording() && mode_ == Mode::kLive; }
  // Sets the lens circle that the user has chosen. If the radius is 0, the circle is detected in
  // the pictures.
  void SetLens(const media::LensCircle& circle);

 private:
  bool StandsStill() const { return paused_ && pictureShown_; }
  void Record(const MediaFrame& frame);
  void TakeVideo(const MediaFrame& frame);
  void PlayLiveSound();
  void PlaySound(const MediaFrame& frame);
  bool IsLate() const;
  bool IsSeen() const;
  void Capture(const std::string& path, bool fullSize);

  const long conn_;
  Events& events_;
  MediaBuffer::Reader& frames_;
  std::atomic<bool> silent_ = false;
  std::atomic<bool> isWallMode_ = false;

  Window window_ = std::make_shared<std::atomic<int>>(-1);
  bool connected_ = false;
  bool hasFisheyeLens_ = false;
  std::optional<int> loss_;  // why the device was lost before the login was complete

  Mode mode_ = Mode::kNothing;
  // Whether snapshots can be requested: after the connect, and while a stream is open.
  bool expectsPictures_ = false;
  bool paused_ = false;
  bool keyFrameSeen_ = false;
  bool pictureShown_ = false;
  bool devicePictureShown_ = false;
  // If true, the video was hidden or late, and frames are skipped until the next key frame.
  bool isResting_ = false;
  int capturesWaiting_ = 0;
  uint32_t lastSecond_ = 0;
  Pacer pacer_;
  std::optional<media::Picture> picture_;
  uint32_t pictureSecond_ = 0;
  base::Clock::time_point pictureDue_;

  VUDerev decoder_;
  media::SoundDecoder sound_;
  // Reads ahead of frameReader_ while pictures are late, so that the sound isn't late too.
  std::optional<MediaBuffer::Reader> liveSound_;
  media::Recorder recorder_;
  std::string recordPath_;  // empty while nothing is recorded
  base::Clock::time_point recordNamed_;
  // How many files were requested during the current stream. The second file that is requested
  // during a download can be meant for the next download.
  int filesNamed_ = 0;
};

}  // namespace connection
