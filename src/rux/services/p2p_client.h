// Hole punching: opens ways through routers to other clients of a broker.
#pragma once

#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "rux.h"
#include "rux/core/rules.h"
#include "rux/services/p2p_messages.h"
#include "rux/services/relay_channels.h"

namespace rux {

// Applications call it from any thread; the endpoint runs it on one of its own, where results are
// reported.
class CRuxP2pClient final : public IRuxP2pClient {
 public:
  // onWork runs when Run has something to do.
  CRuxP2pClient(Version version, SendRaw send, std::function<sockaddr_in()> localAddress,
                std::function<void()> onWork);

  void SetSink(IRuxP2pSink* sink) override;
  void SetNatServer(char* host, long port) override;
  void SetTimeOut(unsigned long ms) override;
  int ConnectServer(char* localName, char* remoteName, long long userData) override;
  sockaddr GetLocalAddr() override;
  void Start() override;
  void Stop() override;
  void Clear() override;
  void SetCB(void (*callback)(void*, int, char*, char*, long long)) override;

  // From any thread; dropped while the client is stopped.
  void OnMessage(const P2pMessage& message, const sockaddr_in& from);
  // Handles what has come and, every so often, asks the broker again.
  void Run(Time now);
  bool HasWork();

 private:
  enum class State { kWaiting, kPunching, kPunched, kConnected, kFailed };

  // An attempt to reach one client.
  struct Attempt {
    std::string localName, remoteName;
    long long userData = 0;
    base::milliseconds limit{};
    State state = State::kWaiting;
    int passes = 0;
    int passesSinceAnswer = -1;  // -1: the broker hasn't answered
    sockaddr_in peer{};
    std::optional<P2pMessage> secondAnswer;  // from the broker's second port
  };
  struct Outgoing {
    std::string datagram;
    sockaddr_in to;
    base::milliseconds rest;  // after it
  };
  struct Received {
    P2pMessage message;
    sockaddr_in from;
  };

  // With mutex_ held:
  void Send(std::string datagram, const sockaddr_in& to, base::milliseconds rest = {});
  void Handle(const Received& received);
  void OnPeer(const std::string& key, Attempt& attempt, const Received& received);
  void Punch(const std::string& key, const P2pMessage& peer);
  void Guess(const std::string& datagram, const sockaddr_in& address);
  void Confirm(const std::string& key, const sockaddr_in& to, int step);
  void Ask(const std::string& key);
  void Count(Attempt& attempt);

  void Report(const std::vector<Attempt>& ended);

  const Rules& rules_;
  const SendRaw send_;
  const std::function<sockaddr_in()> localAddress_;
  const std::function<void()> onWork_;

  std::mutex mutex_;
  // Guarded by mutex_:
  IRuxP2pSink* sink_ = nullptr;
  void (*callback_)(void*, int, char*, char*, long long) = nullptr;
  base::milliseconds limit_;
  bool isStarted_ = false;
  sockaddr_in brokers_[2]{};  // its port and the next one
  std::map<std::string, Attempt> attempts_;
  std::deque<Received> received_;
  std::vector<Outgoing> outgoing_;  // leaves when the lock is free
  Time lastPass_;
};

}  // namespace rux
