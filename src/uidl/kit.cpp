#include "uidl/kit.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <utility>

#include "base/log.h"
#include "base/thread.h"
#include "base/udp.h"
#include "base/undying.h"
#include "uidl/wire/scrambler.h"

namespace uidl {
namespace {

thread_local const Kit* ownKit = nullptr;  // the endpoint that runs on this thread, or null
std::atomic<bool> keepsSilentDevices = false;

}  // namespace

bool KeepsSilentDevices() {
  return keepsSilentDevices;
}

void LookForNoTimeout() {
  keepsSilentDevices = access("notimeout", R_OK) == 0;
}

bool MayWait() {
  return ownKit == nullptr;
}

void LogLimit(const sockaddr_in& whom, const char* what) {
  static std::atomic<uint32_t> last = 0;
  if (!base::IsFirstOfSecond(last)) return;
  base::deviceLog(base::kLogResult, "%s: %s", base::AddressText(whom).c_str(), what);
}

std::shared_ptr<Kit> Kit::Start(Options options) {
  LookForNoTimeout();
  SetKey(base::settings().uidlKey);
  const std::shared_ptr<Kit> kit(new Kit(std::move(options)), End);
  if (!kit->socket_ || !kit->wakeUp_) return nullptr;
  const bool runs = base::StartThread(kit->thread_, "uidl", [raw = kit.get()] { raw->Run(); });
  return runs ? kit : nullptr;
}

std::shared_ptr<Kit> Kit::Get(const Options& options) {
  static std::mutex mutex;
  auto& running = base::Undying<std::weak_ptr<Kit>>();
  const std::lock_guard lock(mutex);
  std::shared_ptr<Kit> kit = running.lock();
  if (!kit) running = kit = Start(options);
  return kit;
}

Kit::Kit(Options options)
    : options_(std::move(options)),
      socket_(options_.port),
      searchPort_(options_.searchPort),
      wakeUp_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

Kit::~Kit() {
  stop_ = true;
  WakeThread();
  if (thread_.joinable()) thread_.join();
}

// Destroys the endpoint when its last reference is released. If that happens in a callback on the
// endpoint's own thread, another thread destroys it, because a thread can't join itself.
void Kit::End(Kit* kit) {
  if (kit->IsOwnThread()) {
    base::RunInBackground([kit] { delete kit; });
  } else {
    delete kit;
  }
}

bool Kit::IsOwnThread() const {
  return ownKit == this;
}

bool Kit::Reopen(uint16_t port) {
  if (!socket_.Reopen(port)) return false;
  outside_.Forget();
  for (const auto& member : members()) member->OnNewSocket();
  WakeThread();
  return true;
}

void Kit::SetCustomMasters(std::vector<std::string> hosts) {
  const std::lock_guard lock(mutex_);
  customMasters_ = std::move(hosts);
}

std::vector<std::string> Kit::customMasters() const {
  const std::lock_guard lock(mutex_);
  return customMasters_;
}

void Kit::Join(const std::shared_ptr<Member>& member) {
  {
    const std::lock_guard lock(mutex_);
    members_.push_back({member});
  }
  WakeAt(*member, Clock::now());
}

void Kit::Join(const std::shared_ptr<Member>& member, Role role, const RandomId& session) {
  const std::lock_guard lock(mutex_);
  sessions_.insert_or_assign({role, session}, member);
}

void Kit::Leave(const Member& member) {
  const auto isIt = [&](const std::shared_ptr<Member>& other) { return other.get() == &member; };
  std::vector<std::shared_ptr<Member>> gone;  // destroyed after the lock is released
  std::unique_lock lock(mutex_);
  for (const Entry& other : members_) {
    if (isIt(other.member)) gone.push_back(other.member);
  }
  std::erase_if(members_, [&](const Entry& other) { return isIt(other.member); });
  std::erase_if(sessions_, [&](const auto& session) { return isIt(session.second); });
  if (!IsOwnThread()) changed_.wait(lock, [&] { return called_ != &member; });
}

std::vector<std::shared_ptr<Member>> Kit::members() const {
  std::vector<std::shared_ptr<Member>> all;
  const std::lock_guard lock(mutex_);
  for (const Entry& one : members_) all.push_back(one.member);
  return all;
}

bool Kit::Reaches(const std::string& uid) const {
  const auto all = members();
  return std::ranges::any_of(all, [&](const auto& member) { return member->Reaches(uid); });
}

void Kit::WakeAt(const Member& member, Clock::time_point time) {
  const auto isIt = [&](const Entry& other) { return other.member.get() == &member; };
  {
    const std::lock_guard lock(mutex_);
    const auto found = std::ranges::find_if(members_, isIt);
    if (found == members_.end() || time >= found->next) return;
    found->next = time;
    if (time >= next_) return;
    next_ = time;
  }
  if (!IsOwnThread()) WakeThread();
}

void Kit::Broadcast(const Message& message) {
  auto to = base::ParseIpv4(options_.broadcast, searchPort_);
  if (!to) return;
  // 255.255.255.255 stands for the broadcast address of each local network.
  if (to->sin_addr.s_addr != INADDR_BROADCAST) {
    Send(message, *to);
    return;
  }
  for (const base::LocalNetwork& network : base::LocalNetworks()) {
    to->sin_addr = network.broadcast;
    Send(message, *to);
  }
}

std::vector<sockaddr_in> Kit::LocalAddresses() const {
  constexpr size_t kMost = 4;
  std::vector<sockaddr_in> addresses;
  for (const base::LocalNetwork& network : base::LocalNetworks()) {
    if (addresses.size() == kMost) break;
    addresses.push_back({AF_INET, htons(socket_.port()), network.address, {}});
  }
  return addresses;
}

void Kit::Post(Message message, Peer from) {
  constexpr size_t kMost = 50'000;
  {
    const std::lock_guard lock(mutex_);
    if (posted_.size() == kMost) return;
    posted_.emplace_back(std::move(message), std::move(from));
    if (posted_.size() > 1) return;
  }
  WakeThread();
}

std::shared_ptr<void> Kit::TakeSlot() {
  if (++*usedSlots_ > options_.sessions) {
    --*usedSlots_;
    return nullptr;
  }
  return {usedSlots_.get(), [used = usedSlots_](void*) { --*used; }};
}

void Kit::WakeThread() {
  eventfd_write(wakeUp_.fd(), 1);
}

bool Kit::ListenForSearches() {
  {
    const std::lock_guard lock(mutex_);
    if (searches_) return true;
    const auto socket = std::make_shared<DatagramSocket>(searchPort_);
    if (!*socket) return false;
    searches_ = socket;
    searchPort_ = socket->port();
  }
  WakeThread();
  return true;
}

void Kit::Run() {
  constexpr std::chrono::hours kLongestWait{1};
  ownKit = this;
  DatagramSocket::Reader reader;
  while (!stop_) {
    Clock::time_point next;
    std::shared_ptr<DatagramSocket> searches;
    {
      const std::lock_guard lock(mutex_);
      next = next_;
      searches = searches_;
    }
    const auto now = Clock::now();
    if (now >= next) {
      CallAtTheirTime(now);
      continue;
    }
    const auto wait = std::min<Clock::duration>(next - now, kLongestWait);
    std::array<pollfd, 3> entries{{{socket_.fd(), POLLIN, 0},
                                   {wakeUp_.fd(), POLLIN, 0},
                                   {searches ? searches->fd() : -1, POLLIN, 0}}};
    poll(entries.data(), entries.size(), std::chrono::ceil<milliseconds>(wait).count());
    if (entries[0].revents != 0) Receive(socket_, reader);
    if (entries[1].revents != 0) HandlePosted();
    if (entries[2].revents != 0) Receive(*searches, reader);
  }
}

void Kit::Receive(DatagramSocket& socket, DatagramSocket::Reader& reader) {
  reader.Read(socket, [&](std::string_view datagram, const sockaddr_in& from) {
    if (stop_) return;
    if (const auto message = Message::Read(std::string(datagram)))
      Handle(*message, {nullptr, from});
  });
}

size_t Kit::Send(std::span<const Message> messages, const Peer& to) {
  if (to.carrier) {
    return std::ranges::count_if(messages, [&](const Message& one) { return Send(one, to); });
  }
  std::vector<std::string> datagrams;
  datagrams.reserve(messages.size());
  for (const Message& message : messages) datagrams.push_back(message.Scrambled());
  return socket_.Send(datagrams, to.address);
}

void Kit::HandlePosted() {
  eventfd_t count;
  eventfd_read(wakeUp_.fd(), &count);
  std::vector<std::pair<Message, Peer>> posted;
  {
    const std::lock_guard lock(mutex_);
    posted.swap(posted_);
  }
  for (const auto& [message, from] : posted) Handle(message, from);
}

void Kit::CallAtTheirTime(Clock::time_point now) {
  Members due;
  {
    const std::lock_guard lock(mutex_);
    next_ = Clock::time_point::max();
    for (Entry& one : members_) {
      if (one.next <= now) {
        due.push_back(one.member);
        one.next = Clock::time_point::max();
      }
      next_ = std::min(next_, one.next);
    }
  }
  CallEach(due, [&](Member& member) { WakeAt(member, member.OnTime(now)); });
}

void Kit::Handle(const Message& message, const Peer& from) {
  if (message.command() == MSG_RTT_PROBE) {
    if (MayAnswer(from.address)) AnswerProbe(message, from);
    return;
  }
  if (std::shared_ptr<Member> session = BeginCallOfSession(message)) {
    session->OnMessage(message, from);
    session.reset();
    EndCall();
    return;
  }
  Members all;
  {
    const std::lock_guard lock(mutex_);
    for (const Entry& one : members_) all.push_back(one.member);
  }
  CallEach(all, [&](Member& member) {
    if (member.Takes(message)) member.OnMessage(message, from);
  });
}

bool Kit::MayAnswer(const sockaddr_in& from, bool wantsSession) {
  const uint8_t most = wantsSession ? 250 : 50;
  const auto now = Clock::now();
  if (now - second_ >= std::chrono::seconds(1)) {
    second_ = now;
    answered_.fill(0);
  }
  uint8_t& answered =
      answered_[(ntohl(from.sin_addr.s_addr) * 2 + wantsSession) % answered_.size()];
  if (answered == most) {
    LogLimit(from, "asks too much");
    return false;
  }
  ++answered;
  return true;
}

// Answers a server that measures the round-trip time. The server's message has the uid at offset 16
// and two u32 numbers at offset 36. Fields of the answer, by byte offset:
//   16  uid
//   36  u8 protocol version
//   40  the server's two numbers
//   48  u32 time of this machine in milliseconds, written twice
void Kit::AnswerProbe(const Message& probe, const Peer& from) {
  Message answer(MSG_RTT_PROBE_R, kFromDeviceToServer, 56);
  answer.Set(16, probe.Text(16, kUidLength));
  answer.SetByte(36, 20);
  answer.Set(40, probe.Id(36));
  const auto now = static_cast<uint32_t>(base::WallClockMs());
  answer.Set(48, RandomId{now, now});
  Send(answer, from);
}

std::shared_ptr<Member> Kit::BeginCallOfSession(const Message& message) {
  const auto id = message.SessionId();
  if (!id) return nullptr;
  const std::lock_guard lock(mutex_);
  for (const Role role : {Role::kClient, Role::kDevice}) {
    const auto found = sessions_.find({role, *id});
    if (found == sessions_.end() || !found->second->Takes(message)) continue;
    called_ = found->second.get();
    return found->second;
  }
  return nullptr;
}

// Calls a function for each handler of the list that hasn't been removed meanwhile. The list has
// only weak references. Strong ones would keep removed handlers alive, and these keep the endpoint
// alive. An application that then starts an endpoint with other options would still get the old
// one.
template <class Call>
void Kit::CallEach(const Members& members, Call call) {
  for (const auto& one : members) {
    std::shared_ptr<Member> member;
    {
      const std::lock_guard lock(mutex_);
      const auto found = std::ranges::find_if(members_, [&](const Entry& other) {
        return !one.owner_before(other.member) && !other.member.owner_before(one);
      });
      if (found == members_.end()) continue;
      member = found->member;
      called_ = member.get();
    }
    call(*member);
    member.reset();
    EndCall();
  }
}

void Kit::EndCall() {
  {
    const std::lock_guard lock(mutex_);
    called_ = nullptr;
  }
  changed_.notify_all();
}

}  // namespace uidl
