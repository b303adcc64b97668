// The device connections of one embed, each behind the handle that the page knows.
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

// Every operation may be called from any thread, also from inside an event, and none of them waits
// for a device: a request is handed to its connection, which carries its requests out in the order
// in which they were made. The caller needs no queue and no lock of its own. Outcomes come as
// events. A handle that isn't one of this manager's does nothing.
class ConnectManager2 {
 public:
  explicit ConnectManager2(connection::Events& events, connection::Environment environment = {});
  // Leaves every device, which then closes in the background. Waits for events under way, and no
  // other comes afterwards.
  ~ConnectManager2();

  // --- Connections. A handle is good from its creation to its destruction and can be connected to
  // one device after the other.
  long CreateConnector();            // 0 when the system has no thread left for it
  void DestroyConnector(long conn);  // its events end at once

  // connstr: "address:port" or a device id. verify: "user:password" or a token. A connection that
  // is still open is closed first.
  void Connect(const std::string& connstr, const std::string& verify, long conn);
  void Disconnect(long conn);
  // After a disconnect: once it has returned, nothing more is told that the device has sent, except a
  // moment of sound. That it is closed, and what became of a recording and of captures, comes later.
  // It waits for an event under way, so not from inside one, nor while the connection is destroyed.
  void WaitForNews(long conn);

  // --- Live video: one channel at a time. What the connection shows already is closed first, so
  // changing the stream or the channel is one call.
  void OpenChannel(int stream, int channel, int window, long conn);
  void CloseChannel(long conn);

  // Closes the live video of every connection, and opens again what was closed.
  void LivePause();
  void LiveResume();

  // --- Recordings on the device, times in seconds since 1970.
  void SearchRec(int start, int end, int channel, long conn);
  void StartPlayback(int start, int end, int channel, int window, long conn);
  void StopPlayback(long conn);
  void PausePlayback(long conn);  // the device stops sending
  void ResumePlayback(long conn);
  void DownloadStartPlayback(int start, int end, int channel, long conn);
  void DownloadStopPlayback(long conn);

  // --- What is done with the frames on this side.
  void DecoderPause(long conn);  // the picture stands still, the device goes on sending
  void DecoderResume(long conn);
  // The next picture as a PNG file, in full size or as a thumbnail. False without a device.
  bool CaptureImage(const std::string& path, bool fullSize, long conn);
  bool CaptureCurImage(const std::string& path, long conn);  // in full size, without a report
  // Writes the live video, or what is being downloaded, to a file: AVI for "avi", else QuickTime.
  bool StartRecord(const std::string& path, long conn);
  void StopRecord(long conn);
  // The lens circle that the user has set, in pixels of the picture. Radius 0: where the pictures of
  // a camera with such a lens show it.
  void UpdateCircleCenter(int radius, int x, int y, long conn);

  // --- Device functions. Results are 0 when the request is taken and -1 without a connection.
  int PtzCtrl(int command, int channel, long conn);
  int PtzCtrl2(int command, int channel, int param1, int param2, long conn);
  int StopPTZ(int channel, long conn);
  void SendData(std::string_view data, long conn);  // answered by OnVconData
  int OperateDeviceFile(int operation, int argument, std::string_view name, long conn);
  // Speech to the device, between a call and its end. These three wait for the device, and the
  // result is its own.
  int Call(int channel, long conn);
  int SendAudioPacket(const connection::TalkPacket& packet, long conn);
  int HangUp(long conn);
  void PullAlarmmsg(int type, int channel, long ticket, long conn);  // answered by OnPullAlarmmsg

  // --- What the newest request asks for, whether it has been carried out or not.
  bool HasDevice(long conn);       // between a connect and its disconnect
  int GetScreenIndex(long conn);   // the connection's window; -1 for none
  int GetChannel(long conn);       // -2 without a connection
  bool GetRecordState(long conn);  // whether a recording is wanted
  bool IsShowing(long conn);       // whether video is wanted
  long GetShownIn(int window);     // the connection whose video is wanted there; 0 for none

  int GetStreamNo(long conn);      // 1 if the other device library was needed, else 0; -1: none
  bool IsWallMode(long conn);      // the lens's mount
  int GetNetWorkSpeed(long conn);  // as GetBitrate, but -1 without a connection

  int GetBitrate(long conn);  // bytes a second; 0 without a connection
  int GetAllNetWorkSpeed();   // the same, of all connections

 private:
  struct struct_keconnect2;  // a connection's record: its address is the handle
  using Window = std::shared_ptr<std::atomic<int>>;
  using Record = std::unique_ptr<struct_keconnect2>;

  template <class Request>
  void Ask(long conn, Request request);
  std::shared_ptr<connection::Device> FindDevice(long conn);
  void BindWindow(struct_keconnect2& record, int window);

  connection::Events& events_;
  const connection::Environment environment_;

  std::mutex mutex_;
  // Guarded by mutex_:
  std::map<long, Record> records_;
  std::map<int, Window> windows_;  // the device shown in each
  std::vector<Record> ended_;      // inside an event, which has to return first
};
