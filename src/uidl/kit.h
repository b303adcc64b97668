// What all sessions and searches share: one socket, and one thread that reads it and keeps time.
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "base/udp.h"
#include "uidl/message.h"

namespace uidl {

using base::Clock;
using base::milliseconds;

// For debugging: with a file "notimeout" in the working directory, silence ends nothing.
bool KeepsSilentDevices();

// Carries messages: the kit's own socket, or a connection to a relay.
class Carrier {
 public:
  // Any thread may call.
  virtual bool Send(const Message& message, const sockaddr_in& to) = 0;

 protected:
  ~Carrier() = default;
};

// Where a message comes from, and answers go to.
struct Peer {
  Carrier* carrier;
  sockaddr_in address;

  bool Send(const Message& message) const { return carrier->Send(message, address); }
};

// Whoever takes messages and has things to do at certain times. All calls come from the kit's
// thread.
class Member {
 public:
  // Quick, and the same for the same message.
  virtual bool Takes(const Message& message) const = 0;
  virtual void OnMessage(const Message& message, const Peer& from) = 0;
  // Does what is due and says when there will be more.
  virtual Clock::time_point OnTime(Clock::time_point now) = 0;

 protected:
  ~Member() = default;
};

// Any thread may call.
class Kit final : public Carrier {
 public:
  // Runs for as long as somebody holds it. Null when there is no socket to be had.
  static std::shared_ptr<Kit> Get();
  // For the next kit that starts; 0: any.
  static void SetLocalPort(uint16_t port);
  ~Kit();

  // This machine's, with the kit's port; four at most.
  std::vector<sockaddr_in> LocalAddresses() const;

  void Join(Member& member);
  // Once it has returned, the member isn't called any more.
  void Leave(Member& member);

  bool Send(const Message& message, const sockaddr_in& to) override {
    return socket_.Send(message.Scrambled(), to);
  }
  // To everybody on the networks around.
  void Broadcast(const Message& message);
  // Has the thread handle what came over another carrier.
  void Post(Message message, const Peer& from);

 private:
  explicit Kit(uint16_t port) : socket_(port) {}

  void Run();
  void Handle(const Message& message, const Peer& from);
  void WakeThread();
  template <class Predicate, class Call>
  void ForEach(Predicate predicate, Call call);

  base::UdpSocket socket_;

  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  std::vector<Member*> members_;
  Member* called_ = nullptr;  // right now
  std::vector<std::pair<Message, Peer>> posted_;

  std::vector<Member*> chosen_;  // used by the thread alone
  std::atomic<bool> isWoken_ = false;
  std::atomic<bool> stop_ = false;
  std::thread thread_;
};

}  // namespace uidl
