// A session between a client and a device that has a 20-character id. The device is reached on the
// local network, by hole punching or through a relay. Each session has 32 channels, on which
// messages can get lost.
#pragma once

#include <netinet/in.h>

#include <algorithm>
#include <cstdint>
#include <functional>
#include <span>
#include <string>

namespace uidl {

// The state of a session. The functions of a session that has ended return this state as their
// error code.
enum SessionStatus {
  kConnected = 0,
  kInvalidSession = -14,
  kClosedByRemote = -22,
  kRemoteTimeout = -23,
};

// Receives the messages of one channel. The endpoint's thread calls these functions without holding
// a lock. They can call any function that doesn't block, and can also close the session.
class ChannelSink {
 public:
  // Handles a message. The data is valid only until the function returns.
  virtual void OnMessage(std::span<const uint8_t> message) = 0;
  // Called when the session ends, unless this side closes it. No other call follows.
  virtual void OnSessionEnd(SessionStatus status) = 0;
  // Called when no message has arrived for half a second after the last one, but only if this was
  // requested in Link::SetSink.
  virtual void OnIdle() {}

 protected:
  ~ChannelSink() = default;
};

// All functions are thread-safe.
class Session {
 public:
  static constexpr size_t kMaxMessageSize = 1388;

  // When an application releases its last reference to a session, the session is closed and the
  // peer is notified.
  virtual ~Session() = default;

  virtual SessionStatus status() const = 0;
  // Returns the type of the current route: "LAN", "P2P" or "RLY" (relay).
  virtual const char* routeName() const = 0;
  // Returns whether the device has old software. On a direct route, this means a protocol version
  // below 9. On a relayed route, it means a library version below 1.13.5.
  virtual bool HasOldDevice() const = 0;
  // Returns the version of the peer's library, or 0 if it isn't known yet.
  virtual uint32_t peerVersion() const = 0;
  // Returns the address that messages are sent to, which is the peer's or a relay's.
  virtual sockaddr_in destination() const { return {}; }

  // Called by a device that requires a password. Until the client has sent the right password, the
  // device can end this session to free its slot for another client.
  virtual void RequirePassword() {}
  // Returns whether this log-in may be checked now. Subclasses can make a host wait that has sent
  // several different wrong passwords. "login" must contain everything that the check depends on,
  // for example the account and the password: two log-ins with the same text count as the same one.
  virtual bool MayTryLogin(const std::string& login) const { return true; }
  // Calls checkPassword and returns its result, which says whether the log-in is right. Subclasses
  // can return false without calling checkPassword if the same log-in was refused a moment ago.
  virtual bool CheckPassword(const std::string& login, uint8_t channel,
                             const std::function<bool()>& checkPassword) {
    return checkPassword();
  }

  // Sets a function that is called once, on the endpoint's thread, when the session ends. It isn't
  // called when this side closes the session.
  virtual void SetEndCallback(std::function<void(SessionStatus status)> callback) = 0;

  // Turns on a channel. Its messages are then passed to the sink. Returns 0 or a negative error.
  virtual int TurnOnChannel(uint8_t channel, ChannelSink& sink) = 0;
  // Turns off a channel. After this returns, the channel's sink isn't called any more.
  virtual void TurnOffChannel(uint8_t channel) = 0;
  // Sends a message. Returns the number of sent bytes or a negative error.
  virtual int Write(uint8_t channel, std::span<const uint8_t> message) = 0;
  // Sends several messages, which is faster than sending one at a time. Returns 0 or a negative
  // error.
  virtual int WriteAll(uint8_t channel, std::span<const std::span<const uint8_t>> messages) {
    int result = 0;
    for (const auto& message : messages) result = std::min(result, Write(channel, message));
    return result;
  }
};

}  // namespace uidl
