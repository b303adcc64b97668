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
using SendDatagramFunction = std::function<void(std::string_view datagram, const sockaddr_in& to)>;

// All functions can be called from any thread.
class CRuxTransSessionM final : public IRuxTrans {
 public:
  // "isOwnAddress" must return whether an address belongs to this endpoint. "onChannelOpened" is
  // called after a channel has been opened.
  CRuxTransSessionM(Version version, SendDatagramFunction sendDatagram,
                    std::function<bool(const sockaddr_in& address)> isOwnAddress,
                    std::function<void()> onChannelOpened);

  void OpenChannel(char* ip, unsigned short port, char* name) override;
  void CloseChannel(char* ip, unsigned short port, char* name) override;
  void CloseAllChannels() override;

  void CloseChannel(uint32_t relayKey);
  // Returns the relay of an open channel, or nullopt if no channel has this name.
  std::optional<RelayRoute> FindRelay(const std::string& name);
  // Sends a registration for each channel. Must be called every 50 ms while HasChannels returns
  // true.
  void RegisterChannelsAtRelays();
  bool HasChannels();

 private:
  struct Channel {
    std::string name;
    RelayRoute relay;
    int registrationsLeft = 300;  // the channel is closed after this number of registrations
  };

  const Version version_;
  const SendDatagramFunction sendDatagram_;
  const std::function<bool(const sockaddr_in&)> isOwnAddress_;
  const std::function<void()> onChannelOpened_;

  std::mutex mutex_;
  // Guarded by mutex_:
  std::list<Channel> channels_;
};

}  // namespace rux
