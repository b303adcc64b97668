#include "device_link/bubble/stream_client.h"

#include <array>
#include <chrono>

#include "base/bytes.h"
#include "base/log.h"
#include "device_link/silence.h"

namespace device_link::bubble {
namespace {

using base::Clock;
using std::chrono::ceil;
using std::chrono::milliseconds;
using std::chrono::seconds;

constexpr seconds kConnectLimit{5};
constexpr seconds kReconnectLimit{10};
constexpr seconds kReplyLimit{10};
constexpr milliseconds kRestLimit{500};  // for the rest of an incomplete stream list
constexpr seconds kSendLimit{5};
constexpr seconds kHeartbeatInterval{10};
constexpr size_t kLongestReply = 10240;

}  // namespace

bool CNetClient::ConnectToServer(const sockaddr_in& address) {
  address_ = address;
  if (!session_.Connect(address, kConnectLimit)) return false;
  StreamReply reply = ReqStream(session_, 0, 0);
  // If the device doesn't send a stream list, connect again and exchange packets from the start.
  if (reply.kind == StreamReply::kRefused ||
      (reply.kind != StreamReply::kStreamList && !session_.Connect(address, kReconnectLimit))) {
    session_.End();
    return false;
  }
  const std::string received = std::move(reply.rest);
  {
    const std::lock_guard lock(streamsMutex_);
    streams_ = std::move(reply);
  }
  connected_ = true;
  if (session_.Start("bubble", [this, received] { SocketThread(received); })) return true;
  connected_ = false;
  return false;
}

void CNetClient::CloseAll() {
  probe_.Close();
  session_.Close();
}

// Requests the list of streams. The result is incomplete if the device doesn't answer in time.
StreamReply CNetClient::ReqStream(base::TcpLink& link, int channel, int stream) {
  const StreamReply refused{.kind = StreamReply::kRefused};
  if (!link.Send(MakeStreamRequest(channel, stream), kSendLimit)) return refused;

  auto deadline = Clock::now() + kReplyLimit;
  std::string received;
  StreamReply reply;
  while (received.size() < kLongestReply) {
    if (!base::WaitReadable(link.fd(), ceil<milliseconds>(deadline - Clock::now()))) return reply;
    std::array<uint8_t, kLongestReply> piece;
    const size_t count = link.Receive(std::span(piece).first(kLongestReply - received.size()));
    if (count == 0) return refused;
    received.append(piece.begin(), piece.begin() + count);
    reply = ReadStreamReply(received);
    if (reply.kind != StreamReply::kIncomplete && reply.isWhole) return reply;
    if (!reply.isWhole) deadline = Clock::now() + kRestLimit;
  }
  return refused;
}

// Updates the list of streams, because the format of a stream may have changed. Uses a second
// connection. Devices that serve only one connection at a time never answer on it, so they are
// asked only once.
void CNetClient::ReadStream(int channel, int stream) {
  if (!probesAnswered_ || !probe_.Connect(address_, kConnectLimit)) return;
  StreamReply reply = ReqStream(probe_, channel, stream);
  probe_.End();
  probesAnswered_ = reply.kind != StreamReply::kIncomplete;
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
  const size_t sent = isListed ? stream : 0;
  if (open && hasList) ReadStream(channel, static_cast<int>(sent));
  if (open) {
    const auto streams = GetStreamDes().streams;
    const std::string name = sent < streams.size() ? streams[sent].codec : "";
    codec_ = media::FindVideoCodec(name).value_or(media::Codec::kH264);
  }

  isLive_ = open;
  if (!isListed) {
    const char payload[] = {static_cast<char>(channel), open};
    return Send(MakePacket(kLive, kOpenByChannel, {payload, sizeof payload}));
  }
  std::string payload;
  for (const int number : {channel, stream, int{open}, 0}) base::AppendLittle32(payload, number);
  return Send(MakePacket(kLive, kOpenStream, payload));
}

_tagStreamDes CNetClient::GetStreamDes() {
  const std::lock_guard lock(streamsMutex_);
  return streams_.description;
}

bool CNetClient::Send(std::string_view packet) {
  return connected_ && session_.Send(packet, kSendLimit);
}

void CNetClient::SocketThread(const std::string& received) {
  PacketReader reader;
  std::span bytes(reinterpret_cast<const uint8_t*>(received.data()), received.size());
  while (!bytes.empty()) {
    if (const auto packet = reader.Take(bytes)) onPacket_(*packet);
  }

  const std::string end = ReadPackets(reader);
  base::deviceLog(base::kLogResult, "ke_p2p_ bubble workthread exit! %s", end.c_str());
  session_.End();
  connected_ = false;
  onEnd_(!session_.closing());
}

// Reads packets until the connection ends. Returns the reason why it has ended, for the log.
std::string CNetClient::ReadPackets(PacketReader& reader) {
  const auto askForChannelCount = [this] {
    constexpr std::string_view kQuestion("\1\0\0\0", 4);
    session_.TrySend(MakeMessage(kQuestion));
  };
  Silence silence;
  auto heartbeat = Clock::now() + kHeartbeatInterval;
  for (;;) {
    const auto now = Clock::now();
    if (now >= heartbeat) {
      session_.TrySend(MakePacket(kLive, kHeartbeat, "\x02"));
      heartbeat = now + kHeartbeatInterval;
    }
    const std::span<uint8_t> room = reader.Room();
    if (room.empty()) return "a packet is too long";
    if (!base::WaitReadable(session_.fd(), Silence::kLook)) {
      if (!isLive_) silence.End();
      if (!silence.IsBearable(askForChannelCount)) return "the device hangs";
      continue;
    }
    const size_t count = session_.Receive(room);
    if (count == 0) return session_.closing() ? "closed here" : session_.WhyEnded();
    if (const auto packet = reader.Received(count)) onPacket_(*packet);
    silence.End();
  }
}

}  // namespace device_link::bubble
