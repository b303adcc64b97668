#include "uidl/endpoint.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <utility>

#include "base/log.h"
#include "base/never_destroyed_singleton.h"
#include "base/thread.h"
#include "base/udp.h"
#include "uidl/wire/scrambler.h"

namespace uidl {
namespace {

// The endpoint to which the current thread belongs, or null.
thread_local const Endpoint* threadEndpoint = nullptr;
std::atomic<bool> areTimeoutsDisabled = false;

}  // namespace

bool AreTimeoutsDisabled() {
  return areTimeoutsDisabled;
}

void LoadTimeoutSetting() {
  areTimeoutsDisabled = access("notimeout", R_OK) == 0;
}

bool MayCurrentThreadBlock() {
  return threadEndpoint == nullptr;
}

void LogLimitReached(const sockaddr_in& peer, const char* message) {
  static std::atomic<uint32_t> last = 0;
  if (!base::IsFirstLogThisSecond(last)) return;
  base::deviceLog(base::kLogResult, "%s: %s", base::FormatIpAddress(peer).c_str(), message);
}

std::shared_ptr<Endpoint> Endpoint::Start(Options options) {
  LoadTimeoutSetting();
  SetScramblerKey(base::settings().uidlKey);
  const std::shared_ptr<Endpoint> endpoint(new Endpoint(std::move(options)), Destroy);
  if (!endpoint->socket_ || !endpoint->wakeUpEvent_) return nullptr;
  const bool runs = base::StartThread(
      endpoint->thread_, "uidl", [raw = endpoint.get()] { raw->HandleMessagesUntilStopped(); });
  return runs ? endpoint : nullptr;
}

std::shared_ptr<Endpoint> Endpoint::GetShared(const Options& options) {
  static std::mutex mutex;
  auto& running = base::NeverDestroyedSingleton<std::weak_ptr<Endpoint>>();
  const std::lock_guard lock(mutex);
  std::shared_ptr<Endpoint> endpoint = running.lock();
  if (!endpoint) running = endpoint = Start(options);
  return endpoint;
}

Endpoint::Endpoint(Options options)
    : options_(std::move(options)),
      socket_(options_.port),
      searchPort_(options_.searchPort),
      wakeUpEvent_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

Endpoint::~Endpoint() {
  stop_ = true;
  WakeThread();
  if (thread_.joinable()) thread_.join();
}

// Called when the last reference to the endpoint is released. If that happens in a callback on the
// endpoint's own thread, another thread destroys the endpoint, because a thread can't join itself.
void Endpoint::Destroy(Endpoint* endpoint) {
  if (endpoint->IsOnEndpointThread()) {
    base::RunInBackground([endpoint] { delete endpoint; });
  } else {
    delete endpoint;
  }
}

bool Endpoint::IsOnEndpointThread() const {
  return threadEndpoint == this;
}

bool Endpoint::ReopenSocket(uint16_t port) {
  if (!socket_.Reopen(port)) return false;
  publicAddresses_.Clear();
  for (const auto& member : handlers()) member->OnNewSocket();
  WakeThread();
  return true;
}

void Endpoint::SetAdditionalMasterServers(std::vector<std::string> hosts) {
  const std::lock_guard lock(mutex_);
  additionalMasterServers_ = std::move(hosts);
}

std::vector<std::string> Endpoint::additionalMasterServers() const {
  const std::lock_guard lock(mutex_);
  return additionalMasterServers_;
}

void Endpoint::AddHandler(const std::shared_ptr<MessageHandler>& handler) {
  {
    const std::lock_guard lock(mutex_);
    handlers_.push_back({handler});
  }
  ScheduleHandler(*handler, Clock::now());
}

void Endpoint::AddSessionHandler(const std::shared_ptr<MessageHandler>& handler, Role role,
                                 const RandomId& session) {
  const std::lock_guard lock(mutex_);
  sessionHandlers_.insert_or_assign({role, session}, handler);
}

void Endpoint::RemoveHandler(const MessageHandler& handler) {
  const auto isIt = [&](const std::shared_ptr<MessageHandler>& other) {
    return other.get() == &handler;
  };
  std::vector<std::shared_ptr<MessageHandler>> removed;  // destroyed after mutex_ is unlocked
  std::unique_lock lock(mutex_);
  for (const HandlerEntry& other : handlers_) {
    if (isIt(other.handler)) removed.push_back(other.handler);
  }
  std::erase_if(handlers_, [&](const HandlerEntry& other) { return isIt(other.handler); });
  std::erase_if(sessionHandlers_, [&](const auto& session) { return isIt(session.second); });
  if (!IsOnEndpointThread()) callEnded_.wait(lock, [&] { return calledHandler_ != &handler; });
}

std::vector<std::shared_ptr<MessageHandler>> Endpoint::handlers() const {
  std::vector<std::shared_ptr<MessageHandler>> all;
  const std::lock_guard lock(mutex_);
  for (const HandlerEntry& one : handlers_) all.push_back(one.handler);
  return all;
}

bool Endpoint::IsConnectedTo(const std::string& uid) const {
  const auto all = handlers();
  return std::ranges::any_of(all, [&](const auto& member) { return member->IsConnectedTo(uid); });
}

void Endpoint::ScheduleHandler(const MessageHandler& handler, Clock::time_point time) {
  const auto isIt = [&](const HandlerEntry& other) { return other.handler.get() == &handler; };
  {
    const std::lock_guard lock(mutex_);
    const auto found = std::ranges::find_if(handlers_, isIt);
    if (found == handlers_.end() || time >= found->nextTime) return;
    found->nextTime = time;
    if (time >= nextHandlerTime_) return;
    nextHandlerTime_ = time;
  }
  if (!IsOnEndpointThread()) WakeThread();
}

void Endpoint::Broadcast(const Message& message) {
  auto to = base::ParseIpv4(options_.broadcastAddress, searchPort_);
  if (!to) return;
  // 255.255.255.255 stands for the broadcast address of each local network.
  if (to->sin_addr.s_addr != INADDR_BROADCAST) {
    Send(message, *to);
    return;
  }
  for (const base::LocalNetwork& network : base::GetLocalNetworks()) {
    to->sin_addr = network.broadcast;
    Send(message, *to);
  }
}

std::vector<sockaddr_in> Endpoint::LocalAddresses() const {
  constexpr size_t kMost = 4;
  std::vector<sockaddr_in> addresses;
  for (const base::LocalNetwork& network : base::GetLocalNetworks()) {
    if (addresses.size() == kMost) break;
    addresses.push_back({AF_INET, htons(socket_.port()), network.address, {}});
  }
  return addresses;
}

void Endpoint::QueueReceivedMessage(Message message, Peer from) {
  constexpr size_t kMaxQueued = 50'000;
  {
    const std::lock_guard lock(mutex_);
    if (queuedMessages_.size() == kMaxQueued) return;
    queuedMessages_.emplace_back(std::move(message), std::move(from));
    if (queuedMessages_.size() > 1) return;
  }
  WakeThread();
}

std::shared_ptr<void> Endpoint::ReserveSessionSlot() {
  if (++*usedSlots_ > options_.maxSessions) {
    --*usedSlots_;
    return nullptr;
  }
  return {usedSlots_.get(), [used = usedSlots_](void*) { --*used; }};
}

void Endpoint::WakeThread() {
  eventfd_write(wakeUpEvent_.fd(), 1);
}

bool Endpoint::ListenForSearches() {
  {
    const std::lock_guard lock(mutex_);
    if (searchSocket_) return true;
    const auto socket = std::make_shared<DatagramSocket>(searchPort_);
    if (!*socket) return false;
    searchSocket_ = socket;
    searchPort_ = socket->port();
  }
  WakeThread();
  return true;
}

void Endpoint::HandleMessagesUntilStopped() {
  constexpr std::chrono::hours kMaxWait{1};
  threadEndpoint = this;
  DatagramSocket::Reader reader;
  while (!stop_) {
    Clock::time_point nextTime;
    std::shared_ptr<DatagramSocket> searchSocket;
    {
      const std::lock_guard lock(mutex_);
      nextTime = nextHandlerTime_;
      searchSocket = searchSocket_;
    }
    const auto now = Clock::now();
    if (now >= nextTime) {
      RunDueHandlers(now);
      continue;
    }
    const auto wait = std::min<Clock::duration>(nextTime - now, kMaxWait);
    std::array<pollfd, 3> entries{{{socket_.fd(), POLLIN, 0},
                                   {wakeUpEvent_.fd(), POLLIN, 0},
                                   {searchSocket ? searchSocket->fd() : -1, POLLIN, 0}}};
    poll(entries.data(), entries.size(), std::chrono::ceil<milliseconds>(wait).count());
    if (entries[0].revents != 0) ReceiveMessages(socket_, reader);
    if (entries[1].revents != 0) HandleQueuedMessages();
    if (entries[2].revents != 0) ReceiveMessages(*searchSocket, reader);
  }
}

void Endpoint::ReceiveMessages(DatagramSocket& socket, DatagramSocket::Reader& reader) {
  reader.Read(socket, [&](std::string_view datagram, const sockaddr_in& from) {
    if (stop_) return;
    if (const auto message = Message::Read(std::string(datagram)))
      DispatchMessage(*message, {nullptr, from});
  });
}

size_t Endpoint::Send(std::span<const Message> messages, const Peer& to) {
  if (to.transport) {
    return std::ranges::count_if(messages, [&](const Message& one) { return Send(one, to); });
  }
  std::vector<std::string> datagrams;
  datagrams.reserve(messages.size());
  for (const Message& message : messages) datagrams.push_back(message.Scrambled());
  return socket_.Send(datagrams, to.address);
}

void Endpoint::HandleQueuedMessages() {
  eventfd_t count;
  eventfd_read(wakeUpEvent_.fd(), &count);
  std::vector<std::pair<Message, Peer>> posted;
  {
    const std::lock_guard lock(mutex_);
    posted.swap(queuedMessages_);
  }
  for (const auto& [message, from] : posted) DispatchMessage(message, from);
}

void Endpoint::RunDueHandlers(Clock::time_point now) {
  HandlerList dueHandlers;
  {
    const std::lock_guard lock(mutex_);
    nextHandlerTime_ = Clock::time_point::max();
    for (HandlerEntry& entry : handlers_) {
      if (entry.nextTime <= now) {
        dueHandlers.push_back(entry.handler);
        entry.nextTime = Clock::time_point::max();
      }
      nextHandlerTime_ = std::min(nextHandlerTime_, entry.nextTime);
    }
  }
  CallHandlers(dueHandlers,
               [&](MessageHandler& member) { ScheduleHandler(member, member.RunDueTasks(now)); });
}

void Endpoint::DispatchMessage(const Message& message, const Peer& from) {
  if (message.command() == MSG_RTT_PROBE) {
    if (CountAnswerIfWithinLimit(from.address)) AnswerRoundTripProbe(message, from);
    return;
  }
  if (std::shared_ptr<MessageHandler> sessionHandler = BeginSessionHandlerCall(message)) {
    sessionHandler->OnMessage(message, from);
    sessionHandler.reset();
    EndHandlerCall();
    return;
  }
  HandlerList all;
  {
    const std::lock_guard lock(mutex_);
    for (const HandlerEntry& one : handlers_) all.push_back(one.handler);
  }
  CallHandlers(all, [&](MessageHandler& member) {
    if (member.AcceptsMessage(message)) member.OnMessage(message, from);
  });
}

bool Endpoint::CountAnswerIfWithinLimit(const sockaddr_in& sender, bool wantsSession) {
  const uint8_t limit = wantsSession ? 250 : 50;
  const auto now = Clock::now();
  if (now - answerCountStart_ >= std::chrono::seconds(1)) {
    answerCountStart_ = now;
    answerCounts_.fill(0);
  }
  uint8_t& answerCount =
      answerCounts_[(ntohl(sender.sin_addr.s_addr) * 2 + wantsSession) % answerCounts_.size()];
  if (answerCount == limit) {
    LogLimitReached(sender, "asks too much");
    return false;
  }
  ++answerCount;
  return true;
}

// Answers a server that measures the round-trip time. The server's message has the uid at offset 16
// and two u32 numbers at offset 36. Fields of the answer, by byte offset:
//   16  uid
//   36  u8 protocol version
//   40  the server's two numbers
//   48  u32 time of this machine in milliseconds, written twice
void Endpoint::AnswerRoundTripProbe(const Message& probe, const Peer& from) {
  Message answer(MSG_RTT_PROBE_R, kFromDeviceToServer, 56);
  answer.SetText(16, probe.Text(16, kUidLength));
  answer.SetByte(36, 20);
  answer.SetId(40, probe.Id(36));
  const auto now = static_cast<uint32_t>(base::WallClockMs());
  answer.SetId(48, RandomId{now, now});
  Send(answer, from);
}

std::shared_ptr<MessageHandler> Endpoint::BeginSessionHandlerCall(const Message& message) {
  const auto id = message.SessionId();
  if (!id) return nullptr;
  const std::lock_guard lock(mutex_);
  for (const Role role : {Role::kClient, Role::kDevice}) {
    const auto found = sessionHandlers_.find({role, *id});
    if (found == sessionHandlers_.end() || !found->second->AcceptsMessage(message)) continue;
    calledHandler_ = found->second.get();
    return found->second;
  }
  return nullptr;
}

// Calls a function for each handler in the list, except for handlers that were removed in the
// meantime. The list has only weak references, so that it doesn't keep removed handlers alive.
template <class Call>
void Endpoint::CallHandlers(const HandlerList& handlers, Call call) {
  for (const auto& one : handlers) {
    std::shared_ptr<MessageHandler> handler;
    {
      const std::lock_guard lock(mutex_);
      const auto found = std::ranges::find_if(handlers_, [&](const HandlerEntry& other) {
        return !one.owner_before(other.handler) && !other.handler.owner_before(one);
      });
      if (found == handlers_.end()) continue;
      handler = found->handler;
      calledHandler_ = handler.get();
    }
    call(*handler);
    handler.reset();
    EndHandlerCall();
  }
}

void Endpoint::EndHandlerCall() {
  {
    const std::lock_guard lock(mutex_);
    calledHandler_ = nullptr;
  }
  callEnded_.notify_all();
}

}  // namespace uidl
