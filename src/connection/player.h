// What a connection makes of its frames: pictures, sound, a recording, and the reports on all that.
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

// The window of a device's video, as the manager knows it at any moment; -1 for none.
using Window = std::shared_ptr<const std::atomic<int>>;

// Lives on the decode thread: everything here happens there, and every event comes from here.
class Player {
 public:
  Player(long conn, Events& events, MediaBuffer::Reader& frames)
      : conn_(conn), events_(events), frames_(frames), recorder_(frames) {}

  void Silence() { silent_ = true; }  // for any thread: no event begins from now on

  // --- The device.

  void BeginDevice(Window window);
  void EndDevice();
  void ReportStatus(Status status, int code = 0);
  void ReportLoss(int reason);  // held back until the device is connected
  // Radius 0: the device has a fisheye lens but doesn't know where.
  void SetDeviceLens(const media::LensCircle& circle, bool onWall);
  bool IsWallMode() const { return isWallMode_; }  // for any thread
  template <class... Parameters, class... Values>
  void Report(void (Events::*event)(long, Parameters...), const Values&... values) {
    if (!silent_) (events_.*event)(conn_, values...);
  }

  // --- Its frames.

  // "asked": when the page did so. The device may have been busy since.
  void BeginStream(Mode mode, base::Clock::time_point asked = base::Clock::now());
  // What a recording's frame tells of its time or its end. Before it is taken.
  void ReportTime(const MediaFrame& frame);
  void Take(const MediaFrame& frame);
  bool HasStream() const { return mode_ != Mode::kNothing; }
  void GiveBackMemory() { decoder_.GiveBackMemory(); }  // while there is none
  // While nothing is to be seen or heard. The frame is decoded: the next one may be shown again.
  void TakeUnseen(const MediaFrame& frame);
  std::optional<base::Clock::time_point> PictureDue() const;  // while one waits to be shown
  void ShowPicture();

  // The picture stands still, a new stream's first one at the earliest. Live video goes on unseen, so
  // that recordings have all of it.
  void Pause(bool on);
  bool WantsNoFrames() const { return StandsStill() && mode_ == Mode::kPlayback; }

  // --- What the user wants of them.

  void CaptureImage(const std::string& path, bool fullSize);
  void CaptureCurImage(const std::string& path);  // without a report that it is accepted
  void StartRecord(const std::string& path);
  bool StopRecord();  // whether it has made a file
  bool IsRecording() const { return !recordPath_.empty(); }
  bool RecordsLive() const { return IsRecording() && mode_ == Mode::kLive; }
  void SetLens(const media::LensCircle& circle);  // radius 0: where the pictures show it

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
  std::optional<int> loss_;  // the reason

  Mode mode_ = Mode::kNothing;
  bool expectsPictures_ = false;  // also between the connect and the first stream
  bool paused_ = false;
  bool keyFrameSeen_ = false;
  bool pictureShown_ = false;
  bool devicePictureShown_ = false;
  bool isResting_ = false;  // nobody sees the video; it goes on with a key frame
  int capturesWaiting_ = 0;
  uint32_t lastSecond_ = 0;
  Pacer pacer_;
  std::optional<media::Picture> picture_;
  uint32_t pictureSecond_ = 0;
  base::Clock::time_point pictureDue_;

  VUDerev decoder_;
  media::SoundDecoder sound_;
  std::optional<MediaBuffer::Reader> liveSound_;  // ahead of frames_ while pictures are late
  media::Recorder recorder_;
  std::string recordPath_;  // empty: no recording
  base::Clock::time_point recordNamed_;
  int filesNamed_ = 0;  // for the present stream. A download's second one may be the next one's
};

}  // namespace connection
