// Keeps this endpoint registered at relays, under the names of channels: a relay joins the two ends
// that name the same one.
#pragma once

#include <functional>
#include <list>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "rux.h"
#include "rux/core/connection.h"

namespace rux {

// Sends one datagram from the endpoint's first socket.
using SendRaw = std::function<void(std::string_view datagram, const sockaddr_in& to)>;

// Any thread may call it.
class CRuxTransSessionM final : public IRuxTrans {
 public:
  // isSelf tells whether an address is the endpoint's own; onOpen runs after a channel was opened.
  CRuxTransSessionM(Version version, SendRaw send,
                    std::function<bool(const sockaddr_in& address)> isSelf,
                    std::function<void()> onOpen);

  void OpenChannel(char* ip, unsigned short port, char* name) override;
  void CloseChannel(char* ip, unsigned short port, char* name) override;
  void CloseAllChannels() override;

  void CloseChannel(uint32_t key);
  // Where a stream goes that is to run through a channel.
  std::optional<Relay> Find(const std::string& name);
  // Registers all channels once; every 50 ms.
  void Register();
  bool HasWork();

 private:
  struct Channel {
    std::string name;
    Relay relay;
    int left = 300;  // registrations
  };

  const Version version_;
  const SendRaw send_;
  const std::function<bool(const sockaddr_in&)> isSelf_;
  const std::function<void()> onOpen_;

  std::mutex mutex_;
  // Guarded by mutex_:
  std::list<Channel> channels_;
};

}  // namespace rux
