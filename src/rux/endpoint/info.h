// The record of what a stream has carried, which applications read field by field.
#pragma once

#include <array>
#include <atomic>

#include "rux.h"
#include "rux/core/connection.h"

namespace rux {

// Its worker writes, any thread may read.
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

  void Take(const Connection& connection);
  void Add(long long IRuxInfo::*count, long long number = 1);

 private:
  // The connection counts from its beginning, the record from its last Reset.
  std::atomic<bool> startsAnew_ = false;
  std::array<int64_t, 8> before_{};  // the worker's own
};

}  // namespace rux
