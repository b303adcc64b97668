#pragma once

#include <mutex>

#include "p2p_link/link.h"
#include "p2p_link/link/keep_alive.h"
#include "p2p_link/link/packet_sender.h"

namespace p2p_link {

// The device's end of a link, over the connection on which the client has asked for it last. The
// acceptor's thread serves it.
class AcceptedLink final : public Link {
 public:
  // Wakes the acceptor's thread, which applications may outlive that still send.
  AcceptedLink(uint32_t session, std::function<void()> wake)
      : session_(session), wake_(std::move(wake)) {}

  int Connect(const std::string&, const std::string&, uint16_t, base::milliseconds) override {
    return kFailed;  // that is up to the client
  }
  std::string kind() const override { return KindName(report().type); }
  ConnectReport report() const override;
  bool Send(std::span<const uint8_t> message, bool hasPriority) override;
  SendResult SendInPlace(std::span<uint8_t> message, bool hasPriority) override;
  void Resume() override { wake_(); }
  void BeginClose() override { Close(); }
  // Doesn't wait: the sink may hear one thing more, on the acceptor's thread.
  void Close() override;

  // The rest is for the acceptor's thread.

  uint32_t session() const { return session_; }
  bool isClosed() const { return hasSaidGoodbye_; }
  bool IsOn(const Connection* connection) const;
  std::shared_ptr<Connection> connection() const;  // null when it isn't open
  // The client has asked for the link on this connection.
  void Open(std::shared_ptr<Connection> connection, const sockaddr_in& client, LinkType type,
            const std::string& deviceId);
  void OnPacket(const Packet& packet);
  base::Clock::time_point Update(base::Clock::time_point now);
  // Clients may have been told not to answer pings: those are lost with their connections.
  bool isClientLost() const { return answersPings_ && keepAlive_->isPeerLost(); }

  std::shared_ptr<LinkSink> sink;  // null until the link has been opened

 private:
  bool SendPacket(Packet packet);

  const uint32_t session_;
  const std::function<void()> wake_;
  PacketSender sender_;
  std::atomic<bool> isClosed_ = false;
  std::atomic<bool> hasSaidGoodbye_ = false;
  // Used by the acceptor's thread alone:
  std::optional<KeepAlive> keepAlive_;
  bool answersPings_ = false;

  mutable std::mutex mutex_;
  // Guarded by mutex_:
  std::shared_ptr<Connection> connection_;
  ConnectReport report_;
};

}  // namespace p2p_link
