// What all sessions, connects and searches share: one socket, and one thread that reads it and
// keeps time.
#pragma once

#include <array>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "base/clock.h"
#include "base/settings.h"
#include "uidl/known_devices.h"
#include "uidl/own_addresses.h"
#include "uidl/wire/datagram_socket.h"
#include "uidl/wire/message.h"

namespace uidl {

using base::Clock;
using base::milliseconds;

// For debugging: with a file "notimeout" in the working directory, silence ends nothing.
bool KeepsSilentDevices();
void LookForNoTimeout();

// Every call that waits for something that the kit does asks this first. False in callbacks, since
// they come from a kit's thread: nothing arrives before they return.
bool MayWait();

// Tells whoever looks after a device that a limit has cost somebody something: once a second at most.
void LogLimit(const sockaddr_in& whom, const char* what);

// Carries messages beside the kit's own socket: another port, or a connection to a relay.
class Carrier {
 public:
  virtual ~Carrier() = default;
  // Any thread may call.
  virtual bool Send(const Message& message, const sockaddr_in& to) = 0;
};

// Where a message comes from, and answers go to.
struct Peer {
  std::shared_ptr<Carrier> carrier;  // null: the kit's socket
  sockaddr_in address;
};

// Whoever takes messages and has things to do at certain times. All calls come from the kit's
// thread, with no lock held: they may do everything but wait.
class Member {
 public:
  virtual ~Member() = default;
  // Quick, and the same for the same message.
  virtual bool Takes(const Message& message) const = 0;
  virtual void OnMessage(const Message& message, const Peer& from) = 0;
  // Does what is due and says when there will be more. It isn't called before then, unless it is woken.
  virtual Clock::time_point OnTime(Clock::time_point now) = 0;
  // Whether it is a client's open session with the device.
  virtual bool Reaches(const std::string&) const { return false; }
  // The kit has another port. Comes from whoever wanted that.
  virtual void OnNewSocket() {}
};

struct KitOptions {
  uint16_t port = 0;  // 0: any
  int sessions = 128;
  // "255.255.255.255" stands for everybody on each network around.
  std::string broadcast = base::settings().lanBroadcast;
  uint16_t searchPort = base::settings().uidlSearchPort;
  // Hosts that know which servers know a device. Over TCP each is asked on a port of its own.
  std::vector<std::string> masters = base::settings().uidlMasters;
  uint16_t masterPort = base::settings().uidlMasterPort;
  std::vector<uint16_t> masterTcpPorts = base::settings().uidlTcpPorts;
  std::vector<std::string> defaultMasters = base::settings().uidlDefaultMasters;
  // Whoever answers there shows that there is a network.
  std::vector<std::string> networkHosts = base::settings().uidlNetworkHosts;
  uint16_t networkPort = 80;

  bool operator==(const KitOptions&) const = default;
};

// Any thread may call.
class Kit {
 public:
  using Options = KitOptions;

  // Runs for as long as somebody holds it. Null when there is no socket or thread to be had.
  static std::shared_ptr<Kit> Start(Options options);
  // The process's own. The options count when it doesn't run yet.
  static std::shared_ptr<Kit> Get(const Options& options = {});

  const Options& options() const { return options_; }
  // Asked beside the usual masters, from now on.
  void SetCustomMasters(std::vector<std::string> hosts);
  std::vector<std::string> customMasters() const;
  uint16_t port() const { return socket_.port(); }
  OwnAddresses& outside() { return outside_; }
  KnownDevices& knownDevices() { return knownDevices_; }
  // As the masters have it: this application may do less.
  void SetLite(bool isLite) { isLite_ = isLite; }
  bool isLite() const { return isLite_; }
  // This machine's, with the kit's port; four at most.
  std::vector<sockaddr_in> LocalAddresses() const;

  // Another port, for a new network. False when there is none to be had.
  bool Reopen(uint16_t port);

  // Messages that name the session go to the member alone, if it takes them; others to all members
  // that take them.
  void Join(const std::shared_ptr<Member>& member);
  void Join(const std::shared_ptr<Member>& member, Role role, const RandomId& session);
  // Once it has returned, the member isn't called any more. Only a call that comes from the member
  // itself goes on.
  void Leave(const Member& member);
  // Whether a member reaches the device.
  bool Reaches(const std::string& uid) const;
  // Has the member's OnTime called then, if not before.
  void WakeAt(const Member& member, Clock::time_point time);

