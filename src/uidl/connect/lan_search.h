// Searches the local networks for one device, and opens a session with it.
#pragma once

#include "uidl/link/link.h"

namespace uidl {

// The purpose of a search message. The device's answer contains the same number, or kNoFreeSession.
enum class SearchType : uint32_t { kFindDevice, kRequestSession, kConfirmSession, kNoFreeSession };

Message MakeSearchMessage(const std::string& uid, const RandomId& sessionId, SearchType type);

class LanSearch final : public MessageHandler {
 public:
  // If onlyChecksPresence is true, only finds out whether the device is on the local network, and
  // opens no session.
  LanSearch(std::shared_ptr<Endpoint> endpoint, std::shared_ptr<Link> link,
            bool onlyChecksPresence);

  // Sends a search message to all hosts on the local networks, and also to the device's local
  // addresses if they are known. Thread-safe.
  void SendLanSearch();
  // Sets the device's local addresses, which a server has reported. Thread-safe.
  void SetDeviceAddresses(std::vector<sockaddr_in> addresses);
  bool hasFoundDevice() const { return hasFoundDevice_; }

  bool AcceptsMessage(const Message& message) const override;
  void OnMessage(const Message& message, const Peer& from) override;
  Clock::time_point RunDueTasks(Clock::time_point) override { return Clock::time_point::max(); }

 private:
  void ConnectToOldDevice(const Message& message, const Peer& from);

  const std::shared_ptr<Endpoint> endpoint_;
  const std::shared_ptr<Link> link_;
  const bool onlyChecksPresence_;
  std::atomic<bool> hasFoundDevice_ = false;
  std::mutex mutex_;
  std::vector<sockaddr_in> deviceAddresses_;  // guarded by mutex_
};

}  // namespace uidl
