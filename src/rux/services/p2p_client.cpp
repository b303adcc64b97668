#include "rux/services/p2p_client.h"

#include <algorithm>
#include <cstring>
#include <thread>
#include <utility>

#include "base/socket.h"
#include "rux/library.h"

namespace rux {

using base::IsSameAddress;
using base::milliseconds;

namespace {

constexpr size_t kMaxNameLength = 25;

}  // namespace

CRuxP2pClient::CRuxP2pClient(Version version, SendDatagramFunction sendDatagram,
                             std::function<sockaddr_in()> getLocalAddress,
                             std::function<void()> onWorkAdded)
    : rules_(GetVersionRules(version)),
      sendDatagram_(std::move(sendDatagram)),
      getLocalAddress_(std::move(getLocalAddress)),
      onWorkAdded_(std::move(onWorkAdded)),
      timeout_(rules_.punching.timeout) {}

void CRuxP2pClient::SetSink(IRuxP2pSink* sink) {
  const std::lock_guard lock(mutex_);
  sink_ = sink;
}

void CRuxP2pClient::SetCB(void (*callback)(void*, int, char*, char*, long long)) {
  const std::lock_guard lock(mutex_);
  callback_ = callback;
}

void CRuxP2pClient::SetTimeOut(unsigned long ms) {
  // Applications can pass the largest number to wait without a limit. It would overflow below.
  constexpr unsigned long kMaxTimeout = 1UL << 31;
  const std::lock_guard lock(mutex_);
  timeout_ = milliseconds(std::min(ms, kMaxTimeout));
}

void CRuxP2pClient::SetNatServer(char* host, long port) {
  const auto address = base::ResolveIpv4(host ? host : "", static_cast<uint16_t>(port));
  if (!address) {
    if (rules_.version == Version::kOne) {
      // The text is "Can't reach the host" in Chinese, encoded in GBK.
      return Log(rules_.version, "\xB7\xC3\xCE\xCA\xB2\xBB\xC1\xCB\xD6\xF7\xBB\xFA\r\n");
    }
    return Log(rules_.version, "the P2P broker %s can't be found\r\n", host ? host : "");
  }
  const std::lock_guard lock(mutex_);
  brokerAddresses_[0] = brokerAddresses_[1] = *address;
  brokerAddresses_[1].sin_port = htons(static_cast<uint16_t>(port + 1));
}

int CRuxP2pClient::ConnectServer(char* localName, char* remoteName, long long userData) {
  if (!localName || !remoteName || std::strlen(localName) > kMaxNameLength ||
      std::strlen(remoteName) > kMaxNameLength) {
    return 0;
  }
  const std::string key = std::string(localName) + '@' + remoteName;
  {
    const std::lock_guard lock(mutex_);
    attempts_[key] = {.localName = localName,
                      .remoteName = remoteName,
                      .userData = userData,
                      .timeout = timeout_,
                      .answerFromSecondPort = {}};
  }
  onWorkAdded_();
  return 1;
}

sockaddr CRuxP2pClient::GetLocalAddr() {
  const sockaddr_in address = getLocalAddress_();
  sockaddr result;
  std::memcpy(&result, &address, sizeof result);
  return result;
}

void CRuxP2pClient::Start() {
  {
    const std::lock_guard lock(mutex_);
    isStarted_ = true;
  }
  onWorkAdded_();
}

void CRuxP2pClient::Stop() {
  const std::lock_guard lock(mutex_);
  // If the client hasn't been started, keep the attempts: they begin when Start is called.
  if (!std::exchange(isStarted_, false)) return;
  attempts_.clear();
  received_.clear();
}

void CRuxP2pClient::Clear() {
  const std::lock_guard lock(mutex_);
  attempts_.clear();
}

void CRuxP2pClient::OnMessage(const P2pMessage& message, const sockaddr_in& from) {
  constexpr size_t kMaxWaitingMessages = 1000;
  // Ignore a message that is already queued. The broker can repeat its answers faster than this
  // client can try all addresses.
  const auto isDuplicate = [&](const ReceivedMessage& other) {
    return other.message.command == message.command && other.message.key == message.key &&
           other.message.step == message.step && IsSameAddress(other.from, from) &&
           IsSameAddress(other.message.publicAddress, message.publicAddress);
  };
  {
    const std::lock_guard lock(mutex_);
    if (!isStarted_ || received_.size() >= kMaxWaitingMessages) return;
    if (std::ranges::any_of(received_, isDuplicate)) return;
    received_.push_back({message, from});
  }
  onWorkAdded_();
}

void CRuxP2pClient::ContinueAttempts(Time now) {
  std::vector<Attempt> endedAttempts;
  std::vector<OutgoingDatagram> outgoing;
  {
    const std::lock_guard lock(mutex_);
    if (!isStarted_) return;
    for (const ReceivedMessage& received : std::exchange(received_, {})) HandleMessage(received);
    if (now - lastRound_ >= rules_.punching.interval) {
      lastRound_ = now;
      for (auto at = attempts_.begin(); at != attempts_.end();) {
        auto& [key, attempt] = *at;
        if (attempt.state == State::kConnected || attempt.state == State::kFailed) {
          endedAttempts.push_back(attempt);
          at = attempts_.erase(at);
          continue;
        }
        SendRequestToBroker(key);
        FailIfTimedOut(attempt);
        ++at;
      }
    }
    outgoing.swap(outgoing_);
  }
  for (const auto& [datagram, destination, pauseAfter] : outgoing) {
    sendDatagram_(datagram, destination);
    if (pauseAfter > milliseconds(0)) std::this_thread::sleep_for(pauseAfter);
    const std::lock_guard lock(mutex_);
    if (!isStarted_) return;
  }
  ReportResults(endedAttempts);
}

bool CRuxP2pClient::HasPendingWork() {
  const std::lock_guard lock(mutex_);
  return isStarted_ && !(attempts_.empty() && received_.empty());
}

void CRuxP2pClient::ReportResults(const std::vector<Attempt>& endedAttempts) {
  for (Attempt attempt : endedAttempts) {
    std::unique_lock lock(mutex_);
    if (!isStarted_) return;  // the application has called Stop in the previous callback
    IRuxP2pSink* const sink = sink_;
    const auto callback = callback_;
    lock.unlock();
    const int result = attempt.state == State::kConnected ? 0 : 1;
    char* const local = attempt.localName.data();
    char* const remote = attempt.remoteName.data();
    sockaddr address;
    std::memcpy(&address, &attempt.peerAddress, sizeof address);
    if (sink) sink->OnP2pConnectResult(address, result, local, remote, attempt.userData);
    if (callback) callback(&address, result, local, remote, attempt.userData);
  }
}

void CRuxP2pClient::QueueDatagram(std::string datagram, const sockaddr_in& destination,
                                  milliseconds pauseAfter) {
  outgoing_.push_back({std::move(datagram), destination, pauseAfter});
}

void CRuxP2pClient::SendRequestToBroker(const std::string& key) {
  const std::string request = EncodeP2pMessage(
      {.command = P2pMessage::kRequest, .key = key, .localAddress = getLocalAddress_()},
      rules_.version);
  for (const sockaddr_in& broker : brokerAddresses_) QueueDatagram(request, broker);
}

void CRuxP2pClient::FailIfTimedOut(Attempt& attempt) {
  constexpr int kMaxRoundsSinceAnswer = 30;
  ++attempt.rounds;
  if (attempt.roundsSinceAnswer >= 0) ++attempt.roundsSinceAnswer;
  if (attempt.roundsSinceAnswer >= kMaxRoundsSinceAnswer) {
    if (rules_.version == Version::kOne) {
      Log(rules_.version, "p2p timeout 1 %d \n", attempt.roundsSinceAnswer);
    } else {
      Log(rules_.version, "p2p timeout 1 %d - %d\n", attempt.roundsSinceAnswer, attempt.rounds);
    }
    attempt.state = State::kFailed;
  } else if (attempt.rounds * rules_.punching.interval > attempt.timeout) {
    Log(rules_.version, "p2p timeout 2\n");
    attempt.state = State::kFailed;
  }
}

void CRuxP2pClient::HandleMessage(const ReceivedMessage& received) {
  const auto found = attempts_.find(received.message.key);
  if (found == attempts_.end()) return;
  auto& [key, attempt] = *found;
  const bool isConnected = attempt.state == State::kConnected;
  switch (received.message.command) {
    case P2pMessage::kPeerAddress:
      // Accept peer addresses only from the broker. Otherwise anybody could make this client send
      // datagrams to any address.
      if (!isConnected && received.from.sin_addr.s_addr == brokerAddresses_[0].sin_addr.s_addr) {
        OnPeerAddress(key, attempt, received);
      }
      break;
    case P2pMessage::kPunch:
      if (!isConnected) attempt.state = State::kPunchReceived;
      SendPunchConfirmation(key, received.from, 1);
      break;
    case P2pMessage::kConfirm:
      if (!isConnected) {
        attempt.state = State::kConnected;
        attempt.peerAddress = received.from;
        Log(rules_.version, "%s  p2p OK\r\n", key.c_str());
      }
      if (received.message.step != 2) SendPunchConfirmation(key, received.from, 2);
      break;
    default:
      break;
  }
}

void CRuxP2pClient::OnPeerAddress(const std::string& key, Attempt& attempt,
                                  const ReceivedMessage& received) {
  if (attempt.roundsSinceAnswer < 0) {
    attempt.roundsSinceAnswer = 0;
    attempt.state = State::kPunching;
  }
  const bool isSecond = !IsSameAddress(received.from, brokerAddresses_[0]);
  if (isSecond) {
    attempt.answerFromSecondPort = received.message;
  } else if (attempt.answerFromSecondPort && rules_.punching.usesAnswerOfSecondPort) {
    SendPunchMessages(key, *attempt.answerFromSecondPort);
  }
  SendPunchMessages(key, received.message);
}

// Sends punch messages to all addresses at which the peer may be reachable. This client's router
// then accepts datagrams from these addresses.
void CRuxP2pClient::SendPunchMessages(const std::string& key, const P2pMessage& brokerAnswer) {
  const std::string peerKey = GetPeerKey(key);
  const std::string punch =
      EncodeP2pMessage({.command = P2pMessage::kPunch, .key = peerKey, .step = 1}, rules_.version);
  // The public address can be missing if the peer has sent requests to only one of the broker's two
  // ports.
  if (brokerAnswer.publicAddress.sin_port == 0)
    return QueueDatagram(punch, brokerAnswer.localAddress);
  QueueDatagram(punch, brokerAnswer.publicAddress);
  if (!brokerAnswer.isSameNetwork) SendToGuessedPorts(punch, brokerAnswer.publicAddress);
  QueueDatagram(punch, brokerAnswer.localAddress);
  sockaddr_in forwarded = brokerAnswer.publicAddress;
  forwarded.sin_port = brokerAnswer.localAddress.sin_port;
  QueueDatagram(punch, forwarded);
  const std::string address = FormatAddress(brokerAnswer.publicAddress, rules_.version);
  if (rules_.version == Version::kOne) {
    Log(rules_.version, "%s Try p2p to %s-W:%s\r\n", key.c_str(), peerKey.c_str(), address.c_str());
  } else {
    Log(rules_.version, "%s Try p2p to %s-W:%s - %d\r\n", key.c_str(), peerKey.c_str(),
        address.c_str(), brokerAnswer.isSameNetwork);
  }
}

// Sends punch messages to ports near the peer's known port. Many routers use the next port for each
// new destination, so the peer probably sends to this client from one of them.
void CRuxP2pClient::SendToGuessedPorts(const std::string& datagram, const sockaddr_in& address) {
  constexpr int kRounds = 4;
  const auto& [interval, timeout, first, last, guessesHighBytes, usesSecond] = rules_.punching;
  const uint16_t port = ntohs(address.sin_port);
  sockaddr_in guessedAddress = address;
  for (int round = 0; round < kRounds; ++round) {
    for (int offset = first; offset <= last; ++offset) {
      if (guessesHighBytes) {
        // sin_port is in network byte order, so this addition changes the high byte of the port.
        guessedAddress.sin_port = static_cast<uint16_t>(address.sin_port + offset);
        QueueDatagram(datagram, guessedAddress);
      }
      guessedAddress.sin_port = htons(static_cast<uint16_t>(port + offset));
      const int pause = !guessesHighBytes ? 0 : offset == last ? 6 : 1;
      QueueDatagram(datagram, guessedAddress, milliseconds(pause));
    }
  }
}

void CRuxP2pClient::SendPunchConfirmation(const std::string& key, const sockaddr_in& destination,
                                          int step) {
  const std::string peerKey = GetPeerKey(key);
  QueueDatagram(EncodeP2pMessage({.command = P2pMessage::kConfirm, .key = peerKey, .step = step},
                                 rules_.version),
                destination);
  Log(rules_.version, "%s confirm%d p2p to %s-W:%s\r\n", key.c_str(), step, peerKey.c_str(),
      FormatAddress(destination, rules_.version).c_str());
}

}  // namespace rux
