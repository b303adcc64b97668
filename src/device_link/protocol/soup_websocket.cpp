#include "device_link/protocol/soup_websocket.h"

namespace device_link {

int ProtocolSoupOverWebSocket::ConnectToServer(const std::string& ip, uint16_t port,
                                               const std::string& id) {
  SetYoraId(id);
  return ConnectOver(Transfer::kWebSocket, ip, port, id);
}

int ProtocolSoupOverWebSocket::FetchRecLists(const RecordRange& range) {
  return Send(SOUP::FetchRecLists(range));
}

int ProtocolSoupOverWebSocket::Replay(const char* command, const RecordRange& range) {
  return Send(SOUP::Replay(command, range));
}

// A device that refuses a stream is of no use any more, though the relay keeps the connection.
void ProtocolSoupOverWebSocket::OnPack(std::span<const uint8_t> message) {
  if (refused_) return;
  SoupSession::OnPack(message);
  if (refused_) OnDisconnect();
}

void ProtocolSoupOverWebSocket::OnStreamReqOpen(const char* description, int error) {
  if (error == -1) refused_ = true;
  SoupSession::OnStreamReqOpen(description, error);
}

void ProtocolSoupOverWebSocket::OnLiveData(const DeviceFrame& frame) {
  sink().OnStream(frame);
}

void ProtocolSoupOverWebSocket::OnFetchRecLists(std::string_view list, int total) {
  sink().OnFetchRecLists(list, total);
}

void ProtocolSoupOverWebSocket::OnReplayData(const DeviceFrame& frame) {
  sink().OnReplayData(frame);
}

}  // namespace device_link
