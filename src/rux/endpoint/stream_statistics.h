// Implements IRuxInfo: the statistics of a stream. Applications read the public members directly.
#pragma once

#include <array>
#include <atomic>

#include "rux.h"
#include "rux/core/connection.h"

namespace rux {

// The stream's worker thread updates the statistics. Any thread can read them.
class CRuxInfo final : public IRuxInfo {
 public:
  CRuxInfo();

  void GetSpeedStr(char* text, int isSend, int current) override;
  unsigned long long GetCurrentSpeed(int isSend) override;
  unsigned long long GetSpeed(int isSend) override;
  char* GetInfo() override;
  void Reset() override;
  void UpDateCurrentSpeed() override;
  float GetLostRate() override;

  void UpdateFrom(const Connection& connection);
  void AddToCounter(long long IRuxInfo::*counter, long long amount = 1);

 private:
  std::atomic<bool> isResetPending_ = false;
  // The connection's counts at the last Reset. UpdateFrom subtracts them, so that applications see
  // the counts since then. Used only by the worker thread.
  std::array<int64_t, 8> countsAtReset_{};
};

}  // namespace rux
