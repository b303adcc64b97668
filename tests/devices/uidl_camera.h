// A SoupCamera with a 20-character id. Clients on this machine find the camera by UidlDevice::kUid,
// and send it SOUP messages over a reliable stream on channel 0. The camera serves one client at a
// time.
#pragma once

#include <map>
#include <memory>

#include "test_devices/camera.h"
#include "test_devices/uidl_device.h"

namespace test_devices {

class UidlCamera {
 public:
  // Every lossInterval-th data packet is lost, counted over both directions. With 0, no packet is
  // lost.
  explicit UidlCamera(CameraOptions options = {}, int lossInterval = 0, uint16_t port = 0);
  ~UidlCamera();

  SoupCamera& camera() { return camera_; }
  UidlDevice& device() { return device_; }

 private:
  void OnPacket(std::string_view packet);
  void StartLink(uint8_t clientNumber);
  void RunThread();
  void Send(int type, uint64_t sequence, std::string_view data = {});

  SoupCamera camera_;
  const int lossInterval_;

  std::mutex mutex_;
  // Guarded by mutex_:
  std::shared_ptr<base::Socket> link_;  // connection to the camera; null without a client
  uint8_t clientNumber_ = 0;
  int dataPacketCount_ = 0;                       // number of data packets in both directions
  uint64_t nextExpected_ = 0;                     // next packet number that the client must send
  std::map<uint64_t, std::string> earlyPackets_;  // the client's packets after a missing one
  uint64_t nextSequence_ = 0;                     // number of the next packet to the client
  std::map<uint64_t, std::string> unacknowledged_;

  std::atomic<bool> stop_ = false;
  std::thread thread_;
  // This must be the last member, because its thread uses the other members.
  UidlDevice device_;
};

}  // namespace test_devices
