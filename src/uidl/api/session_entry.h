// The sessions of the application, which knows each of them by a number.
#pragma once

#include <array>

#include "uidl.h"
#include "uidl/connect/connect_attempt.h"

namespace uidl {

// All that belongs to one session number. Any thread may call these functions.
class SessionEntry {
 public:
  // Reserves the session for a connect attempt. The slot limits the number of sessions that exist
  // at a time. isReservedByConnect is false if the application has called UIDL_Get_SessionID.
  SessionEntry(std::shared_ptr<void> slot, bool isReservedByConnect)
      : isReservedByConnect_(isReservedByConnect), slot_(std::move(slot)) {}
  // Creates the entry for a session that a client has opened to this device.
  explicit SessionEntry(std::shared_ptr<Link> link) : link_(std::move(link)) {}

  // Sets the session's number. Must be called before any other function.
  void SetSessionNumber(int number) { number_ = number; }
  bool isReservedByConnect() const { return isReservedByConnect_; }

  // Called with a session's first route, and again whenever the route changes.
  using RouteCallback = void (*)(int session, int road, int value, void* reserved);
  // Sets the callback for all sessions of the process. Only the first call has an effect.
  static void SetRouteCallback(RouteCallback callback);
  // Starts to report this session's routes to the callback.
  void ReportRouteChanges();

  // Starts to connect. Returns false if this entry has already been used for a connect attempt.
  bool StartConnecting(const std::shared_ptr<Endpoint>& endpoint,
                       const ConnectAttempt::Options& options, ConnectAttempt::ResultCallback done);
  std::shared_ptr<ConnectAttempt> connectAttempt() const;
  void StopConnecting();

  // Returns the connection to the peer. Returns null before StartConnecting and after Close.
  std::shared_ptr<Link> link() const;

  // Closes the session and calls its close callbacks. The reason is 1 when the library shuts down,
  // otherwise 2. Returns false if another call is already closing the session. In that case the
  // other call frees the number.
  bool Close(int reason);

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

  void ApplyCallbacks(uint8_t channel);  // mutex_ must be locked

  int number_ = -1;
  const bool isReservedByConnect_ = false;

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
