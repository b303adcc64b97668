#pragma once

#include <condition_variable>
#include <mutex>
#include <optional>
#include <thread>

#include "p2p_link/link.h"
#include "p2p_link/link/keep_alive.h"
#include "p2p_link/link/packet_channel.h"
#include "p2p_link/link/route.h"
#include "p2p_link/link/traffic.h"
#include "p2p_link/link_library.h"

namespace p2p_link {

// The client's side of a link. Connects on the caller's thread. After that, the link's own thread
// receives packets, sends pings and calls the sink.
class ClientLink final : public Link {
 public:
  ClientLink(LinkSink& sink, std::shared_ptr<LinkLibrary> library)
      : sink_(sink), library_(std::move(library)) {}
  ~ClientLink() override { Close(); }

  int Connect(const std::string& uid, const std::string& host, uint16_t port,
              base::milliseconds relayLoginTimeout) override;
  std::string linkTypeName() const override;
  ConnectReport report() const override;
  bool Send(std::span<const uint8_t> message, bool hasPriority) override;
  SendResult TrySend(std::span<uint8_t> message, bool hasPriority) override;
  void ResumeReceiving() override { channel_.WakeThread(); }
  void BeginClose() override;
  void Close() override;

 private:
  // Returns false if the link is already open, or if another thread is connecting it.
  bool TryBeginConnect();
  ConnectReport ConnectLink(const Destination& destination, const LinkOptions& options);
  bool OpenLink(ConnectReport& report);

  void RunPacketLoop();
  void HandleEarlyPackets();
  void OnPacket(const Packet& packet);
  void SendCloseMessage();
  uint32_t keepAliveTicket() const { return keepAlive_ ? keepAlive_->ticket() : 0; }

  LinkSink& sink_;
  const std::shared_ptr<LinkLibrary> library_;
  std::atomic<bool> stop_ = false;
  PacketChannel channel_{stop_};
  Traffic traffic_;

  // Used by the thread that connects, and later by the link's own thread:
  struct EarlyPacket {
    Packet packet;
    std::vector<uint8_t> payload;
  };
  // Packets that have arrived directly after the device's message that the link is open. They are
  // handled as soon as the sink is ready.
  std::vector<EarlyPacket> earlyPackets_;
  std::optional<KeepAlive> keepAlive_;
  bool isClosedByPeer_ = false;

  mutable std::mutex mutex_;
  // Guarded by mutex_:
  bool isOpen_ = false;
  ConnectReport report_;
  bool isConnecting_ = false;
  bool isConnectionLost_ = false;  // if true, the link can be connected again
  bool isLossReported_ = false;    // whether the sink has been notified of the loss
  std::condition_variable stateChanged_;
  std::thread thread_;
  std::thread::id threadId_;
};

}  // namespace p2p_link
