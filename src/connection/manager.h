// The device connections of one embed. The page identifies each of them by a handle.
#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "connection/device.h"
#include "connection/environment.h"
#include "connection/events.h"

// Manages the device connections of one embed. Requests to a device are queued, and their results
// are reported as events. Only Call, SendAudioPacket and HangUp wait for the device.
//
// All functions are thread-safe. Event handlers may call them too, except for
// WaitForRunningEventHandler and the destructor.
class ConnectManager2 {
 public:
  explicit ConnectManager2(connection::Events& events, connection::Environment environment = {});
  // Disconnects from all devices. Waits until running event handlers have returned, but doesn't
  // wait for the devices. No event is sent afterwards.
  ~ConnectManager2();

  // --- Connections. A handle is valid from CreateConnector until DestroyConnector. In this time,
  // the connection can be used for one device after another.

  // Returns the handle of a new connection, or 0 if the system can't start another thread.
  long CreateConnector();
  void DestroyConnector(long conn);  // no new event is sent afterwards

  // Connects to a device and logs in. If the connection already has a device, disconnects from it
  // first. "connectString" has the form "address:port", or is a device id. "credentials" has the
  // form "user:password", or is a login token.
  void Connect(const std::string& connectString, const std::string& credentials, long conn);
  void Disconnect(long conn);
  // If the connection is running an event handler, waits until the handler has returned. Call this
  // after Disconnect to be sure that no more pictures or answers of the device arrive. Must not be
  // called by an event handler, or while the connection is being destroyed.
  void WaitForRunningEventHandler(long conn);

  // --- Live video. A connection shows only one video at a time. OpenChannel first closes the
  // current video, so one call is enough to change the channel or the stream.
  void OpenChannel(int stream, int channel, int window, long conn);
  void CloseChannel(long conn);

  // LivePause closes the live video of all connections. LiveResume opens it again.
  void LivePause();
  void LiveResume();

  // --- Recordings on the device. Times are in seconds since 1970.
  void SearchRec(int start, int end, int channel, long conn);
  void StartPlayback(int start, int end, int channel, int window, long conn);
  void StopPlayback(long conn);
  void PausePlayback(long conn);  // the device stops sending frames
  void ResumePlayback(long conn);
  void DownloadStartPlayback(int start, int end, int channel, long conn);
  void DownloadStopPlayback(long conn);

  // --- Decoding, snapshots, and recordings on this machine
  void DecoderPause(long conn);  // freezes the picture, but the device continues to send
  void DecoderResume(long conn);
  // Writes the current picture of a playback, or the next picture of live video, to a PNG file, in
  // full size or as a thumbnail. Returns false if the connection has no device.
  bool CaptureImage(const std::string& path, bool fullSize, long conn);
  // Does the same as CaptureImage in full size, but doesn't send the event that contains
  // kCaptureAccepted.
  bool CaptureCurImage(const std::string& path, long conn);
  // Records live video, a playback or a download to a file on this machine. The format is AVI if
  // the path ends in ".avi", otherwise QuickTime.
  bool StartRecord(const std::string& path, long conn);
  void StopRecord(long conn);
  // Sets where the round image of a fisheye lens lies in the camera's picture, in pixels. If the
  // radius is 0, this circle is detected in the pictures.
  void UpdateCircleCenter(int radius, int x, int y, long conn);

  // --- Device functions. They return 0 if the request was queued, or -1 if the connection has no
  // device.
  int PtzCtrl(int command, int channel, long conn);
  int PtzCtrl2(int command, int channel, int speedOrPreset, int extraParameter, long conn);
  int StopPTZ(int channel, long conn);
  void SendData(std::string_view data, long conn);  // the answer arrives through OnVconData
  int OperateDeviceFile(int operation, int argument, std::string_view name, long conn);
  // Start a voice call, send speech to the device, and end the call. These three functions wait for
  // the device. They return the result of the device library, or -1 if the device isn't connected.
  int Call(int channel, long conn);
  int SendAudioPacket(const base::DeviceFrame& sound, long conn);
  int HangUp(long conn);
  // Requests an alarm's picture, which arrives through OnPullAlarmmsg.
  void PullAlarmmsg(int type, int channel, long ticket, long conn);

  // --- The state that the page has requested. The device may not have reached it yet.
  bool HasDevice(long conn);       // true from Connect until Disconnect
  int GetScreenIndex(long conn);   // the window that shows the connection's video, or -1
  int GetChannel(long conn);       // the requested channel, or -2 if the connection doesn't exist
  bool GetRecordState(long conn);  // whether the page has started a recording to a file
  bool IsVideoRequested(long conn);
  // Returns whether this live video must be opened because a recording needs it. Returns false if
  // the video is already running, or if a download is running, which would be interrupted.
  bool DoesRecordingNeedVideo(int stream, int channel, long conn);
  // Returns the connection whose video was requested for this window, or 0.
  long GetConnectionShownIn(int window);

  // Returns 1 if device_link is used because the first device library couldn't connect, otherwise
  // 0. Returns -1 if the connection doesn't exist.
  int GetStreamNo(long conn);
  bool IsWallMode(long conn);      // whether the device is a fisheye camera on a wall
  int GetNetWorkSpeed(long conn);  // bytes per second, or -1 if the connection doesn't exist

  int GetBitrate(long conn);  // bytes per second, or 0 if the connection doesn't exist
  int GetAllNetWorkSpeed();   // bytes per second of all connections together

 private:
  // Contains a connection and the state that the page has requested for it. The object's address is
  // used as the connection's handle.
  struct struct_keconnect2;
  using SharedWindowIndex = std::shared_ptr<std::atomic<int>>;
  using ConnectionEntry = std::unique_ptr<struct_keconnect2>;

  template <class Function>
  void CallWithConnection(long conn, Function function);
  std::shared_ptr<connection::Device> FindDevice(long conn);
  void AssignWindow(struct_keconnect2& newConnection, int window);

  connection::Events& events_;
  const connection::Environment environment_;

  std::mutex mutex_;
  // Guarded by mutex_:
  std::map<long, ConnectionEntry> connections_;
  // For each window, the SharedWindowIndex of the connection whose video it shows. When the window
  // shows another connection, the previous connection's index is set to -1.
  std::map<int, SharedWindowIndex> windowOwners_;
  // Connections for which an event handler has called DestroyConnector. They can only be deleted
  // after the handler has returned.
  std::vector<ConnectionEntry> destroyedConnections_;
};