  bool Send(const Message& message, const sockaddr_in& to) {
    return socket_.Send(message.Scrambled(), to);
  }
  // The number of those that went out.
  size_t Send(std::span<const Message> messages, const Peer& to);
  bool Send(const Message& message, const Peer& to) {
    return to.carrier ? to.carrier->Send(message, to.address) : Send(message, to.address);
  }
  // Also hears what clients send to everybody. False when the port isn't to be had.
  bool ListenForSearches();
  // Whether a question from there is answered that belongs to no session: 50 a second are, since the
  // sender may be forged. Searches for a session count apart, and 250 are: a whole office may connect at
  // once. Only members ask, in their calls.
  bool MayAnswer(const sockaddr_in& from, bool wantsSession = false);
  // Where devices hear searches.
  uint16_t searchPort() const { return searchPort_; }
  void SetSearchPort(uint16_t port) { searchPort_ = port; }

  // The network carries IPv6 alone.
  void UsePrefix(bool uses) { socket_.UsePrefix(uses); }
  // Something that isn't a message.
  bool SendRaw(std::string_view data, const sockaddr_in& to) { return socket_.Send(data, to); }
  // To everybody on the networks around.
  void Broadcast(const Message& message);
  // Has the thread handle what came over another carrier, unless too much waits already.
  void Post(Message message, Peer from);

  // One of the sessions that the kit may have at a time, for as long as somebody holds it. Null
  // when none is free.
  std::shared_ptr<void> TakeSlot();
  bool HasFreeSlot() const { return *usedSlots_ < options_.sessions; }
  bool HasSessions() const { return *usedSlots_ > 0; }

  // Whether a member's call is the caller.
  bool IsOwnThread() const;

 private:
  using SessionKey = std::pair<Role, RandomId>;
  using Members = std::vector<std::weak_ptr<Member>>;
  struct Entry {
    std::shared_ptr<Member> member;
    Clock::time_point next = Clock::time_point::max();  // when it has something to do
  };

  explicit Kit(Options options);
  ~Kit();
  static void End(Kit* kit);

  void Run();
  void Receive(DatagramSocket& socket, DatagramSocket::Reader& reader);
  void HandlePosted();
  void CallAtTheirTime(Clock::time_point now);
  void Handle(const Message& message, const Peer& from);
  void AnswerProbe(const Message& probe, const Peer& from);
  std::shared_ptr<Member> BeginCallOfSession(const Message& message);
  template <class Call>
  void CallEach(const Members& members, Call call);
  std::vector<std::shared_ptr<Member>> members() const;
  void EndCall();
  void WakeThread();

  const Options options_;
  DatagramSocket socket_;
  std::atomic<uint16_t> searchPort_;
  const base::Socket wakeUp_;  // readable when the thread has something to do
  OwnAddresses outside_;
  KnownDevices knownDevices_;
  std::atomic<bool> isLite_ = false;
  const std::shared_ptr<std::atomic<int>> usedSlots_ = std::make_shared<std::atomic<int>>(0);

  // Used by the kit's thread alone:
  // In this second, by the last bits of the address and whether a session was wanted.
  std::array<uint8_t, 8192> answered_{};
  Clock::time_point second_;

  mutable std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::vector<Entry> members_;
  std::map<SessionKey, std::shared_ptr<Member>> sessions_;
  const Member* called_ = nullptr;                     // right now
  Clock::time_point next_ = Clock::time_point::max();  // the first of the members'
  std::vector<std::pair<Message, Peer>> posted_;
  std::shared_ptr<DatagramSocket> searches_;
  std::vector<std::string> customMasters_;

  std::atomic<bool> stop_ = false;
  std::thread thread_;
};

// Makes a member of a kit and has it leave in the end.
template <class T>
class Joined {
 public:
  template <class... Arguments>
  explicit Joined(std::shared_ptr<Kit> kit, Arguments&&... arguments)
      : kit_(std::move(kit)),
        member_(std::make_shared<T>(kit_, std::forward<Arguments>(arguments)...)) {
    kit_->Join(member_);
  }
  ~Joined() { kit_->Leave(*member_); }
  Joined(const Joined&) = delete;
  Joined& operator=(const Joined&) = delete;

  T* operator->() const { return member_.get(); }
  T& operator*() const { return *member_; }

 private:
  const std::shared_ptr<Kit> kit_;
  const std::shared_ptr<T> member_;
};

}  // namespace uidl
