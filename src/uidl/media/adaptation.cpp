/*
 * Adapts the video quality level to how much sent data is still waiting. OnSecond compares the
 * waiting bytes with a recently completed second; FindLevel turns this into a level at most one
 * step away, where a higher level means lower quality. When far too much is waiting, OnSecond
 * jumps to the least quality and returns true instead.
 */
#include "uidl/media/adaptation.h"

#include <algorithm>

namespace uidl {
namespace {

// Returns the completed second that includes this time, or null.
const AV_ServerSecond* FindSecond(const AV_ServerStatistics& statistics, uint32_t time) {
  for (const AV_ServerSecond& second : statistics.seconds) {
    if (&second == &statistics.seconds[statistics.current] || second.end == 0) continue;
    // The unsigned subtraction also rejects times before the start: they wrap around to a huge
    // difference.
    if (time - second.start <= second.end - second.start) return &second;
  }
  return nullptr;
}

// Returns how many bytes of video the device has sent in the last seconds, the current one
// included. Returns 0 if the statistics don't reach back that far yet.
uint64_t CountBytes(const AV_ServerStatistics& statistics, int seconds, uint32_t now) {
  const uint32_t length = seconds * 1000 + 100;
  uint64_t bytes = statistics.seconds[statistics.current].video_bytes;
  int counted = 1;
  for (const AV_ServerSecond& second : statistics.seconds) {
    if (&second == &statistics.seconds[statistics.current] || second.end == 0) continue;
    // With 3 seconds, a second counts if it started at most 3100 ms ago; two of them and the
    // current one are enough.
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

bool Adaptation::Settings::AreValid() const {
  // The ratio must not be 0, because FindLevel divides by it.
  return IsWithin(usage, 50, 100) && IsWithin(window, 3, 9) && IsWithin(level, 0, kLeastQuality) &&
         leastSeconds > 4 && goodSeconds > 2 && IsWithin(ratio, 1, 100);
}

void Adaptation::Start(const Settings& settings) {
  settings_ = settings;
  isOn_ = true;
  good_ = 0;
  changed_ = 0;
}

bool Adaptation::OnSecond(const AV_ServerStatistics& statistics, uint64_t waiting, uint64_t limit,
                          uint32_t now) {
  const auto clean = [&] {
    settings_.level = kLeastQuality;
    return true;
  };
  // With a usage of 80 and a limit of 1000 bytes, this applies from 800 waiting bytes.
  if (waiting * 100 >= limit * settings_.usage) return clean();
  const AV_ServerSecond* before = FindSecond(statistics, now - 1500);
  if (!before) return false;
  const int level = FindLevel(*before, waiting);
  const bool fillsUp = before->resend_buffer_bytes < waiting && before->video_bytes != 0 &&
                       waiting >= before->video_bytes;
  if (fillsUp) {
    const uint64_t sent = CountBytes(statistics, settings_.window, now);
    if (sent != 0 && sent < waiting) return clean();
  }
  // Quality is lowered at once, but raised only when the last change is at least leastSeconds ago.
  const bool mayImprove = now - changed_ >= settings_.leastSeconds * 1000u;
  if (level > settings_.level || (level < settings_.level && mayImprove)) {
    settings_.level = level;
    changed_ = now;
  }
  return false;
}

int Adaptation::FindLevel(const AV_ServerSecond& before, uint64_t waiting) {
  const int better = std::max(settings_.level - 1, 0);
  const uint64_t sent = before.video_bytes;
  const uint64_t waited = before.resend_buffer_bytes;
  if (waited >= waiting || sent == 0 || waiting < sent) {
    return IsGoodForLong() ? better : settings_.level;
  }
  good_ = 0;
  // Here at least as much is waiting as was sent: with 1000 bytes sent, 1000 waiting keep the
  // level, and 1001 raise it.
  const bool isTooMuch = sent < waiting || sent * 100 / settings_.ratio < waiting - waited;
  return isTooMuch ? std::min(settings_.level + 1, kLeastQuality) : settings_.level;
}

bool Adaptation::IsGoodForLong() {
  // The count restarts after each success, so every further improvement needs goodSeconds new good
  // calls in a row.
  if (++good_ < settings_.goodSeconds) return false;
  good_ = 0;
  return true;
}

}  // namespace uidl
