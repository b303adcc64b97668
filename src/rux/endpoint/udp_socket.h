// The UDP sockets of an endpoint. If the operating system supports it, they send and receive many
// datagrams with one call.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/socket.h"

namespace rux {

// All functions can be called from any thread.
class UdpSocket {
 public:
  // Opens a socket. If "ip" is null, it receives packets for all of the machine's addresses. For
  // port 0, the system chooses a free port. Returns null if the socket can't be opened.
  static std::shared_ptr<UdpSocket> Bind(const char* ip, uint16_t port);
  // Takes over a socket of the application. Returns null if it isn't an IPv4 socket.
  static std::shared_ptr<UdpSocket> Adopt(int fd);
  ~UdpSocket();
  // Leaves the socket open when this object is destroyed. Has an effect only if the socket belongs
  // to the application.
  void KeepOpenWhenDestroyed() { staysOpen_ = isAdopted_; }

  int fd() const { return socket_.fd(); }
  // Returns the socket's address. If the socket uses all of the machine's addresses, the result
  // contains one that other machines can reach.
  sockaddr_in& localAddress() { return localAddress_; }
  bool IsOwnAddress(const sockaddr_in& address) const;
  void SetDontFragment(bool isOn);

  // Sends a datagram immediately. Ignores datagrams whose destination is this socket itself.
  void Send(std::string_view datagram, const sockaddr_in& to);

  using Handler =
      std::function<void(const sockaddr_in& from, std::string_view datagrams, size_t datagramSize)>;
  // Receives datagrams until Stop is called. Each call of the handler gets one or more datagrams
  // from the same sender, joined in one buffer. The handler's last argument is the size of each
  // datagram, but the last datagram can be shorter.
  void ReceiveUntilStopped(const Handler& handler);
  void Stop();

 private:
  UdpSocket(base::Socket socket, bool isAdopted);

  base::Socket socket_;
  const bool isAdopted_;
  std::atomic<bool> staysOpen_ = false;
  base::Socket stopEvent_;  // an eventfd with which Stop wakes the threads that receive
  sockaddr_in localAddress_{};
  sockaddr_in boundAddress_{};
};

// Collects the datagrams that a thread sends, so that several datagrams to the same address can be
// sent with one system call.
class Outbox {
 public:
  ~Outbox() { Flush(); }

  void AddDatagram(const std::shared_ptr<UdpSocket>& socket, std::string_view datagram,
                   const sockaddr_in& to);
  void Flush();

 private:
  void SendInOneCall();
  void SendOneByOne();

  std::shared_ptr<UdpSocket> socket_;
  sockaddr_in to_{};
  std::string datagrams_;  // the collected datagrams, joined; all but the last have the same size
  size_t datagramSize_ = 0;
  size_t datagramCount_ = 0;
};

}  // namespace rux
