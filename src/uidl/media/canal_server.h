// The device's end of a canal. Frames wait here until they can be sent; those that are late are
// dropped.
#pragma once

#include "canal.h"
#include "uidl/media/av_server.h"
#include "uidl/media/canal_thread.h"

namespace uidl {

class CanalServer final : public CanalThread {
 public:
  // The client's log-in may take so long; 0: for ever.
  CanalServer(std::shared_ptr<AvServer> av, Events events, milliseconds loginLimit)
      : CanalThread(*av, std::move(events)),
        server_(std::move(av)),
        loginDeadline_(loginLimit == milliseconds(0) ? Clock::time_point::max()
                                                     : Clock::now() + loginLimit) {}

  // 0 or an AV_ER_ code. viewers: the number of canals.
  int SendVideo(uint16_t codec, uint8_t flags, uint8_t viewers, std::span<const uint8_t> data);
  int SendSound(uint16_t codec, uint8_t flags, uint8_t viewers, std::span<const uint8_t> data);
  int SendMetaData(std::span<const uint8_t> data, std::span<const uint8_t> info);

  void SetMode(uint32_t mode) { mode_ = mode; }  // DIDIZ2_AUDIO_FIRST and so on
  void SetVideoLimit(size_t bytes);
  void SetSoundLimit(size_t bytes);

  // Drops what waits, here and at the client.
  int Clean(AvKind kind, milliseconds limit);

 private:
  struct Frame {
    AV_FrameInfo info;
    std::vector<uint8_t> data;
    Clock::time_point queued;
  };
  struct Queue {
    std::deque<std::shared_ptr<const Frame>> frames;
    size_t bytes = 0;
    size_t limit = kUsualLimit;

    void DropFirst();
    void Clear();
  };

  Clock::time_point Work(Clock::time_point now) override;
  bool WaitForClient(Clock::time_point now);
  void WatchReset(Clock::time_point now);
  void ReportStatistics(Clock::time_point now);
  int Send(AvKind kind, AV_FrameInfo info, std::span<const uint8_t> data);
  int SendAtOnce(AvKind kind, const AV_FrameInfo& info, std::span<const uint8_t> data);
  int Add(AvKind kind, const AV_FrameInfo& info, std::span<const uint8_t> data);
  bool SendNext(AvKind kind);
  void DropQueues(AvKind kind);

  // With mutex_ held:
  Queue& queue(AvKind kind) { return kind == kVideo ? video_ : sound_; }
  void DropUpToKeyFrame();

  const std::shared_ptr<AvServer> server_;
  std::atomic<uint32_t> mode_ = DIDIZ2_AUDIO_FIRST;

  // Used by the thread alone:
  const Clock::time_point loginDeadline_;
  bool isLate_ = false;
  uint32_t cleans_ = 0;
  Clock::time_point nextReport_;

  std::mutex mutex_;
  // Guarded by mutex_:
  Queue video_;
  Queue sound_;
  bool needsKeyFrame_ = false;
  std::optional<AvKind> reset_;  // the client hasn't confirmed yet
  Clock::time_point resetDeadline_;
};

}  // namespace uidl
