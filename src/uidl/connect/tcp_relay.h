// Reaches a device through a relay over TCP, for networks that block UDP. The master servers name
// the device's servers, and one of these servers becomes the relay.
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
  milliseconds timeout;             // limits each step, for example the wait for a server's answer
  bool onlyChecksPresence = false;  // only find out whether the device is online
  bool wakesDevices = false;
  bool requiresAdvanceMode = false;  // connect only to devices with the "advance" service
};

// Connects to all master servers and to the device's servers at the same time, each on its own
// thread, until a server becomes the relay. Then passes the relay's messages to the endpoint, which
// gives them to the session.
class TcpRelay {
 public:
  TcpRelay(std::shared_ptr<Endpoint> endpoint, std::shared_ptr<const MasterAddresses> masters,
           std::shared_ptr<Link> link, const TcpRelayOptions& options);
  ~TcpRelay();

  // Closes all connections, including the connection to the relay.
  void CloseConnections();
  // Returns whether the session's messages are sent over one of the connections that this object
  // has opened.
  bool IsUsedBy(const Link& link) const;
  // Sends the report to all servers that expect it. The report says how the attempt to connect has
  // ended.
  void SendResultReport(const Message& report);
  // Returns whether a server has reported that the device is online.
  bool isDeviceOnline() const { return isDeviceOnline_; }
  // Returns whether a master server has refused to name the device's servers, and no other master
  // server has named them.
  bool HaveMasterServersRefusedDevice() const;
  // Returns the error if the device can't be reached according to its servers, or 0 if it may still
  // be reached.
  int failureCode() const;
  // Returns whether the attempt has failed, because all master servers and all servers of the
  // device have been tried.
  bool hasFailed() const { return runningThreads_ == 0; }
  // Returns the error that explains why there is no route yet.
  int GetErrorForMissingRoute() const;

 private:
  using StreamHandler = void (TcpRelay::*)(TcpStream& stream);

  // Connects to the address on a new thread, and calls the handler with the connection.
  void ConnectOnNewThread(StreamHandler handler, const sockaddr_in& address);
  // Gets the device's servers from a master server, and starts RequestRelay for each of them.
  void QueryMasterServer(TcpStream& master);
  // Waits until the server reports that the device is online. Then tries to use the server as the
  // relay.
  void RequestRelay(TcpStream& server);
  // Returns whether the connection is open and the session still has no route.
  bool IsStillNeeded(const TcpStream& stream) const;
  // Sends a request again and again until an answer with one of these commands arrives. Returns
  // nullopt if no such answer arrives.
  std::optional<Message> SendUntilAnswered(TcpStream& stream, const Message& request,
                                           std::initializer_list<Command> answerCommands,
                                           milliseconds interval);
  void ForwardMessages(std::optional<Message> message, TcpStream& relay, Clock::time_point end);
  std::optional<Message> WaitForDeviceOnlineReport(TcpStream& server);
  bool HasChosenRelay() const;
  // Calls a function with the server's entry in servers_, while mutex_ is locked.
  template <class Call>
  auto CallWithServerEntry(const TcpStream& server, Call call) {
    const std::lock_guard lock(mutex_);
    return call(*servers_.FindServer(server.address()));
  }
  std::shared_ptr<TcpStream> GetSharedPointer(const TcpStream& stream) const;

  const std::shared_ptr<Endpoint> endpoint_;
  const std::shared_ptr<const MasterAddresses> masters_;
  const std::shared_ptr<Link> link_;
  const TcpRelayOptions options_;
  std::atomic<bool> stop_ = false;
  std::atomic<bool> hasMasterAnswered_ = false;
  std::atomic<bool> hasReachedServer_ = false;
  std::atomic<bool> isDeviceOnline_ = false;
  std::atomic<int> runningThreads_ = 0;
  std::atomic<bool> isRelayLimitReached_ = false;

  mutable std::mutex mutex_;
  // Guarded by mutex_:
  DeviceServers servers_;
  Clock::time_point firstDenialTime_;  // when a master server first refused to name servers
  std::vector<std::shared_ptr<TcpStream>> streams_;
  // The connections to servers that expect a report. They stay open until the report is sent.
  std::set<std::shared_ptr<TcpStream>> reportStreams_;
  std::vector<std::thread> threads_;
};

}  // namespace uidl
