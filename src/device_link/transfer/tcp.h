// Messages over one TCP connection, each behind a head of its own:
//
//   0  "LTCP"
//   4  u32  length of the message, big-endian
#pragma once

#include <mutex>
#include <thread>

#include "base/socket.h"
#include "device_link/transfer/transfer.h"

namespace device_link {

class TransferTcp final : public Transfer {
 public:
  explicit TransferTcp(TransferSink& sink) : sink_(sink) {}
  ~TransferTcp() override { Close(); }

  int Connect(const std::string& ip, uint16_t port, const std::string& id) override;
  int SendData(std::span<const uint8_t> message) override;
  void Close() override;
  FlowData GetAvgFlowData() const override { return flow_.GetAvgFlowData(); }

 private:
  void RecvThread();
  const char* ReadMessages();

  TransferSink& sink_;
  FlowCounter flow_;
  std::atomic<bool> closing_ = false;
  std::atomic<bool> connected_ = false;

  std::mutex linkMutex_;  // held while these are set and while the socket is shut down
  base::Socket socket_;
  std::thread thread_;

  std::mutex sendMutex_;  // keeps messages whole
};

}  // namespace device_link
