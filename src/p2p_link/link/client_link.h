#pragma once

#include <array>
#include <condition_variable>
#include <mutex>
#include <thread>

#include "p2p_link/link.h"
#include "p2p_link/link/packet_channel.h"
#include "p2p_link/link/route.h"

namespace p2p_link {

// Connects on the caller's thread. Once connected, a thread of its own receives, keeps the link
// alive and calls the sink.
class ClientLink final : public Link {
 public:
  explicit ClientLink(LinkSink& sink) : sink_(sink) {}
  ~ClientLink() override { Close(); }

  int Connect(const std::string& uid, const std::string& host, uint16_t port,
              base::milliseconds limit) override;
  std::string kind() const override;
  ConnectReport report() const override;
  bool Send(std::span<const uint8_t> message, bool hasPriority) override;
  void Close() override;

 private:
  int Reach(const Destination& destination);
  bool Open(LinkType type);

  void Run();
  void OnPacket(const Packet& packet);
  void SendPing();
  void ReportBandwidth(base::Clock::time_point now);
  void SayGoodbye();

  LinkSink& sink_;
  std::atomic<bool> stop_ = false;
  PacketChannel channel_{stop_};

  // Used by the thread that connects, later by the link's own:
  std::string uid_;
  uint32_t ticket_ = 0;  // goes back and forth with pings
  int unanswered_ = 0;   // pings, since something has come from the device
  bool isClosedByPeer_ = false;
  uint32_t received_ = 0;  // bytes since the last report
  base::Clock::time_point reported_;
  std::array<uint32_t, 10> rates_{};  // bytes a second, the newest first

  mutable std::mutex mutex_;
  // Guarded by mutex_:
  std::string kind_;
  ConnectReport report_;
  bool isConnecting_ = false;
  std::condition_variable connectingEnded_;
  std::thread thread_;
  std::thread::id threadId_;
};

}  // namespace p2p_link
