// The client's end of a canal: passes each frame to the application's handlers as soon as it has
// arrived.
#pragma once

#include "canal.h"
#include "uidl/media/av_client.h"
#include "uidl/media/canal_thread.h"

namespace uidl {

class CanalClient final : public CanalThread {
 public:
  // A received frame. If the result is negative, it is an AV_ER_ code, and data and info are empty.
  struct Frame {
    int result;
    std::span<const uint8_t> data;
    size_t size;  // of the complete frame's data
    std::span<const uint8_t> info;
    uint32_t number;
  };
  using FrameHandler = std::function<void(const Frame& frame)>;

  // The AvClient must have begun to log in. If it isn't logged in within this time,
  // DIDIZ2_CLIENT_LOGIN_LATE is reported.
  CanalClient(std::shared_ptr<AvClient> av, Events events, milliseconds loginTimeout)
      : CanalThread(*av, std::move(events)),
        client_(std::move(av)),
        loginDeadline_(Clock::now() + loginTimeout) {}

  // These functions set the handlers for received frames. Frames without a handler stay unread.
  void SetVideoHandler(FrameHandler handler);
  void SetMetaDataHandler(FrameHandler handler);  // if set, it receives the video frames instead
  void SetSoundHandler(FrameHandler handler);
  // Sets whether video and sound are synchronised by the times in their frames.
  void SetAudioVideoSync(bool isOn) { isSyncOn_ = isOn; }

  // Drops the unread video and makes the device continue with new frames. This doesn't wait. If the
  // device takes longer than the timeout to confirm, DIDIZ2_CLIENT_CLEAN_LATE is reported.
  int ClearVideoBuffers(milliseconds timeout);
  // Drops the unread video without notifying the device. Fails while ClearVideoBuffers is in
  // progress.
  int ClearLocalVideoBuffer();
  // Makes the canal call ClearVideoBuffers by itself when the next frame is missing and more than
  // this many frames are waiting. 0 turns this off.
  void SetAutoClearThreshold(uint32_t frames) { autoClearThreshold_ = frames; }

 private:
  // Frame buffers grow to a multiple of this size.
  static constexpr size_t kBufferStep = 128 * 1024;

  // The video or the sound of the canal.
  struct MediaStream {
    MediaKind kind;
    std::vector<uint8_t> buffer;
    uint32_t lastFrameTime = 0;  // time of the last frame on the device's clock, in ms
    bool hasReceivedFrame = false;
  };

  Clock::time_point RunDueTasks(Clock::time_point now) override;
  bool CheckLogIn(Clock::time_point now);
  void CheckVideoClear(Clock::time_point now);
  void SendStatisticsIfDue(Clock::time_point now);
  bool ReadNextFrames(bool hasVideoHandler, bool hasSoundHandler);
  bool ReadFramesInSync(Clock::time_point now);
  bool ReadFrame(MediaStream& stream);
  void GrowBuffer(MediaStream& stream, const FrameBuffers& needed);
  void CallFrameHandler(const MediaStream& stream, const Frame& frame);
  FrameHandler handler(MediaKind kind) const;

  const std::shared_ptr<AvClient> client_;
  std::atomic<bool> isSyncOn_ = false;
  std::atomic<uint32_t> autoClearThreshold_ = 0;

  // Used only by the canal's thread:
  const Clock::time_point loginDeadline_;
  bool isLoginRefused_ = false;
  bool isLoginLate_ = false;  // whether a late log-in was reported
  Clock::time_point nextStatistics_;
  MediaStream video_{kVideo, std::vector<uint8_t>(kBufferStep)};
  MediaStream sound_{kAudio, std::vector<uint8_t>(kMaxSoundFrameSize)};
  std::vector<uint8_t> infoBuffer_ = std::vector<uint8_t>(1024);
  // When the first frame arrived, and that frame's time on the device's clock in ms.
  std::optional<Clock::time_point> syncStart_;
  uint32_t syncStartFrameTime_ = 0;

  mutable std::mutex mutex_;
  // Guarded by mutex_:
  FrameHandler videoHandler_;
  FrameHandler metaDataHandler_;
  FrameHandler soundHandler_;
  std::optional<Clock::time_point> clearDeadline_;  // set while ClearVideoBuffers is in progress
};

}  // namespace uidl
