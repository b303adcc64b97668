// The device connections of one embed, and their video in its windows.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "base/clock.h"
#include "connection/manager.h"
#include "display/delivery.h"
#include "display/render_state.h"

struct LiveVideo {
  int channel = 0;
  int stream = 0;
  int window = 0;
};

// Live video that waits until its window is shown or its connection is recording.
struct WaitingVideo {
  LiveVideo video;
  long conn = 0;
  base::Clock::time_point due = base::Clock::time_point::max();
};

struct RecordedVideo {
  int start = 0;  // seconds since 1970
  int end = 0;
  int channel = 0;
  int window = 0;
};

// What shows something in a window or takes it away is asked of this class, which sees to the window
// too; everything else of the connections themselves. Main thread only.
struct GLES_ConnectorManager {
 public:
  explicit GLES_ConnectorManager(std::unique_ptr<Delivery> delivery);

  // These do nothing, and return false, without a device, the window or a channel from 0 on.
  // OpenVideo also returns false while the window is hidden and the connection isn't recording: the
  // video then waits for TakeDueVideo.
  bool OpenVideo(const LiveVideo& video, long conn);
  bool ChangeStreamVideo(const LiveVideo& video, long conn);
  bool StartPlayback(const RecordedVideo& video, long conn);

  // Returns waiting video that can be opened now: for a moment already, its window has been shown or its
  // connection has been recording. The moment lets a page open the video itself. Any other request for the
  // connection or the window replaces the waiting video.
  std::optional<WaitingVideo> TakeDueVideo();
  void ForgetWaitingVideo(long conn, int window = -1);  // from any thread

  bool TakesVideo(int window) const;

  void CloseVideo(long conn);
  void StopPlayback(int window, long conn);
  void DisconnectVideo(long conn);

  // First of all members: some exported functions take the holder's address for this one's.
  ConnectManager2* const manager;
  const std::unique_ptr<Delivery> delivery;

 private:
  bool CanShow(int channel, long conn);
  bool NeedsVideo(int window, long conn);
  bool IsShownIn(int window, long conn);
  void AwaitVideo(int window, long conn);
  void EmptyWindow(int window);
  WindowInUse FindWindow(int window);

  std::mutex waitingMutex_;
  std::vector<WaitingVideo> waiting_;  // guarded by waitingMutex_
  std::map<long, int> playing_;        // connections last asked for a recording, and its channel

 public:
  ConnectManager2 connections;  // ends before what it reports to
};
