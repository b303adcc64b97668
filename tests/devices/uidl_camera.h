// A SoupCamera with a 20-character id: clients on this machine find it by UidlDevice::kUid, and its
// messages go over a reliable stream on channel 0. It has one client at a time.
#pragma once

#include <map>
#include <memory>

#include "test_devices/camera.h"
#include "test_devices/uidl_device.h"

namespace test_devices {

class UidlCamera {
 public:
  // Of its datagrams with data, every loss-th gets lost on either way; 0: none.
  explicit UidlCamera(CameraOptions options = {}, int loss = 0, uint16_t port = 0);
  ~UidlCamera();

  SoupCamera& camera() { return camera_; }
  UidlDevice& device() { return device_; }

 private:
  void OnPacket(std::string_view packet);
  void BeginLink(uint8_t clientNumber);
  void Run();
  void Send(int type, uint64_t sequence, std::string_view data = {});

  SoupCamera camera_;
  const int loss_;

  std::mutex mutex_;
  // Guarded by mutex_:
  std::shared_ptr<base::Socket> link_;  // to the camera; null without a client
  uint8_t clientNumber_ = 0;
  int count_ = 0;                          // of data packets, both ways
  uint64_t expected_ = 0;                  // from the client
  std::map<uint64_t, std::string> early_;  // from the client, behind a gap
  uint64_t next_ = 0;                      // to the client
  std::map<uint64_t, std::string> unacknowledged_;

  std::atomic<bool> stop_ = false;
  std::thread thread_;
  UidlDevice device_;  // last: its thread works with the rest
};

}  // namespace test_devices
