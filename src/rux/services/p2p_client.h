// Reaches other clients behind routers by hole punching, with the help of a broker.
#pragma once

#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "rux.h"
#include "rux/core/version_rules.h"
#include "rux/services/p2p_messages.h"
#include "rux/services/relay_channels.h"

namespace rux {

// Applications can call the functions from any thread. The endpoint's service thread does the work
// and reports the results.
class CRuxP2pClient final : public IRuxP2pClient {
 public:
  // "onWorkAdded" is called when there is new work for the service thread.
  CRuxP2pClient(Version version, SendDatagramFunction sendDatagram,
                std::function<sockaddr_in()> getLocalAddress, std::function<void()> onWorkAdded);

  void SetSink(IRuxP2pSink* sink) override;
  void SetNatServer(char* host, long port) override;
  void SetTimeOut(unsigned long ms) override;
  int ConnectServer(char* localName, char* remoteName, long long userData) override;
  sockaddr GetLocalAddr() override;
  void Start() override;
  void Stop() override;
  void Clear() override;
  void SetCB(void (*callback)(void*, int, char*, char*, long long)) override;

  // Queues a message for the service thread. Can be called from any thread. While the client is
  // stopped, messages are ignored.
  void OnMessage(const P2pMessage& message, const sockaddr_in& from);
  // Handles the queued messages, repeats the requests to the broker and reports the results. Called
  // regularly by the service thread.
  void ContinueAttempts(Time now);
  bool HasPendingWork();

 private:
  enum class State { kWaitingForBroker, kPunching, kPunchReceived, kConnected, kFailed };

  // An attempt to reach one client.
  struct Attempt {
    std::string localName, remoteName;
    long long userData = 0;
    base::milliseconds timeout{};
    State state = State::kWaitingForBroker;
    int rounds = 0;
    int roundsSinceAnswer = -1;  // -1 until the broker has answered
    sockaddr_in peerAddress{};
    std::optional<P2pMessage> answerFromSecondPort;
  };
  struct OutgoingDatagram {
    std::string datagram;
    sockaddr_in destination;
    base::milliseconds pauseAfter;
  };
  struct ReceivedMessage {
    P2pMessage message;
    sockaddr_in from;
  };

  // These functions must be called with mutex_ locked:
  void QueueDatagram(std::string datagram, const sockaddr_in& destination,
                     base::milliseconds pauseAfter = {});
  void HandleMessage(const ReceivedMessage& received);
  void OnPeerAddress(const std::string& key, Attempt& attempt, const ReceivedMessage& received);
  void SendPunchMessages(const std::string& key, const P2pMessage& brokerAnswer);
  void SendToGuessedPorts(const std::string& datagram, const sockaddr_in& address);
  void SendPunchConfirmation(const std::string& key, const sockaddr_in& destination, int step);
  void SendRequestToBroker(const std::string& key);
  void FailIfTimedOut(Attempt& attempt);

  void ReportResults(const std::vector<Attempt>& endedAttempts);

  const VersionRules& rules_;
  const SendDatagramFunction sendDatagram_;
  const std::function<sockaddr_in()> getLocalAddress_;
  const std::function<void()> onWorkAdded_;

  std::mutex mutex_;
  // Guarded by mutex_:
  IRuxP2pSink* sink_ = nullptr;
  void (*callback_)(void*, int, char*, char*, long long) = nullptr;
  base::milliseconds timeout_;
  bool isStarted_ = false;
  // The broker receives requests on two ports. The second port number is the first plus 1.
  sockaddr_in brokerAddresses_[2]{};
  std::map<std::string, Attempt> attempts_;
  std::deque<ReceivedMessage> received_;
  std::vector<OutgoingDatagram> outgoing_;  // sent after mutex_ has been unlocked
  Time lastRound_;
};

}  // namespace rux
