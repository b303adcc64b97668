// A simulated device that clients connect to with the P2P link SDK. It accepts links over UDP and
// over TCP on the same port number:
//
//   LinkDevice device([](LinkClient& client, std::string_view message) { client.Send(message); });
//   link->Connect("", "127.0.0.1", device.port(), 5s);
//
// If an OnCommand function is given, the device can also act as a server or a relay.
//
// A "message" is the data that an application sends over a link, without the headers of the link
// protocol. Links use TCP unless the setting linkType is 1.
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

// One link to the device. The functions that send may be called from any thread. They do nothing
// after the link has ended.
class LinkClient : public std::enable_shared_from_this<LinkClient> {
 public:
  virtual ~LinkClient() = default;

  void Send(std::string_view message) { SendPacket(19, 0, message); }
  // Sends any command of the link protocol.
  void SendPacket(uint32_t command, uint32_t value, std::string_view payload, int32_t code = 0);
  // Like SendPacket, but for another session, because a server has the links of many sessions on
  // one connection.
  void SendPacketForSession(uint32_t packetSession, uint32_t command, uint32_t value,
                            std::string_view payload, int32_t code = 0);

  uint32_t session = 0;
  uint32_t linkType = 0;
  bool isOpen = false;

  // Sends a message over the connection that carries the link.
  virtual void SendMessage(const std::string& message) = 0;
  // Returns the client's address.
  virtual sockaddr_in address() const = 0;
};

class LinkDevice {
 public:
  // Receives a message from a client, on the device's thread.
  using OnMessage = std::function<void(LinkClient&, std::string_view message)>;
  // Receives the commands that the device doesn't answer by itself, for example 6 for "hole
  // request".
  using OnCommand = std::function<void(LinkClient&, uint32_t command, std::string_view payload)>;

  // Receives every packet before the device handles it, including the packet's header. If the
  // filter returns true, the device ignores the packet. Simulated servers and relays handle their
  // packets here.
  using Filter = std::function<bool(LinkClient&, std::string_view packet)>;

  explicit LinkDevice(OnMessage onMessage, OnCommand onCommand = {}, Filter filter = {},
                      const char* host = "127.0.0.1", uint16_t port = 0);
  ~LinkDevice();

  uint16_t port() const { return port_; }

  // Waits until exactly "count" links are open. Returns false if that takes too long.
  bool WaitForLinks(size_t count, base::milliseconds timeout);
  // Runs the task for every open link on the device's thread, and waits until it is finished.
  void ForEachLink(const std::function<void(LinkClient&)>& task);
  // Closes all connections without a close message on the links.
  void DropConnections();
  // From now on, requests to open a link aren't answered.
  void IgnoreOpenRequests() { ignoresOpenRequests_ = true; }
  // From now on, punch messages that contain this number are answered. All others are ignored,
  // because clients also send them to the ports next to the device's port, which can belong to
  // other simulated devices and servers.
  void AnswerPunchMessages(uint32_t number) { punchNumber_ = number; }
  // From now on, every count-th datagram is lost, in both directions together. With 1, the device
  // seems to have disappeared.
  void LoseEveryNthDatagram(int count) { lossInterval_ = count; }

 private:
  class UdpClient;
  class TcpClient;

  void RunThread();
  void ReadDatagrams();
  void AcceptTcpClient();
  void OnLinkMessage(LinkClient& client, std::string_view message);
  void SendDatagram(const std::string& datagram, const sockaddr_in& to);
  bool ShouldLoseDatagram();

  // The settings at the time when the device was created.
  const base::Settings settings_ = base::settings();
  const OnMessage onMessage_;
  const OnCommand onCommand_;
  const Filter filter_;
  base::Socket udp_;
  base::Socket listener_;
  const base::Socket wake_;
  uint16_t port_ = 0;
  std::atomic<int> lossInterval_ = 0;
  std::atomic<bool> ignoresOpenRequests_ = false;
  std::atomic<int> datagramCount_ = 0;
  // Only punch messages that contain this number are answered, or none if it is 0.
  std::atomic<uint32_t> punchNumber_ = 0;

  std::mutex mutex_;
  // Guarded by mutex_:
  std::vector<std::function<void()>> tasks_;
  size_t openLinks_ = 0;
  std::condition_variable linksChanged_;

  // Used only by the device's thread:
  bool stop_ = false;
  std::map<uint32_t, std::shared_ptr<UdpClient>> udpClients_;  // by the keys of the connections
  std::vector<std::shared_ptr<TcpClient>> tcpClients_;

  std::thread thread_;
};

}  // namespace test_devices
