// What device connections report to the display.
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
  NET_STATUS_CONNECTING = 0,  // the device is about to be contacted
  NET_STATUS_CONNECTFAIL = 2,
  NET_STATUS_CONNECTED = 3,     // connected and logged in; also: a download has started
  NET_STATUS_DISCONNECTED = 8,  // the device is lost; the code says how: 5 or -11
  NET_STATUS_CLOSED = 9,        // a requested disconnect is done
  NET_STATUS_AUTHOFAIL = 10,    // user, password or token refused
  NET_STATUS_TIMEOUT = 11,
  NET_STATUS_PEERCLOSED = 12,    // closed in an orderly way; the code is 4 or -10
  NET_STATUS_CHANNELOPEN = 13,   // an attempt to open the live channel is over, whatever came of it
  NET_STATUS_CHANNELCLOSE = 14,  // likewise to close it; also: a playback has stopped
};

// What OnLoadDownProgressUpdate tells where it isn't a time.
enum Progress {
  kDownloadDone = 29401,
  kRecordingDeleted = 29402,  // it was too short to keep
  kCaptureAccepted = 99999,
};

struct Picture : media::Picture {
  bool first = false;          // since the channel was opened or the playback started
  bool firstOfDevice = false;  // since the connect
  uint32_t second = 0;         // of a recording, since 1970; 0 if the device doesn't tell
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
  long ticket = 0;  // as in the request for it
  std::string source;
  std::string codec;
  int width = 0;
  int height = 0;
  std::vector<uint8_t> data;
};

// The display's side. All calls of one connection come on one thread of its own, in the order in
// which things happened. Every operation of the manager is allowed inside them, except WaitForNews
// and its destruction, which wait for the calls under way. A slow call holds up its connection and no
// other. Data is good during the call only.
//
// "window" is the one in which the device's video was opened last. It is -1 while there is none:
// before the first opening, after a new connect, and once anything else has been opened in that
// window. So late news of a device can't touch what the window shows now; whoever opens video in a
// window clears the picture that is there.
class Events {
 public:
  virtual void OnPicture(long /*conn*/, int /*window*/, const Picture&) {}
  virtual void OnStatus(long /*conn*/, int /*window*/, Status, int /*code*/) {}
  // One call for each recording found, then one with an empty recording and last set.
  virtual void OnSearchRecData(long /*conn*/, const Recording&, bool /*last*/) {}
  // The recording's time comes in seconds since 1970 or, from devices that don't tell it, as the
  // frame's time in milliseconds; the other value is 0.
  virtual void OnPlaybackTimeUpdate(long /*conn*/, uint64_t /*ms*/, long /*seconds*/) {}
  // progress: seconds since 1970, or one of Progress; 0: take the milliseconds.
  virtual void OnLoadDownProgressUpdate(long /*conn*/, uint64_t /*ms*/, long /*progress*/) {}
  // The device's answer to SendData.
  virtual void OnVconData(long /*conn*/, std::string_view) {}
  // The device's answer to OperateDeviceFile.
  virtual void OnVconFileData(long /*conn*/, std::string_view) {}
  // A captured picture has been written, or a recording has ended.
  virtual void OnImageCapture(long /*conn*/, bool /*written*/, const std::string& /*path*/) {}
  virtual void OnVideoRecord(long /*conn*/, bool /*written*/, const std::string& /*path*/) {}
  // One channel, 8000 samples a second.
  virtual void OnAudioData(long /*conn*/, std::span<const int16_t> /*pcm*/) {}
  virtual void OnPullAlarmmsg(long /*conn*/, const AlarmPicture&) {}

  // Whether somebody takes pictures that no window shows. Without, they aren't decoded.
  virtual bool TakesUnseenPictures() const { return false; }

 protected:
  ~Events() = default;
};

}  // namespace connection
