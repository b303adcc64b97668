// A connection of the page, which can be connected to one device after another.
#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "connection/decode_thread.h"
#include "connection/device.h"
#include "connection/environment.h"
#include "connection/frame_intake.h"

namespace connection {

// A connection with its frame buffer (FrameIntake) and its decode thread (DecodeThread). Both
// remain when the page connects to another device. The caller makes sure that only one thread at a
// time calls these functions.
class KEConnect {
 public:
  KEConnect(long conn, Events& events, const Environment& environment);
  // Waits until a running event function has returned, but doesn't wait for the device.
  ~KEConnect();

  void Connect(const std::string& connstr, const std::string& verify, SharedWindowIndex window);
  void Disconnect();

  // Returns the device of the newest connect, or null after a disconnect. Requests to this device
  // have no effect after the next connect or disconnect.
  std::shared_ptr<Device> GetDevice();

  // Runs a task with the player, in the order of the requests. "namesDownloadFile" means that the
  // task sets the name of a download's file.
  void PostToPlayer(DecodeThread::Task task, bool namesDownloadFile = false);

  void StopEvents() { decodeThread_.StopEvents(); }
  void WaitForCurrentEvent() { decodeThread_.WaitForCurrentEvent(); }
  int GetBitrate() const { return frames_.GetBytesPerSecond(); }
  bool IsWallMode() const { return decodeThread_.IsWallMode(); }

 private:
  const Environment environment_;

  std::mutex mutex_;
  std::shared_ptr<Device> device_;  // guarded by mutex_

  FrameIntake frames_;
  DecodeThread decodeThread_;
};

}  // namespace connection
