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

// Manages the device connections of one embed. All functions may be called from any thread, also
// from inside an event function, and need no lock or queue of the caller.
//
// Only Call, SendAudioPacket and HangUp wait for the device. All other functions queue a request.
// Each connection carries out its requests in order and reports the results as events. An unknown
// handle has no effect.
class ConnectManager2 {
 public:
  explicit ConnectManager2(connection::Events& events, connection::Environment environment = {});
  // Disconnects from all devices, which are then closed in the background. Waits until running
  // event functions have returned. No event is sent afterwards.
  ~ConnectManager2();

  // --- Connections. A handle is valid from CreateConnector until DestroyConnector. It can be
  // connected to one device after another.

  // Returns the handle of a new connection, or 0 if the system can't start another thread.
  long CreateConnector();
  void DestroyConnector(long conn);  // no new event is sent afterwards

  // Connects to a device and logs in. connstr: "address:port" or a device id. verify:
  // "user:password" or a token. If the connection still has a device, it is disconnected first.
  void Connect(const std::string& connstr, const std::string& verify, long conn);
  void Disconnect(long conn);
  // Waits until the connection's running event function has returned. When this is called after
  // Disconnect, nothing that the device has sent is reported afterwards, except a moment of sound.
  // The events that report the end of the connection, of a recording and of snapshots can still
  // follow. Must not be called from inside an event function, or while the connection is being
  // destroyed.
  void WaitForCurrentEvent(long conn);

  // --- Live video. A connection shows only one channel at a time. OpenChannel closes what the
  // connection is showing, so one call is enough to change the channel or the stream.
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
  // Writes the next picture to a PNG file, in full size or as a thumbnail. Returns false if the
  // connection has no device.
  bool CaptureImage(const std::string& path, bool fullSize, long conn);
  // Saves the next picture in full size. Unlike CaptureImage, doesn't report that the request was
  // accepted.
  bool CaptureCurImage(const std::string& path, long conn);
  // Records live video or a download to a file. The format is AVI if the path ends in ".avi",
  // otherwise QuickTime.
  bool StartRecord(const std::string& path, long conn);
  void StopRecord(long conn);
  // Sets the lens circle that the user has chosen, in pixels of the picture. If the radius is 0,
  // the circle of a fisheye camera is detected in the pictures.
  void UpdateCircleCenter(int radius, int x, int y, long conn);

  // --- Device functions. They return 0 if the request was queued, or -1 if the connection has no
  // device.
  int PtzCtrl(int command, int channel, long conn);
  int PtzCtrl2(int command, int channel, int param1, int param2, long conn);
  int StopPTZ(int channel, long conn);
  void SendData(std::string_view data, long conn);  // the answer arrives through OnVconData
  int OperateDeviceFile(int operation, int argument, std::string_view name, long conn);
  // These three functions send speech to the device. SendAudioPacket works between Call and HangUp.
  // They wait for the device and return the result of its library.
  int Call(int channel, long conn);
  int SendAudioPacket(const connection::TalkPacket& packet, long conn);
  int HangUp(long conn);
  // Requests an alarm's picture, which arrives through OnPullAlarmmsg.
  void PullAlarmmsg(int type, int channel, long ticket, long conn);

  // --- The state that the newest requests ask for, even if they haven't been carried out yet
  bool HasDevice(long conn);       // true from Connect until Disconnect
  int GetScreenIndex(long conn);   // the window that shows the connection, or -1
  int GetChannel(long conn);       // the requested channel, or -2 if there is no connection
  bool GetRecordState(long conn);  // whether a recording was requested
  bool IsVideoRequested(long conn);
  // Returns the connection whose video was requested for this window, or 0.
  long GetConnectionShownIn(int window);

  // Returns 1 if device_link was needed after another device library had failed, otherwise 0.
  // Returns -1 if the connection doesn't exist.
  int GetStreamNo(long conn);
  bool IsWallMode(long conn);      // whether the camera is mounted on a wall
  int GetNetWorkSpeed(long conn);  // bytes per second, or -1 if the connection doesn't exist

  int GetBitrate(long conn);  // bytes per second, or 0 if the connection doesn't exist
  int GetAllNetWorkSpeed();   // bytes per second of all connections together

 private:
  struct struct_keconnect2;  // a connection with its state; its address is the handle
  using SharedWindowIndex = std::shared_ptr<std::atomic<int>>;
  using ConnectionRecord = std::unique_ptr<struct_keconnect2>;

  template <class Request>
  void RunOnConnection(long conn, Request request);
  std::shared_ptr<connection::Device> FindDevice(long conn);
  void AssignWindow(struct_keconnect2& record, int window);

  connection::Events& events_;
  const connection::Environment environment_;

  std::mutex mutex_;
  // Guarded by mutex_:
  std::map<long, ConnectionRecord> connections_;
  // For each window, the index object of the connection that it shows. The object is set to -1 when
  // another connection uses the window.
  std::map<int, SharedWindowIndex> windowOwners_;
  // Connections that were destroyed inside an event function, which has to return first.
  std::vector<ConnectionRecord> destroyedConnections_;
};
