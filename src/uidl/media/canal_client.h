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
  using OnFrame = std::function<void(const Frame& frame)>;

  // The AvClient must have begun to log in. If it isn't logged in within this time,
  // DIDIZ2_CLIENT_LOGIN_LATE is reported.
  CanalClient(std::shared_ptr<AvClient> av, Events events, milliseconds loginLimit)
      : CanalThread(*av, std::move(events)),
        client_(std::move(av)),
        loginDeadline_(Clock::now() + loginLimit) {}

  // These functions set the handlers for received frames. Frames without a handler stay unread.
  void SetOnVideo(OnFrame handler);
  void SetOnMetaData(OnFrame handler);  // if set, it receives the video frames instead
  void SetOnSound(OnFrame handler);
  // Sets whether video and sound are synchronised by the times in their frames.
  void SetInStep(bool isInStep) { isInStep_ = isInStep; }

  // Drops the unread video and makes the device continue with new frames. This doesn't wait. If the
  // device takes longer than the timeout to confirm, DIDIZ2_CLIENT_CLEAN_LATE is reported.
  int CleanVideo(milliseconds limit);
  // Drops the unread video without notifying the device. Fails while ClearVideoBuffers is in
  // progress.
  int CleanLocalVideo();
  // Makes the canal call ClearVideoBuffers by itself when the next frame is missing and more than
  // this many frames are waiting. 0 turns this off.
  void SetCleanThreshold(uint32_t frames) { cleanThreshold_ = frames; }

 private:
  // Frame buffers grow to a multiple of this size.
  static constexpr size_t kRoomStep = 128 * 1024;

  // The video or the sound of the canal.
  struct Medium {
    AvKind kind;
    std::vector<uint8_t> room;
    uint32_t time = 0;  // time of the last frame on the device's clock, in ms
    bool hasCome = false;
  };

  Clock::time_point Work(Clock::time_point now) override;
  bool LogIn(Clock::time_point now);
  void WatchClean(Clock::time_point now);
  void ReportStatistics(Clock::time_point now);
  bool ReadNext(bool hasVideo, bool hasSound);
  bool ReadInStep(Clock::time_point now);
  bool Read(Medium& medium);
  void MakeRoom(Medium& medium, const FrameRoom& wanted);
  void HandOut(const Medium& medium, const Frame& frame);
  OnFrame handler(AvKind kind) const;

  const std::shared_ptr<AvClient> client_;
  std::atomic<bool> isInStep_ = false;
  std::atomic<uint32_t> cleanThreshold_ = 0;

  // Used only by the canal's thread:
  const Clock::time_point loginDeadline_;
  bool isRefused_ = false;
  bool isLate_ = false;  // whether a late log-in was reported
  Clock::time_point nextReport_;
  Medium video_{kVideo, std::vector<uint8_t>(kRoomStep)};
  Medium sound_{kAudio, std::vector<uint8_t>(kLargestSound)};
  std::vector<uint8_t> info_ = std::vector<uint8_t>(1024);
  // When the first frame arrived, and that frame's time on the device's clock in ms.
  std::optional<Clock::time_point> start_;
  uint32_t startTime_ = 0;

  mutable std::mutex mutex_;
  // Guarded by mutex_:
  OnFrame onVideo_;
  OnFrame onMetaData_;
  OnFrame onSound_;
  std::optional<Clock::time_point> cleanDeadline_;  // set while ClearVideoBuffers is in progress
};

}  // namespace uidl
