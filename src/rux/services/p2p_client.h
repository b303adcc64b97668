// Reaches other clients behind routers by hole punching, with the help of a broker.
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

// Applications can call the functions from any thread. The endpoint calls DoPendingWork regularly
// on its own thread, which also reports the results.
class CRuxP2pClient final : public IRuxP2pClient {
 public:
  // "onWorkAdded" is called when there is new work for DoPendingWork.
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

  // Queues a message for DoPendingWork. Can be called from any thread. While the client is stopped,
  // messages are ignored.
  void OnMessage(const P2pMessage& message, const sockaddr_in& from);
  // Handles the queued messages, repeats the requests to the broker and reports the results.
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
    int passesSinceAnswer = -1;  // -1 until the broker has answered
    sockaddr_in peer{};
    std::optional<P2pMessage> secondAnswer;
  };
  struct Outgoing {
    std::string datagram;
    sockaddr_in to;
    base::milliseconds rest;
  };
  struct Received {
    P2pMessage message;
    sockaddr_in from;
  };

  // These functions must be called with mutex_ locked:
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
  sockaddr_in brokers_[2]{};  // the broker's address, and the same address with the next port
  std::map<std::string, Attempt> attempts_;
  std::deque<Received> received_;
  std::vector<Outgoing> outgoing_;  // sent after mutex_ has been unlocked
  Time lastPass_;
};

}  // namespace rux
