// The client's end of a canal: hands each frame to the application once it is there.
#pragma once

#include "canal.h"
#include "uidl/media/av_client.h"
#include "uidl/media/canal_thread.h"

namespace uidl {

class CanalClient final : public CanalThread {
 public:
  // A frame, or a negative result without one.
  struct Frame {
    int result;
    std::span<const uint8_t> data;
    size_t size;  // of the whole frame
    std::span<const uint8_t> info;
    uint32_t number;
  };
  using OnFrame = std::function<void(const Frame& frame)>;

  // The log-in has begun, and may take so long.
  CanalClient(std::shared_ptr<AvClient> av, Events events, milliseconds loginLimit)
      : CanalThread(*av, std::move(events)),
        client_(std::move(av)),
        loginDeadline_(Clock::now() + loginLimit) {}

  // Null: they stay unread.
  void SetOnVideo(OnFrame handler);
  void SetOnMetaData(OnFrame handler);  // gets the video in place of the other
  void SetOnSound(OnFrame handler);
  void SetInStep(bool isInStep) { isInStep_ = isInStep; }

  // Has the device go on with new frames.
  int CleanVideo(milliseconds limit);
  // Only drops what has come, unless such a clean runs.
  int CleanLocalVideo();
  // Does so by itself once so many frames are missing; 0: never.
  void SetCleanThreshold(uint32_t frames) { cleanThreshold_ = frames; }

 private:
  static constexpr size_t kRoomStep = 128 * 1024;

  // One of the two that come in step.
  struct Medium {
    AvKind kind;
    std::vector<uint8_t> room;
    uint32_t time = 0;  // of the last frame, as the device has set it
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

  // Used by the thread alone:
  const Clock::time_point loginDeadline_;
  bool isRefused_ = false;
  bool isLate_ = false;  // the log-in's answer
  Clock::time_point nextReport_;
  Medium video_{kVideo, std::vector<uint8_t>(kRoomStep)};
  Medium sound_{kAudio, std::vector<uint8_t>(kLargestSound)};
  std::vector<uint8_t> info_ = std::vector<uint8_t>(1024);
  std::optional<Clock::time_point> start_;  // when the first frame came
  uint32_t startTime_ = 0;                  // its time

  mutable std::mutex mutex_;
  // Guarded by mutex_:
  OnFrame onVideo_;
  OnFrame onMetaData_;
  OnFrame onSound_;
  std::optional<Clock::time_point> cleanDeadline_;  // while one runs
};

}  // namespace uidl
