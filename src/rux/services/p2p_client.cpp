#include "rux/services/p2p_client.h"

#include <algorithm>
#include <cstring>
#include <thread>
#include <utility>

#include "base/socket.h"
#include "rux/kit.h"

namespace rux {

using base::IsSameAddress;
using base::milliseconds;

namespace {

constexpr size_t kLongestName = 25;

}  // namespace

CRuxP2pClient::CRuxP2pClient(Version version, SendRaw send,
                             std::function<sockaddr_in()> localAddress,
                             std::function<void()> onWork)
    : rules_(RulesOf(version)),
      send_(std::move(send)),
      localAddress_(std::move(localAddress)),
      onWork_(std::move(onWork)),
      limit_(rules_.punching.limit) {}

void CRuxP2pClient::SetSink(IRuxP2pSink* sink) {
  const std::lock_guard lock(mutex_);
  sink_ = sink;
}

void CRuxP2pClient::SetCB(void (*callback)(void*, int, char*, char*, long long)) {
  const std::lock_guard lock(mutex_);
  callback_ = callback;
}

void CRuxP2pClient::SetTimeOut(unsigned long ms) {
  // Applications can pass the largest possible number to wait without a limit. Such a number would
  // overflow below.
  constexpr unsigned long kLongest = 1UL << 31;
  const std::lock_guard lock(mutex_);
  limit_ = milliseconds(std::min(ms, kLongest));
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
  brokers_[0] = brokers_[1] = *address;
  brokers_[1].sin_port = htons(static_cast<uint16_t>(port + 1));
}

int CRuxP2pClient::ConnectServer(char* localName, char* remoteName, long long userData) {
  if (!localName || !remoteName || std::strlen(localName) > kLongestName ||
      std::strlen(remoteName) > kLongestName) {
    return 0;
  }
  const std::string key = std::string(localName) + '@' + remoteName;
  {
    const std::lock_guard lock(mutex_);
    attempts_[key] = {.localName = localName,
                      .remoteName = remoteName,
                      .userData = userData,
                      .limit = limit_,
                      .secondAnswer = {}};
  }
  onWork_();
  return 1;
}

sockaddr CRuxP2pClient::GetLocalAddr() {
  const sockaddr_in address = localAddress_();
  sockaddr result;
  std::memcpy(&result, &address, sizeof result);
  return result;
}

void CRuxP2pClient::Start() {
  {
    const std::lock_guard lock(mutex_);
    isStarted_ = true;
  }
  onWork_();
}

void CRuxP2pClient::Stop() {
  const std::lock_guard lock(mutex_);
  if (!std::exchange(isStarted_, false)) return;  // attempts that wait for Start are kept
  attempts_.clear();
  received_.clear();
}

void CRuxP2pClient::Clear() {
  const std::lock_guard lock(mutex_);
  attempts_.clear();
}

void CRuxP2pClient::OnMessage(const P2pMessage& message, const sockaddr_in& from) {
  constexpr size_t kMostWaiting = 1000;
  // Messages that are already queued are ignored, because the broker can repeat its answers faster
  // than this client can try all addresses.
  const auto saysTheSame = [&](const Received& other) {
    return other.message.command == message.command && other.message.key == message.key &&
           other.message.step == message.step && IsSameAddress(other.from, from) &&
           IsSameAddress(other.message.publicAddress, message.publicAddress);
  };
  {
    const std::lock_guard lock(mutex_);
    if (!isStarted_ || received_.size() >= kMostWaiting) return;
    if (std::ranges::any_of(received_, saysTheSame)) return;
    received_.push_back({message, from});
  }
  onWork_();
}

void CRuxP2pClient::Run(Time now) {
  std::vector<Attempt> ended;
  std::vector<Outgoing> outgoing;
  {
    const std::lock_guard lock(mutex_);
    if (!isStarted_) return;
    for (const Received& received : std::exchange(received_, {})) Handle(received);
    if (now - lastPass_ >= rules_.punching.pass) {
      lastPass_ = now;
      for (auto at = attempts_.begin(); at != attempts_.end();) {
        auto& [key, attempt] = *at;
        if (attempt.state == State::kConnected || attempt.state == State::kFailed) {
          ended.push_back(attempt);
          at = attempts_.erase(at);
          continue;
        }
        Ask(key);
        Count(attempt);
        ++at;
      }
    }
    outgoing.swap(outgoing_);
  }
  for (const auto& [datagram, to, rest] : outgoing) {
    send_(datagram, to);
    if (rest > milliseconds(0)) std::this_thread::sleep_for(rest);
    const std::lock_guard lock(mutex_);
    if (!isStarted_) return;
  }
  Report(ended);
}

bool CRuxP2pClient::HasWork() {
  const std::lock_guard lock(mutex_);
  return isStarted_ && !(attempts_.empty() && received_.empty());
}

void CRuxP2pClient::Report(const std::vector<Attempt>& ended) {
  for (Attempt attempt : ended) {
    std::unique_lock lock(mutex_);
    if (!isStarted_) return;  // the application has called Stop in the previous event
    IRuxP2pSink* const sink = sink_;
    const auto callback = callback_;
    lock.unlock();
    const int result = attempt.state == State::kConnected ? 0 : 1;
    char* const local = attempt.localName.data();
    char* const remote = attempt.remoteName.data();
    sockaddr address;
    std::memcpy(&address, &attempt.peer, sizeof address);
    if (sink) sink->OnP2pConnectResult(address, result, local, remote, attempt.userData);
    if (callback) callback(&address, result, local, remote, attempt.userData);
  }
}

void CRuxP2pClient::Send(std::string datagram, const sockaddr_in& to, milliseconds rest) {
  outgoing_.push_back({std::move(datagram), to, rest});
}

void CRuxP2pClient::Ask(const std::string& key) {
  const std::string request = WriteP2pMessage(
      {.command = P2pMessage::kRequest, .key = key, .localAddress = localAddress_()},
      rules_.version);
  for (const sockaddr_in& broker : brokers_) Send(request, broker);
}

void CRuxP2pClient::Count(Attempt& attempt) {
  constexpr int kMostSinceAnswer = 30;
  ++attempt.passes;
  if (attempt.passesSinceAnswer >= 0) ++attempt.passesSinceAnswer;
  if (attempt.passesSinceAnswer >= kMostSinceAnswer) {
    if (rules_.version == Version::kOne) {
      Log(rules_.version, "p2p timeout 1 %d \n", attempt.passesSinceAnswer);
    } else {
      Log(rules_.version, "p2p timeout 1 %d - %d\n", attempt.passesSinceAnswer, attempt.passes);
    }
    attempt.state = State::kFailed;
  } else if (attempt.passes * rules_.punching.pass > attempt.limit) {
    Log(rules_.version, "p2p timeout 2\n");
    attempt.state = State::kFailed;
  }
}

void CRuxP2pClient::Handle(const Received& received) {
  const auto found = attempts_.find(received.message.key);
  if (found == attempts_.end()) return;
  auto& [key, attempt] = *found;
  const bool isOver = attempt.state == State::kConnected;
  switch (received.message.command) {
    case P2pMessage::kPeer:
      // Accept peer addresses only from the broker. Otherwise anybody could make this client send
      // datagrams to any address.
      if (!isOver && received.from.sin_addr.s_addr == brokers_[0].sin_addr.s_addr) {
        OnPeer(key, attempt, received);
      }
      break;
    case P2pMessage::kPunch:
      if (!isOver) attempt.state = State::kPunched;
      Confirm(key, received.from, 1);
      break;
    case P2pMessage::kConfirm:
      if (!isOver) {
        attempt.state = State::kConnected;
        attempt.peer = received.from;
        Log(rules_.version, "%s  p2p OK\r\n", key.c_str());
      }
      if (received.message.step != 2) Confirm(key, received.from, 2);
      break;
    default:
      break;
  }
}

void CRuxP2pClient::OnPeer(const std::string& key, Attempt& attempt, const Received& received) {
  if (attempt.passesSinceAnswer < 0) {
    attempt.passesSinceAnswer = 0;
    attempt.state = State::kPunching;
  }
  const bool isSecond = !IsSameAddress(received.from, brokers_[0]);
  if (isSecond) {
    attempt.secondAnswer = received.message;
  } else if (attempt.secondAnswer && rules_.punching.usesSecondAnswer) {
    Punch(key, *attempt.secondAnswer);
  }
  Punch(key, received.message);
}

// Sends punch messages to all addresses at which the peer may be reachable. This client's router
// then accepts datagrams from these addresses.
void CRuxP2pClient::Punch(const std::string& key, const P2pMessage& peer) {
  const std::string otherKey = MirroredKey(key);
  const std::string punch =
      WriteP2pMessage({.command = P2pMessage::kPunch, .key = otherKey, .step = 1}, rules_.version);
  // The public address is missing if the peer hasn't sent a request to this port of the broker yet.
  if (peer.publicAddress.sin_port == 0) return Send(punch, peer.localAddress);
  Send(punch, peer.publicAddress);
  if (!peer.isSameNetwork) Guess(punch, peer.publicAddress);
  Send(punch, peer.localAddress);
  sockaddr_in forwarded = peer.publicAddress;
  forwarded.sin_port = peer.localAddress.sin_port;
  Send(punch, forwarded);
  const std::string address = AddressAndPort(peer.publicAddress, rules_.version);
  if (rules_.version == Version::kOne) {
    Log(rules_.version, "%s Try p2p to %s-W:%s\r\n", key.c_str(), otherKey.c_str(),
        address.c_str());
  } else {
    Log(rules_.version, "%s Try p2p to %s-W:%s - %d\r\n", key.c_str(), otherKey.c_str(),
        address.c_str(), peer.isSameNetwork);
  }
}

// Sends punch messages to ports near the peer's known port. Many routers use the next port for each
// new destination, so the peer probably sends to this client from one of them.
void CRuxP2pClient::Guess(const std::string& datagram, const sockaddr_in& address) {
  constexpr int kRounds = 4;
  const auto& [pass, limit, first, last, guessesHighBytes, usesSecond] = rules_.punching;
  const uint16_t port = ntohs(address.sin_port);
  sockaddr_in guess = address;
  for (int round = 0; round < kRounds; ++round) {
    for (int offset = first; offset <= last; ++offset) {
      if (guessesHighBytes) {
        // sin_port is in network byte order, so this addition changes the high byte of the port.
        guess.sin_port = static_cast<uint16_t>(address.sin_port + offset);
        Send(datagram, guess);
      }
      guess.sin_port = htons(static_cast<uint16_t>(port + offset));
      const int rest = !guessesHighBytes ? 0 : offset == last ? 6 : 1;
      Send(datagram, guess, milliseconds(rest));
    }
  }
}

void CRuxP2pClient::Confirm(const std::string& key, const sockaddr_in& to, int step) {
  const std::string otherKey = MirroredKey(key);
  Send(WriteP2pMessage({.command = P2pMessage::kConfirm, .key = otherKey, .step = step},
                       rules_.version),
       to);
  Log(rules_.version, "%s confirm%d p2p to %s-W:%s\r\n", key.c_str(), step, otherKey.c_str(),
      AddressAndPort(to, rules_.version).c_str());
}

}  // namespace rux
