// Owns the device connections of one embed and shows their video in the embed's windows.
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

// A request for live video in a hidden window. The video is opened later, when the window becomes
// visible or the connection starts to record.
struct WaitingVideo {
  LiveVideo video;
  long conn = 0;
  // When to open the video. max() until the window becomes visible or the connection starts to
  // record.
  base::Clock::time_point openTime = base::Clock::time_point::max();
};

struct RecordedVideo {
  int start = 0;  // seconds since 1970
  int end = 0;
  int channel = 0;
  int window = 0;
};

// Handles all requests that change what a window shows. Send all other requests directly to
// `connections`. Unless a comment says otherwise, only the main thread may call these functions.
struct GLES_ConnectorManager {
 public:
  explicit GLES_ConnectorManager(std::unique_ptr<Delivery> delivery);

  // These three functions show video in a window. They return false if the video can't be opened.
  //
  // If the window is hidden and no recording needs the video, OpenVideo returns false and postpones
  // the request; see GetNextVideoToOpen.
  bool OpenVideo(const LiveVideo& video, long conn);
  bool ChangeStream(const LiveVideo& video, long conn);
  bool StartPlayback(const RecordedVideo& video, long conn);

  // Removes and returns a postponed request whose video must be opened now, or returns nullopt.
  // Video is opened 200 ms after its window has become visible or its connection has started to
  // record. The delay gives the page time to open video itself.
  std::optional<WaitingVideo> GetNextVideoToOpen();
  // Discards all postponed requests that are for this connection or for this window. Can be called
  // from any thread.
  void CancelWaitingVideo(long conn, int window = -1);

  // Returns true if the page may open video in this window; see GLES_STRUCT::CanOpenVideoIn.
  bool CanOpenVideoIn(int window) const;

  void CloseVideo(long conn);
  void StopPlayback(int window, long conn);
  void DisconnectVideo(long conn);

  // This must remain the first member. Applications pass the address of a GLES_ConnectorManager to
  // exported functions such as GLES_V2_PtzCtrl, which read this pointer at that address.
  ConnectManager2* const manager;
  const std::unique_ptr<Delivery> delivery;

 private:
  bool CanOpenChannel(int channel, long conn);
  bool IsVideoNeeded(const LiveVideo& video, long conn);
  bool IsConnectionShownIn(int window, long conn);
  void PrepareWindowForVideo(int window, long conn);
  void ClearWindow(int window);
  EditableWindow FindWindow(int window);

  std::mutex waitingMutex_;
  std::vector<WaitingVideo> waitingVideos_;  // guarded by waitingMutex_
  // The channel of the last recording that each connection has played. An entry is removed when its
  // connection opens live video.
  std::map<long, int> playedChannels_;

 public:
  ConnectManager2 connections;  // the last member, because it must be destroyed before `delivery`
};
