// Takes the links that clients open to a device.
#pragma once

#include <condition_variable>
#include <map>
#include <mutex>
#include <thread>
#include <vector>

#include "p2p_link/link/accepted_link.h"
#include "p2p_link/link/transport.h"

namespace p2p_link {

// One thread serves all connections and links, and makes all calls.
class Acceptor {
 public:
  // Who has the device. The calls come on the acceptor's thread.
  class Owner {
   public:
    // A client has opened the link, for the first time or anew. Gives it a sink the first time.
    virtual void OnOpen(const std::shared_ptr<AcceptedLink>& link) = 0;
    // Of a peer without a link.
    virtual void OnError(int code, const std::string& text) = 0;

   protected:
    ~Owner() = default;
  };

  // Brings clients that know only the device's id. The calls come on the acceptor's thread.
  class Introducer {
   public:
    // What belongs to no link: the packets of servers, and punches, which come without a
    // connection.
    virtual void OnPacket(const Packet& packet, const sockaddr_in& from, Connection* on) = 0;
    // Whether this is its own connection, to the server.
    virtual bool Uses(const Connection&) = 0;
    // Does what is due and returns when there is more to do.
    virtual base::Clock::time_point Update(base::Clock::time_point now) = 0;

   protected:
    ~Introducer() = default;
  };

  // Listens on this port, if it can, over TCP. Datagrams have the same one when it is free, since
  // clients that get an address know no other.
  Acceptor(Owner& owner, uint16_t tcpPort);
  ~Acceptor();

  uint16_t udpPort() const { return udpPort_; }
  uint16_t tcpPort() const { return tcpPort_; }  // 0: nobody listens there

  // Before the start.
  void SetIntroducer(Introducer& introducer) { introducer_ = &introducer; }
  // Before the start: calls on the thread whenever there is something to read.
  void Watch(int fd, std::function<void()> onReadable) {
    transport_.Watch(fd, std::move(onReadable));
  }
  // False when the system has no thread or no socket left.
  bool Start();

  // The id that clients know the device by, once it has one.
  void SetDeviceId(std::string id);

  // Connects to a server, by datagrams or, when that fails, over TCP. Null when it can't be reached
  // and once *stop has become true, after a Wake. Not for the acceptor's thread.
  std::shared_ptr<Connection> Connect(uint32_t key, const PeerAddress& server, bool tcpOnly,
                                      const std::atomic<bool>& stop);
  void SendDatagram(std::string_view datagram, const sockaddr_in& to) {
    transport_.SendDatagram(datagram, to);
  }
  sockaddr_in LocalAddress(const sockaddr_in& to) const { return transport_.LocalAddress(to); }
  // Makes the thread look again at what is to be sent, and those that connect at *stop.
  void Wake();

 private:
  using Time = base::Clock::time_point;

  void Run();
  // False when the server doesn't answer the open request.
  bool Open(const std::shared_ptr<Connection>& connection, base::milliseconds limit,
            const std::atomic<bool>& stop);
  void AcceptTcp();
  void TurnAway();
  // The one to the server, which brings all clients.
  bool IsShared(const Connection& connection) const;
  void EndOlder(const Connection& newer);
  // False when nobody gives way.
  bool MakeRoomForConnection();
  bool MakeRoomForLink(const Connection& newer);
  void OnMessage(std::span<const uint8_t> message, const sockaddr_in& from, Connection& connection);
  void OnDatagram(std::span<const uint8_t> datagram, const sockaddr_in& from);
  void OnOpenRequest(const Packet& packet, const sockaddr_in& from, Connection& connection);
  // The links on a connection that has ended, and those whose clients have gone.
  template <class Condition>
  void RemoveLinks(int code, Condition condition);
  void RemoveLink(int code, const AcceptedLink& link);
  Time Update(Time now);

  Owner& owner_;
  Introducer* introducer_ = nullptr;
  std::atomic<bool> stop_ = false;
  const base::Socket listener_;
  base::Socket spare_;  // makes room to turn a client away when the program has too much open
  uint16_t udpPort_ = 0;
  uint16_t tcpPort_ = 0;

  std::mutex mutex_;
  std::condition_variable served_;
  // Guarded by mutex_:
  std::string deviceId_;
  std::vector<std::shared_ptr<Connection>> opening_;  // that the thread doesn't know yet

  // Used by the thread alone:
  Transport transport_;
  std::map<uint32_t, std::shared_ptr<AcceptedLink>> links_;  // by their sessions

  std::thread thread_;
};

}  // namespace p2p_link
