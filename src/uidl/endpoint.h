// An endpoint has the UDP socket that all sessions and searches share, and the thread that receives
// their messages and runs their timed work.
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
#include "uidl/public_addresses.h"
#include "uidl/wire/datagram_socket.h"
#include "uidl/wire/message.h"

namespace uidl {

using base::Clock;
using base::milliseconds;

// Returns true if sessions and reliable streams stay open even when no data is received. This is
// used for debugging.
bool AreTimeoutsDisabled();
// Disables the time-outs of sessions if the working directory contains a file named "notimeout",
// and enables them otherwise.
void LoadTimeoutSetting();

// Returns false on the thread of an endpoint. A callback on this thread must not wait for messages,
// because the thread itself receives them. All blocking functions check this first.
bool MayCurrentThreadBlock();

// Logs that a peer has reached a limit, for example the limit for wrong passwords. Writes at most
// one entry a second.
void LogLimitReached(const sockaddr_in& peer, const char* message);

// Sends messages over something other than the endpoint's own socket, for example over a TCP
// connection to a relay.
class MessageTransport {
 public:
  virtual ~MessageTransport() = default;
  // Sends a message and returns whether that succeeded. Thread-safe.
  virtual bool Send(const Message& message, const sockaddr_in& to) = 0;
};

// The sender of a received message, or the destination of a message to send.
struct Peer {
  std::shared_ptr<MessageTransport> transport;  // null if the endpoint's own socket is used
  sockaddr_in address;
};

// Handles messages that an endpoint receives, and does timed work. Unless a comment says otherwise,
// the endpoint's thread calls these functions. They must not block, since all sessions share this
// thread.
class MessageHandler {
 public:
  virtual ~MessageHandler() = default;
  // Returns whether OnMessage must be called with this message. This function must not call the
  // endpoint, whose mutex can be locked at this time.
  virtual bool AcceptsMessage(const Message& message) const = 0;
  virtual void OnMessage(const Message& message, const Peer& from) = 0;
  // Does the work that is due, and returns when this function must be called again. ScheduleHandler
  // can cause an earlier call.
  virtual Clock::time_point RunDueTasks(Clock::time_point now) = 0;
  // Returns whether this handler is a client's open session with the device that has this uid.
  // Thread-safe.
  virtual bool IsConnectedTo(const std::string& uid) const { return false; }
  // Called after the endpoint has replaced its socket, on the thread that called ReopenSocket.
  virtual void OnNewSocket() {}
};

struct EndpointOptions {
  uint16_t port = 0;  // 0 for any free port
  int maxSessions = 128;
  // The address that search messages are sent to. "255.255.255.255" stands for the broadcast
  // addresses of all local networks.
  std::string broadcastAddress = base::settings().lanBroadcast;
  uint16_t searchPort = base::settings().uidlSearchPort;
  // The host names of the master servers, which know the servers of each device. Over TCP, the
  // first master is queried on the first port of masterTcpPorts, the second one on the second port,
  // and so on.
  std::vector<std::string> masters = base::settings().uidlMasters;
  uint16_t masterPort = base::settings().uidlMasterPort;
  std::vector<uint16_t> masterTcpPorts = base::settings().uidlTcpPorts;
  // The IPv4 addresses of master servers. They are used when a master's host name can't be
  // resolved.
  std::vector<std::string> fallbackMasters = base::settings().uidlFallbackMasters;
  // Well-known hosts on the internet. If one of them accepts a TCP connection, this machine's
  // network works.
  std::vector<std::string> networkCheckHosts = base::settings().uidlNetworkCheckHosts;
  uint16_t networkCheckPort = 80;

  bool operator==(const EndpointOptions&) const = default;
};

// Sends messages, and passes received messages to handlers. All functions are thread-safe, unless
// their comment says otherwise.
class Endpoint {
 public:
  using Options = EndpointOptions;

