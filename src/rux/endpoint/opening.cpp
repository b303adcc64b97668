#include "rux/endpoint/opening.h"

#include <unistd.h>

#include <algorithm>
#include <utility>

#include "base/thread.h"
#include "rux/endpoint/endpoint.h"
#include "rux/kit.h"

namespace rux {
namespace {

using base::Clock;
using base::milliseconds;

// Limits for the memory of incomplete messages: from one IP address, and from all together.
constexpr size_t kMostOfHost = 256 << 20;
const size_t kMostOfAll = sysconf(_SC_PHYS_PAGES) / 4 * sysconf(_SC_PAGESIZE);

}  // namespace

Opening::Opening(CRivaRozImp& endpoint)
    : endpoint_(endpoint),
      rules_(RulesOf(endpoint.version())),
      relayTable_(std::in_place, rules_.version),
      broker_(std::in_place, rules_.version),
      cards_(rules_.version, *this) {}

// Returns false if no worker thread could be started.
bool Opening::Open(const std::shared_ptr<UdpSocket>& socket) {
  {
    const std::unique_lock lock(streamsMutex_);
    StartWorkers();
    if (workers_.empty()) return false;
    // Streams that were started inside an event while the endpoint was closed don't have a worker
    // yet.
    for (const auto& [id, stream] : streams_) AssignWorker(*stream);
  }
  foreignSink_ = endpoint_.foreignSink();
  isOpen_ = true;
  AddSocket(socket);
  if (endpoint_.HasServicesToRun()) StartServices();
  return true;
}

bool Opening::AddSocket(const std::shared_ptr<UdpSocket>& socket) {
  const std::unique_lock lock(socketsMutex_);
  if (!isOpen_) return false;  // Shutdown has begun, so nothing would stop the reader
  sockets_.push_back(socket);
  for (int i = 0; i < endpoint_.CountReaders(); ++i) {
    std::thread reader;
    const bool hasStarted = base::StartThread(reader, "rux_reader", [this, socket] {
      Worker::MarkThread();
      socket->Read([&](const sockaddr_in& from, std::string_view datagrams, size_t each) {
        OnDatagrams(socket, from, datagrams, each);
      });
      lastEvents_.RunIfOpen([this] {
        if (foreignSink_) foreignSink_->OnThreadExit();
      });
    });
    if (hasStarted) readers_.push_back(std::move(reader));
  }
  return true;
}

// --- Closing

// Closes everything in this order:
// 1. Stop accepting streams, and wake the threads that wait for free space.
// 2. Wait until the running events have returned. From now on, only final events are sent.
// 3. End the service thread, because it uses all the other parts.
// 4. Close the multi-card streams, whose members have endpoints of their own.
// 5. End the workers, which send close packets for their streams.
// 6. End the readers and close the sockets.
bool Opening::End() {
  {
    const std::lock_guard lock(servicesMutex_);
    isOpen_ = false;
  }
  servicesChanged_.notify_all();
  const auto forStreams = [this](void (CRuxTcp::*act)()) {
    const std::shared_lock lock(streamsMutex_);
    for (const auto& [id, stream] : streams_) (*stream.*act)();
  };
  forStreams(&CRuxTcp::ExpectNoRoom);
  if (!events_.CloseAndWait() || lastEvents_.IsCurrentThreadInside()) {
    lastEvents_.CloseAndWait();
    forStreams(&CRuxTcp::Close);
    base::RunInBackground([self = shared_from_this()] { self->End(); });
    return false;
  }
  std::thread::id other;
  if (endingThread_.compare_exchange_strong(other, std::this_thread::get_id())) {
    EndThreads();
    end_.count_down();
  } else {
    base::Gate::WaitForThread(other, [this] { end_.wait(); });
  }
  return true;
}

void Opening::EndThreads() {
  if (services_.joinable()) services_.join();
  cards_.Clear();
  for (const auto& worker : workers_) worker->Stop();
  for (const auto& [id, stream] : streams_) {
    if (!stream->Leave()) ReportRelease(*stream);
  }
  workers_.clear();
  std::vector<std::shared_ptr<UdpSocket>> sockets;
  {
    const std::unique_lock lock(socketsMutex_);
    sockets.swap(sockets_);
  }
  for (const auto& socket : sockets) socket->Stop();
  for (std::thread& reader : readers_) base::Gate::Join(reader);
  relayTable_.reset();
  broker_.reset();
  if (sockets.empty()) return;
  sockets.clear();
  Log(rules_.version, "RivaRoz Close Done\n");
}

// --- The service thread

void Opening::StartServices() {
  {
    const std::lock_guard lock(servicesMutex_);
    needsServices_ = true;
    if (isOpen_ && !services_.joinable()) {
      base::StartThread(services_, "rux_services", [this] { RunServices(); });
    }
  }
  servicesChanged_.notify_all();
}

void Opening::RunServices() {
  constexpr milliseconds kPause{50}, kCleaning{200};
  Worker::MarkThread();
  Time lastRegistration{}, lastCleaning{};
  std::unique_lock lock(servicesMutex_);
  while (isOpen_) {
    lock.unlock();
    const Time now = Clock::now();
    if (now - lastRegistration >= kPause) {
      lastRegistration = now;
      endpoint_.relayChannels().Register();
    }
    if (now - lastCleaning >= kCleaning) {
      lastCleaning = now;
      relayTable_->ForgetOld(now);
      broker_->ForgetOld(now);
    }
    events_.RunIfOpen([&] { endpoint_.p2pClient().Run(now); });
    needsServices_ = false;  // StartServiceThread sets this again if more work is added
    if (endpoint_.HasServicesToRun() || relayTable_->HasWork() || broker_->HasWork()) {
      needsServices_ = true;
    }
    lock.lock();
    if (!needsServices_) {
      servicesChanged_.wait(lock, [this] { return !isOpen_ || needsServices_; });
    } else if (isOpen_) {
      servicesChanged_.wait_until(lock, lastRegistration + kPause);
    }
  }
}

// --- Streams

void Opening::StartWorkers() {
  if (!workers_.empty()) return;
  for (int i = 0; i < endpoint_.CountWorkers(); ++i) {
    auto worker = std::make_shared<Worker>(events_);
    const auto onExit = [this] {
      lastEvents_.RunIfOpen([this] {
        if (IRuxTcpSink* const sink = *endpoint_.sink()) sink->OnInteranlThreadExit();
      });
    };
    if (worker->Start(onExit)) workers_.push_back(std::move(worker));
  }
}

void Opening::AssignWorker(CRuxTcp& stream) {
  if (!workers_.empty()) stream.SetWorker(workers_[nextWorker_++ % workers_.size()]);
}

// Adds a stream with a random number. The number must be unpredictable, so that only the peer,
// which learns it during the handshake, can send packets to the stream.
Opening::StreamPtr Opening::Add(StreamPlan& plan) {
  constexpr size_t kMostStreams = 65'000;  // of 65,535, so that a free number is found quickly
  if (streams_.size() >= kMostStreams) return nullptr;
  plan.id = static_cast<uint16_t>(base::RandomNumber());
  for (; plan.id == 0 || streams_.contains(plan.id); ++plan.id) {
    if (plan.id != 0) Log(rules_.version, "find stream id faild %d\n", plan.id);
  }
  return Insert(plan);
}

Opening::StreamPtr Opening::Insert(const StreamPlan& plan) {
  const auto stream = std::make_shared<CRuxTcp>(*this, rules_, plan);
  AssignWorker(*stream);
  return streams_[plan.id] = stream;
}

Opening::StreamPtr Opening::Dial(StreamPlan& plan) {
  const std::unique_lock lock(streamsMutex_);
  // A closed endpoint has no workers yet. Without a worker, the stream could never report that
  // connecting has failed.
  if (!Worker::IsCurrent()) StartWorkers();
  if (const auto stream = Add(plan)) return stream;
  // No stream number is free. A stream without an address reports that it can't connect.
  plan.to.reset();
  return streams_.contains(plan.id) ? streams_[plan.id] : Insert(plan);
}

Opening::StreamPtr Opening::Find(uint16_t id) {
  const std::shared_lock lock(streamsMutex_);
  const auto found = streams_.find(id);
  return found == streams_.end() ? nullptr : found->second;
}

// Returns the stream for a peer's request to connect. Peers repeat their requests, so the stream
// may already exist.
//
// The number of half-open streams is limited. If the limit is reached, the oldest one is closed,
// but not before an honest peer would have continued the handshake. This way, clients that send
// only requests can't keep others out.
Opening::StreamPtr Opening::Accept(const Packet& packet, const sockaddr_in& from) {
  constexpr size_t kMostHalfOpen = 5000;
  constexpr milliseconds kTurn{2000};  // enough for a slow network and a busy endpoint
  const auto hello = ReadHello(packet);
  if (!hello) return nullptr;
  const Origin origin{from.sin_addr.s_addr, from.sin_port, hello->stream, hello->key};
  const std::unique_lock lock(streamsMutex_);
  if (const auto known = accepted_.find(origin); known != accepted_.end()) return known->second;
  if (!isOpen_) return nullptr;
  const Time now = Clock::now();
  if (halfOpen_.size() >= kMostHalfOpen) {
    const auto [oldest, since] = halfOpen_.front();
    if (now - since < kTurn) return nullptr;
    // If the stream has just connected, it stays open. It only hasn't left halfOpen_ yet.
    if (!streams_[oldest]->IsConnected()) streams_[oldest]->Close();
    halfOpen_.pop_front();
  }
  StreamPlan plan{.key = static_cast<uint32_t>(base::RandomNumber()),
                  .config = endpoint_.NewConfig()};
  StreamPtr stream = Add(plan);
  if (!stream) return nullptr;
  const auto neighbour = accepted_.lower_bound({from.sin_addr.s_addr, 0, 0, 0});
  if (neighbour != accepted_.end() && std::get<0>(neighbour->first) == from.sin_addr.s_addr) {
    stream->heldByHost = neighbour->second->heldByHost;
  }
  accepted_[origin] = stream;
  origins_[plan.id] = origin;
  halfOpen_.push_back({plan.id, now});
  return stream;
}

void Opening::OnAccepted(CRuxTcp& stream) {
  const std::unique_lock lock(streamsMutex_);
  ForgetHalfOpen(stream.GetStreamID());
}

void Opening::ForgetHalfOpen(uint16_t id) {
  std::erase_if(halfOpen_, [id](const auto& one) { return one.first == id; });
}

void Opening::OnHeld(CRuxTcp& stream, size_t bytes) {
  if (bytes == stream.held) return;
  const size_t more = bytes - stream.held.exchange(bytes);
  held_ += more;
  *stream.heldByHost += more;
  if (HoldsTooMuch(stream)) BreakLeastComplete();
}

bool Opening::HoldsTooMuch(const CRuxTcp& stream) const {
  return *stream.heldByHost > kMostOfHost || held_ > kMostOfAll;
}

// Frees memory by closing a stream that receives a long message. Chooses the IP address whose
// incomplete messages use the most memory, and closes its stream that has received the least. The
// other streams can then complete their messages. If the fullest stream was closed instead, clients
// that send long messages at the same time could prevent each other from ever completing one.
void Opening::BreakLeastComplete() {
  constexpr size_t kLong = 256 << 10;
  const std::unique_lock lock(streamsMutex_);
  StreamPtr chosen;
  // Streams with less than kLongMessage would free too little memory. They are chosen only if there
  // are no others, the largest one first.
  const auto priority = [](const CRuxTcp& stream) {
    const size_t bytes = stream.held;
    return std::pair(stream.heldByHost->load(), bytes > kLong ? SIZE_MAX - bytes : bytes);
  };
  for (const auto& [origin, stream] : accepted_) {
    if (!chosen || priority(*stream) > priority(*chosen)) chosen = stream;
  }
  // Another thread may have closed a stream already.
  if (!chosen || !HoldsTooMuch(*chosen)) return;
  const size_t freed = chosen->held.exchange(0);
  held_ -= freed;
  *chosen->heldByHost -= freed;
  Log(rules_.version, "stream %d is closed: long messages take too much room\n",
      chosen->GetStreamID());
  chosen->Refuse();
}

void Opening::Drop(CRuxTcp& stream) {
  {
    const std::unique_lock lock(streamsMutex_);
    const uint16_t id = stream.GetStreamID();
    if (const auto origin = origins_.find(id); origin != origins_.end()) {
      accepted_.erase(origin->second);
      origins_.erase(origin);
      ForgetHalfOpen(id);
    }
    // The stream may have been removed already: late packets make its worker run it again.
    if (streams_.erase(id) == 0) return;
  }
  const int id = stream.GetStreamID(), peerId = stream.GetDesStreamID();
  if (rules_.version == Version::kOne) {
    Log(rules_.version, "drop stream %d - %d\n", id, peerId);
  } else {
    Log(rules_.version, "drop stream %d - %d - %d\n", id, peerId, 0);
  }
  ReportRelease(stream);
}

void Opening::ReportRelease(CRuxTcp& stream) {
  lastEvents_.RunIfOpen([&] {
    if (IRuxTcpSink* const sink = *endpoint_.sink()) sink->OnStreamFinalRelease(&stream);
  });
}

int Opening::CountStreams() {
  const std::shared_lock lock(streamsMutex_);
  return static_cast<int>(streams_.size());
}

// --- Received datagrams, on the reader threads

void Opening::OnDatagrams(const std::shared_ptr<UdpSocket>& socket, const sockaddr_in& from,
                          std::string_view datagrams, size_t each) {
  // Consecutive datagrams for the same stream are passed to it together.
  StreamPtr stream;
  size_t start = 0;
  const auto hand = [&](size_t end) {
    if (!stream) return;
    stream->Post({.socket = socket,
                  .from = from,
                  .datagrams = std::string(datagrams.substr(start, end - start)),
                  .each = each});
  };
  for (size_t at = 0; at < datagrams.size(); at += each) {
    StreamPtr next = Sort(socket, from, datagrams.substr(at, each));
    if (next == stream) continue;
    hand(at);
    stream = std::move(next);
    start = at;
  }
  hand(datagrams.size());
}

// Returns the stream that the datagram is for. Handles the datagram and returns null if it is for
// another part of the endpoint, such as the relay.
Opening::StreamPtr Opening::Sort(const std::shared_ptr<UdpSocket>& socket, const sockaddr_in& from,
                                 std::string_view datagram) {
  const auto packet = ReadPacket(datagram, rules_.version);
  if (!packet) {
    if (!HasValidHead(datagram) && foreignSink_) {
      std::string copy(datagram);  // adds a zero byte after the data
      sockaddr_in sender = from;
      events_.RunIfOpen([&] {
        foreignSink_->OnUnkownData(reinterpret_cast<sockaddr*>(&sender),
                                   reinterpret_cast<unsigned char*>(copy.data()),
                                   static_cast<long>(copy.size()));
      });
    }
    return nullptr;
  }
  if (packet->type == Packet::kForeign) {
    OnForeign(socket, from, packet->payload);
  } else if (packet->type == Packet::kRegister) {
    if (packet->relayKey) relayTable_->Register(*packet->relayKey, socket, from, Clock::now());
    if (!needsServices_) StartServices();
  } else if (packet->relayKey && packet->isForRelay) {
    relayTable_->PassOn(*packet->relayKey, datagram, from, Clock::now());
  } else if (packet->type == Packet::kConnect && packet->stream == 0 && packet->index == 1) {
    return Accept(*packet, from);
  } else {
    return Find(packet->stream);
  }
  return nullptr;
}

void Opening::OnForeign(const std::shared_ptr<UdpSocket>& socket, const sockaddr_in& from,
                        std::string_view payload) {
  const auto message = ReadP2pMessage(payload);
  if (!message) return;
  if (IsForBroker(message->command)) {
    broker_->OnMessage(*message, socket, from, Clock::now());
    if (!needsServices_) StartServices();
  } else {
    endpoint_.p2pClient().OnMessage(*message, from);
  }
}

// --- Sockets

// Returns null once the shutdown has begun. No thread reads from the sockets then, and a caller
// that kept a socket would keep its port in use.
std::shared_ptr<UdpSocket> Opening::FirstSocket() {
  const std::shared_lock lock(socketsMutex_);
  return isOpen_ && !sockets_.empty() ? sockets_.front() : nullptr;
}

void Opening::SetDontFragment(bool isOn) {
  const std::shared_lock lock(socketsMutex_);
  for (const auto& socket : sockets_) socket->SetDontFragment(isOn);
}

}  // namespace rux
