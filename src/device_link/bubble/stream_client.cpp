#include "device_link/bubble/stream_client.h"

#include <array>
#include <chrono>

#include "base/bytes.h"
#include "base/log.h"
#include "device_link/hang_detector.h"

namespace device_link::bubble {
namespace {

using base::Clock;
using std::chrono::ceil;
using std::chrono::milliseconds;
using std::chrono::seconds;

constexpr seconds kConnectTimeout{5};
constexpr seconds kReconnectTimeout{10};
constexpr seconds kReplyTimeout{10};
// How long to wait for the rest of an incomplete stream list.
constexpr milliseconds kRemainingDataTimeout{500};
constexpr seconds kSendTimeout{5};
constexpr seconds kHeartbeatInterval{10};
constexpr size_t kMaxReplySize = 10240;

}  // namespace

bool CNetClient::ConnectToServer(const sockaddr_in& address) {
  address_ = address;
  if (!sessionLink_.Connect(address, kConnectTimeout)) return false;
  StreamReply reply = ReqStream(sessionLink_, 0, 0);
  // Some devices have no stream list and understand only packets. This connection already began
  // with the request for the list, so exchange the packets over a new connection.
  if (reply.kind == StreamReply::kRefused || (reply.kind != StreamReply::kStreamList &&
                                              !sessionLink_.Connect(address, kReconnectTimeout))) {
    sessionLink_.Disconnect();
    return false;
  }
  const std::string received = std::move(reply.remainingData);
  {
    const std::lock_guard lock(streamsMutex_);
    streams_ = std::move(reply);
  }
  connected_ = true;
  if (sessionLink_.StartReceiving("bubble", [this, received] { SocketThread(received); }))
    return true;
  connected_ = false;
  return false;
}

void CNetClient::CloseAll() {
  probeLink_.Close();
  sessionLink_.Close();
}

// Requests the list of streams. The result's kind is kIncomplete if the device doesn't answer in
// time.
StreamReply CNetClient::ReqStream(base::TcpLink& link, int channel, int stream) {
  const StreamReply refused{.kind = StreamReply::kRefused};
  if (!link.Send(MakeStreamRequest(channel, stream), kSendTimeout)) return refused;

  auto deadline = Clock::now() + kReplyTimeout;
  std::string received;
  StreamReply reply;
  while (received.size() < kMaxReplySize) {
    if (!base::WaitUntilReadable(link.fd(), ceil<milliseconds>(deadline - Clock::now())))
      return reply;
    std::array<uint8_t, kMaxReplySize> chunk;
    const size_t count = link.Receive(std::span(chunk).first(kMaxReplySize - received.size()));
    if (count == 0) return refused;
    received.append(chunk.begin(), chunk.begin() + count);
    reply = ReadStreamReply(received);
    if (reply.kind != StreamReply::kIncomplete && reply.isComplete) return reply;
    if (!reply.isComplete) deadline = Clock::now() + kRemainingDataTimeout;
  }
  return refused;
}

// Requests a new list of streams, because the format of a stream may have changed. Uses a second
// connection. Some devices accept only one connection, so after a failure the list isn't requested
// again.
void CNetClient::UpdateStreamList(int channel, int stream) {
  if (!answersProbes_ || !probeLink_.Connect(address_, kConnectTimeout)) return;
  StreamReply reply = ReqStream(probeLink_, channel, stream);
  probeLink_.Disconnect();
  answersProbes_ = reply.kind != StreamReply::kIncomplete;
  if (reply.kind != StreamReply::kStreamList) return;
  const std::lock_guard lock(streamsMutex_);
  streams_ = std::move(reply);
}

bool CNetClient::OpenStreamEx(int channel, int stream, bool open) {
  const std::lock_guard opening(openMutex_);
  bool hasList = false;
  bool isListed = false;
  {
    const std::lock_guard lock(streamsMutex_);
    hasList = streams_.kind == StreamReply::kStreamList;
    isListed = stream < streams_.streamCount;
  }
  // If a stream isn't in the device's list, the device sends the first stream instead.
  const size_t sentStream = isListed ? stream : 0;
  if (open && hasList) UpdateStreamList(channel, static_cast<int>(sentStream));
  if (open) {
    const auto streams = GetStreamDes().streams;
    const std::string name = sentStream < streams.size() ? streams[sentStream].codec : "";
    codec_ = media::FindVideoCodec(name).value_or(media::Codec::kH264);
  }

  hasOpenStream_ = open;
  if (!isListed) {
    const char payload[] = {static_cast<char>(channel), open};
    return Send(MakePacket(kLive, kOpenByChannel, {payload, sizeof payload}));
  }
  std::string payload;
  for (const int number : {channel, stream, int{open}, 0})
    base::AppendLittleEndian32(payload, number);
  return Send(MakePacket(kLive, kOpenStream, payload));
}

_tagStreamDes CNetClient::GetStreamDes() {
  const std::lock_guard lock(streamsMutex_);
  return streams_.description;
}

bool CNetClient::Send(std::string_view packet) {
  return connected_ && sessionLink_.Send(packet, kSendTimeout);
}

void CNetClient::SocketThread(const std::string& initialData) {
  PacketReader reader;
  std::span bytes(reinterpret_cast<const uint8_t*>(initialData.data()), initialData.size());
  while (!bytes.empty()) {
    if (const auto packet = reader.ReadPacket(bytes)) onPacket_(*packet);
  }

  const DisconnectReason reason = ReadPackets(reader);
  base::deviceLog(base::kLogResult, "ke_p2p_ bubble workthread exit! %s", reason.c_str());
  sessionLink_.Disconnect();
  connected_ = false;
  onConnectionEnd_(!sessionLink_.closing());
}

// Reads packets until the connection ends.
DisconnectReason CNetClient::ReadPackets(PacketReader& reader) {
  const auto requestChannelCount = [this] {
    constexpr std::string_view kRequest("\1\0\0\0", 4);
    sessionLink_.TrySend(MakeMessagePacket(kRequest));
  };
  HangDetector hangDetector;
  auto nextHeartbeat = Clock::now() + kHeartbeatInterval;
  for (;;) {
    const auto now = Clock::now();
    if (now >= nextHeartbeat) {
      sessionLink_.TrySend(MakePacket(kLive, kHeartbeat, "\x02"));
      nextHeartbeat = now + kHeartbeatInterval;
    }
    const std::span<uint8_t> buffer = reader.GetReceiveBuffer();
    if (buffer.empty()) return "a packet is too long";
    if (!base::WaitUntilReadable(sessionLink_.fd(), HangDetector::kCheckInterval)) {
      if (!hasOpenStream_) hangDetector.RestartTimeout();
      if (!hangDetector.IsDeviceResponding(requestChannelCount)) return "the device hangs";
      continue;
    }
    const size_t count = sessionLink_.Receive(buffer);
    if (count == 0)
      return sessionLink_.closing() ? "closed here" : sessionLink_.GetDisconnectReason();
    if (const auto packet = reader.AddReceivedBytes(count)) onPacket_(*packet);
    hangDetector.RestartTimeout();
  }
}

}  // namespace device_link::bubble
