// Chooses the picture quality that the connection to a client can carry.
#pragma once

#include <functional>

#include "uidl/media/statistics.h"

namespace uidl {

// Once a second, the device compares the video that it has sent with the video that still waits to
// be acknowledged in its resend buffer. If the buffer fills up, the quality level gets worse.
class QualityAdaptation {
 public:
  static constexpr int kLowestQuality = 4;

  struct Settings {
    // How many seconds of sent video are compared with the buffer's content.
    int windowSeconds = 3;
    // The fill level in percent at which the buffer must be cleared.
    int maxBufferUsage = 50;
    // How many seconds must pass after a change before the level may improve.
    int improvementInterval = 5;
    // How many seconds without congestion must follow each other before the level improves.
    int requiredGoodSeconds = 3;
    // If the bytes sent in a second are less than this percentage of the buffer's growth, the level
    // gets worse.
    int growthRatio = 50;
    int level = kLowestQuality;

    bool AreValid() const;
  };

  void Start(const Settings& settings);
  void Stop() { isOn_ = false; }
  bool isOn() const { return isOn_; }
  // Returns the quality level, from 0 (the best) to 4 (the lowest).
  int qualityLevel() const { return settings_.level; }
  void SetQualityLevel(int level) { settings_.level = level; }

  // Updates the level. Must be called once a second, with the number of bytes in the resend buffer
  // and their limit. Returns true if the buffer is so full that its content should be dropped.
  bool UpdateLevel(const AV_ServerStatistics& statistics, uint64_t bufferedBytes,
                   uint64_t bufferLimit, uint32_t nowMs);

 private:
  int ChooseLevel(const AV_ServerSecond& previousSecond, uint64_t bufferedBytes);
  bool CanImproveAfterGoodSecond();

  Settings settings_;
  bool isOn_ = false;
  int goodSeconds_ = 0;          // seconds without congestion in a row
  uint32_t levelChangedAt_ = 0;  // time of the last change of the level, in ms
};

}  // namespace uidl
