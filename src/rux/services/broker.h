// Introduces clients to each other: two that ask for one another are told where the other one is.
#pragma once

#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "rux/core/rules.h"
#include "rux/endpoint/udp_socket.h"
#include "rux/services/p2p_messages.h"

namespace rux {

// Any thread may call it, and readers do all at once.
class Broker {
 public:
  explicit Broker(Version version) : version_(version) {}

  void OnMessage(const P2pMessage& message, const std::shared_ptr<UdpSocket>& socket,
                 const sockaddr_in& from, Time now);
  void ForgetOld(Time now);
  bool HasWork();  // that may have to be forgotten

 private:
  // A client that looks for another one.
  struct Job {
    std::shared_ptr<UdpSocket> socket;  // at which it asked first
    sockaddr_in publicAddress{};
    std::optional<sockaddr_in> secondAddress;  // as another socket sees it
    sockaddr_in localAddress{};
    Time lastPairing;
    std::list<std::string>::iterator place;
  };

  void OnRequest(const P2pMessage& message, const std::shared_ptr<UdpSocket>& socket,
                 const sockaddr_in& from, Time now);
  void Renew(Job& job, Time now);
  void Forget(const std::string& key);
  void Introduce(const std::string& key, const Job& job, const Job& other);

  const Version version_;

  std::mutex mutex_;
  // Guarded by mutex_:
  std::map<std::string, Job> jobs_;
  std::list<std::string> keys_;  // of the jobs, by their last pairing
};

}  // namespace rux
