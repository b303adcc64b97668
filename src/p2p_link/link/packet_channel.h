// The packets of one link: sends them over the connection that the link has at the moment, and
// hands out those that come.
#pragma once

#include <memory>
#include <mutex>

#include "p2p_link/link.h"
#include "p2p_link/link/packet_sender.h"
#include "p2p_link/link/transport.h"

namespace p2p_link {

// One thread at a time connects and serves; any thread may send.
class PacketChannel {
 public:
  using Handler = std::function<void(const Packet&, const sockaddr_in& from)>;
  using AnswerTest = std::function<bool(const Packet&, const sockaddr_in& from)>;

  // Whoever sets *stop wakes the channel.
  explicit PacketChannel(const std::atomic<bool>& stop) : stop_(stop), transport_(stop) {}

  // Goes into every packet; packets of other sessions are dropped.
  void SetSession(uint32_t session);
  uint32_t session();

  // With success packets go over the new connection. The others are there until KeepCurrent.
  bool Connect(uint32_t key, const PeerAddress& peer, bool tcpOnly);
  void KeepCurrent();
  void Disconnect(const char* reason = Connection::kClosed);
  bool isConnected() { return Current() != nullptr; }
  bool isTcp() {
    const std::shared_ptr<Connection> connection = Current();
    return connection && connection->isTcp();
  }

  // False when it can't be sent.
  bool Send(Packet packet, bool mayWait = false);
  // The same for a payload in front of which there is room for a head. Doesn't wait.
  SendResult SendInPlace(Packet packet, std::span<uint8_t> payload);
  // Asks a server for something that the link needs before it can be.
  void Request(Command command, std::string_view payload);
  void SendBare(Packet packet, const sockaddr_in& to);
  bool IsAllSent();
  sockaddr_in LocalAddress(const sockaddr_in& to) const { return transport_.LocalAddress(to); }

  // Leaves what comes with the peer.
  void HoldMessages(bool on) { transport_.HoldMessages(on); }
  // Waits for something to come, until the deadline at the latest.
  void Serve(base::Clock::time_point deadline, const Handler& handler);
  // Hands out what comes until the test has found the answer. False when it doesn't come in time,
  // and when *stop becomes true or the connection ends.
  bool Await(base::milliseconds limit, const AnswerTest& isAnswer);
  void Wake() { transport_.Wake(); }
  const std::atomic<bool>& stop() const { return stop_; }

 private:
  std::shared_ptr<Connection> Current();

  const std::atomic<bool>& stop_;
  Transport transport_;
  PacketSender sender_;

  std::mutex mutex_;
  // Guarded by mutex_:
  uint32_t session_ = 0;
  std::shared_ptr<Connection> connection_;
};

}  // namespace p2p_link
