// A master and server in one, for devices and clients of this kit: it knows the device that has logged
// in, tells both sides where to knock, and relays. It speaks from its own knowledge of the bytes.
#pragma once

#include <map>
#include <set>

#include "base/udp.h"
#include "test_devices/tcp_server.h"
#include "uidl/kit.h"

class MeetingServer {
 public:
  struct Options {
    int answer = 0;        // to the question for the device, if not the truth: 0212 on line,
                           // 0227 unknown, 0229 asleep
    bool onlyTcp = false;  // no datagram arrives
    bool denies = false;   // the device
    bool sleeps = false;   // the device, until it logs in anew
    // The client's router counts as one that changes ports, though there is none.
    bool hidesClient = false;
    // Where it is, and the ports of others there that know the device, too.
    std::string host = "127.0.0.1";
    std::vector<uint16_t> others;
  };

  MeetingServer() : MeetingServer(Options{}) {}
  // Port 0 takes a free one.
  explicit MeetingServer(const Options& options, uint16_t port = 0, uint16_t tcpPort = 0);
  ~MeetingServer();

  // A kit with these asks here, and searches where nobody is.
  uidl::Kit::Options KitOptions() const;
  void Set(const Options& options);
  // Waits for so many messages with this command.
  bool WaitForCommand(int command, int count = 1);
  std::vector<std::string> Messages(int command);
  void DropLinks() { tcp_.DropLinks(); }

 private:
  class Stream;
  using Way = std::function<void(const std::string& message)>;
  // One side of a session.
  struct Side {
    sockaddr_in address{};
    Way send;
    uint32_t router = 0;
    // As it has told them: four at home, eight outside and a word for each.
    std::string homes, outside;
  };
  // Told to one side of a session until it has heard it.
  struct RelayStart {
    std::string id;
    bool isForDevice;
    Side to;
    std::string message;
    int repeats = 0;
  };

  void Run();
  void OnMessage(const std::string& message, const Side& from);
  void Punch(const std::string& uid, const std::string& id, Side client);
  void StartRelay(const std::string& uid, const std::string& id);
  void RepeatRelayStarts();
  void Relay(const Side& to, std::string message, int command);

  base::UdpSocket socket_;
  std::atomic<bool> stop_ = false;

  std::mutex mutex_;
  std::condition_variable heard_;
  // Guarded by mutex_:
  Options options_;
  Side device_;
  std::map<std::string, Side> clients_;  // by the session's id
  std::map<std::string, uint32_t> relays_;
  std::vector<RelayStart> relayStarts_;
  std::vector<std::string> messages_;

  test_devices::TcpServer tcp_;
  std::thread thread_;
};
