// Chooses the picture quality that suits the speed of the connection to a client.
#pragma once

#include <functional>

#include "uidl/media/statistics.h"

namespace uidl {

// Chooses a lower quality when the resend buffer fills up, and a better one when the connection is
// fast enough again. The resend buffer contains the video that the client hasn't acknowledged yet.
class QualityAdaptation {
 public:
  static constexpr int kLowestQuality = 4;

  struct Settings {
    // How many seconds of video the resend buffer may contain before it must be cleared.
    int windowSeconds = 3;
    // If the resend buffer is filled to this percentage of its limit, it must be cleared.
    int maxBufferUsage = 50;
    // How many seconds must pass after a change of the quality level before the quality can
    // improve.
    int improvementInterval = 5;
    // The quality improves after this many seconds in a row without congestion.
    int requiredGoodSeconds = 3;
    // A limit for the growth of the resend buffer, in percent, which applications can set with
    // avDASASetting. It has no effect, because the quality already gets worse when a growing buffer
    // contains more than one second of video.
    int growthRatio = 50;
    int level = kLowestQuality;

    bool HasValidValues() const;
  };

  void StartAdaptingQuality(const Settings& settings);
  void StopAdaptingQuality() { isOn_ = false; }
  bool isAdaptingQuality() const { return isOn_; }
  // Returns the quality level, from 0 (the best) to 4 (the lowest).
  int qualityLevel() const { return settings_.level; }
  void SetQualityLevel(int level) { settings_.level = level; }

  // Updates the quality level. Must be called once a second, with the number of bytes in the resend
  // buffer and its limit. Returns true if the buffer is so full that it should be cleared.
  bool UpdateQualityLevel(const AV_ServerStatistics& statistics, uint64_t bufferedBytes,
                          uint64_t bufferLimit, uint32_t nowMs);

 private:
  int ChooseQualityLevel(const AV_ServerSecond& previousSecond, uint64_t bufferedBytes);
  // Counts a second without congestion. Returns true if there were enough of these seconds in a row
  // to improve the quality.
  bool CanImproveQualityNow();

  Settings settings_;
  bool isOn_ = false;
  int goodSeconds_ = 0;          // consecutive seconds without congestion
  uint32_t levelChangedAt_ = 0;  // when the quality level last changed, in ms
};

}  // namespace uidl
