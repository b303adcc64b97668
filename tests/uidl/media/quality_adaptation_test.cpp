#include "uidl/media/quality_adaptation.h"

#include <gtest/gtest.h>

#include <vector>

namespace uidl {
namespace {

// The resend buffer has space for 10000 bytes, and 100 bytes are sent each second. Level 4 is the
// lowest quality.
TEST(QualityAdaptation, LevelFollowsTheFillOfTheResendBuffer) {
  constexpr int kMustClear = -1;
  const struct {
    std::vector<uint32_t> bufferedBytes;  // bytes in the buffer at the end of each second
    std::vector<int> levels;
  } cases[] = {
      // The level improves after three good seconds, but at most once in five seconds.
      {{0, 0, 0, 0, 0, 0, 0, 0, 0, 0}, {4, 4, 4, 3, 3, 3, 3, 3, 3, 2}},
      {{0, 0, 0, 0, 150, 100}, {4, 4, 4, 3, 4, 4}},
      // The buffer must be cleared if it has more bytes than were sent in three seconds.
      {{0, 0, 0, 0, 500}, {4, 4, 4, 3, kMustClear}},
      // The buffer must also be cleared if half of its space is used.
      {{0, 5000}, {4, kMustClear}},
  };
  for (const auto& [bufferedBytes, levels] : cases) {
    QualityAdaptation adaptation;
    adaptation.StartAdaptingQuality({});
    ServerStatistics statistics;
    uint32_t clock = 1000000;
    statistics.IsCurrentSecondOver(clock);
    for (size_t i = 0; i < bufferedBytes.size(); ++i) {
      clock += 1000;
      statistics.currentSecond().video_bytes = 100;
      statistics.currentSecond().end = clock;
      statistics.currentSecond().resend_buffer_bytes = bufferedBytes[i];
      statistics.StartNextSecond(clock);
      const bool mustClear =
          adaptation.UpdateQualityLevel(statistics.records(), bufferedBytes[i], 10000, clock);
      EXPECT_EQ(mustClear ? kMustClear : adaptation.qualityLevel(), levels[i]) << i;
      EXPECT_TRUE(!mustClear || adaptation.qualityLevel() == QualityAdaptation::kLowestQuality);
    }
  }
}

}  // namespace
}  // namespace uidl
