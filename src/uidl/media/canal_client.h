// The client's end of a canal: passes the received frames to the application's handlers.
#pragma once

#include "canal.h"
#include "uidl/media/av_client.h"
#include "uidl/media/canal_thread.h"

namespace uidl {

class CanalClient final : public CanalThread {
 public:
  // A received frame. `result` is the length of its data, or an AV_ER_ code if the frame was lost
  // or is incomplete. With an AV_ER_ code, `data` and `info` are empty.
  struct Frame {
    int result;
    std::span<const uint8_t> data;
    size_t size;  // bytes of data in the complete frame
    std::span<const uint8_t> info;
    uint32_t number;
  };
  using FrameHandler = std::function<void(const Frame& frame)>;

  // `av` must begin to log in before the canal's thread is started. If the device hasn't answered
  // the log-in within loginTimeout, DIDIZ2_CLIENT_LOGIN_LATE is reported.
  CanalClient(std::shared_ptr<AvClient> av, Callbacks callbacks, milliseconds loginTimeout)
      : CanalThread(*av, std::move(callbacks)),
        client_(std::move(av)),
        loginDeadline_(Clock::now() + loginTimeout) {}

  // These functions set the handlers for received frames. Without a handler, the frames aren't
  // read.
  void SetVideoHandler(FrameHandler handler);
  // While a handler for meta data is set, it receives the video frames in place of the video
  // handler.
  void SetMetaDataHandler(FrameHandler handler);
  void SetSoundHandler(FrameHandler handler);
  // Sets whether video and sound are synchronised by the times in their frames.
  void SetAudioVideoSync(bool isOn) { isSyncOn_ = isOn; }

  // Drops the unread video and makes the device continue with new frames. Doesn't wait for the
  // device. Reports DIDIZ2_CLIENT_CLEAN_LATE if the device hasn't confirmed within the timeout.
  int ClearVideoBuffers(milliseconds timeout);
  // Drops the unread video without notifying the device. Fails with AV_ER_CLEAN_PENDING while
  // ClearVideoBuffers is still waiting for the device's confirmation.
  int ClearLocalVideoBuffer();
  // Sets how many video frames may be unread while the next frame is missing. If there are more,
  // the canal calls ClearVideoBuffers by itself. 0 turns this off.
  void SetAutoClearThreshold(uint32_t unreadFrames) { autoClearThreshold_ = unreadFrames; }

 private:
  // The buffer for frames grows in steps of this many bytes.
  static constexpr size_t kBufferStep = 128 * 1024;

  // The received video or the received sound, with the buffer into which its frames are read.
  struct MediaStream {
    MediaKind kind;
    std::vector<uint8_t> buffer;
    uint32_t lastFrameTime = 0;  // the time in the last frame that was read, in ms
    bool hasReceivedFrame = false;
  };

  Clock::time_point RunDueTasks(Clock::time_point now) override;
  bool UpdateLoginState(Clock::time_point now);
  void ReportVideoClearingTimeout(Clock::time_point now);
  void SendStatisticsIfDue(Clock::time_point now);
  bool ReadNextFrames(bool hasVideoHandler, bool hasSoundHandler);
  bool ReadVideoAndSoundInSync(Clock::time_point now);
  bool ReadFrame(MediaStream& stream);
  void GrowBuffer(MediaStream& stream, const FrameBuffers& tooSmallBuffers);
  void CallFrameHandler(const MediaStream& stream, const Frame& frame);
  FrameHandler handler(MediaKind kind) const;

  const std::shared_ptr<AvClient> client_;
  std::atomic<bool> isSyncOn_ = false;
  std::atomic<uint32_t> autoClearThreshold_ = 0;

  // Used only by the canal's thread:
  const Clock::time_point loginDeadline_;
  bool isLoginRefused_ = false;
  bool isLoginLate_ = false;  // whether DIDIZ2_CLIENT_LOGIN_LATE was reported
  Clock::time_point nextStatistics_;
  MediaStream video_{kVideo, std::vector<uint8_t>(kBufferStep)};
  MediaStream sound_{kAudio, std::vector<uint8_t>(kMaxSoundFrameSize)};
  std::vector<uint8_t> infoBuffer_ = std::vector<uint8_t>(1024);
  // When the first frame was read, and the time in this frame in ms. Video and sound are
  // synchronised relative to these two times.
  std::optional<Clock::time_point> syncStart_;
  uint32_t syncStartFrameTime_ = 0;

  mutable std::mutex mutex_;
  // Guarded by mutex_:
  FrameHandler videoHandler_;
  FrameHandler metaDataHandler_;
  FrameHandler soundHandler_;
  // After ClearVideoBuffers, the time by which the device must confirm that it has dropped its old
  // video. Empty if the client isn't waiting for this confirmation.
  std::optional<Clock::time_point> clearDeadline_;
};

}  // namespace uidl
