// SOUP through a WebSocket relay, which knows the device by its id. Here live streams, too, may
// come as control messages, and so do recordings.
#pragma once

#include "device_link/protocol/soup_session.h"

namespace device_link {

class ProtocolSoupOverWebSocket final : public SoupSession {
 public:
  explicit ProtocolSoupOverWebSocket(ProtocolSink& sink) : SoupSession(sink) {}
  ~ProtocolSoupOverWebSocket() override { Close(); }

  const char* ProtoName() const override { return "websocket"; }
  // The address is the relay's.
  int ConnectToServer(const std::string& ip, uint16_t port, const std::string& id) override;

  int FetchRecLists(const RecordRange& range) override;
  int Replay(const char* command, const RecordRange& range) override;
  void ExchangeBandwidth() override {}  // the relay's link says nothing about the device's

 private:
  // On the transfer's receive thread:
  void OnPack(std::span<const uint8_t> message) override;
  void OnStreamReqOpen(const char* description, int error) override;
  void OnLiveData(const DeviceFrame& frame) override;
  void OnFetchRecLists(std::string_view list, int total) override;
  void OnReplayData(const DeviceFrame& frame) override;

  bool refused_ = false;  // used by the receive thread alone
};

}  // namespace device_link
