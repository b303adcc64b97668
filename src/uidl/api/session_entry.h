// What stands behind a session's number.
#pragma once

#include <array>

#include "uidl.h"
#include "uidl/connect/connecting.h"

namespace uidl {

// Any thread may call.
class SessionEntry {
 public:
  // Reserved for a connect, by itself or by its caller.
  SessionEntry(std::shared_ptr<void> slot, bool belongsToConnect)
      : belongsToConnect_(belongsToConnect), slot_(std::move(slot)) {}
  // One that a client has opened.
  explicit SessionEntry(std::shared_ptr<Link> link) : link_(std::move(link)) {}

  // The session's number; before anything else.
  void SetNumber(int number) { number_ = number; }
  bool belongsToConnect() const { return belongsToConnect_; }

  // Hears when messages of a session take a road, and another one. Only the first one counts.
  using OnRoad = void (*)(int session, int road, int value, void* reserved);
  static void SetOnRoad(OnRoad onRoad);
  // Has it hear of this session.
  void TellOfRoads();

  // False when there is a connect already.
  bool Connect(const std::shared_ptr<Kit>& kit, const Connecting::Options& options,
               Connecting::Done done);
  std::shared_ptr<Connecting> connecting() const;
  void StopConnecting();

  // Null while there is none.
  std::shared_ptr<Link> link() const;

  // Ends the session and tells its callbacks: 1 the kit ends, 2 the session was closed here. False when
  // another call does so: that one frees the number, once they have heard it.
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

  void Apply(uint8_t channel);  // with mutex_ held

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
