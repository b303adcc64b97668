// The interface between a connection and the libraries that communicate with devices. DED2UManager
// sends requests to a device, and DeviceEvents receives the data that the device sends.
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

// Receives everything that a device sends. The device library calls these functions on its own
// threads, and their arguments are valid only during the call. The functions must not call the
// connector, and only OnRecvRecFrame may block. A call can still be running when the connection has
// already switched to another device.
class DeviceEvents {
 public:
  virtual ~DeviceEvents() = default;
  virtual void OnDisconnect(int reason) = 0;
  // Receives each frame of the live video and its sound. Sound frames can begin with a header,
  // which MakeMediaFrame removes.
  virtual void OnRecvFrame(const DeviceFrame&) = 0;
  virtual void OnRecvRecFrame(const DeviceFrame&) = 0;
  // Receives data from a data channel. "vcon" is the handle that vconCreate has returned, or null
  // if the library doesn't report which channel the data comes from.
  virtual void OnVconRecv(void* vcon, std::string_view data) = 0;
  // Called when the device closes a data channel. Some device libraries don't report this.
  virtual void OnVconClosed(void* vcon) {}
  // Receives a fragment of an alarm picture. "totalSize" is the size of the complete picture in
  // bytes.
  virtual void OnRecvAlarmMsg(const AlarmPicture& fragment, size_t totalSize) = 0;
};

// An adapter to one of the device libraries, called a connector. An int result of 0 means success,
// unless a comment says otherwise. Every function can block while it waits for the device. Only
// Cancel may be called while another function is running.
class DED2UManager {
 public:
  // Closes everything that is still open, so that the device can accept other clients. After the
  // destructor has returned, the library may still be running a function of DeviceEvents.
  virtual ~DED2UManager() = default;

  // Ends the connection. If another function is waiting for the device, it soon fails. Has no
  // effect if the device library can't interrupt its functions. Thread-safe.
  virtual void Cancel() = 0;

  // Connects and logs in with a token. Returns a P2PLoginResult, p2p_link::kUseOtherLibrary if the
  // library device_link should be tried instead, or another value for other errors.
  virtual int connect2(const std::string& id, const std::string& address, uint16_t port,
                       const std::string& token) = 0;
  // Connects without logging in. Returns a negative value if that fails.
  virtual int connect3(const std::string& id, const std::string& address, uint16_t port) = 0;
  // Logs in. Returns a P2PLoginResult, or another value for other errors.
  virtual int loginP2P(const std::string& user, const std::string& password) = 0;

  virtual int openChannel(int channel, int stream, bool open) = 0;
  virtual int ptzCtrl(int channel, int action, bool start, int speedOrPreset,
                      int extraParameter) = 0;

  // Opens a data channel to an application on the device. Returns null if that fails.
  virtual void* vconCreate(const char* application) = 0;
  virtual int vconSend(void* vcon, std::string_view data) = 0;
  virtual void vconDestroy(void* vcon) = 0;

  virtual int call(int channel) = 0;
  virtual int hangup() = 0;
  virtual int talkSend(const DeviceFrame& sound) = 0;
  // Requests the picture of an alarm. The picture arrives through OnRecvAlarmMsg.
  virtual int pullAlarm(int type, int channel, long ticket) = 0;

  // Searches for recordings between "start" and "end" (in seconds since 1970) and calls onRecording
  // for each of them. Some devices search only one day per call, so this returns the "start" for
  // the next call, or "end" if the search is complete. Returns nullopt if the device can't be
  // reached.
  virtual std::optional<int> findFiles(
      int channel, int start, int end,
      const std::function<void(const Recording&)>& onRecording) = 0;

  // Plays the recordings between "start" and "end" (in seconds since 1970). The frames arrive
  // through OnRecvRecFrame. Only one playback can run at a time.
  virtual bool playBackStart(int channel, int start, int end) = 0;
  virtual int playBackPause() = 0;
  virtual int playBackContinue() = 0;
  virtual void playBackStop() = 0;
};

}  // namespace connection
