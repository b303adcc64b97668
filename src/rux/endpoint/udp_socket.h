// The sockets of an endpoint, which receive and send many datagrams with one call where the system
// can do that.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/socket.h"

namespace rux {

// Any thread may send, and read until Stop.
class UdpSocket {
 public:
  // Null for ip: any address; port 0: any. Nothing when that fails.
  static std::shared_ptr<UdpSocket> Bind(const char* ip, uint16_t port);
  // Takes over an application's socket; nothing when it is none of IPv4.
  static std::shared_ptr<UdpSocket> Adopt(int fd);
  ~UdpSocket();
  // An application's socket stays open at the end.
  void GiveBack() { staysOpen_ = isAdopted_; }

  int fd() const { return socket_.fd(); }
  // With an address at which other machines may reach this one.
  sockaddr_in& localAddress() { return localAddress_; }
  bool IsOwnAddress(const sockaddr_in& address) const;
  void SetDontFragment(bool isOn);

  // Sends one at once, but nothing to itself.
  void Send(std::string_view datagram, const sockaddr_in& to);

  using Handler =
      std::function<void(const sockaddr_in& from, std::string_view datagrams, size_t each)>;
  // Hands on what comes until Stop: datagrams of one sender in a row, of which only the last one
  // may be shorter than the others.
  void Read(const Handler& handler);
  void Stop();

 private:
  UdpSocket(base::Socket socket, bool isAdopted);

  base::Socket socket_;
  const bool isAdopted_;
  std::atomic<bool> staysOpen_ = false;
  base::Socket wake_;  // an event descriptor
  sockaddr_in localAddress_{};
  sockaddr_in boundAddress_{};
};

// Gathers the datagrams of a thread.
class Outbox {
 public:
  ~Outbox() { Flush(); }

  void Add(const std::shared_ptr<UdpSocket>& socket, std::string_view datagram,
           const sockaddr_in& to);
  void Flush();

 private:
  void SendTogether();
  void SendEach();

  std::shared_ptr<UdpSocket> socket_;
  sockaddr_in to_{};
  std::string datagrams_;  // each but the last of the same size
  size_t each_ = 0;
  size_t count_ = 0;
};

}  // namespace rux
