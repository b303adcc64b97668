// Finds a device on the networks around and opens a session with it there.
#pragma once

#include "uidl/link/link.h"

namespace uidl {

// What a search asks the device for.
enum class SearchKey : uint32_t { kWhoIsThere, kSession, kConfirmSession, kHasNoFreeSession };

Message MakeSearch(const std::string& uid, const RandomId& id, SearchKey key);

class LanSearch final : public Member {
 public:
  // onlyLooks: without a session.
  LanSearch(std::shared_ptr<Kit> kit, std::shared_ptr<Link> link, bool onlyLooks);

  // Any thread may call. Asks everybody, and the device's addresses at home where they are known.
  void Search();
  void AddHomes(std::vector<sockaddr_in> homes);
  bool hasFoundDevice() const { return hasFoundDevice_; }

  bool Takes(const Message& message) const override;
  void OnMessage(const Message& message, const Peer& from) override;
  Clock::time_point OnTime(Clock::time_point) override { return Clock::time_point::max(); }

 private:
  void OnOldDevice(const Message& message, const Peer& from);

  const std::shared_ptr<Kit> kit_;
  const std::shared_ptr<Link> link_;
  const bool onlyLooks_;
  std::atomic<bool> hasFoundDevice_ = false;
  std::mutex mutex_;
  std::vector<sockaddr_in> homes_;  // guarded by mutex_
};

}  // namespace uidl
