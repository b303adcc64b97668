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

// Room for messages that aren't whole yet.
constexpr size_t kMostOfHost = 256 << 20;
const size_t kMostOfAll = sysconf(_SC_PHYS_PAGES) / 4 * sysconf(_SC_PAGESIZE);

}  // namespace

Opening::Opening(CRivaRozImp& endpoint)
    : endpoint_(endpoint),
      rules_(RulesOf(endpoint.version())),
      relayTable_(std::in_place, rules_.version),
      broker_(std::in_place, rules_.version),
      cards_(rules_.version, *this) {}

// False without a thread to run its streams.
bool Opening::Open(const std::shared_ptr<UdpSocket>& socket) {
  {
    const std::unique_lock lock(streamsMutex_);
    StartWorkers();
    if (workers_.empty()) return false;
    // Streams that were dialled in an event while the endpoint was closed.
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
  if (!isOpen_) return false;  // it ends meanwhile, and nobody would stop the reader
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

// --- The end

// In this order: nobody new comes in; events return, and none begins any more but for the last ones, of
// threads and streams; the services end, which use all the others; streams over several cards, whose
// members are endpoints themselves; workers, which say goodbye for their streams; readers; sockets.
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

// --- The thread for what has to be repeated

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
    needsServices_ = false;  // who brings work from now on says so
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

// Only who hears the answer to a hello may know the stream's number: it is drawn anew for each.
Opening::StreamPtr Opening::Add(StreamPlan& plan) {
  constexpr size_t kMostStreams = 65'000;  // so that a free number is found soon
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
  // A closed endpoint has none, and the stream would never hear that it can't connect.
  if (!Worker::IsCurrent()) StartWorkers();
  if (const auto stream = Add(plan)) return stream;
  plan.to.reset();  // no number is free: the stream says that it can't connect
  return streams_.contains(plan.id) ? streams_[plan.id] : Insert(plan);
}

Opening::StreamPtr Opening::Find(uint16_t id) {
  const std::shared_lock lock(streamsMutex_);
  const auto found = streams_.find(id);
  return found == streams_.end() ? nullptr : found->second;
}

// A peer repeats its first hello, less often once it has an answer. Strangers who never say more can't
// keep others out: the oldest such stream goes, but not before an honest peer would have gone on.
Opening::StreamPtr Opening::Accept(const Packet& packet, const sockaddr_in& from) {
  constexpr size_t kMostHalfOpen = 5000;
  constexpr milliseconds kTurn{2000};  // a long round trip to a busy endpoint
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
    // One that has just connected is about to leave them.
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

// Closes a stream of the host whose incomplete messages take most memory: the one that has received least of
// a long message. The others can then complete theirs. If they were closed instead, or if all had to wait,
// clients that send long messages at the same time could block each other for ever.
void Opening::BreakLeastComplete() {
  constexpr size_t kLong = 256 << 10;
  const std::unique_lock lock(streamsMutex_);
  StreamPtr chosen;
  // Streams with less than kLong would free too little memory. They come last, the largest one first.
  const auto priority = [](const CRuxTcp& stream) {
    const size_t bytes = stream.held;
    return std::pair(stream.heldByHost->load(), bytes > kLong ? SIZE_MAX - bytes : bytes);
  };
  for (const auto& [origin, stream] : accepted_) {
    if (!chosen || priority(*stream) > priority(*chosen)) chosen = stream;
  }
  if (!chosen || !HoldsTooMuch(*chosen)) return;  // another thread has closed one already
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
    if (streams_.erase(id) == 0) return;  // more had come for it, and it ran again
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

// --- What comes, on the readers

void Opening::OnDatagrams(const std::shared_ptr<UdpSocket>& socket, const sockaddr_in& from,
                          std::string_view datagrams, size_t each) {
  // Those of one stream in a row go to it together.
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

// Returns the stream that it is for.
Opening::StreamPtr Opening::Sort(const std::shared_ptr<UdpSocket>& socket, const sockaddr_in& from,
                                 std::string_view datagram) {
  const auto packet = ReadPacket(datagram, rules_.version);
  if (!packet) {
    if (!HasValidHead(datagram) && foreignSink_) {
      std::string copy(datagram);  // with a zero behind it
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

// None while it ends: nobody would read there, and who held it would keep its port in use.
std::shared_ptr<UdpSocket> Opening::FirstSocket() {
  const std::shared_lock lock(socketsMutex_);
  return isOpen_ && !sockets_.empty() ? sockets_.front() : nullptr;
}

void Opening::SetDontFragment(bool isOn) {
  const std::shared_lock lock(socketsMutex_);
  for (const auto& socket : sockets_) socket->SetDontFragment(isOn);
}

}  // namespace rux
