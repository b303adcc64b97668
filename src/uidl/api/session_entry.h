// A session of the application. The application refers to it by a number.
#pragma once

#include <array>

#include "uidl.h"
#include "uidl/connect/connect_attempt.h"

namespace uidl {

// Everything that belongs to one session number: the connection attempt, the link to the peer, and
// the application's callbacks. All functions are thread-safe.
class SessionEntry {
 public:
  // Creates an entry for a session that will connect to a device. The number of open sessions is
  // limited, and sessionSlot reserves one of them.
  SessionEntry(std::shared_ptr<void> sessionSlot, bool isReservedByLibrary)
      : isReservedByLibrary_(isReservedByLibrary), slot_(std::move(sessionSlot)) {}
  // Creates an entry for a session that a client has opened with this device.
  explicit SessionEntry(std::shared_ptr<Link> link) : link_(std::move(link)) {}

  // Sets the session's number. Must be called before any other function.
  void SetSessionNumber(int number) { number_ = number; }
  bool isReservedByLibrary() const { return isReservedByLibrary_; }

  // Called when a session gets its first route to the peer, and whenever the route changes.
  using RouteCallback = void (*)(int session, int route, int value, void* reserved);
  // Sets the callback for all sessions of the process. It can be set only once: later calls are
  // ignored.
  static void SetRouteCallback(RouteCallback callback);
  // Calls the route callback with the current route of this session, and from now on whenever the
  // route changes.
  void ReportRouteChanges();

  // Starts to connect. Returns false if this session number was already used to connect.
  bool StartConnecting(const std::shared_ptr<Endpoint>& endpoint,
                       const ConnectAttempt::Options& options,
                       ConnectAttempt::ResultCallback onResult);
  std::shared_ptr<ConnectAttempt> connectAttempt() const;
  void StopConnecting();

  // Returns the link to the peer, or null before StartConnecting and after the session is closed.
  std::shared_ptr<Link> link() const;

  // Closes the session and passes "reason" to its close callbacks: 1 if the library shuts down,
  // otherwise 2. Returns false if the session was already closed. Only the caller that gets true
  // may free the session's number.
  bool CloseSessionIfOpen(int reason);

  int TurnOffChannel(uint8_t channel);
  void SetReceiveCallback(uint8_t channel, UIDL_ReceiveCb callback);
  void SetIdleCallback(uint8_t channel, UIDL_IdleCb callback);
  void SetCloseCallback(uint8_t channel, UIDL_CloseCb callback);

 private:
  struct Callbacks {
    UIDL_ReceiveCb receive = nullptr;
    UIDL_IdleCb idle = nullptr;
    UIDL_CloseCb close = nullptr;
  };

  void SetLinkSink(uint8_t channel);  // mutex_ must be locked

  int number_ = -1;
  const bool isReservedByLibrary_ = false;

  mutable std::mutex mutex_;
  // Guarded by mutex_:
  std::shared_ptr<void> slot_;
  std::shared_ptr<ConnectAttempt> connectAttempt_;
  std::shared_ptr<Link> link_;
  bool isConnectStopped_ = false;
  bool isClosed_ = false;
  std::array<Callbacks, Link::kChannelCount> callbacks_;
};

}  // namespace uidl
