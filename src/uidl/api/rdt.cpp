// The exported functions of rdt.h: reliable streams over the channels of a session.
#include "rdt.h"

#include <algorithm>
#include <cstdio>

#include "base/never_destroyed_singleton.h"
#include "base/thread.h"
#include "uidl/api/module.h"
#include "uidl/rdt/rdt_channel.h"

namespace uidl {
namespace {

struct Stream {
  const std::shared_ptr<Link> session;
  const int sid;
  const uint8_t channel;
  const std::shared_ptr<RdtChannel> rdt;
  std::atomic<bool> isCreated = false;
};

// A closed stream. The peer's late messages still contain peerNumber, and must not be mistaken for
// messages of a new stream.
struct ClosedStream {
  std::weak_ptr<Link> session;
  uint8_t channel;
  uint8_t peerNumber;
};

struct Streams {
  explicit Streams(size_t size) : open(size) {}

  base::Handles<Stream> open;
  std::mutex mutex;
  std::vector<ClosedStream> closed;  // guarded by mutex
};

struct Process {
  std::atomic<uint32_t> maxStreams = 128;
  std::atomic<int> packetDataSize = rdt::kMaxDataSize;

  std::mutex mutex;
  std::shared_ptr<Streams> streams;  // guarded by mutex
};

Process& process() {
  return base::NeverDestroyedSingleton<Process>();
}

std::shared_ptr<Streams> GetStreams() {
  const std::lock_guard lock(process().mutex);
  return process().streams;
}

// The result of looking up a stream: the stream, or null and an error code.
struct StreamOrError {
  std::shared_ptr<Stream> stream;
  int error;
};

StreamOrError FindStream(int id) {
  const auto streams = GetStreams();
  if (!streams) return {nullptr, RDT_ER_NOT_INITIALIZED};
  const auto stream = streams->open.Get(id);
  if (!stream || !stream->isCreated) return {nullptr, RDT_ER_INVALID_ID};
  return {stream, 0};
}

std::shared_ptr<Stream> FindStream(const Streams& streams, int sid, uint8_t channel) {
  for (const auto& stream : streams.open.GetAll()) {
    if (stream && stream->sid == sid && stream->channel == channel) return stream;
  }
  return nullptr;
}

uint8_t TakeClosedPeerNumber(Streams& streams, const std::shared_ptr<Link>& session,
                             uint8_t channel) {
  uint8_t number = 0;
  std::erase_if(streams.closed, [&](const ClosedStream& past) {
    const bool isIt = past.channel == channel && past.session.lock() == session;
    if (isIt) number = past.peerNumber;
    return isIt || past.session.expired();
  });
  return number;
}

// Adds a stream that isn't open yet. Returns its id, or a negative error code.
int AddStream(Streams& streams, const std::shared_ptr<SessionEntry>& entry, int sid,
              uint8_t channel) {
  constexpr uint8_t kAnsweringProtocol = 6;
  const std::lock_guard lock(streams.mutex);
  if (FindStream(streams, sid, channel)) return RDT_ER_CHANNEL_TAKEN;
  // Check this before the peer is contacted. Otherwise the peer would open a stream that this side
  // can't use.
  if (streams.open.IsFull()) return RDT_ER_NO_FREE_CHANNEL;
  const auto session = entry ? entry->link() : nullptr;
  if (!session) return UIDL_ER_INVALID_SESSION;
  if (const int status = session->status(); status != 0) return status;
  entry->SetReceiveCallback(channel, nullptr);
  const RdtChannel::Options options{
      .packetDataSize = static_cast<size_t>(process().packetDataSize.load()),
      .isOldPeer = session->info().peerProtocol < kAnsweringProtocol,
      .previousPeerStreamNumber = TakeClosedPeerNumber(streams, session, channel)};
  return streams.open.AddWithoutReusingId(std::make_shared<Stream>(
      session, sid, channel, std::make_shared<RdtChannel>(session, channel, options)));
}

// Frees the id of a closed stream, unless another call has already done so.
void RemoveStream(int id, const std::shared_ptr<Stream>& stream) {
  const auto streams = GetStreams();
  if (!streams || !stream->isCreated.exchange(false)) return;
  streams->open.Remove(id);
  const std::lock_guard lock(streams->mutex);
  streams->closed.push_back({stream->session, stream->channel, stream->rdt->peerStreamNumber()});
}

}  // namespace
}  // namespace uidl

using namespace uidl;

int RDT_GetRDTApiVer() {
  return kLibraryVersion;
}

int RDT_Initialize() {
  const std::lock_guard lock(process().mutex);
  if (process().streams) return RDT_ER_ALREADY_INITIALIZED;
  LoadTimeoutSetting();
  if (AreTimeoutsDisabled()) std::puts("RDT_DebugMode ON");
  process().streams = std::make_shared<Streams>(process().maxStreams);
  return static_cast<int>(process().maxStreams);
}

int RDT_DeInitialize() {
  const std::lock_guard lock(process().mutex);
  if (!process().streams) return RDT_ER_NOT_INITIALIZED;
  const auto open = process().streams->open.GetAll();
  if (std::ranges::any_of(open, [](const auto& one) { return one != nullptr; })) {
    return RDT_ER_IN_USE;
  }
  process().streams.reset();
  return 0;
}

void RDT_Set_Max_Channel_Number(uint32_t count) {
  if (count != 0) process().maxStreams = count;
}

void RDT_Set_Max_Session_Number(uint32_t count) {
  process().maxStreams = count;
}

int RDT_Set_MaxPacketDataSize(int size) {
  constexpr int kLeast = 100;
  if (size < kLeast || size > static_cast<int>(rdt::kMaxDataSize)) return RDT_ER_INVALID_ARGUMENT;
  process().packetDataSize = size;
  return 0;
}

