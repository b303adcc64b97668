#include "device_link/bubble/stream_client.h"

#include <sys/socket.h>

#include <chrono>

#include "base/bytes.h"
#include "base/log.h"

namespace device_link::bubble {
namespace {

using base::Clock;
using std::chrono::ceil;
using std::chrono::milliseconds;
using std::chrono::seconds;

constexpr seconds kConnectLimit{5};
constexpr seconds kReconnectLimit{10};
constexpr seconds kReplyLimit{10};
constexpr seconds kSendLimit{5};
constexpr seconds kHeartbeatInterval{10};
constexpr size_t kLongestReply = 10240;

}  // namespace

bool CNetClient::ConnectToServer(const sockaddr_in& address) {
  address_ = address;
  if (!Connect(session_, kConnectLimit)) return false;
  StreamReply reply = ReqStream(session_, 0, 0);
  // A device that doesn't speak text gets a fresh connection, on which packets come at once.
  if (reply.kind == StreamReply::kRefused ||
      (reply.kind != StreamReply::kStreamList && !Connect(session_, kReconnectLimit))) {
    Disconnect(session_);
    return false;
  }
  const std::string received = std::move(reply.rest);
  {
    const std::lock_guard lock(streamsMutex_);
    streams_ = std::move(reply);
  }
  const std::lock_guard lock(linkMutex_);
  if (closing_ || thread_.joinable()) return false;
  connected_ = true;
  thread_ = std::thread(&CNetClient::SocketThread, this, received);
  return true;
}

void CNetClient::CloseAll() {
  {
    const std::lock_guard lock(linkMutex_);
    closing_ = true;
    session_.Shutdown();
    probe_.Shutdown();
  }
  if (thread_.joinable()) thread_.join();
}

bool CNetClient::Connect(base::Socket& place, milliseconds limit) {
  base::Socket fresh = base::ConnectTcp(address_, limit, &closing_);
  const std::lock_guard lock(linkMutex_);
  if (!fresh || closing_) return false;
  place = std::move(fresh);
  return true;
}

void CNetClient::Disconnect(base::Socket& place) {
  const std::lock_guard lock(linkMutex_);
  place.Close();
}

// Asks for the list of streams; the answer stays incomplete when the device keeps silent.
StreamReply CNetClient::ReqStream(const base::Socket& socket, int channel, int stream) {
  const StreamReply refused{.kind = StreamReply::kRefused};
  const std::string request = MakeStreamRequest(channel, stream);
  if (!base::SendAll(socket.fd(), request.data(), request.size(), kSendLimit)) return refused;

  const auto deadline = Clock::now() + kReplyLimit;
  std::string received;
  while (received.size() < kLongestReply) {
    if (!base::WaitReadable(socket.fd(), ceil<milliseconds>(deadline - Clock::now()))) return {};
    char piece[kLongestReply];
    const ssize_t count = recv(socket.fd(), piece, kLongestReply - received.size(), 0);
    if (count <= 0) return refused;
    received.append(piece, count);
    StreamReply reply = ReadStreamReply(received);
    if (reply.kind != StreamReply::kIncomplete) return reply;
  }
  return refused;
}

// Asks over a connection of its own what a stream is like now.
void CNetClient::ReadStream(int channel, int stream) {
  if (!Connect(probe_, kConnectLimit)) return;
  StreamReply reply = ReqStream(probe_, channel, stream);
  Disconnect(probe_);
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
  if (open && hasList) ReadStream(channel, isListed ? stream : 0);
  if (open) {
    const auto streams = GetStreamDes().streams;
    isH265_ = static_cast<size_t>(stream) < streams.size() && streams[stream].codec == "H265";
  }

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
  if (!connected_) return false;
  const std::lock_guard lock(sendMutex_);
  if (base::SendAll(session_.fd(), packet.data(), packet.size(), kSendLimit)) return true;
  session_.Shutdown();  // the device may have got a part
  return false;
}

void CNetClient::SocketThread(const std::string& received) {
  base::NameThread("bubble");
  PacketReader reader(PacketReader::kMaxLiveLength);
  std::span bytes(reinterpret_cast<const uint8_t*>(received.data()), received.size());
  while (!bytes.empty()) {
    if (const auto packet = reader.Take(bytes)) onPacket_(*packet);
  }

  const char* end = ReadPackets(reader);
  base::deviceLog(base::kLogResult, "ke_p2p_ bubble workthread exit! %s", end);
  session_.Shutdown();
  connected_ = false;
  onEnd_(!closing_);
}

// Until the connection ends; answers why it did.
const char* CNetClient::ReadPackets(PacketReader& reader) {
  auto heartbeat = Clock::now() + kHeartbeatInterval;
  for (;;) {
    if (Clock::now() >= heartbeat) {
      Send(MakePacket(kLive, kHeartbeat, "\x02"));
      heartbeat = Clock::now() + kHeartbeatInterval;
    }
    const std::span<uint8_t> room = reader.Room();
    if (room.empty()) return "a packet is too long";
    if (!base::WaitReadable(session_.fd(), ceil<milliseconds>(heartbeat - Clock::now()))) continue;
    const ssize_t count = recv(session_.fd(), room.data(), room.size(), 0);
    if (count < 0) return "receiving failed";
    if (count == 0) return closing_ ? "closed here" : "closed by the device";
    if (const auto packet = reader.Received(count)) onPacket_(*packet);
  }
}

}  // namespace device_link::bubble
