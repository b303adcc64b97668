// SOUP through a WebSocket relay, which knows the device by its id. Here live streams may come as
// control messages, and recordings do.
#pragma once

#include "device_link/protocol/soup_session.h"
#include "device_link/transfer/websocket.h"

namespace device_link {

class ProtocolSoupOverWebSocket final : public SoupSession {
 public:
  explicit ProtocolSoupOverWebSocket(ProtocolSink& sink) : SoupSession(sink) {}
  ~ProtocolSoupOverWebSocket() override { Close(); }

  const char* ProtoName() const override { return "websocket"; }
  // The address is the relay's.
  int ConnectToServer(const std::string& ip, uint16_t port, const std::string& id) override {
    SetYoraId(id);
    TransferSink& sink = *this;
    return ConnectOver(std::make_shared<TransferWebSocket>(sink), ip, port, id);
  }

  int FetchRecLists(const RecordRange& range) override { return Send(SOUP::FetchRecLists(range)); }
  int Replay(const char* command, const RecordRange& range) override {
    return Send(SOUP::Replay(command, range));
  }
  void ExchangeBandwidth() override {}  // the relay stands between

 private:
  // On the transfer's receive thread:
  void OnLiveData(const DeviceFrame& frame) override { sink().OnStream(frame); }
  void OnFetchRecLists(std::string_view list, int total) override {
    sink().OnFetchRecLists(list, total);
  }
  void OnReplayData(const DeviceFrame& frame) override { sink().OnReplayData(frame); }

  // A device that refuses a stream counts as gone, though the relay keeps the connection.
  void OnStreamReqOpen(const char* description, int error) override {
    if (error == -1) refused_ = true;
    SoupSession::OnStreamReqOpen(description, error);
  }
  void OnPack(std::span<const uint8_t> message) override {
    if (refused_) return;
    SoupSession::OnPack(message);
    if (refused_) OnDisconnect();
  }

  bool refused_ = false;  // used by the receive thread alone
};

}  // namespace device_link
