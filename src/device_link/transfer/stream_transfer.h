// What the transfers that use a TCP connection of their own have in common. Each kind knows how to
// connect and how its messages are kept apart.
#pragma once

#include <atomic>

#include "base/tcp_link.h"
#include "device_link/transfer/transfer.h"

namespace device_link {

// The destructor of the class on top closes: the receive thread works with the whole object.
class StreamTransfer : public Transfer {
 public:
  int Connect(const std::string& ip, uint16_t port, const std::string& id) override;
  int SendData(std::span<const uint8_t> message) override;
  void TrySend(std::span<const uint8_t> message) override;
  void Close() override { link_.Close(); }
  FlowData GetAvgFlowData() const override { return flow_.GetAvgFlowData(); }

 protected:
  StreamTransfer(TransferSink& sink, std::chrono::seconds sendLimit)
      : sink_(sink), sendLimit_(sendLimit) {}

  // None when the device can't be reached, and soon after stop has become true.
  virtual base::Socket Open(const std::string& ip, uint16_t port, const std::string& id,
                            const std::atomic<bool>& stop) = 0;
  // A message as it stands on the wire.
  virtual std::string Frame(std::span<const uint8_t> message) const = 0;
  // On the receive thread: delivers messages until the connection ends, and answers why it did.
  virtual std::string ReadMessages(int fd) = 0;

  // For that thread. Fills the room; false when the connection ends before or the device hangs.
  bool ReceiveAll(std::span<uint8_t> room);
  // To be asked while nothing comes, once every Silence::kLook. False when the device hangs.
  bool MayWait();
  void Deliver(std::span<const uint8_t> message);
  base::TcpLink& link() { return link_; }

 private:
  void RecvThread();

  TransferSink& sink_;
  const std::chrono::seconds sendLimit_;
  FlowCounter flow_;
  std::atomic<bool> connected_ = false;
  std::string why_;     // it has ended; used by the receive thread alone
  base::TcpLink link_;  // the last member: its thread uses the others
};

}  // namespace device_link
