// What a device sends, on its way into the connection.
#pragma once

#include <functional>
#include <mutex>
#include <shared_mutex>

#include "connection/connector.h"
#include "connection/decode_thread.h"

namespace connection {

// Belongs to one device. The connection cuts the line when it has done with the device: whatever
// the device library still brings then is dropped.
class DeviceLine : public DeviceEvents {
 public:
  // "answered" is called for each answer on a data channel, on a thread of the device library.
  DeviceLine(FrameIntake& frames, DecodeThread& decode, std::function<void(void* vcon)> answered);

  void Cut();  // waits for calls under way

  void OnDisconnect(int reason) override;
  void OnRecvFrame(const DeviceFrame& frame) override;
  void OnRecvRecFrame(const DeviceFrame& frame) override;
  void OnVconRecv(void* vcon, std::string_view data) override;
  void OnRecvAlarmMsg(const AlarmPicture& piece, size_t total) override;

 private:
  void TakeInformation(std::span<const uint8_t> record);

  FrameIntake& frames_;
  DecodeThread& decode_;
  const std::function<void(void* vcon)> answered_;

  std::shared_mutex mutex_;  // held shared by every call, exclusively to cut
  bool cut_ = false;

  std::mutex alarmMutex_;
  // Guarded by alarmMutex_:
  AlarmPicture alarm_;  // as far as it has arrived
  size_t alarmTotal_ = 0;
};

}  // namespace connection
