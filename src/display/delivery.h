// Passes pictures and events from the device connections to the windows and to the page.
#pragma once

#include <mutex>
#include <vector>

#include "connection/events.h"
#include "display_api.h"

// Shows the pictures and the status of each connection in the connection's window. Derived classes
// report events to the page or to an application. The connections call all event functions on their
// own threads.
class Delivery : public connection::Events {
 public:
  virtual ~Delivery() = default;

  // From now on, shows the video in the windows of this render state. If this render state is
  // destroyed, the video returns to the windows of the render state that was added before.
  void AddRenderState(GLES_STRUCT* state);
  // Returns the render state that shows the video, or null if there is none.
  GLES_STRUCT* CurrentRenderState() const;

  // A derived class that overrides one of these functions must also call the overridden function.
  void OnPicture(long conn, int window, const connection::Picture& picture) override;
  void OnStatus(long conn, int window, connection::Status status, int code) override;

  virtual void OnConnected(long conn) {}
  virtual void OnDisconnected(long conn, int error) {}
  // Called for the first picture after live video was opened or a playback was started. The picture
  // has already been queued for its window.
  virtual void OnFirstFrame(long conn, const connection::Picture& picture) {}
  // Called when an application has reported how a fisheye camera is mounted. Applications report
  // this with the exported functions GLES_OnFishEyeParameter and ::OnFisheyeNotify.
  virtual void OnFisheyeNotify(long conn, int installMode) {}

 protected:
  // Returns the handle by which the page and applications know the GLES_ConnectorManager.
  long ManagerHandle() const { return reinterpret_cast<long>(manager_); }

 private:
  friend GLES_ConnectorManager;

  // Returns whether the render state still exists and gets its video from this Delivery.
  bool DeliversVideoTo(GLES_STRUCT* state) const;

  GLES_ConnectorManager* manager_ = nullptr;

  mutable std::mutex mutex_;
  std::vector<GLES_STRUCT*> renderStates_;  // guarded by mutex_
};
