#include "rux/services/broker.h"

#include "rux/kit.h"
#include "rux/tools.h"

namespace rux {
namespace {

constexpr size_t kMostJobs = 10'000;

// Returns whether two clients are behind the same router and in the same /24 network.
bool AreNeighbours(const sockaddr_in& publicOne, const sockaddr_in& localOne,
                   const sockaddr_in& publicTwo, const sockaddr_in& localTwo) {
  return publicOne.sin_addr.s_addr == publicTwo.sin_addr.s_addr &&
         ntohl(localOne.sin_addr.s_addr) >> 8 == ntohl(localTwo.sin_addr.s_addr) >> 8;
}

}  // namespace

void Broker::OnMessage(const P2pMessage& message, const std::shared_ptr<UdpSocket>& socket,
                       const sockaddr_in& from, Time now) {
  const std::lock_guard lock(mutex_);
  if (message.command == P2pMessage::kRequest) {
    OnRequest(message, socket, from, now);
  } else if (jobs_.contains(message.key)) {
    Log(version_, "Remove key %s\r\n", Printable(message.key).c_str());
    Forget(message.key);
  }
}

void Broker::OnRequest(const P2pMessage& message, const std::shared_ptr<UdpSocket>& socket,
                       const sockaddr_in& from, Time now) {
  socket->Send("1", from);
  const auto known = jobs_.find(message.key);
  if (known == jobs_.end()) {
    if (jobs_.size() >= kMostJobs) Forget(keys_.front());
    jobs_[message.key] = {.socket = socket,
                          .publicAddress = from,
                          .secondAddress = {},
                          .localAddress = message.localAddress,
                          .lastPairing = now,
                          .place = keys_.insert(keys_.end(), message.key)};
    Log(version_, "new client sid:%s-W:%s-L:%s\r\n", Printable(message.key).c_str(),
        AddressAndPort(from, version_).c_str(),
        AddressAndPort(message.localAddress, version_).c_str());
  } else {
    Job& job = known->second;
    job.localAddress = message.localAddress;
    if (job.socket == socket) {
      job.publicAddress = from;
    } else {
      job.secondAddress = from;
    }
  }
  const std::string otherKey = MirroredKey(message.key);
  const auto other = jobs_.find(otherKey);
  if (other == jobs_.end()) return;
  Job& job = jobs_[message.key];
  Introduce(message.key, job, other->second);
  Introduce(otherKey, other->second, job);
  Renew(job, now);
  Renew(other->second, now);
}

void Broker::Renew(Job& job, Time now) {
  keys_.splice(keys_.end(), keys_, job.place);
  job.lastPairing = now;
}

void Broker::Forget(const std::string& key) {
  const auto job = jobs_.find(key);
  keys_.erase(job->second.place);
  jobs_.erase(job);
}

// Sends a client the addresses of its peer. If the client has a second public address, a second
// message is sent there, which contains the second public address of the peer.
void Broker::Introduce(const std::string& key, const Job& job, const Job& other) {
  P2pMessage message{.command = P2pMessage::kPeer,
                     .key = key,
                     .publicAddress = other.publicAddress,
                     .localAddress = other.localAddress,
                     .isSameNetwork = AreNeighbours(job.publicAddress, job.localAddress,
                                                    other.publicAddress, other.localAddress)};
  job.socket->Send(WriteP2pMessage(message, version_), job.publicAddress);
  if (!job.secondAddress) return;
  message.publicAddress = other.secondAddress.value_or(sockaddr_in{});
  job.socket->Send(WriteP2pMessage(message, version_), *job.secondAddress);
}

void Broker::ForgetOld(Time now) {
  constexpr std::chrono::seconds kLife{5};
  const std::lock_guard lock(mutex_);
  while (!keys_.empty() && now - jobs_[keys_.front()].lastPairing >= kLife) {
    Log(version_, "Remove time out %s\r\n", Printable(keys_.front()).c_str());
    Forget(keys_.front());
  }
}

bool Broker::HasWork() {
  const std::lock_guard lock(mutex_);
  return !jobs_.empty();
}

}  // namespace rux
