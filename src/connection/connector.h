// One device as a connection uses it, whatever library reaches it.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/device_frame.h"
#include "connection/events.h"

namespace connection {

using base::DeviceFrame;
using enum base::FrameType;

// Sound on its way to the device's loudspeaker.
struct TalkPacket {
  std::string data;
  uint64_t ms = 0;
  std::string codec;
  int sampleRate = 0;
  int sampleWidth = 0;
  int channels = 0;
  float compressionRatio = 0;
};

// What a device sends, on the device library's threads and good during the call only. The receiver
// is shared with the library's side: calls that are under way when the connection has gone on to
// another device do no harm.
class DeviceEvents {
 public:
  virtual ~DeviceEvents() = default;
  virtual void OnDisconnect(int reason) = 0;
  virtual void OnRecvFrame(const DeviceFrame&) = 0;
  virtual void OnRecvRecFrame(const DeviceFrame&) = 0;
  // vcon: what vconDestroy takes.
  virtual void OnVconRecv(void* vcon, std::string_view data) = 0;
  virtual void OnVconClosed(void* /*vcon*/) {}  // by the device, where the library tells
  // A piece of a picture that has so many bytes in all.
  virtual void OnRecvAlarmMsg(const AlarmPicture& piece, size_t total) = 0;
};

// Results are 0 for success unless stated. Every operation may wait for the device, and only one is
// under way at a time, apart from Cancel.
class DED2UManager {
 public:
  // Ends what is still open, so that the device has room for others. Events under way may still arrive
  // afterwards.
  virtual ~DED2UManager() = default;

  // For any thread: ends the connection, so that an operation under way soon fails. It may still
  // take its time where the library knows no better.
  virtual void Cancel() = 0;

  // With a token, which logs in as well: 0, 1 time-out, 2 refused, -12 use the other library, or
  // another failure.
  virtual int connect2(const std::string& id, const std::string& address, uint16_t port,
                       const std::string& token) = 0;
  // Without log-in: 0 or above, or a failure.
  virtual int connect3(const std::string& id, const std::string& address, uint16_t port) = 0;
  virtual int loginP2P(const std::string& user, const std::string& password) = 0;

  virtual int openChannel(int channel, int stream, bool open) = 0;
  virtual int ptzCtrl(int channel, int action, bool start, int param1, int param2) = 0;

  // A request over a channel to an application on the device; null if there is none.
  virtual void* vconCreate(const char* application) = 0;
  virtual int vconSend(void* vcon, std::string_view data) = 0;
  virtual void vconDestroy(void* vcon) = 0;

  virtual int call(int channel) = 0;
  virtual int hangup() = 0;
  virtual int talkSend(const TalkPacket& packet) = 0;
  // Asks for an alarm's picture, which comes to OnRecvAlarmMsg.
  virtual int pullAlarm(int type, int channel, long ticket) = 0;

  // Hands over the recordings in the range, or in its first day where devices look at one at a time.
  // Answers where the rest begins, the end when there is none; nothing if the device can't be asked.
  virtual std::optional<int> findFiles(int channel, int start, int end,
                                       const std::function<void(const Recording&)>& found) = 0;

  // One playback at a time; it sends to OnRecvRecFrame.
  virtual bool playBackStart(int channel, int start, int end) = 0;
  virtual int playBackPause() = 0;
  virtual int playBackContinue() = 0;
  virtual void playBackStop() = 0;
};

}  // namespace connection
