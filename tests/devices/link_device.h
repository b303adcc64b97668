// Stands for a device that the P2P link SDK reaches. It takes links by datagrams and over TCP on the
// same port number:
//
//   LinkDevice device([](LinkClient& client, std::string_view message) { client.Send(message); });
//   link->Connect("", "127.0.0.1", device.port(), 5s);
//
// With an OnCommand it can also stand for a server or a relay. It answers hole punches.
//
// The messages are those of the application: what a link carries, without any head of its own.
// Links go over TCP unless the setting linkType is 1.
#pragma once

#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "base/clock.h"
#include "base/settings.h"
#include "base/socket.h"

namespace test_devices {

// One link to the device. Any thread may send; it does nothing once the link has ended.
class LinkClient : public std::enable_shared_from_this<LinkClient> {
 public:
  virtual ~LinkClient() = default;

  void Send(std::string_view message) { SendPacket(19, 0, message); }
  // Any command of the link protocol.
  void SendPacket(uint32_t command, uint32_t value, std::string_view payload, int32_t code = 0);
  // A server has links of many sessions on one connection.
  void SendPacketOf(uint32_t ofSession, uint32_t command, uint32_t value, std::string_view payload,
                    int32_t code = 0);

  uint32_t session = 0;
  uint32_t linkType = 0;
  bool isOpen = false;

  // What the connection under the link carries.
  virtual void SendMessage(const std::string& message) = 0;
  // Where it comes from.
  virtual sockaddr_in address() const = 0;
};

class LinkDevice {
 public:
  // Called on the device's thread.
  using OnMessage = std::function<void(LinkClient&, std::string_view message)>;
  // Gets the commands that a device doesn't answer of itself: 6 for "hole request", and so on.
  using OnCommand = std::function<void(LinkClient&, uint32_t command, std::string_view payload)>;

  // Sees every packet first, head included. True: it has dealt with it, as servers and relays do.
  using Filter = std::function<bool(LinkClient&, std::string_view packet)>;

  explicit LinkDevice(OnMessage onMessage, OnCommand onCommand = {}, Filter filter = {},
                      const char* host = "127.0.0.1", uint16_t port = 0);
  ~LinkDevice();

  uint16_t port() const { return port_; }

  // Waits until so many links are open; false when that takes longer than the limit.
  bool WaitForLinks(size_t count, base::milliseconds limit);
  // Does the task for every open link, on the device's thread.
  void ForEach(const std::function<void(LinkClient&)>& task);
  void DropConnections();  // without a word on the link
  // Leaves whoever asks for a link without an answer.
  void IgnoreOpenRequests() { ignoresOpenRequests_ = true; }
  // Of the datagrams that come and go, every so many'th is lost; 1: the device has vanished.
  void LoseEvery(int count) { loseEvery_ = count; }

 private:
  class UdpClient;
  class TcpClient;

  void Run();
  void ReadDatagrams();
  void Accept();
  void OnLinkMessage(LinkClient& client, std::string_view message);
  void SendDatagram(const std::string& datagram, const sockaddr_in& to);
  bool IsLost();

  const base::Settings settings_ = base::settings();  // as they were at the start
  const OnMessage onMessage_;
  const OnCommand onCommand_;
  const Filter filter_;
  base::Socket udp_;
  base::Socket listener_;
  const base::Socket wake_;
  uint16_t port_ = 0;
  std::atomic<int> loseEvery_ = 0;
  std::atomic<bool> ignoresOpenRequests_ = false;
  std::atomic<int> datagrams_ = 0;

  std::mutex mutex_;
  // Guarded by mutex_:
  std::vector<std::function<void()>> tasks_;
  size_t openLinks_ = 0;
  std::condition_variable linksChanged_;

  // Used by the device's thread alone:
  bool stop_ = false;
  std::map<uint32_t, std::shared_ptr<UdpClient>> udpClients_;  // by the keys of their connections
  std::vector<std::shared_ptr<TcpClient>> tcpClients_;

  std::thread thread_;
};

}  // namespace test_devices
