#include "rux/endpoint/endpoint.h"

#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "base/bytes.h"
#include "base/thread.h"
#include "rux/kit.h"
#include "rux/tools.h"

namespace rux {
namespace {

using base::Clock;
using base::milliseconds;

// Room for messages that aren't whole yet.
constexpr size_t kMostOfHost = 256 << 20;
const size_t kMostOfAll = sysconf(_SC_PHYS_PAGES) / 4 * sysconf(_SC_PAGESIZE);

}  // namespace

CRivaRozImp::CRivaRozImp(Version version)
    : rules_(RulesOf(version)),
      nextKey_(static_cast<uint32_t>(base::RandomNumber()) % 65'535),
      relayChannels_(
          version,
          [this](std::string_view datagram, const sockaddr_in& to) {
            if (const auto socket = FirstSocket()) socket->Send(datagram, to);
          },
          [this](const sockaddr_in& address) {
            const auto socket = FirstSocket();
            return socket && socket->IsOwnAddress(address);
          },
          [this] { StartServices(); }),
      p2pClient_(
          version,
          [this](std::string_view datagram, const sockaddr_in& to) {
            if (const auto socket = FirstSocket()) socket->Send(datagram, to);
          },
          [this] {
            const auto socket = FirstSocket();
            return socket ? socket->localAddress() : sockaddr_in{};
          },
          [this] { StartServices(); }),
      relayTable_(version),
      broker_(version),
      cards_(*this) {
  template_.dataWindowSize = rules_.dataWindow;
  AddEndpoint(version);
}

// --- Opening and closing

int CRivaRozImp::Create(char* ip, unsigned short port) {
  if (IsInEvent()) return 0;
  const std::lock_guard turn(openMutex_);
  if (!Close()) return 0;
  auto socket = UdpSocket::Bind(ip, port);
  return socket ? Open(std::move(socket)) : 0;
}

int CRivaRozImp::Attach(int descriptor) {
  if (IsInEvent()) return 0;
  const std::lock_guard turn(openMutex_);
  // The application may hand in once more what it has attached.
  if (const auto socket = FirstSocket(); socket && socket->fd() == descriptor) socket->GiveBack();
  if (!Close()) return 0;
  auto socket = UdpSocket::Adopt(descriptor);
  return socket ? Open(std::move(socket)) : 0;
}

int CRivaRozImp::Dettach() {
  if (const auto socket = FirstSocket()) socket->GiveBack();
  Close();
  return 0;
}

void CRivaRozImp::Destroy() {
  SetSink(nullptr);
  if (!Close() || !EndEvents()) return base::RunInBackground([this] { Destroy(); });
  // What was begun while it was closed ends, too.
  cards_.Clear();
  EndStreams();
  RemoveEndpoint(rules_.version);
  delete this;
}

int CRivaRozImp::Open(std::shared_ptr<UdpSocket> socket) {
  foreignSink_ = nextForeignSink_;
  {
    const std::unique_lock lock(streamsMutex_);
    StartWorkers();
    if (workers_.empty()) {
      socket->GiveBack();
      return 0;
    }
    // Streams that were dialled in an event while the endpoint closed.
    for (const auto& [id, stream] : streams_) AssignWorker(*stream);
  }
  {
    const std::unique_lock lock(socketsMutex_);
    localAddress_ = socket->localAddress();
    sockets_.push_back(socket);
  }
  isOpen_ = true;
  StartReaders(socket);
  const std::lock_guard lock(servicesMutex_);
  stopServices_ = false;
  if (needsServices_ && !services_.joinable()) {
    base::StartThread(services_, "rux_services", [this] { RunServices(); });
  }
  return 1;
}

void CRivaRozImp::StartWorkers() {
  if (!workers_.empty()) return;
  for (int i = 0; i < blockSize_ + 2; ++i) {
    auto worker = std::make_shared<Worker>(events_);
    const auto onExit = [this] {
      lastEvents_.Pass([this] {
        if (IRuxTcpSink* const sink = *sink_) sink->OnInteranlThreadExit();
      });
    };
    if (worker->Start(onExit)) workers_.push_back(std::move(worker));
  }
}

void CRivaRozImp::StartReaders(const std::shared_ptr<UdpSocket>& socket) {
  constexpr int kSendersOfOneReader = 3;
  const int count = senders_ > kSendersOfOneReader ? 2 : 1;
  const std::unique_lock lock(socketsMutex_);
  for (int i = 0; i < count; ++i) {
    std::thread reader;
    const bool hasStarted = base::StartThread(reader, "rux_reader", [this, socket] {
      Worker::MarkThread();
      socket->Read([&](const sockaddr_in& from, std::string_view datagrams, size_t each) {
        OnDatagrams(socket, from, datagrams, each);
      });
      lastEvents_.Pass([this] {
        if (foreignSink_) foreignSink_->OnThreadExit();
      });
    });
    if (hasStarted) readers_.push_back(std::move(reader));
  }
}

// All calls that wait for the endpoint's threads go through here. An event has to return before its
// thread can end: in one, the rest is left to the background. Returns whether it is closed by now.
bool CRivaRozImp::Close() {
  std::unique_lock lock(endMutex_);
  const bool wasOpen = isOpen_.exchange(false);
  isEnding_ = isEnding_ || wasOpen;
  if (!isEnding_) return true;
  lock.unlock();
  if (wasOpen) {
    p2pClient_.Stop();  // it may have much to send
    const std::shared_lock streamsLock(streamsMutex_);
    for (const auto& [id, stream] : streams_) stream->ExpectNoRoom();
  }
  const bool mayWait = EndEvents();
  if (wasOpen && mayWait) {
    EndThreads();
    return true;  // one of the last events may have destroyed it
  }
  if (wasOpen) base::RunInBackground([this] { EndThreads(); });
  if (!mayWait) return false;
  lock.lock();
  base::Gate::Await(endingThread_, [&] { hasEnded_.wait(lock, [this] { return !isEnding_; }); });
  events_.Open();  // it may have ended before this thread closed the gate
  return true;
}

// Waits until no event runs, and none comes any more. False when one can't return before the caller
// does: its thread goes on, but tells nothing.
bool CRivaRozImp::EndEvents() {
  if (events_.Close() && !lastEvents_.IsInside()) return true;
  lastEvents_.Close();
  const std::shared_lock lock(streamsMutex_);
  for (const auto& [id, stream] : streams_) stream->Close();
  return false;
}

void CRivaRozImp::EndThreads() {
  {
    const std::lock_guard lock(endMutex_);
    endingThread_ = std::this_thread::get_id();
  }
  {
    const std::lock_guard lock(servicesMutex_);
    stopServices_ = true;
  }
  servicesChanged_.notify_all();
  if (services_.joinable()) services_.join();
  p2pClient_.Stop();
  cards_.Clear();

  EndStreams();
  std::vector<std::thread> readers;
  {
    const std::unique_lock lock(socketsMutex_);
    for (const auto& socket : sockets_) socket->Stop();
    readers.swap(readers_);
  }
  for (std::thread& reader : readers) base::Gate::Join(reader);

  relayTable_.Clear();
  broker_.Clear();
  {
    const std::unique_lock lock(socketsMutex_);
    sockets_.clear();
  }
  Log(rules_.version, "RivaRoz Close Done\n");
  const std::lock_guard lock(endMutex_);
  isEnding_ = false;
  events_.Open();  // streams may still be dialled, and say that they can't connect
  lastEvents_.Open();
  hasEnded_.notify_all();
}

// Workers say goodbye for their streams, so the sockets go later.
void CRivaRozImp::EndStreams() {
  std::vector<std::shared_ptr<Worker>> workers;
  std::map<uint16_t, StreamPtr> streams;
  {
    const std::unique_lock lock(streamsMutex_);
    workers.swap(workers_);
    former_ = streams = std::exchange(streams_, {});
    accepted_.clear();
    origins_.clear();
    halfOpen_.clear();
  }
  for (const auto& worker : workers) worker->Stop();
  held_ = 0;
  for (const auto& [id, stream] : streams) {
    if (!stream->Leave()) ReportRelease(*stream);
  }
}

int CRivaRozImp::AddBinding(char* ip, unsigned short port) {
  if (!isOpen_) return Create(ip, port);
  auto socket = UdpSocket::Bind(ip, port);
  if (!socket) return 0;
  {
    const std::unique_lock lock(socketsMutex_);
    if (!isOpen_) return 0;  // it closes meanwhile, and nobody would stop the reader
    sockets_.push_back(socket);
  }
  StartReaders(socket);
  return 1;
}

// --- The thread for what has to be repeated

void CRivaRozImp::StartServices() {
  {
    const std::lock_guard lock(servicesMutex_);
    needsServices_ = true;
    if (isOpen_ && !stopServices_ && !services_.joinable()) {
      base::StartThread(services_, "rux_services", [this] { RunServices(); });
    }
  }
  servicesChanged_.notify_all();
}

void CRivaRozImp::RunServices() {
  constexpr milliseconds kPause{50}, kCleaning{200};
  Worker::MarkThread();
  Time lastRegistration{}, lastCleaning{};
  std::unique_lock lock(servicesMutex_);
  while (!stopServices_) {
    lock.unlock();
    const Time now = Clock::now();
    if (now - lastRegistration >= kPause) {
      lastRegistration = now;
      relayChannels_.Register();
    }
    if (now - lastCleaning >= kCleaning) {
      lastCleaning = now;
      relayTable_.ForgetOld(now);
      broker_.ForgetOld(now);
    }
    events_.Pass([&] { p2pClient_.Run(now); });
    needsServices_ = false;  // who brings work from now on says so
    if (HasServicesToRun()) needsServices_ = true;
    lock.lock();
    if (!needsServices_) {
      servicesChanged_.wait(lock, [this] { return stopServices_ || needsServices_; });
    } else if (!stopServices_) {
      servicesChanged_.wait_until(lock, lastRegistration + kPause);
    }
  }
}

bool CRivaRozImp::HasServicesToRun() {
  return relayChannels_.HasWork() || p2pClient_.HasWork() || relayTable_.HasWork() ||
         broker_.HasWork();
}

// --- Streams

RuxTcpCfg CRivaRozImp::NewConfig() const {
  RuxTcpCfg config;
  config.dataWindowSize = rules_.dataWindow;
  if (template_.applyToNewStreams) config = template_;
  if (isLowCost_) config.msgChannelOn = config.writeEventsOn = 0;
  return config;
}

void CRivaRozImp::AssignWorker(CRuxTcp& stream) {
  if (!workers_.empty()) stream.SetWorker(workers_[nextWorker_++ % workers_.size()]);
}

// Only who hears the answer to a hello may know the stream's number: it is drawn anew for each.
CRivaRozImp::StreamPtr CRivaRozImp::Add(StreamPlan& plan) {
  constexpr size_t kMostStreams = 65'000;  // so that a free number is found soon
  if (streams_.size() >= kMostStreams) return nullptr;
  plan.id = static_cast<uint16_t>(base::RandomNumber());
  for (; plan.id == 0 || streams_.contains(plan.id); ++plan.id) {
    if (plan.id != 0) Log(rules_.version, "find stream id faild %d\n", plan.id);
  }
  const auto stream = std::make_shared<CRuxTcp>(*this, rules_, plan);
  streams_[plan.id] = stream;
  AssignWorker(*stream);
  return stream;
}

// No number is free: the stream says that it can't connect.
CRivaRozImp::StreamPtr CRivaRozImp::AddFailing(StreamPlan& plan) {
  StreamPtr& stream = streams_[0];
  if (stream) return stream;
  plan.to.reset();
  stream = std::make_shared<CRuxTcp>(*this, rules_, plan);
  AssignWorker(*stream);
  return stream;
}

IRuxTcp* CRivaRozImp::Connect(char* ip, unsigned short port, int wait, long long userData,
                              long long fixedRate, int lossPerMille, char* relayChannel,
                              IMultCardTcp* card, RuxConnectInfo* info) {
  const std::string host = ip ? ip : "";
  const bool isRelayed = relayChannel && *relayChannel;
  if (rules_.version == Version::kOne) {
    Log(rules_.version, "RivaRoz new Connect to....\n");
  } else if (isRelayed) {
    Log(rules_.version, "RivaRoz new Connect to .... %s - %d\n", relayChannel,
        static_cast<int>(std::strlen(relayChannel)));
  } else if (ip) {
    Log(rules_.version, "RivaRoz new Connect to %s - %d....\n", host.c_str(), port);
  } else {
    Log(rules_.version, "RivaRoz new Connect to port %d....\n", port);
  }
  StreamPlan plan{.config = NewConfig(),
                  .connect = std::chrono::seconds(connectSeconds_),
                  .to = base::ResolveIpv4(host, port),
                  .relay = isRelayed ? relayChannels_.Find(relayChannel) : std::nullopt,
                  .isDialling = true,
                  .userData = userData};
  // Without its relay it would reach somebody else, and with it, it needs no other address.
  if (isRelayed && !plan.relay) plan.to.reset();
  if (plan.relay && !plan.to) plan.to = plan.relay->address;
  if (fixedRate) plan.config.fixedRate = static_cast<int>(fixedRate);
  plan.config.lossPerMille = lossPerMille;
  if (info) plan.link = *info;
  if (card) plan.card = static_cast<CMultCardTcp*>(card)->shared_from_this();

  StreamPtr stream;
  {
    const std::unique_lock lock(streamsMutex_);
    // A closed endpoint has none, and the stream would never hear that it can't connect.
    if (!Worker::IsCurrent()) StartWorkers();
    plan.key = nextKey_++;
    stream = Add(plan);
    if (!stream) stream = AddFailing(plan);
  }
  if (wait && isOpen_ && !Worker::IsCurrent()) stream->WaitForConnect(plan.connect);
  return stream.get();
}

CRivaRozImp::StreamPtr CRivaRozImp::Find(uint16_t id) {
  const std::shared_lock lock(streamsMutex_);
  const auto found = streams_.find(id);
  return found == streams_.end() ? nullptr : found->second;
}

// A peer repeats its first hello, less often once it has an answer. Strangers who never say more can't
// keep others out: the oldest such stream goes, but not before an honest peer would have gone on.
CRivaRozImp::StreamPtr CRivaRozImp::Accept(const Packet& packet, const sockaddr_in& from) {
  constexpr size_t kMostHalfOpen = 1000;
  constexpr milliseconds kTurn{2000};  // a long round trip to a busy endpoint
  const auto hello = ReadHello(packet);
  if (!hello) return nullptr;
  const Origin origin{from.sin_addr.s_addr, from.sin_port, hello->stream, hello->key};
  const std::unique_lock lock(streamsMutex_);
  if (const auto known = accepted_.find(origin); known != accepted_.end()) {
    const auto stream = streams_.find(known->second);
    return stream == streams_.end() ? nullptr : stream->second;
  }
  if (!isOpen_) return nullptr;
  const Time now = Clock::now();
  if (halfOpen_.size() >= kMostHalfOpen) {
    const auto [oldest, since] = halfOpen_.front();
    if (now - since < kTurn) return nullptr;
    // One that has just connected is about to leave them.
    if (!streams_[oldest]->IsConnected()) streams_[oldest]->Close();
    halfOpen_.pop_front();
  }
  StreamPlan plan{.key = static_cast<uint32_t>(base::RandomNumber()), .config = NewConfig()};
  StreamPtr stream = Add(plan);
  if (!stream) return nullptr;
  const auto neighbour = accepted_.lower_bound({from.sin_addr.s_addr, 0, 0, 0});
  if (neighbour != accepted_.end() && std::get<0>(neighbour->first) == from.sin_addr.s_addr) {
    stream->heldByHost = streams_[neighbour->second]->heldByHost;
  }
  accepted_[origin] = plan.id;
  origins_[plan.id] = origin;
  halfOpen_.push_back({plan.id, now});
  return stream;
}

void CRivaRozImp::OnAccepted(CRuxTcp& stream) {
  const std::unique_lock lock(streamsMutex_);
  ForgetHalfOpen(stream.GetStreamID());
}

void CRivaRozImp::ForgetHalfOpen(uint16_t id) {
  std::erase_if(halfOpen_, [id](const auto& one) { return one.first == id; });
}

void CRivaRozImp::OnHeld(CRuxTcp& stream, size_t bytes) {
  if (bytes == stream.held) return;
  const size_t more = bytes - stream.held.exchange(bytes);
  held_ += more;
  *stream.heldByHost += more;
  if (HoldsTooMuch(stream)) BreakLargest();
}

bool CRivaRozImp::HoldsTooMuch(const CRuxTcp& stream) const {
  return *stream.heldByHost > kMostOfHost || held_ > kMostOfAll;
}

// The largest one of the host whose streams hold most. To take no more data instead would let long
// messages keep each other from their ends for ever.
void CRivaRozImp::BreakLargest() {
  const std::unique_lock lock(streamsMutex_);
  StreamPtr largest;
  const auto held = [](const CRuxTcp& one) {
    return std::pair(one.heldByHost->load(), one.held.load());
  };
  for (const auto& [id, origin] : origins_) {
    const StreamPtr& one = streams_[id];
    if (!largest || held(*one) > held(*largest)) largest = one;
  }
  if (!largest || !HoldsTooMuch(*largest)) return;  // another thread has done it
  const size_t less = largest->held.exchange(0);
  held_ -= less;
  *largest->heldByHost -= less;
  Log(rules_.version, "stream %d is closed: long messages take too much room\n",
      largest->GetStreamID());
  largest->Refuse();
}

void CRivaRozImp::Drop(CRuxTcp& stream) {
  {
    const std::unique_lock lock(streamsMutex_);
    const uint16_t id = stream.GetStreamID();
    if (const auto origin = origins_.find(id); origin != origins_.end()) {
      accepted_.erase(origin->second);
      origins_.erase(origin);
      ForgetHalfOpen(id);
    }
    if (streams_.erase(id) == 0) return;  // the endpoint closes, and reports it
  }
  const int id = stream.GetStreamID(), peerId = stream.GetDesStreamID();
  if (rules_.version == Version::kOne) {
    Log(rules_.version, "drop stream %d - %d\n", id, peerId);
  } else {
    Log(rules_.version, "drop stream %d - %d - %d\n", id, peerId, 0);
  }
  ReportRelease(stream);
}

void CRivaRozImp::ReportRelease(CRuxTcp& stream) {
  lastEvents_.Pass([&] {
    if (IRuxTcpSink* const sink = *sink_) sink->OnStreamFinalRelease(&stream);
  });
}

int CRivaRozImp::GetClientsCount() {
  const std::shared_lock lock(streamsMutex_);
  return static_cast<int>(streams_.size());
}

void CRivaRozImp::CallBack(int event, int code, CRuxTcp* stream, unsigned char* data, int length) {
  const auto callback = callback_.load();
  if (!callback) return;
  callback(event, code, reinterpret_cast<long>(static_cast<IRuxTcp*>(stream)), data, length);
}

IMultCardTcp* CRivaRozImp::CreateMultCard() {
  const std::shared_ptr<CMultCardTcp> card = cards_.New();
  card->AddLife();
  return card.get();
}

// --- What comes, on the readers

void CRivaRozImp::OnDatagrams(const std::shared_ptr<UdpSocket>& socket, const sockaddr_in& from,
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
CRivaRozImp::StreamPtr CRivaRozImp::Sort(const std::shared_ptr<UdpSocket>& socket,
                                         const sockaddr_in& from, std::string_view datagram) {
  const auto packet = ReadPacket(datagram, rules_.version);
  if (!packet) {
    if (!HasValidHead(datagram) && foreignSink_) {
      std::string copy(datagram);  // with a zero behind it
      sockaddr_in sender = from;
      events_.Pass([&] {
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
    if (packet->relayKey) relayTable_.Register(*packet->relayKey, socket, from, Clock::now());
    if (!needsServices_) StartServices();
  } else if (packet->relayKey && packet->isForRelay) {
    relayTable_.PassOn(*packet->relayKey, datagram, from, Clock::now());
  } else if (packet->type == Packet::kConnect && packet->stream == 0 && packet->index == 1) {
    return Accept(*packet, from);
  } else {
    return Find(packet->stream);
  }
  return nullptr;
}

void CRivaRozImp::OnForeign(const std::shared_ptr<UdpSocket>& socket, const sockaddr_in& from,
                            std::string_view payload) {
  const auto message = ReadP2pMessage(payload);
  if (!message) return;
  if (IsForBroker(message->command)) {
    broker_.OnMessage(*message, socket, from, Clock::now());
    if (!needsServices_) StartServices();
  } else {
    p2pClient_.OnMessage(*message, from);
  }
}

// --- Settings

int CRivaRozImp::SetServerBlockSize(int size) {
  return blockSize_ = std::max(size, 0);
}

void CRivaRozImp::SetConnectTimeOut(int seconds) {
  if (seconds > 0) connectSeconds_ = seconds;
}

void CRivaRozImp::SetUdpSendThreadCount(int count) {
  if (count > 0) senders_ = count;
}

void CRivaRozImp::LowCost() {
  isLowCost_ = true;
  blockSize_ = 0;
  senders_ = 2;
}

// None while it closes: nobody would read there, and who held it would keep its port in use.
std::shared_ptr<UdpSocket> CRivaRozImp::FirstSocket() {
  const std::shared_lock lock(socketsMutex_);
  return isOpen_ && !sockets_.empty() ? sockets_.front() : nullptr;
}

sockaddr* CRivaRozImp::GetLocalAddr() {
  return isOpen_ ? reinterpret_cast<sockaddr*>(&localAddress_) : nullptr;
}

int CRivaRozImp::__DSendRuxBuff(sockaddr* to, unsigned char* data, int length) {
  const auto socket = FirstSocket();
  if (socket && to && data) socket->Send(Text(data, length), Ipv4(to));
  return 0;
}

void CRivaRozImp::Enable_DONTFRAGMENT(int isOn) {
  const std::shared_lock lock(socketsMutex_);
  for (const auto& socket : sockets_) socket->SetDontFragment(isOn != 0);
}

}  // namespace rux

IRivaRoz* CreateRivaRoz() {
  return new rux::CRivaRozImp(rux::Version::kOne);
}

IRivaRoz* RUX2::CreateRivaRoz() {
  return new rux::CRivaRozImp(rux::Version::kTwo);
}
