#include "uidl/media/quality_adaptation.h"

#include <algorithm>

namespace uidl {
namespace {

// Returns the statistics of the second that includes the given time. Returns null if there is none,
// or if this second isn't over yet.
const AV_ServerSecond* FindSecondAt(const AV_ServerStatistics& statistics, uint32_t time) {
  for (const AV_ServerSecond& second : statistics.seconds) {
    if (&second == &statistics.seconds[statistics.current] || second.end == 0) continue;
    if (time - second.start <= second.end - second.start) return &second;
  }
  return nullptr;
}

// Returns how many bytes of video the device has sent in the last `seconds` seconds, including the
// current one. Returns 0 if the statistics don't go back that far yet.
uint64_t SumVideoBytes(const AV_ServerStatistics& statistics, int seconds, uint32_t now) {
  const uint32_t length = seconds * 1000 + 100;
  uint64_t bytes = statistics.seconds[statistics.current].video_bytes;
  int counted = 1;
  for (const AV_ServerSecond& second : statistics.seconds) {
    if (&second == &statistics.seconds[statistics.current] || second.end == 0) continue;
    if (now - second.start > length) continue;
    bytes += second.video_bytes;
    ++counted;
  }
  return counted < seconds ? 0 : bytes;
}

bool IsWithin(int value, int least, int most) {
  return least <= value && value <= most;
}

}  // namespace

bool QualityAdaptation::Settings::HasValidValues() const {
  return IsWithin(maxBufferUsage, 50, 100) && IsWithin(windowSeconds, 3, 9) &&
         IsWithin(level, 0, kLowestQuality) && improvementInterval > 4 && requiredGoodSeconds > 2 &&
         IsWithin(growthRatio, 1, 100);
}

void QualityAdaptation::StartAdaptingQuality(const Settings& settings) {
  settings_ = settings;
  isOn_ = true;
  goodSeconds_ = 0;
  levelChangedAt_ = 0;
}

bool QualityAdaptation::UpdateQualityLevel(const AV_ServerStatistics& statistics,
                                           uint64_t bufferedBytes, uint64_t bufferLimit,
                                           uint32_t nowMs) {
  const auto requestClear = [&] {
    settings_.level = kLowestQuality;
    return true;
  };
  if (bufferedBytes * 100 >= bufferLimit * settings_.maxBufferUsage) return requestClear();
  const AV_ServerSecond* previousSecond = FindSecondAt(statistics, nowMs - 1500);
  if (!previousSecond) return false;
  const int level = ChooseQualityLevel(*previousSecond, bufferedBytes);
  const bool fillsUp = previousSecond->resend_buffer_bytes < bufferedBytes &&
                       previousSecond->video_bytes != 0 &&
                       bufferedBytes >= previousSecond->video_bytes;
  if (fillsUp) {
    const uint64_t sent = SumVideoBytes(statistics, settings_.windowSeconds, nowMs);
    if (sent != 0 && sent < bufferedBytes) return requestClear();
  }
  const bool mayImprove = nowMs - levelChangedAt_ >= settings_.improvementInterval * 1000u;
  if (level > settings_.level || (level < settings_.level && mayImprove)) {
    settings_.level = level;
    levelChangedAt_ = nowMs;
  }
  return false;
}

int QualityAdaptation::ChooseQualityLevel(const AV_ServerSecond& previousSecond,
                                          uint64_t bufferedBytes) {
  const int better = std::max(settings_.level - 1, 0);
  const uint64_t sent = previousSecond.video_bytes;
  const uint64_t previousBufferedBytes = previousSecond.resend_buffer_bytes;
  if (previousBufferedBytes >= bufferedBytes || sent == 0 || bufferedBytes < sent) {
    return CanImproveQualityNow() ? better : settings_.level;
  }
  goodSeconds_ = 0;
  const bool isTooMuch = sent < bufferedBytes ||
                         sent * 100 / settings_.growthRatio < bufferedBytes - previousBufferedBytes;
  return isTooMuch ? std::min(settings_.level + 1, kLowestQuality) : settings_.level;
}

bool QualityAdaptation::CanImproveQualityNow() {
  if (++goodSeconds_ < settings_.requiredGoodSeconds) return false;
  goodSeconds_ = 0;
  return true;
}

}  // namespace uidl
