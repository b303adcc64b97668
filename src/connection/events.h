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
  NET_STATUS_CONNECTING = 0,  // the connection starts to contact the device
  NET_STATUS_CONNECTFAIL = 2,
  NET_STATUS_CONNECTED = 3,     // connected and logged in, or a download has started
  NET_STATUS_DISCONNECTED = 8,  // the device is lost; the code is 5 or -11
  NET_STATUS_CLOSED = 9,        // a disconnect that the page requested is complete
  NET_STATUS_AUTHOFAIL = 10,    // the device refused the user, the password or the token
  NET_STATUS_TIMEOUT = 11,
  NET_STATUS_PEERCLOSED = 12,   // the connection was closed in an orderly way; the code is 4 or -10
  NET_STATUS_CHANNELOPEN = 13,  // an attempt to open live video has succeeded or failed
  NET_STATUS_CHANNELCLOSE = 14,  // live video was closed, or a playback has stopped
};

// The values of "progress" in OnLoadDownProgressUpdate that aren't times.
enum ProgressCode {
  kDownloadDone = 29401,
  kRecordingDeleted = 29402,  // the recording was too short to keep
  kCaptureAccepted = 99999,
};

struct Picture : media::Picture {
  // True for the first picture after live video was opened or a playback was started.
  bool isFirstOfStream = false;
  // True for the first picture after the connection was connected to the device.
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

// Receives the events of the connections. The display implements this class.
//
// Each connection calls these functions on a thread of its own, in the order in which the events
// happened. The functions may call everything in ConnectManager2 except WaitForCurrentEvent and the
// destructor, because both wait until running event functions have returned. A slow function delays
// only its own connection. The arguments are valid only during the call.
//
// "window" is the window in which the device's video was opened last, or -1 if there is none. It is
// -1 before the first opening, after a new connect, and as soon as another connection has opened
// video in the same window. Therefore late events of a device can't change what the window shows
// now. The code that opens video in a window has to clear the previous picture itself.
class Events {
 public:
  virtual void OnPicture(long /*conn*/, int /*window*/, const Picture&) {}
  virtual void OnStatus(long /*conn*/, int /*window*/, Status, int /*code*/) {}
  // Called once for each recording that was found, and then once with an empty recording and "last"
  // set.
  virtual void OnSearchRecData(long /*conn*/, const Recording&, bool /*last*/) {}
  // Reports the time of the recording that is being played: in seconds since 1970, or as the
  // frame's time stamp in milliseconds if the device doesn't send the recording's time. The other
  // argument is 0.
  virtual void OnPlaybackTimeUpdate(long /*conn*/, uint64_t /*ms*/, long /*seconds*/) {}
  // Reports the progress of a download. "progress" is the recording's time in seconds since 1970 or
  // one of ProgressCode. If it is 0, "ms" is the frame's time stamp.
  virtual void OnLoadDownProgressUpdate(long /*conn*/, uint64_t /*ms*/, long /*progress*/) {}
  // Passes on the device's answer to SendData.
  virtual void OnVconData(long /*conn*/, std::string_view) {}
  // Passes on the device's answer to OperateDeviceFile.
  virtual void OnVconFileData(long /*conn*/, std::string_view) {}
  // Called when a snapshot has been written or has failed.
  virtual void OnImageCapture(long /*conn*/, bool /*written*/, const std::string& /*path*/) {}
  // Called when a recording has ended. "written" is false if there is no file.
  virtual void OnVideoRecord(long /*conn*/, bool /*written*/, const std::string& /*path*/) {}
  // Passes on the decoded sound of a connection: one channel with 8000 samples per second.
  virtual void OnAudioData(long /*conn*/, std::span<const int16_t> /*pcm*/) {}
  virtual void OnPullAlarmmsg(long /*conn*/, const AlarmPicture&) {}

  // Returns whether pictures are needed even if no window shows them. Otherwise, hidden video isn't
  // decoded.
  virtual bool NeedsPicturesWithoutWindow() const { return false; }

 protected:
  ~Events() = default;
};

}  // namespace connection
