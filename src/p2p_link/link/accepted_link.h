#pragma once

#include <mutex>

#include "p2p_link/link.h"
#include "p2p_link/link/keep_alive.h"
#include "p2p_link/link/packet_sender.h"

namespace p2p_link {

// The device's side of a link. If the client opens the link again over another connection, the link
// uses the new connection. The acceptor's thread receives the link's packets.
class AcceptedLink final : public Link {
 public:
  // "wakeThread" must wake the acceptor's thread. It can still be called after the acceptor has
  // been destroyed, because applications may still send messages then.
  AcceptedLink(uint32_t session, std::function<void()> wakeThread)
      : session_(session), wakeThread_(std::move(wakeThread)) {}

  int Connect(const std::string&, const std::string&, uint16_t, base::milliseconds) override {
    return kFailed;  // only clients can connect
  }
  std::string linkTypeName() const override { return LinkTypeName(report().type); }
  ConnectReport report() const override;
  bool Send(std::span<const uint8_t> message, bool hasPriority) override;
  SendResult TrySend(std::span<uint8_t> message, bool hasPriority) override;
  void ResumeReceiving() override { wakeThread_(); }
  void BeginClose() override { Close(); }
  // Closes the link without waiting for the acceptor's thread. After this, that thread may still
  // call the sink one more time.
  void Close() override;

  // The following functions can be called only from the acceptor's thread.

  uint32_t sessionId() const { return session_; }
  bool isCloseSent() const { return isCloseSent_; }
  bool UsesConnection(const Connection* connection) const;
  std::shared_ptr<Connection> connection() const;  // null if the connection isn't open
  // Tells the client that the link is open. From now on, the link uses this connection.
  void OpenLinkForClient(std::shared_ptr<Connection> connection, const sockaddr_in& clientAddress,
                         LinkType type, const std::string& deviceId);
  void OnPacket(const Packet& packet);
  base::Clock::time_point RunDueTasks(base::Clock::time_point now);
  // Returns whether the client has stopped answering pings. Returns false if it has never answered
  // one, because its application may have switched off keep-alive.
  bool isClientLost() const { return answersPings_ && keepAlive_->isPeerLost(); }

  std::shared_ptr<LinkSink> sink;  // null until the owner has set it

 private:
  bool SendPacket(Packet packet);

  const uint32_t session_;
  const std::function<void()> wakeThread_;
  PacketSender sender_;
  std::atomic<bool> isClosed_ = false;
  std::atomic<bool> isCloseSent_ = false;
  // Used only by the acceptor's thread:
  std::optional<KeepAlive> keepAlive_;
  bool answersPings_ = false;

  mutable std::mutex mutex_;
  // Guarded by mutex_:
  std::shared_ptr<Connection> connection_;
  ConnectReport report_;
};

}  // namespace p2p_link
