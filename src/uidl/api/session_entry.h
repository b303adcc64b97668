// The sessions of the application, which knows each of them by a number.
#pragma once

#include <array>

#include "uidl.h"
#include "uidl/connect/connecting.h"

namespace uidl {

// All that belongs to one session number. Any thread may call these functions.
class SessionEntry {
 public:
  // Reserves the session for a connect attempt. The slot limits the number of sessions that exist
  // at a time. isReservedByConnect is false if the application has called UIDL_Get_SessionID.
  SessionEntry(std::shared_ptr<void> slot, bool belongsToConnect)
      : belongsToConnect_(belongsToConnect), slot_(std::move(slot)) {}
  // Creates the entry for a session that a client has opened to this device.
  explicit SessionEntry(std::shared_ptr<Link> link) : link_(std::move(link)) {}

  // Sets the session's number. Must be called before any other function.
  void SetNumber(int number) { number_ = number; }
  bool belongsToConnect() const { return belongsToConnect_; }

  // Called with a session's first route, and again whenever the route changes.
  using OnRoad = void (*)(int session, int road, int value, void* reserved);
  // Sets the callback for all sessions of the process. Only the first call has an effect.
  static void SetOnRoad(OnRoad onRoad);
  // Starts to report this session's routes to the callback.
  void TellOfRoads();

  // Starts to connect. Returns false if this entry has already been used for a connect attempt.
  bool Connect(const std::shared_ptr<Kit>& kit, const Connecting::Options& options,
               Connecting::Done done);
  std::shared_ptr<Connecting> connecting() const;
  void StopConnecting();

  // Returns the connection to the peer. Returns null before StartConnecting and after Close.
  std::shared_ptr<Link> link() const;

  // Closes the session and calls its close callbacks. The reason is 1 when the library shuts down,
  // otherwise 2. Returns false if another call is already closing the session. In that case the
  // other call frees the number.
  bool Close(int reason);

  int TurnOff(uint8_t channel);
  void SetReceive(uint8_t channel, UIDL_ReceiveCb callback);
  void SetIdle(uint8_t channel, UIDL_IdleCb callback);
  void SetClose(uint8_t channel, UIDL_CloseCb callback);

 private:
  struct Callbacks {
    UIDL_ReceiveCb receive = nullptr;
    UIDL_IdleCb idle = nullptr;
    UIDL_CloseCb close = nullptr;
  };

  void Apply(uint8_t channel);  // mutex_ must be locked

  int number_ = -1;
  const bool belongsToConnect_ = false;

  mutable std::mutex mutex_;
  // Guarded by mutex_:
  std::shared_ptr<void> slot_;
  std::shared_ptr<Connecting> connecting_;
  std::shared_ptr<Link> link_;
  bool isStopped_ = false;
  bool isClosed_ = false;
  std::array<Callbacks, Link::kChannels> callbacks_;
};

}  // namespace uidl
