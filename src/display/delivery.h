// The way of the connections' news to the windows and to the page.
#pragma once

#include <mutex>
#include <vector>

#include "connection/events.h"
#include "display_api.h"

// Brings pictures and what becomes of a connection to its window. Who tells the page derives from it,
// takes what else there is of connection::Events, and calls the base's function in those that he
// overrides of the two here. All calls come on the connections' own threads.
class Delivery : public connection::Events {
 public:
  virtual ~Delivery() = default;

  // The windows, which may begin after the connections and end before them. The newest ones that
  // live have the video.
  void AddRenderState(GLES_STRUCT* state);
  GLES_STRUCT* RenderState() const;  // null for none

  void OnPicture(long conn, int window, const connection::Picture& picture) override;
  void OnStatus(long conn, int window, connection::Status status, int code) override;

  virtual void OnConnected(long /*conn*/) {}
  virtual void OnDisconnected(long /*conn*/, int /*error*/) {}
  // The first one since the page has asked for video. Whatever is drawn after this call has it.
  virtual void OnFirstFrame(long /*conn*/, const connection::Picture&) {}
  // A camera has told how its fisheye lens is mounted.
  virtual void OnFisheyeNotify(long /*conn*/, int /*installMode*/) {}

 protected:
  // As the page and applications know it.
  long Handle() const { return reinterpret_cast<long>(holder_); }

 private:
  friend GLES_ConnectorManager;

  bool Has(GLES_STRUCT* state) const;

  GLES_ConnectorManager* holder_ = nullptr;

  mutable std::mutex mutex_;
  std::vector<GLES_STRUCT*> renderStates_;  // guarded by mutex_
};
