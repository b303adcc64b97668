// The base class of transfers that have their own TCP connection. Derived classes implement how to
// connect and how to separate the messages in the stream of bytes.
#pragma once

#include <atomic>

#include "base/tcp_link.h"
#include "device_link/device_types.h"
#include "device_link/transfer/transfer.h"

namespace device_link {

// Each derived class must call Close in its destructor, because the receive thread calls functions
// of the derived class.
class StreamTransfer : public Transfer {
 public:
  int Connect(const std::string& ip, uint16_t port, const std::string& id) override;
  int SendData(std::span<const uint8_t> message) override;
  void TrySend(std::span<const uint8_t> message) override;
  void Close() override { link_.Close(); }
  FlowData GetAvgFlowData() const override { return flow_.GetAvgFlowData(); }

 protected:
  StreamTransfer(TransferSink& sink, std::chrono::seconds sendTimeout)
      : sink_(sink), sendTimeout_(sendTimeout) {}

  // Connects to the device. Returns an empty socket if the device can't be reached, and soon after
  // "stop" has become true.
  virtual base::Socket OpenSocket(const std::string& ip, uint16_t port, const std::string& id,
                                  const std::atomic<bool>& stop) = 0;
  // Returns the message with the header that the protocol requires.
  virtual std::string MakeFrame(std::span<const uint8_t> message) const = 0;
  // Called on the receive thread. Delivers messages until the connection ends. Returns what was
  // being read at that moment, for the log.
  virtual DisconnectReason ReadMessages(int fd) = 0;

  // Fills the buffer with received data. Returns false if the connection ends before that, or if
  // the device no longer responds. May be called only by ReadMessages.
  bool ReceiveAll(std::span<uint8_t> buffer);
  // Returns false if the device no longer responds. ReadMessages must call this function every
  // HangDetector::kCheckInterval while no data arrives.
  bool IsDeviceResponding();
  void PassMessageToSink(std::span<const uint8_t> message);
  base::TcpLink& link() { return link_; }

 private:
  void RecvThread();

  TransferSink& sink_;
  const std::chrono::seconds sendTimeout_;
  FlowCounter flow_;
  std::atomic<bool> connected_ = false;
  // Why the connection has ended. Used only by the receive thread.
  DisconnectReason disconnectReason_;
  // This must be the last member, because its thread uses the other members.
  base::TcpLink link_;
};

}  // namespace device_link
