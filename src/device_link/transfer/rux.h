// Messages over RUX, straight to the device or through a relay.
#pragma once

#include <mutex>
#include <string>

#include "device_link/transfer/transfer.h"
#include "rux/endpoint.h"

namespace device_link {

class TransferRux final : public Transfer, private rux::EndpointSink {
 public:
  // With a channel's name, what it connects to is a relay, where the device has opened that
  // channel too.
  TransferRux(TransferSink& sink, base::UdpSocket socket, rux::Version version,
              std::string channelName = {});
  ~TransferRux() override { Close(); }

  int Connect(const std::string& ip, uint16_t port, const std::string& id) override;
  int SendData(std::span<const uint8_t> message) override;
  void Close() override { endpoint_.Close(); }
  FlowData GetAvgFlowData() const override { return flow_.GetAvgFlowData(); }

 private:
  void OnMessage(const rux::StreamPtr& stream, std::span<const uint8_t> message) override;
  void OnBroken(const rux::StreamPtr& stream) override;

  TransferSink& sink_;
  const std::string channelName_;
  FlowCounter flow_;

  std::mutex mutex_;
  // Guarded by mutex_:
  rux::StreamPtr stream_;
  rux::StreamPtr broken_;  // perhaps before Connect has returned it

  rux::Endpoint endpoint_;  // the last member: its thread uses the others
};

}  // namespace device_link
