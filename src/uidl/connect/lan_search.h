// Searches the local networks for one device, and opens a session with it.
#pragma once

#include "uidl/link/link.h"

namespace uidl {

// The purpose of a search message, and the result in the device's answer.
enum class SearchKey : uint32_t { kWhoIsThere, kSession, kConfirmSession, kHasNoFreeSession };

Message MakeSearch(const std::string& uid, const RandomId& id, SearchKey key);

class LanSearch final : public Member {
 public:
  // With onlyChecksPresence, the device is only searched for, and no session is opened.
  LanSearch(std::shared_ptr<Kit> kit, std::shared_ptr<Link> link, bool onlyLooks);

  // Sends a search to all hosts on the local networks, and to the device's known local addresses.
  // Thread-safe.
  void Search();
  // Sets the device's local addresses, which a server has sent. Thread-safe.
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
