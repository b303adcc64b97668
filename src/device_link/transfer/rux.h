// Exchanges messages with a device over RUX, either directly or through a relay.
#pragma once

#include <rux.h>

#include <mutex>
#include <string>

#include "base/udp.h"
#include "device_link/transfer/transfer.h"
#include "rux/core/packet.h"

namespace device_link {

class TransferRux final : public Transfer, private IRuxTcpSink {
 public:
  // If channelName is empty, Connect connects directly to a device. Otherwise, it connects to a
  // relay, on which the device has opened the channel with this name. The connection is lost if no
  // data arrives for longer than the timeout.
  TransferRux(TransferSink& sink, base::UdpSocket socket, rux::Version version,
              std::string channelName = {},
              std::chrono::seconds timeout = std::chrono::seconds(30));
  ~TransferRux() override;

  int Connect(const std::string& ip, uint16_t port, const std::string& id) override;
  int SendData(std::span<const uint8_t> message) override;
  void TrySend(std::span<const uint8_t> message) override;
  void Close() override;
  FlowData GetAvgFlowData() const override { return flow_.GetAvgFlowData(); }

 private:
  void OnStreamConnect(IRuxTcp* stream, int result) override;
  void OnStreamRead(IRuxTcp* stream, unsigned char* data, int length) override;
  void OnStreamMsgRead(IRuxTcp* stream, unsigned char* data, int length) override;
  void OnStreamBroken(IRuxTcp* stream) override;

  void PassMessageToSink(IRuxTcp* stream, std::span<const uint8_t> message);

  TransferSink& sink_;
  const std::string channelName_;
  const std::chrono::seconds timeout_;
  const char* const versionSuffix_;  // RUX version in log messages: "" or "2"
  FlowCounter flow_;
  base::UdpSocket socket_;
  IRivaRoz* const endpoint_;

  std::mutex mutex_;
  // Guarded by mutex_:
  sockaddr_in peerAddress_{};            // address of the device or of its relay
  bool hasUnknownHostAnswered_ = false;  // another host has answered instead of the peer
  IRuxTcp* stream_ = nullptr;            // a call of AddLife keeps it alive
  bool isConnected_ = false;             // true after Connect has succeeded
};

}  // namespace device_link
