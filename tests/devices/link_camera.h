// A simulated camera that clients connect to with the P2P link SDK.
#pragma once

#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

#include "test_devices/link_device.h"
#include "test_devices/link_session.h"

namespace test_devices {

class LinkCamera {
 public:
  explicit LinkCamera(CameraOptions options = {}, bool numbersFrames = false);
  ~LinkCamera();

  uint16_t port() const { return device_.port(); }

  bool WaitForRequest(std::string_view text, int count = 1) const;
  std::vector<std::string> GetRequests() const { return state_.requests.GetAll(); }

  void SetFaults(const Faults& faults);
  // Sends a message to every client.
  void Send(std::string_view message);
  void DropLinks() { device_.DropConnections(); }
  bool WaitForLinks(size_t count) { return device_.WaitForLinks(count, std::chrono::seconds(20)); }

 private:
  struct Peer;

  Peer& GetPeer(LinkClient& client);
  void RunPlayThread();

  const bool numbersFrames_;

  std::mutex mutex_;  // locked while a session handles a message or sends frames
  CameraState state_;
  std::map<uint32_t, std::unique_ptr<Peer>> peers_;  // by the session numbers of their links

  LinkDevice device_;

  std::mutex stopMutex_;
  std::condition_variable stopped_;
  bool stop_ = false;  // guarded by stopMutex_
  std::thread playThread_;
};

}  // namespace test_devices
