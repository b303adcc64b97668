// Takes the links that clients open to a device.
#pragma once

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
    virtual void OnError(int code) = 0;

   protected:
    ~Owner() = default;
  };

  // Listens for datagrams on any free port and for TCP on this one, if it can.
  Acceptor(Owner& owner, uint16_t tcpPort);
  ~Acceptor();

  uint16_t udpPort() const { return udpPort_; }
  uint16_t tcpPort() const { return tcpPort_; }  // 0: nobody listens there

  // Before the start: calls on the thread whenever there is something to read.
  void Watch(int fd, std::function<void()> onReadable) {
    transport_.Watch(fd, std::move(onReadable));
  }
  // False when the system has no thread left.
  bool Start();

  // The id that clients know the device by, once it has one.
  void SetDeviceId(std::string id);

 private:
  using Time = base::Clock::time_point;

  void Run();
  void AcceptTcp();
  void EndOlder(const Connection& newer);
  void OnMessage(std::span<const uint8_t> message, const sockaddr_in& from, Connection& connection);
  void OnDatagram(std::span<const uint8_t> datagram, const sockaddr_in& from);
  void OnOpenRequest(const Packet& packet, const sockaddr_in& from, Connection& connection);
  // The links on a connection that has ended, and those whose clients have gone.
  template <class Condition>
  void RemoveLinks(int code, Condition condition);
  Time Update(Time now);

  Owner& owner_;
  std::atomic<bool> stop_ = false;
  const base::Socket listener_;
  uint16_t udpPort_ = 0;
  uint16_t tcpPort_ = 0;

  std::mutex mutex_;
  std::string deviceId_;  // guarded by mutex_

  // Used by the thread alone:
  Transport transport_{stop_};
  std::map<uint32_t, std::shared_ptr<AcceptedLink>> links_;  // by their sessions

  std::thread thread_;
};

}  // namespace p2p_link
