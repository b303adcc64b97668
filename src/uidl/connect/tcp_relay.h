// Reaches a device through a relay over TCP, for networks that block UDP. The masters name the
// device's servers, and one of these servers becomes the relay.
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
  bool onlyChecksPresence = false;  // only find out whether the device is online
  bool wakesDevices = false;
  bool requiresAdvanceMode = false;  // use only masters that offer the advance mode
};

// Connects to all masters and servers at the same time, each on its own thread, until a server
// becomes the relay. The relay's messages are then passed to the endpoint, which gives them to the
// session.
class TcpRelay {
 public:
  TcpRelay(std::shared_ptr<Endpoint> endpoint, std::shared_ptr<const MasterAddresses> masters,
           std::shared_ptr<Link> link, const TcpRelayOptions& options);
  ~TcpRelay();

  // Closes all connections, including that of the relay.
  void Stop();
  // Returns whether the session's messages are sent over one of these connections.
  bool IsUsedBy(const Link& link) const;
  // Sends the report about the result of the connect to the servers that expect it.
  void SendReport(const Message& report);
  // Returns whether a server has reported that the device is online.
  bool isDeviceOnline() const { return isDeviceOnline_; }
  // Returns whether a master has denied the device, and no other master has named its servers.
  bool isDeviceDenied() const;
  // Returns the error if the device can't be reached according to its servers, or 0 while it still
  // may.
  int failureCode() const;
  // Returns whether all masters and servers have been tried in vain.
  bool hasFailed() const { return runningThreads_ == 0; }
  // Returns the error that explains why there is no route yet.
  int NoRouteError() const;

 private:
  using StreamHandler = void (TcpRelay::*)(TcpStream& stream);

  // Connects to the address on a new thread, and calls the handler with the connection.
  void StartThread(StreamHandler handler, const sockaddr_in& address);
  // Gets the device's servers from a master, and starts RequestRelay for each of them.
  void QueryMaster(TcpStream& master);
  // Waits until a server has the device online, then tries to use the server as the relay.
  void RequestRelay(TcpStream& server);
  // Returns whether the connection is open and the session still has no route.
  bool IsStillNeeded(const TcpStream& stream) const;
  // Repeats a request until an answer with one of these commands arrives. Returns nullopt if none
  // does.
  std::optional<Message> SendUntilAnswered(TcpStream& stream, const Message& request,
                                           std::initializer_list<Command> answerCommands,
                                           milliseconds interval);
  void ForwardMessages(std::optional<Message> message, TcpStream& relay, Clock::time_point end);
  std::optional<Message> WaitForDevice(TcpStream& server);
  bool HasChosenRelay() const;
  // Calls a function with the server's entry in the list of servers, while the list is locked.
  template <class Call>
  auto WithServerEntry(const TcpStream& server, Call call) {
    const std::lock_guard lock(mutex_);
    return call(*servers_.FindServer(server.address()));
  }
  std::shared_ptr<TcpStream> FindStream(const TcpStream& stream) const;

  const std::shared_ptr<Endpoint> endpoint_;
  const std::shared_ptr<const MasterAddresses> masters_;
  const std::shared_ptr<Link> link_;
  const TcpRelayOptions options_;
  std::atomic<bool> stop_ = false;
  std::atomic<bool> hasMasterAnswered_ = false;
  std::atomic<bool> hasReachedServer_ = false;
  std::atomic<bool> isDeviceOnline_ = false;
  std::atomic<int> runningThreads_ = 0;  // number of running threads
  std::atomic<bool> isRelayLimitReached_ = false;

  mutable std::mutex mutex_;
  // Guarded by mutex_:
  DeviceServers servers_;
  Clock::time_point firstDenialTime_;  // when a master first denied the device
  std::vector<std::shared_ptr<TcpStream>> streams_;
  // The connections to servers that expect a report. They stay open until it is sent.
  std::set<std::shared_ptr<TcpStream>> reportStreams_;
  std::vector<std::thread> threads_;
};

}  // namespace uidl
