// The events that device connections report to the display.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "media/lens_circle.h"
#include "media/picture.h"

namespace connection {

enum Status {
  NET_STATUS_CONNECTING = 0,  // the connection starts its attempt to reach the device
  NET_STATUS_CONNECTFAIL = 2,
  NET_STATUS_CONNECTED = 3,  // connected and logged in, or a download has started
  // The connection to the device was lost. OnStatus also receives the code of the device library: 5
  // from device_link, or -11 from p2p_link.
  NET_STATUS_DISCONNECTED = 8,
  NET_STATUS_CLOSED = 9,      // the page has disconnected from the device
  NET_STATUS_AUTHOFAIL = 10,  // the device refused the user, the password or the token
  NET_STATUS_TIMEOUT = 11,
  // The connection was closed normally. Only p2p_link can report this. The parameter "code" of
  // OnStatus is then -10.
  NET_STATUS_PEERCLOSED = 12,
  // An attempt to open live video has ended. This status doesn't tell whether it has succeeded.
  NET_STATUS_CHANNELOPEN = 13,
  NET_STATUS_CHANNELCLOSE = 14,  // live video was closed, or a playback has stopped
};

// Special values for the parameter "progress" of OnLoadDownProgressUpdate, which normally contains
// a time.
enum ProgressCode {
  kDownloadDone = 29401,
  kRecordingDeleted = 29402,  // the recorded file was deleted because it was too small
  kCaptureAccepted = 99999,   // a request for a snapshot was accepted
};

struct Picture : media::Picture {
  // True for the first picture after live video was opened or a playback was started.
  bool isFirstOfStream = false;
  // True for the first picture that this device has sent since the page connected to it.
  bool isFirstOfDevice = false;
  // The time of a recorded picture in seconds since 1970, or 0 if the device doesn't send it.
  uint32_t unixSeconds = 0;
  bool wallMode = false;
  media::LensCircle lens;
};

struct Recording {
  uint32_t start = 0;  // seconds since 1970
  uint32_t end = 0;
  uint8_t type = 0;

  bool operator==(const Recording&) const = default;
};

struct AlarmPicture {
  int type = 0;
  int channel = 0;
  long ticket = 0;  // copied from the request for this picture
  std::string source;
  std::string codec;
  int width = 0;
  int height = 0;
  std::vector<uint8_t> data;
};

// Receives the events of the connections. Each connection calls these event handlers on its own
// thread. They may call all functions of ConnectManager2 except for WaitForRunningEventHandler and
// the destructor, which wait until running handlers have returned.
//
// "window" is the window that shows the connection's video, or -1 if there is none.
class Events {
 public:
  virtual void OnPicture(long conn, int window, const Picture& picture) {}
  virtual void OnStatus(long conn, int window, Status status, int code) {}
  // Called for each recording that a search has found. At the end of the search, called once more
  // with an empty recording and "last" set to true.
  virtual void OnSearchRecData(long conn, const Recording& recording, bool last) {}
  // Reports the position of a playback. This is either the time at which the frame was recorded, in
  // "seconds" since 1970, or the frame's time stamp in "ms". The other value is 0.
  virtual void OnPlaybackTimeUpdate(long conn, uint64_t ms, long seconds) {}
  // Reports the progress of a download. "ms" is the frame's time stamp. "progress" is a
  // ProgressCode, or the time at which the frame was recorded in seconds since 1970, or 0 if this
  // time is unknown.
  virtual void OnLoadDownProgressUpdate(long conn, uint64_t ms, long progress) {}
  // Receives the device's answer to ConnectManager2::SendData.
  virtual void OnVconData(long conn, std::string_view data) {}
  // Receives the device's answer to ConnectManager2::OperateDeviceFile.
  virtual void OnVconFileData(long conn, std::string_view data) {}
  // Called when a snapshot was written to its file, or couldn't be written.
  virtual void OnImageCapture(long conn, bool written, const std::string& path) {}
  // Called when a recording to a file has ended. "written" is false if the file couldn't be created
  // or was too small to keep.
  virtual void OnVideoRecord(long conn, bool written, const std::string& path) {}
  // Receives the decoded sound of a connection: one channel with 8000 samples per second.
  virtual void OnAudioData(long conn, std::span<const int16_t> pcm) {}
  virtual void OnPullAlarmmsg(long conn, const AlarmPicture& picture) {}

  // Returns whether OnPicture must be called even while no window shows the connection's video. If
  // this returns false, hidden video is decoded only when necessary, for example for a snapshot.
  virtual bool NeedsPicturesOfHiddenVideo() const { return false; }

 protected:
  ~Events() = default;
};

}  // namespace connection
