#include "rux/endpoint/endpoint_runtime.h"

#include <unistd.h>

#include <algorithm>
#include <utility>

#include "base/thread.h"
#include "rux/endpoint/endpoint.h"
#include "rux/library.h"

namespace rux {
namespace {

using base::Clock;
using base::milliseconds;

// How much memory the incomplete messages from one IP address can use.
constexpr size_t kMaxMemoryPerHost = 256 << 20;
// How much memory all incomplete messages together can use: a quarter of the machine's memory.
const size_t kMaxMemory = sysconf(_SC_PHYS_PAGES) / 4 * sysconf(_SC_PAGESIZE);

}  // namespace

EndpointRuntime::EndpointRuntime(CRivaRozImp& endpoint)
    : endpoint_(endpoint),
      rules_(GetVersionRules(endpoint.version())),
      relayTable_(std::in_place, rules_.version),
      broker_(std::in_place, rules_.version),
      multiCardStreams_(rules_.version, *this) {}

// Returns false if no worker thread could be started.
bool EndpointRuntime::Open(const std::shared_ptr<UdpSocket>& socket) {
  {
    const std::unique_lock lock(streamsMutex_);
    StartWorkers();
    if (workers_.empty()) return false;
    // Streams that were started inside an event callback while the endpoint was closed don't have a
    // worker yet.
    for (const auto& [id, stream] : streams_) AssignWorker(*stream);
  }
  unknownPacketSink_ = endpoint_.unknownPacketSink();
  isOpen_ = true;
  AddSocket(socket);
  if (endpoint_.HasWorkForServiceThread()) StartServiceThread();
  return true;
}

bool EndpointRuntime::AddSocket(const std::shared_ptr<UdpSocket>& socket) {
  const std::unique_lock lock(socketsMutex_);
  if (!isOpen_) return false;  // after Shutdown has begun, nothing would stop new readers
  sockets_.push_back(socket);
  for (int i = 0; i < endpoint_.readersPerSocket(); ++i) {
    std::thread reader;
    const bool hasStarted = base::StartThread(reader, "rux_reader", [this, socket] {
      Worker::MarkCurrentThreadAsEventThread();
      socket->ReceiveUntilStopped([&](const sockaddr_in& from, std::string_view datagrams,
                                      size_t each) { OnDatagrams(socket, from, datagrams, each); });
      finalEventGate_.RunIfOpen([this] {
        if (unknownPacketSink_) unknownPacketSink_->OnThreadExit();
      });
    });
    if (hasStarted) readers_.push_back(std::move(reader));
  }
  return true;
}

// --- Closing

// Closes everything in this order:
// 1. Stop accepting streams, and wake the threads that wait for free space.
// 2. Wait until the running event callbacks have returned. After that, only final events are sent.
// 3. End the service thread, because it uses all the other parts.
// 4. Close the multi-card streams, whose members have endpoints of their own.
// 5. End the workers, which send close packets for their streams.
// 6. End the readers and close the sockets.
bool EndpointRuntime::Shutdown() {
  {
    const std::lock_guard lock(servicesMutex_);
    isOpen_ = false;
  }
  servicesChanged_.notify_all();
  const auto forStreams = [this](void (CRuxTcp::*act)()) {
    const std::shared_lock lock(streamsMutex_);
    for (const auto& [id, stream] : streams_) (*stream.*act)();
  };
  forStreams(&CRuxTcp::WakeThreadsForClosing);
  if (!eventGate_.CloseAndWaitForCallbacks() || finalEventGate_.IsCurrentThreadInCallback()) {
    finalEventGate_.CloseAndWaitForCallbacks();
    forStreams(&CRuxTcp::Close);
    base::RunInBackground([self = shared_from_this()] { self->Shutdown(); });
    return false;
  }
  std::thread::id other;
  if (shutdownThread_.compare_exchange_strong(other, std::this_thread::get_id())) {
    StopThreads();
    shutdownDone_.count_down();
  } else {
    base::Gate::WaitFromCallback(other, [this] { shutdownDone_.wait(); });
  }
  return true;
}

void EndpointRuntime::StopThreads() {
  if (serviceThread_.joinable()) serviceThread_.join();
  multiCardStreams_.CloseAll();
  for (const auto& worker : workers_) worker->Stop();
  for (const auto& [id, stream] : streams_) {
    if (!stream->DetachAndCheckIfUsed()) ReportFinalRelease(*stream);
  }
  workers_.clear();
  std::vector<std::shared_ptr<UdpSocket>> sockets;
  {
    const std::unique_lock lock(socketsMutex_);
    sockets.swap(sockets_);
  }
  for (const auto& socket : sockets) socket->Stop();
  for (std::thread& reader : readers_) base::Gate::JoinFromCallback(reader);
  relayTable_.reset();
  broker_.reset();
  if (sockets.empty()) return;
  sockets.clear();
  Log(rules_.version, "RivaRoz Close Done\n");
}

// --- The service thread

void EndpointRuntime::StartServiceThread() {
  {
    const std::lock_guard lock(servicesMutex_);
    hasServiceWork_ = true;
    if (isOpen_ && !serviceThread_.joinable()) {
      base::StartThread(serviceThread_, "rux_services", [this] { RunServiceThread(); });
    }
  }
  servicesChanged_.notify_all();
}

void EndpointRuntime::RunServiceThread() {
  constexpr milliseconds kRegistrationInterval{50}, kCleanupInterval{200};
  Worker::MarkCurrentThreadAsEventThread();
  Time lastRegistration{}, lastCleaning{};
  std::unique_lock lock(servicesMutex_);
  while (isOpen_) {
    lock.unlock();
    const Time now = Clock::now();
    if (now - lastRegistration >= kRegistrationInterval) {
      lastRegistration = now;
      endpoint_.relayChannels().RegisterChannelsAtRelays();
    }
    if (now - lastCleaning >= kCleanupInterval) {
      lastCleaning = now;
      relayTable_->RemoveExpiredPairs(now);
      broker_->RemoveExpiredClients(now);
    }
    eventGate_.RunIfOpen([&] { endpoint_.p2pClient().ContinueAttempts(now); });
    hasServiceWork_ = false;  // StartServiceThread sets this again if more work is added
    if (endpoint_.HasWorkForServiceThread() || relayTable_->HasPairs() || broker_->HasClients()) {
      hasServiceWork_ = true;
    }
    lock.lock();
    if (!hasServiceWork_) {
      servicesChanged_.wait(lock, [this] { return !isOpen_ || hasServiceWork_; });
    } else if (isOpen_) {
      servicesChanged_.wait_until(lock, lastRegistration + kRegistrationInterval);
    }
  }
}

// --- Streams

void EndpointRuntime::StartWorkers() {
  if (!workers_.empty()) return;
  for (int i = 0; i < endpoint_.workerCount(); ++i) {
    auto worker = std::make_shared<Worker>(eventGate_);
    const auto onExit = [this] {
      finalEventGate_.RunIfOpen([this] {
        if (IRuxTcpSink* const sink = *endpoint_.sink()) sink->OnInteranlThreadExit();
      });
    };
    if (worker->Start(onExit)) workers_.push_back(std::move(worker));
  }
}

void EndpointRuntime::AssignWorker(CRuxTcp& stream) {
  if (!workers_.empty()) stream.SetWorker(workers_[nextWorker_++ % workers_.size()]);
}

// Adds a stream with a random number. The number must be unpredictable, so that only the peer,
// which learns it during the handshake, can send packets to the stream.
EndpointRuntime::StreamPtr EndpointRuntime::AddStreamWithRandomId(StreamSetup& setup) {
  // Fewer than the 65,535 possible numbers, so that a free one is found quickly.
  constexpr size_t kMaxStreams = 65'000;
  if (streams_.size() >= kMaxStreams) return nullptr;
  setup.id = static_cast<uint16_t>(base::RandomNumber());
  for (; setup.id == 0 || streams_.contains(setup.id); ++setup.id) {
    if (setup.id != 0) Log(rules_.version, "find stream id faild %d\n", setup.id);
  }
  return AddStreamWithGivenId(setup);
}

EndpointRuntime::StreamPtr EndpointRuntime::AddStreamWithGivenId(const StreamSetup& setup) {
  const auto stream = std::make_shared<CRuxTcp>(*this, rules_, setup);
  AssignWorker(*stream);
  return streams_[setup.id] = stream;
}

EndpointRuntime::StreamPtr EndpointRuntime::ConnectStream(StreamSetup& setup) {
  const std::unique_lock lock(streamsMutex_);
  // If the endpoint isn't open, it may have no workers yet. Start them now, because without a
  // worker the stream could never report that connecting has failed. On an event thread, don't
  // start them: the stream then gets its worker when the endpoint is opened.
  if (!Worker::IsCalledOnEventThread()) StartWorkers();
  if (const auto stream = AddStreamWithRandomId(setup)) return stream;
  // All stream numbers are in use, so connecting must fail. The application still gets a stream: it
  // has no address, and reports the failure.
  setup.to.reset();
  return streams_.contains(setup.id) ? streams_[setup.id] : AddStreamWithGivenId(setup);
}

EndpointRuntime::StreamPtr EndpointRuntime::FindStream(uint16_t streamId) {
  const std::shared_lock lock(streamsMutex_);
  const auto found = streams_.find(streamId);
  return found == streams_.end() ? nullptr : found->second;
}

// Returns the stream for a peer's connection request, which may be a repeated one. If too many
// streams haven't completed their handshake, the oldest of them is closed, so that clients that
// never complete a handshake can't keep others out.
EndpointRuntime::StreamPtr EndpointRuntime::AcceptStream(const Packet& connectRequest,
                                                         const sockaddr_in& from) {
  constexpr size_t kMaxHalfOpen = 5000;
  constexpr milliseconds kMinHalfOpenTime{2000};  // enough for a slow network and a busy endpoint
  const auto handshake = DecodeHandshakeMessage(connectRequest);
  if (!handshake) return nullptr;
  const ConnectAttempt origin{from.sin_addr.s_addr, from.sin_port, handshake->streamId,
                              handshake->attemptId};
  const std::unique_lock lock(streamsMutex_);
  if (const auto known = acceptedStreams_.find(origin); known != acceptedStreams_.end())
    return known->second;
  if (!isOpen_) return nullptr;
  const Time now = Clock::now();
  if (halfOpen_.size() >= kMaxHalfOpen) {
    const auto [oldest, since] = halfOpen_.front();
    if (now - since < kMinHalfOpenTime) return nullptr;
    // A stream that has just connected can still be in halfOpen_. Such a stream stays open.
    if (!streams_[oldest]->IsConnected()) streams_[oldest]->Close();
    halfOpen_.pop_front();
  }
  StreamSetup setup{.connectionKey = static_cast<uint32_t>(base::RandomNumber()),
                    .config = endpoint_.MakeStreamConfig()};
  StreamPtr stream = AddStreamWithRandomId(setup);
  if (!stream) return nullptr;
  const auto neighbour = acceptedStreams_.lower_bound({from.sin_addr.s_addr, 0, 0, 0});
  if (neighbour != acceptedStreams_.end() &&
      std::get<0>(neighbour->first) == from.sin_addr.s_addr) {
    stream->bufferedBytesOfHost = neighbour->second->bufferedBytesOfHost;
  }
  acceptedStreams_[origin] = stream;
  connectAttempts_[setup.id] = origin;
  halfOpen_.push_back({setup.id, now});
  return stream;
}

void EndpointRuntime::OnAcceptedStreamConnected(CRuxTcp& stream) {
  const std::unique_lock lock(streamsMutex_);
  RemoveFromHalfOpenStreams(stream.GetStreamID());
}

void EndpointRuntime::RemoveFromHalfOpenStreams(uint16_t streamId) {
  std::erase_if(halfOpen_, [streamId](const auto& one) { return one.first == streamId; });
}

void EndpointRuntime::UpdateBufferedBytes(CRuxTcp& stream, size_t bytes) {
  if (bytes == stream.bufferedBytes) return;
  const size_t more = bytes - stream.bufferedBytes.exchange(bytes);
  bufferedBytes_ += more;
  *stream.bufferedBytesOfHost += more;
  if (ExceedsMemoryLimit(stream)) CloseLeastCompleteStream();
}

bool EndpointRuntime::ExceedsMemoryLimit(const CRuxTcp& stream) const {
  return *stream.bufferedBytesOfHost > kMaxMemoryPerHost || bufferedBytes_ > kMaxMemory;
}

// Frees memory by closing a stream from the IP address whose incomplete messages use the most
// memory. Of the streams with long messages, closes the one that has received the least, so that
// the others can complete theirs.
void EndpointRuntime::CloseLeastCompleteStream() {
  constexpr size_t kLongMessage = 256 << 10;
  const std::unique_lock lock(streamsMutex_);
  StreamPtr chosen;
  // The stream with the highest rank is closed. Of the streams from one address, those that use
  // more memory than kLongMessage have the highest ranks, because closing a smaller stream would
  // free too little. Among them, the stream that uses the least memory has the highest rank.
  const auto rank = [](const CRuxTcp& stream) {
    const size_t bytes = stream.bufferedBytes;
    return std::pair(stream.bufferedBytesOfHost->load(),
                     bytes > kLongMessage ? SIZE_MAX - bytes : bytes);
  };
  for (const auto& [origin, stream] : acceptedStreams_) {
    if (!chosen || rank(*stream) > rank(*chosen)) chosen = stream;
  }
  // Check the limit again, because another thread may have closed a stream already.
  if (!chosen || !ExceedsMemoryLimit(*chosen)) return;
  const size_t freed = chosen->bufferedBytes.exchange(0);
  bufferedBytes_ -= freed;
  *chosen->bufferedBytesOfHost -= freed;
  Log(rules_.version, "stream %d is closed: long messages take too much room\n",
      chosen->GetStreamID());
  chosen->Abort();
}

void EndpointRuntime::RemoveStream(CRuxTcp& stream) {
  {
    const std::unique_lock lock(streamsMutex_);
    const uint16_t id = stream.GetStreamID();
    if (const auto origin = connectAttempts_.find(id); origin != connectAttempts_.end()) {
      acceptedStreams_.erase(origin->second);
      connectAttempts_.erase(origin);
      RemoveFromHalfOpenStreams(id);
    }
    // The stream may have been removed already, because packets that arrive late make the worker
    // run it again.
    if (streams_.erase(id) == 0) return;
  }
  const int id = stream.GetStreamID(), peerId = stream.GetDesStreamID();
  if (rules_.version == Version::kOne) {
    Log(rules_.version, "drop stream %d - %d\n", id, peerId);
  } else {
    Log(rules_.version, "drop stream %d - %d - %d\n", id, peerId, 0);
  }
  ReportFinalRelease(stream);
}

void EndpointRuntime::ReportFinalRelease(CRuxTcp& stream) {
  finalEventGate_.RunIfOpen([&] {
    if (IRuxTcpSink* const sink = *endpoint_.sink()) sink->OnStreamFinalRelease(&stream);
  });
}

int EndpointRuntime::CountStreams() {
  const std::shared_lock lock(streamsMutex_);
  return static_cast<int>(streams_.size());
}

// --- Received datagrams, on the reader threads

void EndpointRuntime::OnDatagrams(const std::shared_ptr<UdpSocket>& socket, const sockaddr_in& from,
                                  std::string_view datagrams, size_t datagramSize) {
  // If consecutive datagrams are for the same stream, pass them to the stream in one call.
  StreamPtr stream;
  size_t start = 0;
  const auto postToStream = [&](size_t end) {
    if (!stream) return;
    stream->QueueReceivedDatagrams({.socket = socket,
                                    .from = from,
                                    .datagrams = std::string(datagrams.substr(start, end - start)),
                                    .datagramSize = datagramSize});
  };
  for (size_t at = 0; at < datagrams.size(); at += datagramSize) {
    StreamPtr next = DispatchDatagram(socket, from, datagrams.substr(at, datagramSize));
    if (next == stream) continue;
    postToStream(at);
    stream = std::move(next);
    start = at;
  }
  postToStream(datagrams.size());
}

// Returns the stream that the datagram is for. Handles the datagram and returns null if it is for
// another part of the endpoint, such as the relay.
EndpointRuntime::StreamPtr EndpointRuntime::DispatchDatagram(
    const std::shared_ptr<UdpSocket>& socket, const sockaddr_in& from, std::string_view datagram) {
  const auto packet = DecodePacket(datagram, rules_.version);
  if (!packet) {
    if (!HasValidHeader(datagram) && unknownPacketSink_) {
      std::string copy(datagram);  // applications can rely on a zero byte after the data
      sockaddr_in sender = from;
      eventGate_.RunIfOpen([&] {
        unknownPacketSink_->OnUnkownData(reinterpret_cast<sockaddr*>(&sender),
                                         reinterpret_cast<unsigned char*>(copy.data()),
                                         static_cast<long>(copy.size()));
      });
    }
    return nullptr;
  }
  if (packet->type == Packet::kP2pMessage) {
    OnP2pMessage(socket, from, packet->payload);
  } else if (packet->type == Packet::kRegisterAtRelay) {
    if (packet->relayKey)
      relayTable_->RegisterClient(*packet->relayKey, socket, from, Clock::now());
    if (!hasServiceWork_) StartServiceThread();
  } else if (packet->relayKey && packet->isForRelay) {
    relayTable_->ForwardDatagram(*packet->relayKey, datagram, from, Clock::now());
  } else if (packet->type == Packet::kConnect && packet->streamId == 0 && packet->index == 1) {
    return AcceptStream(*packet, from);
  } else {
    return FindStream(packet->streamId);
  }
  return nullptr;
}

void EndpointRuntime::OnP2pMessage(const std::shared_ptr<UdpSocket>& socket,
                                   const sockaddr_in& from, std::string_view payload) {
  const auto message = DecodeP2pMessage(payload);
  if (!message) return;
  if (IsForBroker(message->command)) {
    broker_->OnMessage(*message, socket, from, Clock::now());
    if (!hasServiceWork_) StartServiceThread();
  } else {
    endpoint_.p2pClient().OnMessage(*message, from);
  }
}

// --- Sockets

// Returns null after the shutdown has begun, because a caller that keeps a socket also keeps its
// port in use.
std::shared_ptr<UdpSocket> EndpointRuntime::FirstSocket() {
  const std::shared_lock lock(socketsMutex_);
  return isOpen_ && !sockets_.empty() ? sockets_.front() : nullptr;
}

void EndpointRuntime::SetDontFragment(bool isOn) {
  const std::shared_lock lock(socketsMutex_);
  for (const auto& socket : sockets_) socket->SetDontFragment(isOn);
}

}  // namespace rux
