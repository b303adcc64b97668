// Exchanges messages with a device over a TCP connection.
#pragma once

#include "device_link/transfer/stream_transfer.h"

namespace device_link {

class TransferTcp final : public StreamTransfer {
 public:
  explicit TransferTcp(TransferSink& sink);
  ~TransferTcp() override { Close(); }

 private:
  base::Socket OpenSocket(const std::string& ip, uint16_t port, const std::string& id,
                          const std::atomic<bool>& stop) override;
  std::string MakeFrame(std::span<const uint8_t> message) const override;
  DisconnectReason ReadMessages(int fd) override;
};

}  // namespace device_link
