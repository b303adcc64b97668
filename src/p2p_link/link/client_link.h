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

// Connects on the caller's thread. Once connected, a thread of its own receives, keeps the link
// alive and calls the sink.
class ClientLink final : public Link {
 public:
  ClientLink(LinkSink& sink, std::shared_ptr<LinkLibrary> library)
      : sink_(sink), library_(std::move(library)) {}
  ~ClientLink() override { Close(); }

  int Connect(const std::string& uid, const std::string& host, uint16_t port,
              base::milliseconds relayLoginLimit) override;
  std::string kind() const override;
  ConnectReport report() const override;
  bool Send(std::span<const uint8_t> message, bool hasPriority) override;
  SendResult SendInPlace(std::span<uint8_t> message, bool hasPriority) override;
  void Resume() override { channel_.Wake(); }
  void BeginClose() override;
  void Close() override;

 private:
  // False when the link is open, or another thread connects it.
  bool BeginConnect();
  ConnectReport Reach(const Destination& destination, const LinkOptions& options);
  bool Open(ConnectReport& report);

  void Run();
  void TakeEarlyPackets();
  void OnPacket(const Packet& packet);
  void SayGoodbye();
  uint32_t ticket() const { return keepAlive_ ? keepAlive_->ticket() : 0; }

  LinkSink& sink_;
  const std::shared_ptr<LinkLibrary> library_;
  std::atomic<bool> stop_ = false;
  PacketChannel channel_{stop_};
  Traffic traffic_;

  // Used by the thread that connects, later by the link's own:
  struct Early {
    Packet packet;
    std::vector<uint8_t> payload;
  };
  std::vector<Early> early_;  // what has come together with the answer to the open request
  std::optional<KeepAlive> keepAlive_;
  bool isClosedByPeer_ = false;

  mutable std::mutex mutex_;
  // Guarded by mutex_:
  bool isOpen_ = false;
  ConnectReport report_;
  bool isConnecting_ = false;
  bool isLost_ = false;  // and can be connected anew
  bool isTold_ = false;  // the sink knows of the loss
  std::condition_variable changed_;
  std::thread thread_;
  std::thread::id threadId_;
};

}  // namespace p2p_link
