// A device at the other end of a session whose datagrams may get lost or arrive late. It speaks the
// media channels' protocol from its own knowledge of the bytes.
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
  bool old = false;        // 16 bytes for account and password
  bool silent = false;     // never answers a log-in
  uint8_t refusal = 3;     // of any other account
  int lockedChannel = -1;  // refuses every log-in
  bool poorLink = false;   // loses a third of all datagrams, delays others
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

  // One at a time.
  std::shared_ptr<uidl::Session> Connect();
  void End(uidl::SessionStatus status);
  // Repeated until the client has it, before the next one.
  void Send(IOCtrl message);
  void SendRaw(uint8_t channel, Bytes datagram);

  // What the client sent, each message once.
  std::vector<IOCtrl> Received() const;
  size_t Logins() const;  // channels that are logged in
  bool WaitForAllSent();
  bool WaitForLeft(int sessions);  // so many sessions that the client has closed

 private:
  class ClientSession;
  struct Datagram {
    uint8_t channel;
    Bytes bytes;
  };

  // One direction.
  class Link {
   public:
    explicit Link(bool poor) : poor_(poor) {}
    // What arrives now that this one was sent.
    std::vector<Datagram> Pass(Datagram datagram);
    // Nothing of one session reaches the next.
    void Forget() { late_.clear(); }

   private:
    const bool poor_;
    std::mt19937 random_{1};
    std::vector<Datagram> late_;
  };

  void Run();
  void Handle(const Datagram& datagram);
  void HandleLogin(const Datagram& request);
  void HandleIOCtrl(const Datagram& request);
  void Queue(IOCtrl message);
  void ToClient(Datagram datagram);

  const DeviceSetup setup_;

  // Held during the client's callbacks, so that a channel that is off hears nothing.
  std::recursive_mutex sinksMutex_;  // a sink may take itself off while it is called
  std::map<uint8_t, uidl::ChannelSink*> sinks_;

  mutable std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_:
  uidl::SessionStatus status_ = uidl::kInvalidSession;
  std::function<void(uidl::SessionStatus)> onEnd_;
  int left_ = 0;
  bool ending_ = false;
  Link fromClient_{setup_.poorLink};
  Link toClient_{setup_.poorLink};
  std::deque<Datagram> arrived_;
  std::deque<Datagram> toSend_;  // the first is repeated until it is acknowledged
  std::map<uint8_t, uint32_t> lastSent_;
  std::map<uint8_t, uint32_t> lastReceived_;
  std::map<uint8_t, bool> loggedIn_;
  std::vector<IOCtrl> received_;

  std::thread thread_;
};
