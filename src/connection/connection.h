// A connection between the page and a device. The page can reuse the connection for another device.
#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "connection/decode_thread.h"
#include "connection/device.h"
#include "connection/environment.h"
#include "connection/frame_intake.h"

namespace connection {

// Owns the frame buffer (FrameIntake) and the decode thread (DecodeThread) of a connection. Both
// are kept when the page connects to another device. Only one thread at a time may call the
// functions of this class, except for WaitForRunningEventHandler.
class KEConnect {
 public:
  KEConnect(long conn, Events& events, const Environment& environment);
  // If an event handler is running, waits until it has returned. Doesn't wait for the device.
  ~KEConnect();

  void Connect(const std::string& connectString, const std::string& credentials,
               SharedWindowIndex window);
  void Disconnect();

  // Returns the current device, or null if the connection has none. After the next call of Connect
  // or Disconnect, the returned device ignores all requests.
  std::shared_ptr<Device> GetDevice();

  // Runs a task on the decode thread, after all earlier requests that change the video. If the task
  // sends an event, the page can receive it after a disconnect; see DecodeThread::PostTask. If
  // "startsPendingDownload" is true, a download that is waiting for its file name starts after the
  // task.
  void PostToPlayer(DecodeThread::Task task, bool startsPendingDownload = false);

  void StopSendingEvents() { decodeThread_.StopSendingEvents(); }
  void WaitForRunningEventHandler() { decodeThread_.WaitForRunningEventHandler(); }
  int GetBitrate() const { return frames_.GetBytesPerSecond(); }  // in bytes per second
  bool IsWallMode() const { return decodeThread_.IsWallMode(); }
  StreamMode GetRunningVideo() const { return decodeThread_.GetRunningVideo(); }
  void OnDownloadRequested() { decodeThread_.OnDownloadRequested(); }

 private:
  const Environment environment_;

  std::mutex mutex_;
  std::shared_ptr<Device> device_;  // guarded by mutex_

  FrameIntake frames_;
  DecodeThread decodeThread_;
};

}  // namespace connection
