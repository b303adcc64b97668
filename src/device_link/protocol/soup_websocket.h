// SOUP through a WebSocket relay, which finds the device by its id. Over this route, devices send
// the frames of recordings in control messages. Live frames can be in control messages or in media
// messages.
#pragma once

#include "device_link/protocol/soup_session.h"
#include "device_link/transfer/websocket.h"

namespace device_link {

class ProtocolSoupOverWebSocket final : public SoupSession {
 public:
  explicit ProtocolSoupOverWebSocket(ProtocolSink& sink) : SoupSession(sink) {}
  ~ProtocolSoupOverWebSocket() override { Close(); }

  const char* ProtoName() const override { return "websocket"; }
  // "ip" and "port" are the address of the relay.
  int ConnectToServer(const std::string& ip, uint16_t port, const std::string& id) override {
    SetYoraId(id);
    TransferSink& sink = *this;
    return ConnectThrough(std::make_shared<TransferWebSocket>(sink), ip, port, id);
  }

  int FetchRecLists(const RecordRange& range) override {
    return Send(SOUP::MakeRecordListRequest(range));
  }
  int ControlPlayback(const char* command, const RecordRange& range) override {
    return Send(SOUP::MakeReplayMessage(command, range));
  }
  // Doesn't send the measured data rates to the device. They apply only to the connection between
  // client and relay, not to the whole route.
  void ExchangeBandwidth() override {}

 private:
  // Called on the transfer's receive thread:
  void OnLiveData(const DeviceFrame& frame) override { sink().OnStream(frame); }
  void OnFetchRecLists(std::string_view list, int total) override {
    sink().OnFetchRecLists(list, total);
  }
  void OnReplayData(const DeviceFrame& frame) override { sink().OnReplayData(frame); }

  // When the device refuses a stream, the connection is reported as lost, although the relay keeps
  // it open.
  void OnStreamReqOpen(const char* description, int error) override {
    if (error == -1) streamRefused_ = true;
    SoupSession::OnStreamReqOpen(description, error);
  }
  void OnPack(std::span<const uint8_t> message) override {
    if (streamRefused_) return;
    SoupSession::OnPack(message);
    if (streamRefused_) OnDisconnect();
  }

  bool streamRefused_ = false;  // used only by the receive thread
};

}  // namespace device_link
