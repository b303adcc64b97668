// A simulated device for tests of AvClient, with a simulated network that can lose and delay
// datagrams. The device has its own implementation of the media channels' protocol.
#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "uidl/session.h"

using Bytes = std::vector<uint8_t>;

struct DeviceSetup {
  std::string account = "admin";
  std::string password = "secret";
  uint32_t channels = 1;
  bool old = false;        // old devices have only 16 bytes for account and password
  bool silent = false;     // never answers a log-in
  uint8_t refusal = 3;     // the result for a wrong account or password
  int lockedChannel = -1;  // the channel on which every log-in is refused
  bool poorLink = false;   // loses a third of all datagrams, and delays some others
};

class MediaDevice {
 public:
  struct IOCtrl {
    uint8_t channel;
    uint32_t type;
    Bytes data;
    bool operator==(const IOCtrl&) const = default;
  };

  explicit MediaDevice(DeviceSetup setup);
  ~MediaDevice();

  // Returns the client's session with this device. There can be only one session at a time.
  std::shared_ptr<uidl::Session> Connect();
  void End(uidl::SessionStatus status);
  // Queues a message to the client. The device repeats each message until the client has
  // acknowledged it, and then sends the next message.
  void Send(IOCtrl message);
  void SendRaw(uint8_t channel, Bytes datagram);

  // Returns the client's messages, without their repetitions.
  std::vector<IOCtrl> Received() const;
  // Returns the number of channels on which the client is logged in.
  size_t CountLoggedInChannels() const;
  // Waits until the client has acknowledged all messages.
  bool WaitForAllSent();
  // Waits until the client has closed this many sessions.
  bool WaitForClosedSessions(int sessions);

 private:
  class ClientSession;
  struct Datagram {
    uint8_t channel;
    Bytes bytes;
  };

  // The simulated network in one direction.
  class Link {
   public:
    explicit Link(bool poor) : poor_(poor) {}
    // Sends a datagram. Returns the datagrams that arrive now, which can include earlier ones.
    std::vector<Datagram> Transfer(Datagram datagram);
    // Drops the delayed datagrams, so that none of them arrives in the next session.
    void DropDelayed() { delayed_.clear(); }

   private:
    const bool poor_;
    std::mt19937 random_{1};
    std::vector<Datagram> delayed_;
  };

  void Run();
  void Handle(const Datagram& datagram);
  void HandleLogin(const Datagram& request);
  void HandleIOCtrl(const Datagram& request);
  void QueueMessage(IOCtrl message);
  void SendToClient(Datagram datagram);

  const DeviceSetup setup_;

  // Locked while the client's sinks are called, so that no sink is called after TurnOffChannel has
  // returned. The mutex is recursive because a sink may call TurnOffChannel itself.
  std::recursive_mutex sinksMutex_;
  std::map<uint8_t, uidl::ChannelSink*> sinks_;

  mutable std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  uidl::SessionStatus status_ = uidl::kInvalidSession;
  std::function<void(uidl::SessionStatus)> onEnd_;
  int closedSessions_ = 0;
  bool stop_ = false;
  Link fromClient_{setup_.poorLink};
  Link toClient_{setup_.poorLink};
  std::deque<Datagram> arrived_;
  std::deque<Datagram> toSend_;  // the first one is repeated until the client acknowledges it
  std::map<uint8_t, uint32_t> lastSent_;
  std::map<uint8_t, uint32_t> lastReceived_;
  std::map<uint8_t, bool> loggedIn_;
  std::vector<IOCtrl> received_;

  std::thread thread_;
};
