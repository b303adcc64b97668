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

// The number of the window that shows the device's video, or -1. ConnectManager2 can change it at
// any time.
using SharedWindowIndex = std::shared_ptr<const std::atomic<int>>;

// Processes the frames of a connection. Unless stated otherwise, all functions are called on the
// decode thread, and all events are sent from there.
class Player {
 public:
  Player(long conn, Events& events, MediaBuffer::Reader& frameReader)
      : conn_(conn), events_(events), frameReader_(frameReader), recorder_(frameReader) {}

  // Prevents all further events. May be called from any thread.
  void StopSendingEvents() { areEventsStopped_ = true; }

  // --- The device

  void ResetForNewDevice(SharedWindowIndex window);
  void FinishDisconnect();
  void ReportStatus(Status status, int code = 0);
  // Reports that the connection to the device was lost. If this happens during the login, reports
  // it only after the login has succeeded.
  void ReportConnectionLoss(int reason);
  // Sets where the round image of a fisheye lens lies in the camera's picture, as reported by the
  // device. If the radius is 0, the device doesn't know this circle, and the player detects it in
  // the pictures. "isOnWall" means that the camera is mounted on a wall.
  void SetDeviceLensCircle(const media::LensCircle& circle, bool isOnWall);
  bool IsWallMode() const { return isWallMode_; }  // may be called from any thread
  // Calls a function of Events. If a task calls SendEvent to report something that the device has
  // done, queue the task with DecodeThread::PostReport.
  template <class... Parameters, class... Values>
  void SendEvent(void (Events::*event)(long, Parameters...), const Values&... values) {
    if (!areEventsStopped_) (events_.*event)(conn_, values...);
  }

  // --- Frames

  // Prepares the player for a new stream. "requestTime" is when the page sent its request, which
  // may have been queued for a while.
  void StartStream(StreamMode mode, base::Clock::time_point requestTime = base::Clock::now());
  // Reports the progress of a playback or a download: the time of this frame, or the end of the
  // download if the frame marks it. Must be called before ProcessFrame.
  void ReportPlaybackProgress(const MediaFrame& frame);
  void ProcessFrame(const MediaFrame& frame);
  bool HasStream() const { return mode_ != StreamMode::kNothing; }
  // Returns which video is running: live video or a playback that has shown a picture, or a
  // download that isn't complete. OnDownloadRequested must be called when the page requests a
  // download, so that the download counts immediately. Both may be called from any thread.
  StreamMode GetRunningVideo() const { return runningVideo_; }
  void OnDownloadRequested() { runningVideo_ = StreamMode::kDownload; }
  // Releases the decoder's memory. Must only be called while there is no stream.
  void ReleaseDecoderMemory() { decoder_.ReleaseMemory(); }
  // Records and decodes a frame, but doesn't show its picture or play its sound. Later frames can
  // only be decoded if this one was decoded too.
  void ProcessFrameWithoutShowing(const MediaFrame& frame);
  // Returns when to show the picture that was decoded last, or nullopt if no picture is waiting.
  std::optional<base::Clock::time_point> GetShowTimeOfPendingPicture() const;
  void ShowPendingPicture();

  // Freezes the picture, or continues to show new pictures. The first picture of a new stream is
  // always shown. Frozen live video is still received, so that recordings are complete.
  void SetPaused(bool paused);
  // Must be called when the page has requested another position of the playback. Until the new
  // stream begins, the player shows no pictures except the first one of the current stream, plays
  // no sound and reports no positions.
  void PrepareForSeek() { isSeekPending_ = true; }
  bool IsPlaybackFrozen() const { return IsPictureFrozen() && mode_ == StreamMode::kPlayback; }

  // --- Snapshots, recordings and the lens circle

  // Writes the current picture of a playback, or the next picture of live video, to a PNG file.
  void CaptureImage(const std::string& path, bool fullSize);
  // Does the same as CaptureImage in full size, but doesn't send the event that contains
  // kCaptureAccepted.
  void CaptureCurImage(const std::string& path);
  void StartRecord(const std::string& path);
  // Returns false if there was no recording, or if it hasn't created a file yet.
  bool StopRecord();
  bool IsRecording() const { return !recordingPath_.empty(); }
  bool IsRecordingLiveVideo() const { return IsRecording() && mode_ == StreamMode::kLive; }
  // Sets where the round image of a fisheye lens lies in the camera's picture, as chosen by the
  // user. If the radius is 0, the player detects this circle in the pictures.
  void SetUserLensCircle(const media::LensCircle& circle);

 private:
  bool IsPictureFrozen() const { return (isPaused_ || isSeekPending_) && hasShownPicture_; }
  void RecordFrame(const MediaFrame& frame);
  void ProcessVideoFrame(const MediaFrame& frame);
  void PlayLiveSound();
  void PlaySound(const MediaFrame& frame);
  bool IsLiveVideoLate() const;
  bool IsPictureNeeded() const;
  void CapturePicture(const std::string& path, bool fullSize);

  const long conn_;
  Events& events_;
  MediaBuffer::Reader& frameReader_;
  std::atomic<bool> areEventsStopped_ = false;
  std::atomic<bool> isWallMode_ = false;

  SharedWindowIndex window_ = std::make_shared<std::atomic<int>>(-1);
  bool isConnected_ = false;
  bool hasFisheyeLens_ = false;
  // Why the connection was lost. Only set if this happened before the login was complete.
  std::optional<int> earlyLossReason_;

  StreamMode mode_ = StreamMode::kNothing;
  std::atomic<StreamMode> runningVideo_ = StreamMode::kNothing;
  // Whether the page can request snapshots. This is possible from the login until the first stream
  // ends, and then whenever a stream is open.
  bool expectsPictures_ = false;
  bool isPaused_ = false;
  bool isSeekPending_ = false;
  bool hasReceivedKeyFrame_ = false;
  bool hasShownPicture_ = false;
  bool hasShownPictureOfDevice_ = false;
  // If true, frames are skipped until the next key frame, because the video was hidden or late.
  bool isWaitingForKeyFrame_ = false;
  int pendingCaptures_ = 0;
  uint32_t lastFrameSecond_ = 0;
  Pacer pacer_;
  std::optional<media::Picture> pendingPicture_;
  // The visible picture of a playback. Not set during live video, to save memory.
  std::optional<media::Picture> shownPicture_;
  uint32_t pendingPictureSecond_ = 0;
  base::Clock::time_point pictureShowTime_;

  VUDerev decoder_;
  media::SoundDecoder soundDecoder_;
  // Reads the sound of live video. While pictures are late, this reader is ahead of frameReader_,
  // so that the sound isn't late too.
  std::optional<MediaBuffer::Reader> liveSoundReader_;
  media::Recorder recorder_;
  std::string recordingPath_;  // empty while nothing is recorded
  base::Clock::time_point recordingRequestTime_;
  // How many files the page has asked to record during the current stream. Pages can send a file's
  // name before they request the download. So if a page asks for a second file during a download,
  // the file may be meant for the next download.
  int requestedFileCount_ = 0;
};

}  // namespace connection
