// Sessions with devices that have a 20-character id: found on the local network, by hole punching
// or through a relay. A session has 32 channels, which carry datagrams: some may get lost.
#pragma once

#include <netinet/in.h>

#include <algorithm>
#include <cstdint>
#include <functional>
#include <span>
#include <string>

namespace uidl {

// How a session stands. Also what its operations answer when it doesn't.
enum SessionStatus {
  kConnected = 0,
  kInvalidSession = -14,
  kClosedByRemote = -22,
  kRemoteTimeout = -23,
};

// Hears what comes on one channel, on the kit's thread and with no lock held. It may do everything,
// also close its session, but not wait.
class ChannelSink {
 public:
  // The message lies in the receive buffer: it is good during the call only.
  virtual void OnMessage(std::span<const uint8_t> message) = 0;
  // The session has ended without being asked to. The last call.
  virtual void OnEnd(SessionStatus status) = 0;
  // After messages, once nothing more comes. Only where it was asked for.
  virtual void OnIdle() {}

 protected:
  ~ChannelSink() = default;
};

// Any thread may call.
class Session {
 public:
  static constexpr size_t kLongestMessage = 1388;

  // Those that are handed out close when nobody holds them any more, and tell the other side.
  virtual ~Session() = default;

  virtual SessionStatus status() const = 0;
  // "LAN", "P2P" or "RLY".
  virtual const char* mode() const = 0;
  // The device's kit is older than 1.13.5, or speaks a version of the protocol below 9: whichever
  // the road tells.
  virtual bool HasOldDevice() const = 0;
  // Of the other end's kit; 0 while that isn't known.
  virtual uint32_t peerVersion() const = 0;
  // Where its messages go: to the device, or to a relay.
  virtual sockaddr_in address() const { return {}; }

  // A device wants a password. Until one was right, the session makes room for others.
  virtual void AwaitPassword() {}
  // Whether it looks at this log-in now.
  virtual bool MayTryPassword(const std::string& /*login*/) const { return true; }
  // Asks the application, unless that has just refused the same log-in.
  virtual bool CheckPassword(const std::string& /*login*/, uint8_t /*channel*/,
                             const std::function<bool()>& ask) {
    return ask();
  }

  // Called once, on the kit's thread, if the session ends without being asked to from now on.
  virtual void SetOnEnd(std::function<void(SessionStatus status)> onEnd) = 0;

  virtual int ChannelOn(uint8_t channel, ChannelSink& sink) = 0;  // 0, or negative
  // Once it has returned, the sink hears nothing more.
  virtual void ChannelOff(uint8_t channel) = 0;
  // The number of bytes sent, or negative.
  virtual int Write(uint8_t channel, std::span<const uint8_t> message) = 0;
  // Several messages, which costs less at once. 0, or negative.
  virtual int WriteAll(uint8_t channel, std::span<const std::span<const uint8_t>> messages) {
    int result = 0;
    for (const auto& message : messages) result = std::min(result, Write(channel, message));
    return result;
  }
};

}  // namespace uidl
