// A simulated master that is also the device's server. It knows the device that has logged in, asks
// both sides to punch holes, and relays. It reads and writes messages without the library's code.
#pragma once

#include <map>
#include <set>

#include "base/udp.h"
#include "test_devices/tcp_server.h"
#include "uidl/endpoint.h"

class SimulatedMaster {
 public:
  struct Options {
    // The command with which queries for the device are answered: 0x0212 online, 0x0227 unknown,
    // 0x0229 asleep. 0 stands for the true answer.
    int answer = 0;
    bool onlyTcp = false;       // ignores all datagrams
    bool deniesDevice = false;  // refuses to name the device's servers
    bool deviceSleeps = false;  // says that the device sleeps, until it logs in again
    // Pretends that the client is behind a router that changes ports.
    bool clientChangesPort = false;
    // The address of this server, and the ports of more servers at this
    // address that know the device.
    std::string host = "127.0.0.1";
    std::vector<uint16_t> otherServerPorts;
  };

  SimulatedMaster() : SimulatedMaster(Options{}) {}
  // A port of 0 stands for any free port.
  explicit SimulatedMaster(const Options& options, uint16_t port = 0, uint16_t tcpPort = 0);
  ~SimulatedMaster();

  // Returns options for an endpoint that uses this master and finds no device on the local network.
  uidl::Endpoint::Options EndpointOptions() const;
  void SetOptions(const Options& options);
  // Waits until this number of messages with the command have arrived.
  // Returns false after 20 seconds.
  bool WaitForCommand(int command, int count = 1);
  std::vector<std::string> Messages(int command);
  void DropLinks() { tcp_.DropLinks(); }

 private:
  class Stream;
  using SendFunction = std::function<void(const std::string& message)>;
  // The device or the client of a session.
  struct SessionSide {
    sockaddr_in address{};
    SendFunction send;
    uint32_t router = 0;
    // The addresses that this side has reported, copied from its message. localAddresses contains
    // one address of a device, or four of a client. publicAddresses contains eight addresses, and
    // then a u32 for each of them: 1 if its port has changed.
    std::string localAddresses, publicAddresses;
  };
  // The message that starts a relay. It is repeated until the receiver confirms it.
  struct RelayStart {
    std::string id;
    bool isForDevice;
    SessionSide to;
    std::string message;
    int repeats = 0;
  };

  void Run();
  void OnMessage(const std::string& message, const SessionSide& from);
  void SendPunchRequests(const std::string& uid, const std::string& id, SessionSide client);
  void StartRelay(const std::string& uid, const std::string& id);
  void RepeatRelayStarts();
  void RelayMessage(const SessionSide& to, std::string message, int command);

  base::UdpSocket socket_;
  std::atomic<bool> stop_ = false;

  std::mutex mutex_;
  std::condition_variable received_;
  // Guarded by mutex_:
  Options options_;
  SessionSide device_;
  std::map<std::string, SessionSide> clients_;  // by the session's id
  std::map<std::string, uint32_t> relayIds_;
  std::vector<RelayStart> relayStarts_;
  std::vector<std::string> messages_;

  test_devices::TcpServer tcp_;
  std::thread thread_;
};
