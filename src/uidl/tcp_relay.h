// The road over TCP, for networks that let no datagrams out: a master names the device's servers,
// and one of them relays.
#pragma once

#include <thread>

#include "uidl/kit.h"
#include "uidl/servers.h"

namespace uidl {

// The kit gets what the relay says from the start of the session on. Until the destructor has
// returned, messages can be sent back.
class TcpRelay final : public Carrier {
 public:
  TcpRelay(std::shared_ptr<Kit> kit, std::shared_ptr<const Masters> masters, std::string uid,
           const RandomId& id);
  ~TcpRelay();

  // Ends the connection, or the search for one.
  void Stop();
  bool Send(const Message& message, const sockaddr_in& to) override;

 private:
  void Run();
  bool FindServers();
  bool AskForSession();

  // Connects to all of them at once; the first that answers stays.
  bool ConnectToAny(const std::vector<sockaddr_in>& addresses);
  // Asks until there is an answer with the command.
  std::optional<Message> Ask(const Message& question, Command answer, milliseconds period);
  std::optional<Message> ReadMessage();

  const std::shared_ptr<Kit> kit_;
  const std::shared_ptr<const Masters> masters_;
  const std::string uid_;
  const RandomId id_;
  std::atomic<bool> stop_ = false;
  std::atomic<bool> isDecided_ = false;  // which connection stays

  std::mutex mutex_;     // held while the socket is replaced, shut down and written to
  base::Socket socket_;  // replaced by the thread alone
  sockaddr_in server_{};
  std::vector<sockaddr_in> servers_;

  std::thread thread_;
};

}  // namespace uidl