  // Starts an endpoint, which runs until its last reference is released. Returns null if its socket
  // or its thread can't be created.
  static std::shared_ptr<Endpoint> Start(Options options);
  // Returns the endpoint that the whole process shares. Starts it with these options if it isn't
  // running.
  static std::shared_ptr<Endpoint> GetShared(const Options& options = {});

  const Options& options() const { return options_; }
  // Sets the host names of additional master servers. Connection attempts and log-ins that start
  // later query them along with the usual master servers.
  void SetAdditionalMasterServers(std::vector<std::string> hosts);
  std::vector<std::string> additionalMasterServers() const;
  uint16_t port() const { return socket_.port(); }
  PublicAddresses& publicAddresses() { return publicAddresses_; }
  KnownDevices& knownDevices() { return knownDevices_; }
  // Stores whether a master server has put this application into lite mode, which offers fewer
  // functions.
  void SetLiteMode(bool isLiteMode) { isLiteMode_ = isLiteMode; }
  bool isLiteMode() const { return isLiteMode_; }
  // Returns up to four addresses of this machine on its local networks, with the endpoint's port.
  std::vector<sockaddr_in> LocalAddresses() const;

  // Replaces the socket with a new socket on this port, for example after the machine has changed
  // to another network. Returns false and keeps the old socket if that fails.
  bool ReopenSocket(uint16_t port);

  // Adds a handler for all messages that it accepts. It doesn't receive messages that belong to a
  // session's own handler (see AddSessionHandler).
  void AddHandler(const std::shared_ptr<MessageHandler>& handler);
  // Adds a handler for one session. Messages that contain the session's id go only to this handler,
  // provided that it accepts them.
  void AddSessionHandler(const std::shared_ptr<MessageHandler>& handler, Role role,
                         const RandomId& session);
  // Removes a handler. If the endpoint's thread is calling the handler at this moment, waits until
  // that call returns. Doesn't wait if this function is itself called on the endpoint's thread.
  void RemoveHandler(const MessageHandler& handler);
  // Returns whether a client on this endpoint has an open session with this device.
  bool IsConnectedTo(const std::string& uid) const;
  // Makes the endpoint's thread call the handler's RunDueTasks at this time. If an earlier call is
  // already scheduled, does nothing.
  void ScheduleHandler(const MessageHandler& handler, Clock::time_point time);

  bool Send(const Message& message, const sockaddr_in& to) {
    return socket_.Send(message.Scrambled(), to);
  }
  // Sends several messages and returns how many of them were sent.
  size_t Send(std::span<const Message> messages, const Peer& to);
  bool Send(const Message& message, const Peer& to) {
    return to.transport ? to.transport->Send(message, to.address) : Send(message, to.address);
  }
  // Opens a second socket on the search port, on which a device receives the searches that clients
  // broadcast. Returns false if the port is already in use.
  bool ListenForSearches();
  // Counts an answer to a host. Returns false if the host has reached its limit for this second,
  // and must get no answer. Without the limit, an attacker could forge a host's address and flood
  // that host with answers. Call this on the endpoint's thread.
  bool CountAnswerIfWithinLimit(const sockaddr_in& sender, bool wantsSession = false);
  // Returns the UDP port on which devices receive searches.
  uint16_t lanSearchPort() const { return searchPort_; }
  void SetLanSearchPort(uint16_t port) { searchPort_ = port; }

  // Sets whether IPv4 hosts must be reached through NAT64. This is necessary in networks that have
  // only IPv6.
  void SetNat64Enabled(bool isEnabled) { socket_.SetNat64Enabled(isEnabled); }
  // Sends data that isn't one of this library's messages.
  bool SendRaw(std::string_view data, const sockaddr_in& to) { return socket_.Send(data, to); }
  // Sends a message to all hosts on the local networks.
  void Broadcast(const Message& message);
  // Queues a message that another socket has received, so that the endpoint's thread handles it.
  // Drops the message if the queue is full.
  void QueueReceivedMessage(Message message, Peer from);

