// The servers that help clients to connect to a UidlDevice outside the local network: a master
// server, and a server that arranges hole punching and relays.
#pragma once

#include "test_devices/tcp_server.h"
#include "test_devices/uidl_device.h"

namespace test_devices {

class UidlServers {
 public:
  struct Options {
    bool punch = false;
    bool relay = false;
    bool overTcp = false;  // clients reach the servers only over TCP
    // Simulate a router that uses a different port for each destination, either on the device's
    // side or on the client's side. The port that the servers announce is then wrong.
    bool deviceChangesPort = false;
    bool clientChangesPort = false;
    // The servers report an old version of the device, and exchange the messages of this version
    // with its clients. Use this option together with UidlDevice::ActAsOldVersion.
    bool oldDevice = false;
    // The answer to a query for the device: 0x0212 if it is online, 0x0227 if it is unknown, or
    // 0x0229 if it is asleep.
    int answer = 0x0212;
  };

  UidlServers(UidlDevice& device, const Options& options);
  ~UidlServers();

  // Changes the settings so that the clients in this process use these servers.
  void MakeClientsUseServers() const;
  void StartPunching() { punches_ = true; }

  // Waits until a client has reported the result of its attempt to connect. Returns this result,
  // which is 0 if the client is connected. Returns 1 if no report arrives within 20 seconds.
  int WaitForConnectResult();

 private:
  // Divides the data of a client's TCP connection into messages.
  class ClientStream;
  using Answer = std::function<void(const std::string& message)>;

  void RunThread();
  void OnClientMessage(const std::string& message, const sockaddr_in& from, const Answer& answer);
  void OnDeviceMessage(std::string message);
  std::string GetDeviceRouterType() const {
    return {options_.deviceChangesPort ? '\3' : '\2', 0, 0, 0};
  }
  void SendPunchRequests(const std::string& id, const sockaddr_in& client);
  void StartRelay(const std::string& id, const Answer& answer);
  void Send(const std::string& message, const sockaddr_in& to);

  UidlDevice& simulatedDevice_;
  const sockaddr_in deviceAddress_;
  const Options options_;
  std::atomic<bool> punches_;
  base::UdpSocket socket_;
  sockaddr_in client_{};
  int requests_ = 0;  // how often clients have requested hole punching

  std::mutex mutex_;
  std::condition_variable reported_;
  std::vector<int> results_;  // guarded by mutex_

  std::atomic<bool> stop_ = false;
  TcpServer tcp_;
  std::thread thread_;
};

}  // namespace test_devices
