// Accepts the links that clients open to a device.
#pragma once

#include <condition_variable>
#include <map>
#include <mutex>
#include <thread>
#include <vector>

#include "p2p_link/link/accepted_link.h"
#include "p2p_link/link/transport.h"

namespace p2p_link {

// Accepts the connections and links of a device's clients. A single thread handles all of them and
// calls all callbacks.
class Acceptor {
 public:
  // The device that the acceptor belongs to. The acceptor's thread calls these functions.
  class Owner {
   public:
    // Called when a client has opened a link. The owner must set link->sink if it is null. If the
    // client repeats its request, this function is called again for the same link.
    virtual void OnLinkOpen(const std::shared_ptr<AcceptedLink>& link) = 0;
    // Reports an error in a packet that belongs to no link.
    virtual void OnError(int code, const std::string& text) = 0;

   protected:
    ~Owner() = default;
  };

  // Handles the packets that belong to no link, for example packets from the P2P server. The
  // acceptor's thread calls these functions.
  class ServerPacketHandler {
   public:
    // Handles a packet from a server, or a client's punch message. For a punch message,
    // "connection" is null, because the message arrives outside any connection.
    virtual void OnPacket(const Packet& packet, const sockaddr_in& from,
                          Connection* connection) = 0;
    // Returns whether this is the connection to the P2P server.
    virtual bool IsServerConnection(const Connection& connection) = 0;
    // Sends everything that is due and checks for timeouts. Returns when to call this function
    // again.
    virtual base::Clock::time_point RunDueTasks(base::Clock::time_point now) = 0;

   protected:
    ~ServerPacketHandler() = default;
  };

  // Listens on this TCP port and, if possible, on the UDP port with the same number. Clients that
  // connect by address expect both numbers to be the same.
  Acceptor(Owner& owner, uint16_t tcpPort);
  ~Acceptor();

  uint16_t udpPort() const { return udpPort_; }
  uint16_t tcpPort() const { return tcpPort_; }  // 0 if the port is already in use

  // Must be called before the acceptor's thread is started.
  void SetServerPacketHandler(ServerPacketHandler& handler) { serverPacketHandler_ = &handler; }
  // Calls onReadable on the acceptor's thread whenever the socket has data to read. Must be called
  // before this thread is started.
  void WatchSocket(int fd, std::function<void()> onReadable) {
    transport_.WatchSocket(fd, std::move(onReadable));
  }
  // Starts the acceptor's thread. Returns false if the system has no free thread or socket.
  bool StartThread();

  // Sets the device's id, which the acceptor sends to clients. Must be called when the gateway has
  // assigned the id.
  void SetDeviceId(std::string id);

  // Connects to a server over UDP or, if that fails, over TCP. Returns null if the server can't be
  // reached. To cancel, set the stop flag and call WakeThreads(). The acceptor's own thread must
  // not call this function.
  std::shared_ptr<Connection> ConnectToServer(uint32_t connectionKey, const PeerAddress& server,
                                              bool tcpOnly, const std::atomic<bool>& stop);
  void SendDatagram(std::string_view datagram, const sockaddr_in& to) {
    transport_.SendDatagram(datagram, to);
  }
  sockaddr_in LocalAddressFor(const sockaddr_in& destination) const {
    return transport_.LocalAddressFor(destination);
  }
  // Wakes the acceptor's thread, which then sends queued packets. Also wakes the threads that are
  // waiting inside ConnectToServer(), which then check their stop flags.
  void WakeThreads();

 private:
  using Time = base::Clock::time_point;

  void RunAcceptLoop();
  // Waits until the connection is open. Returns false if the server doesn't accept it in time.
  bool OpenConnection(const std::shared_ptr<Connection>& connection, base::milliseconds timeout,
                      const std::atomic<bool>& stop);
  void AcceptTcpClients();
  void RejectTcpClient();
  // Returns whether this is the connection to the P2P server, over which many clients can have
  // links.
  bool IsServerConnection(const Connection& connection) const;
  void CloseOlderConnection(const Connection& newConnection);
  // Must be called before a connection is added. If there are too many connections, closes an old
  // one. Returns false if none of them may be closed.
  bool EnsureFreeConnectionSlot();
  // Must be called before a link is added. If there are too many links, closes an old one. Returns
  // false if none of them may be closed.
  bool EnsureFreeLinkSlot(const Connection& newConnection);
  void OnMessage(std::span<const uint8_t> message, const sockaddr_in& from, Connection& connection);
  void OnDatagram(std::span<const uint8_t> datagram, const sockaddr_in& from);
  void AnswerLinkRequest(const Packet& packet, const sockaddr_in& from, Connection& connection);
  // Removes the links for which the condition returns true, and reports the code to their sinks.
  template <class Condition>
  void RemoveLinks(int closeCode, Condition condition);
  void RemoveLink(int closeCode, const AcceptedLink& link);
  Time RunDueTasks(Time now);

  Owner& owner_;
  ServerPacketHandler* serverPacketHandler_ = nullptr;
  std::atomic<bool> stop_ = false;
  const base::Socket listener_;
  // An unused file descriptor. If the process has too many files open, the acceptor closes this
  // one, so that it can accept a waiting client and disconnect it.
  base::Socket spareDescriptor_;
  uint16_t udpPort_ = 0;
  uint16_t tcpPort_ = 0;

  std::mutex mutex_;
  std::condition_variable connectionChanged_;
  // Guarded by mutex_:
  std::string deviceId_;
  // New connections to servers, which the acceptor's thread will add to transport_.
  std::vector<std::shared_ptr<Connection>> newConnections_;

  // Used only by the acceptor's thread:
  Transport transport_;
  std::map<uint32_t, std::shared_ptr<AcceptedLink>> links_;  // by session id

  std::thread thread_;
};

}  // namespace p2p_link
