// Messages through a WebSocket relay, which joins client and device by the device's id. Each is one
// binary frame.
#pragma once

#include "device_link/transfer/stream_transfer.h"
#include "device_link/transfer/websocket_client.h"

namespace device_link {

class TransferWebSocket final : public StreamTransfer {
 public:
  explicit TransferWebSocket(TransferSink& sink);
  ~TransferWebSocket() override { Close(); }

 private:
  base::Socket Open(const std::string& ip, uint16_t port, const std::string& id,
                    const std::atomic<bool>& stop) override;
  std::string Frame(std::span<const uint8_t> message) const override;
  std::string ReadMessages(int fd) override;
};

}  // namespace device_link