void RDT_Set_Log_Path(const char*, int) {}

int RDT_Create(int sid, int timeoutMs, uint8_t channel) {
  const auto streams = GetStreams();
  if (!streams) return RDT_ER_NOT_INITIALIZED;
  if (sid < 0) return UIDL_ER_INVALID_SESSION;
  if (channel >= Link::kChannelCount) return RDT_ER_INVALID_ARGUMENT;
  const auto module = GetModule();
  if (!module) return UIDL_ER_NOT_INITIALIZED;
  if (!MayCurrentThreadBlock()) return UIDL_ER_STOPPED;
  const int id = AddStream(*streams, module->sessions.Get(sid), sid, channel);
  if (id < 0) return id;
  const auto stream = streams->open.Get(id);
  const int result = stream->rdt->Open(milliseconds(std::max(timeoutMs, 0)), module->isEnding);
  stream->isCreated = result == 0;
  if (result == 0) {
    stream->session->SetPeerVerified();
    return id;
  }
  streams->open.Remove(id);
  return result;
}

int RDT_Create_Exit(int sid, uint8_t channel) {
  if (sid < 0 || channel >= Link::kChannelCount) return RDT_ER_INVALID_ARGUMENT;
  const auto streams = GetStreams();
  const auto stream = streams ? FindStream(*streams, sid, channel) : nullptr;
  if (!stream) return RDT_ER_INVALID_ID;
  stream->rdt->StopOpeningStream();
  return 0;
}

int RDT_Destroy(int id) {
  const auto [stream, error] = FindStream(id);
  if (!stream) return error;
  const auto close = [id, stream = stream] {
    const int result = stream->rdt->Close();
    RemoveStream(id, stream);
    return result;
  };
  if (MayCurrentThreadBlock() || stream->rdt->hasEnded()) return close();
  if (!stream->rdt->hasDeliveredAllData()) return UIDL_ER_STOPPED;
  // Closing waits for the peer's answer. Callbacks must not wait, so close the stream on another
  // thread.
  base::RunInBackground(close);
  return 0;
}

int RDT_Abort(int id) {
  const auto [stream, error] = FindStream(id);
  if (!stream) return error;
  const int result = stream->rdt->AbortStream();
  RemoveStream(id, stream);
  return result;
}

int RDT_Write(int id, const char* data, int length) {
  const auto [stream, error] = FindStream(id);
  if (!stream) return error;
  if (length < 0 || (length > 0 && !data)) return RDT_ER_INVALID_ARGUMENT;
  const int result = stream->rdt->Write({data, static_cast<size_t>(length)}, false);
  constexpr milliseconds kPause{5};  // slows down applications that retry in a loop
  if (result == RDT_ER_SEND_BUFFER_FULL) std::this_thread::sleep_for(kPause);
  return result;
}

int RDT_Flush(int id) {
  const auto [stream, error] = FindStream(id);
  return stream ? stream->rdt->Flush() : error;
}

void RDT_Write_UrgentData(uint32_t guard, int id, const char* data, int length) {
  if (guard != RDT_GUARD || length < 0 || !data) return;
  if (const auto stream = FindStream(id).stream) {
    stream->rdt->WriteUrgent({data, static_cast<size_t>(length)});
  }
}

int RDT_Read(int id, char* buffer, int size, int timeoutMs) {
  const auto [stream, error] = FindStream(id);
  if (!stream) return error;
  if (size < 0 || timeoutMs < 0 || (size > 0 && !buffer)) return RDT_ER_INVALID_ARGUMENT;
  const std::span destination(reinterpret_cast<uint8_t*>(buffer), static_cast<size_t>(size));
  return ReadWithTimeout(
      milliseconds(timeoutMs),
      [&](milliseconds limit) { return stream->rdt->ReadSome(destination, limit); },
      RDT_ER_TIMED_OUT);
}

int RDT_Set_Max_SendBuffer_Size(int id, int size) {
  const auto [stream, error] = FindStream(id);
  return stream ? stream->rdt->SetSendBufferSize(size) : error;
}

int RDT_Set_Max_Pending_ACK_Number(int id, uint32_t count) {
  const auto [stream, error] = FindStream(id);
  return stream ? stream->rdt->SetMaxPendingAcknowledgements(count) : error;
}

int RDT_Status_Check(int id, RDTStatus* status) {
  if (!status) return RDT_ER_INVALID_ARGUMENT;
  RDTStatusEx full;
  const int error = RDT_Private_Status_Check(RDT_GUARD, id, &full);
  if (error == 0) *status = full.status;
  return error;
}

int RDT_Private_Status_Check(uint32_t guard, int id, RDTStatusEx* status) {
  if (guard != RDT_GUARD) return 0;
  const auto [stream, error] = FindStream(id);
  if (!stream) return error;
  if (!status) return RDT_ER_INVALID_ARGUMENT;
  if (stream->rdt->hasEnded()) return RDT_ER_CLOSED;
  const RdtChannel::Status now = stream->rdt->status();
  const auto open = GetStreams()->open.GetAll();
  *status = {.status = {.HeartbeatMisses = static_cast<uint16_t>(now.missedHeartbeats),
                        .HeartbeatLimit = RdtChannel::kMaxMissedHeartbeats,
                        .SendQueueBytes = static_cast<uint32_t>(now.unacknowledgedBytes),
                        .RecvQueueBytes = static_cast<uint32_t>(now.unreadBytes)},
             .SendLimit = now.window,
             .ChannelCount = static_cast<uint16_t>(
                 std::ranges::count_if(open, [](const auto& one) { return one != nullptr; }))};
  return 0;
}
