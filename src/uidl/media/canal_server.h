// The device's end of a canal: queues frames until they can be sent, and drops frames that have
// waited too long.
#pragma once

#include "canal.h"
#include "uidl/media/av_server.h"
#include "uidl/media/canal_thread.h"

namespace uidl {

class CanalServer final : public CanalThread {
 public:
  // If no client has logged in within loginTimeout, DIDIZ2_SERVER_NO_CLIENT is reported. 0 means no
  // limit.
  CanalServer(std::shared_ptr<AvServer> av, Callbacks callbacks, milliseconds loginTimeout)
      : CanalThread(*av, std::move(callbacks)),
        server_(std::move(av)),
        loginDeadline_(loginTimeout == milliseconds(0) ? Clock::time_point::max()
                                                       : Clock::now() + loginTimeout) {}

  // These functions send a frame, or queue it if it can't be sent yet. They return an AV_ER_ code
  // if the frame is refused. `codec`, `flags` and `viewers` are sent with the frame, in its
  // AV_FrameInfo (av.h).
  int SendVideo(uint16_t codec, uint8_t flags, uint8_t viewers, std::span<const uint8_t> data);
  int SendSound(uint16_t codec, uint8_t flags, uint8_t viewers, std::span<const uint8_t> data);
  int SendMetaData(std::span<const uint8_t> data, std::span<const uint8_t> info);

  // Sets how frames are sent, for example whether sound is sent before video. `mode` is a constant
  // of canal.h, such as DIDIZ2_AUDIO_FIRST.
  void SetSendMode(uint32_t mode) { mode_ = mode; }
  void SetVideoQueueLimit(size_t bytes);
  void SetSoundQueueLimit(size_t bytes);

  // Drops the queued frames and makes the client drop its unread frames. Doesn't wait for the
  // client. The result is reported as DIDIZ2_SERVER_RESET_DONE or DIDIZ2_SERVER_RESET_LATE.
  int ClearBuffers(MediaKind kind, milliseconds timeout);

 private:
  struct Frame {
    AV_FrameInfo info;
    std::vector<uint8_t> data;
    Clock::time_point queued;
  };
  struct Queue {
    std::deque<std::shared_ptr<const Frame>> frames;
    size_t bytes = 0;
    size_t limit = kDefaultQueueLimit;

    void DropFirstFrame();
    void Clear();
  };

  Clock::time_point RunDueTasks(Clock::time_point now) override;
  bool UpdateClientLoginState(Clock::time_point now);
  void ReportBufferResetResult(Clock::time_point now);
  void SendStatisticsIfDue(Clock::time_point now);
  int SendOrQueueFrame(MediaKind kind, AV_FrameInfo info, std::span<const uint8_t> data);
  void MakeResendBufferLargeEnough(size_t frameSize);
  int SendFrameNow(MediaKind kind, const AV_FrameInfo& info, std::span<const uint8_t> data);
  int QueueFrame(MediaKind kind, const AV_FrameInfo& info, std::span<const uint8_t> data);
  bool TryToSendOrDropNextFrame(MediaKind kind);
  void ClearQueues(MediaKind kind);

  // The following functions must be called with mutex_ locked:
  Queue& queue(MediaKind kind) { return kind == kVideo ? video_ : sound_; }
  void DropFramesBeforeKeyFrame();

  const std::shared_ptr<AvServer> server_;
  std::atomic<uint32_t> mode_ = DIDIZ2_AUDIO_FIRST;

  // Used only by the canal's thread:
  const Clock::time_point loginDeadline_;
  bool isClientLate_ = false;  // whether DIDIZ2_SERVER_NO_CLIENT was reported
  // How many of the client's requests to clear the video buffer this canal has already handled.
  uint32_t handledClearRequests_ = 0;
  Clock::time_point nextStatistics_;

  std::mutex mutex_;
  // Guarded by mutex_:
  Queue video_;
  Queue sound_;
  bool needsKeyFrame_ = false;
  std::optional<MediaKind> pendingReset_;  // which buffers the client is resetting, if any
  Clock::time_point resetDeadline_;
};

}  // namespace uidl
