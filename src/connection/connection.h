// One connection: to one device after the other, showing one thing at a time.
#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "connection/decode_thread.h"
#include "connection/device.h"
#include "connection/environment.h"
#include "connection/frame_intake.h"

namespace connection {

// It stays while its devices change: the way of their frames (FrameIntake), and the thread that uses
// them and makes all reports (DecodeThread). Whoever calls it sees to it that only one does so at a
// time.
class KEConnect {
 public:
  KEConnect(long conn, Events& events, const Environment& environment);
  // Waits for an event under way, but for no device.
  ~KEConnect();

  void Connect(const std::string& connstr, const std::string& verify, Window window);
  void Disconnect();

  // The device that it is or will be connected to; null for none. Good for requests until the next
  // connect or disconnect.
  std::shared_ptr<Device> GetDevice();

  // Does something with the player, in the order of the requests.
  void Do(DecodeThread::Task task, bool namesFile = false);

  void Silence() { decode_.Silence(); }
  void WaitForNews() { decode_.WaitForNews(); }
  int GetBitrate() const { return frames_.BytesPerSecond(); }
  bool IsWallMode() const { return decode_.IsWallMode(); }

 private:
  const Environment environment_;

  std::mutex mutex_;
  std::shared_ptr<Device> device_;  // guarded by mutex_

  FrameIntake frames_;
  DecodeThread decode_;
};

}  // namespace connection
