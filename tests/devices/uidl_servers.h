// The servers that help to reach a UidlDevice that isn't on the local network: a master, and one
// that tells both sides where to knock and relays.
#pragma once

#include "test_devices/tcp_server.h"
#include "test_devices/uidl_device.h"

namespace test_devices {

class UidlServers {
 public:
  struct Options {
    bool punch = false;
    bool relay = false;
    bool overTcp = false;  // no datagram of a client arrives
    // The router on one side takes a new port for each destination: the device is announced with a
    // wrong port, or can't answer the port that the client is announced with.
    bool deviceChangesPort = false;
    bool clientChangesPort = false;
    bool oldDevice = false;  // see UidlDevice::BecomeOld
    int answer = 0x0212;     // to the question for the device: 0227 unknown, 0229 asleep
  };

  UidlServers(UidlDevice& device, const Options& options);
  ~UidlServers();

  // Has the clients of this process ask here.
  void Announce() const;
  void StartPunching() { punches_ = true; }

  // Waits until a connect has been reported, and returns its result.
  int WaitForResult();

 private:
  // Takes a client's messages out of a stream.
  class Stream;
  using Answer = std::function<void(const std::string& message)>;

  void Run();
  void OnClient(const std::string& message, const sockaddr_in& from, const Answer& answer);
  void OnDevice(std::string message);
  std::string DeviceRouter() const { return {options_.deviceChangesPort ? '\3' : '\2', 0, 0, 0}; }
  void Punch(const std::string& id, const sockaddr_in& client);
  void StartRelay(const std::string& id, const Answer& answer);
  void Send(const std::string& message, const sockaddr_in& to);

  UidlDevice& behind_;
  const sockaddr_in device_;
  const Options options_;
  std::atomic<bool> punches_;
  base::UdpSocket socket_;
  sockaddr_in client_{};
  int requests_ = 0;  // for punches

  std::mutex mutex_;
  std::condition_variable reported_;
  std::vector<int> results_;  // guarded by mutex_

  std::atomic<bool> stop_ = false;
  TcpServer tcp_;
  std::thread thread_;
};

}  // namespace test_devices
