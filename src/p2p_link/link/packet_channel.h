// Sends and receives the packets of one link. During a connection attempt, the link can move from
// one connection to another, for example from the P2P server to the device.
#pragma once

#include <memory>
#include <mutex>

#include "p2p_link/link.h"
#include "p2p_link/link/packet_sender.h"
#include "p2p_link/link/transport.h"

namespace p2p_link {

// Only one thread at a time can connect or receive. All threads can send.
class PacketChannel {
 public:
  using PacketHandler = std::function<void(const Packet& packet, const sockaddr_in& from)>;
  using AnswerCheck = std::function<bool(const Packet& packet, const sockaddr_in& from)>;

  // To cancel a function that waits, set "stop" to true and call WakeThread().
  explicit PacketChannel(const std::atomic<bool>& stop) : stop_(stop), transport_(stop) {}

  // Sets the session id of the link, which is written into every sent packet. Received packets with
  // another session id are dropped.
  void SetSessionId(uint32_t session);
  uint32_t sessionId();

  // Opens a connection and uses it for all following packets. The previous connections stay open
  // until CloseOtherConnections() is called.
  bool Connect(uint32_t connectionKey, const PeerAddress& peer, bool tcpOnly);
  // Closes all connections except the current one.
  void CloseOtherConnections();
  void Disconnect(const char* reason = Connection::kClosed);
  bool isConnected() { return CurrentConnection() != nullptr; }
  bool isTcp() {
    const std::shared_ptr<Connection> connection = CurrentConnection();
    return connection && connection->isTcp();
  }

  // Returns false if the packet can't be sent. If mayWait is true, first waits until the send queue
  // has space.
  bool Send(Packet packet, bool mayWait = false);
  // Sends a payload without copying it, and never waits. The 32 bytes of memory before the payload
  // must be writable, because the packet's header is written there.
  SendResult TrySend(Packet packet, std::span<uint8_t> payload);
  // Sends a request to the P2P server or to a relay. Used before the link is open.
  void SendRequestToServer(Command command, std::string_view payload);
  // Sends the packet in a datagram outside any connection.
  void SendConnectionlessPacket(Packet packet, const sockaddr_in& to);
  bool HasSentEverything();
  sockaddr_in LocalAddressFor(const sockaddr_in& destination) const {
    return transport_.LocalAddressFor(destination);
  }

  // While receiving is paused, no messages are passed on. The peer has to wait when the receive
  // buffer is full.
  void SetReceivingPaused(bool isPaused) { transport_.SetReceivingPaused(isPaused); }
  // Waits for packets, at most until the deadline, and passes them to the handler.
  void ReceivePackets(base::Clock::time_point deadline, const PacketHandler& handler);
  // Passes received packets to the function isAnswer until it returns true. Returns false on a
  // timeout, when the stop flag is set, and when the connection is closed.
  bool WaitForAnswer(base::milliseconds timeout, const AnswerCheck& isAnswer);
  void WakeThread() { transport_.WakeThread(); }
  const std::atomic<bool>& stopFlag() const { return stop_; }

 private:
  std::shared_ptr<Connection> CurrentConnection();

  const std::atomic<bool>& stop_;
  Transport transport_;
  PacketSender sender_;

  std::mutex mutex_;
  // Guarded by mutex_:
  uint32_t session_ = 0;
  std::shared_ptr<Connection> connection_;
};

}  // namespace p2p_link
