// Registers this endpoint at relays. A relay connects two endpoints that have opened a channel with
// the same name there.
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

// A function that sends a datagram through the endpoint's first socket.
using SendRaw = std::function<void(std::string_view datagram, const sockaddr_in& to)>;

// All functions can be called from any thread.
class CRuxTransSessionM final : public IRuxTrans {
 public:
  // "isOwnAddress" must return whether an address belongs to this endpoint. "onChannelOpened" is
  // called after a channel has been opened.
  CRuxTransSessionM(Version version, SendRaw send,
                    std::function<bool(const sockaddr_in& address)> isSelf,
                    std::function<void()> onOpen);

  void OpenChannel(char* ip, unsigned short port, char* name) override;
  void CloseChannel(char* ip, unsigned short port, char* name) override;
  void CloseAllChannels() override;

  void CloseChannel(uint32_t key);
  // Returns the relay of an open channel, or nullopt if no channel has this name.
  std::optional<Relay> Find(const std::string& name);
  // Sends a registration for each channel. Must be called every 50 ms while HasChannels returns
  // true.
  void Register();
  bool HasWork();

 private:
  struct Channel {
    std::string name;
    Relay relay;
    int left = 300;  // the channel is closed after this number of registrations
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
