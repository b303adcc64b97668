// Sends the events of connections and device searches to the page.
#pragma once

#include <string>

#include "display/delivery.h"

class DemoInstance;
struct LanSearchInfo2;

// Reports the events of one embed's connections to the page.
class PageEvents : public Delivery {
 public:
  explicit PageEvents(DemoInstance& plugin) : plugin_(plugin) {}

  void OnConnected(long conn) override;
  void OnDisconnected(long conn, int error) override;
  void OnFirstFrame(long conn, const connection::Picture& picture) override;
  void OnSearchRecData(long conn, const connection::Recording& found, bool last) override;
  void OnPlaybackTimeUpdate(long conn, uint64_t ms, long seconds) override;
  void OnLoadDownProgressUpdate(long conn, uint64_t ms, long progress) override;
  void OnVconData(long conn, std::string_view data) override;
  void OnAudioData(long conn, std::span<const int16_t> pcm) override;
  void OnFisheyeNotify(long conn, int installMode) override;

 private:
  int GetWindow(long conn) const;  // the window that the page has chosen for the connection

  DemoInstance& plugin_;
};

std::string MakeDeviceFoundEvent(const LanSearchInfo2& device);

// The device library calls CkeckDeviceOnline with the result of an online check: whether a device
// can be reached, and how many channels it has. Only one embed of the process receives the results:
// the first one that has requested a check.
void CkeckDeviceOnline(char* uid, unsigned status, unsigned channels, int);
void SetOnlineCheckReceiver(DemoInstance* instance);
void RemoveOnlineCheckReceiver(DemoInstance* instance);
