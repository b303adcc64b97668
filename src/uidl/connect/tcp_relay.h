// The road over TCP, for networks that let no datagrams out: the masters name the device's servers,
// and one of those relays.
#pragma once

#include <set>
#include <thread>
#include <vector>

#include "uidl/connect/device_servers.h"
#include "uidl/connect/masters.h"
#include "uidl/link/link.h"
#include "uidl/wire/tcp_stream.h"

namespace uidl {

struct TcpRelayOptions {
  bool onlyLooks = false;  // whether the device is on line
  bool wakesDevices = false;
  bool needsAdvance = false;  // masters must say that they offer it
};

// Asks all masters and all servers, each on a thread of its own, until one relays. The session gets
// what that one says.
class TcpRelay {
 public:
  TcpRelay(std::shared_ptr<Kit> kit, std::shared_ptr<const Masters> masters,
           std::shared_ptr<Link> link, const TcpRelayOptions& options);
  ~TcpRelay();

  // Ends the connections, and the search for one.
  void Stop();
  bool Carries(const Link& link) const;
  // How the connect has ended, to the servers that want to hear it.
  void Report(const Message& report);
  // A server has it on line.
  bool knowsDevice() const { return knowsDevice_; }
  // A master denies it, and no other has named its servers.
  bool isDenied() const;
  // Why the device can't be had, as its servers say; 0 as long as it may be.
  int failure() const;
  // All masters and servers have been tried.
  bool hasFailed() const { return running_ == 0; }
  // Why there is no road yet.
  int WhatIsMissing() const;

 private:
  using Conversation = void (TcpRelay::*)(TcpStream& stream);

  void Start(Conversation talk, const sockaddr_in& address);
  void AskMaster(TcpStream& master);
  void AskServer(TcpStream& server);
  // There is no road yet.
  bool IsWanted(const TcpStream& stream) const;
  // Asks until there is an answer with one of the commands.
  std::optional<Message> Ask(TcpStream& stream, const Message& question,
                             std::initializer_list<Command> answers, milliseconds period);
  void PassOn(std::optional<Message> message, TcpStream& relay, Clock::time_point end);
  std::optional<Message> AskForDevice(TcpStream& server);
  bool HasRelay() const;
  // Calls with the server's entry in the list, which others use, too.
  template <class Call>
  auto WithEntry(const TcpStream& server, Call call) {
    const std::lock_guard lock(mutex_);
    return call(*servers_.Find(server.address()));
  }
  std::shared_ptr<TcpStream> Find(const TcpStream& stream) const;

  const std::shared_ptr<Kit> kit_;
  const std::shared_ptr<const Masters> masters_;
  const std::shared_ptr<Link> link_;
  const TcpRelayOptions options_;
  std::atomic<bool> stop_ = false;
  std::atomic<bool> hasMaster_ = false;
  std::atomic<bool> hasServers_ = false;
  std::atomic<bool> knowsDevice_ = false;
  std::atomic<int> running_ = 0;  // threads
  std::atomic<bool> hasReachedLimit_ = false;

  mutable std::mutex mutex_;
  // Guarded by mutex_:
  DeviceServers servers_;
  Clock::time_point denied_;  // when the first master has denied the device
  std::vector<std::shared_ptr<TcpStream>> streams_;
  std::set<std::shared_ptr<TcpStream>> wantReport_;  // and stay open until then
  std::vector<std::thread> threads_;
};

}  // namespace uidl