  // Reserves a slot for a session, since the number of sessions is limited. The slot becomes free
  // again when the returned pointer and all its copies are released. Returns null if all slots are
  // in use.
  std::shared_ptr<void> ReserveSessionSlot();
  bool HasFreeSessionSlot() const { return *usedSlots_ < options_.maxSessions; }
  bool HasSessions() const { return *usedSlots_ > 0; }

  bool IsOnEndpointThread() const;

 private:
  using SessionKey = std::pair<Role, RandomId>;
  using HandlerList = std::vector<std::weak_ptr<MessageHandler>>;
  struct HandlerEntry {
    std::shared_ptr<MessageHandler> handler;
    Clock::time_point nextTime = Clock::time_point::max();  // when to call the handler again
  };

  explicit Endpoint(Options options);
  ~Endpoint();
  static void Destroy(Endpoint* endpoint);

  void HandleMessagesUntilStopped();
  void ReceiveMessages(DatagramSocket& socket, DatagramSocket::Reader& reader);
  void HandleQueuedMessages();
  void RunDueHandlers(Clock::time_point now);
  void DispatchMessage(const Message& message, const Peer& from);
  void AnswerRoundTripProbe(const Message& probe, const Peer& from);
  std::shared_ptr<MessageHandler> BeginSessionHandlerCall(const Message& message);
  template <class Call>
  void CallHandlers(const HandlerList& handlers, Call call);
  std::vector<std::shared_ptr<MessageHandler>> handlers() const;
  void EndHandlerCall();
  void WakeThread();

  const Options options_;
  DatagramSocket socket_;
  std::atomic<uint16_t> searchPort_;
  const base::Socket wakeUpEvent_;
  PublicAddresses publicAddresses_;
  KnownDevices knownDevices_;
  std::atomic<bool> isLiteMode_ = false;
  const std::shared_ptr<std::atomic<int>> usedSlots_ = std::make_shared<std::atomic<int>>(0);

  // Used only by the endpoint's thread:

  // How many answers were sent to each host in the current second. Each host has two counters: one
  // for answers to requests to open a session, and one for all other answers. Hosts whose addresses
  // end with the same 12 bits share their counters.
  std::array<uint8_t, 8192> answerCounts_{};
  Clock::time_point answerCountStart_;

  mutable std::mutex mutex_;
  std::condition_variable callEnded_;
  // Guarded by mutex_:
  std::vector<HandlerEntry> handlers_;
  std::map<SessionKey, std::shared_ptr<MessageHandler>> sessionHandlers_;
  const MessageHandler* calledHandler_ = nullptr;  // the handler that is being called, or null
  Clock::time_point nextHandlerTime_ = Clock::time_point::max();  // when the next handler is due
  std::vector<std::pair<Message, Peer>> queuedMessages_;
  std::shared_ptr<DatagramSocket> searchSocket_;
  std::vector<std::string> additionalMasterServers_;

  std::atomic<bool> stop_ = false;
  std::thread thread_;
};

// Creates a handler, adds it to an endpoint, and removes it again in the destructor.
template <class T>
class RegisteredHandler {
 public:
  template <class... Arguments>
  explicit RegisteredHandler(std::shared_ptr<Endpoint> endpoint, Arguments&&... arguments)
      : endpoint_(std::move(endpoint)),
        handler_(std::make_shared<T>(endpoint_, std::forward<Arguments>(arguments)...)) {
    endpoint_->AddHandler(handler_);
  }
  ~RegisteredHandler() { endpoint_->RemoveHandler(*handler_); }
  RegisteredHandler(const RegisteredHandler&) = delete;
  RegisteredHandler& operator=(const RegisteredHandler&) = delete;

  T* operator->() const { return handler_.get(); }
  T& operator*() const { return *handler_; }

 private:
  const std::shared_ptr<Endpoint> endpoint_;
  const std::shared_ptr<T> handler_;
};

}  // namespace uidl
