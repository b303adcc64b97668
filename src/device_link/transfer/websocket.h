// Exchanges messages with a device through a WebSocket relay, which finds the device by its id.
// Each message is one binary frame.
#pragma once

#include "device_link/transfer/stream_transfer.h"
#include "device_link/transfer/websocket_client.h"

namespace device_link {

class TransferWebSocket final : public StreamTransfer {
 public:
  // Relays close a connection if they receive no ping for half a minute.
  explicit TransferWebSocket(TransferSink& sink,
                             std::chrono::milliseconds pingInterval = std::chrono::seconds(26));
  ~TransferWebSocket() override { Close(); }

 private:
  base::Socket OpenSocket(const std::string& ip, uint16_t port, const std::string& id,
                          const std::atomic<bool>& stop) override;
  std::string MakeFrame(std::span<const uint8_t> message) const override;
  DisconnectReason ReadMessages(int fd) override;

  const std::chrono::milliseconds pingInterval_;
};

}  // namespace device_link
