#include "iot.h"

#include <algorithm>
#include <cstdlib>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/gate.h"
#include "base/nat_type.h"
#include "base/settings.h"
#include "base/socket.h"
#include "base/thread.h"
#include "base/udp.h"
#include "p2p_link/link.h"
#include "p2p_link/link/acceptor.h"
#include "p2p_link/link/lan_search.h"
#include "p2p_link/link/message.h"
#include "p2p_link/link/registration.h"
#include "p2p_link/link_library.h"
#include "p2p_link/log.h"

using namespace p2p_link;

namespace {

using DataHook = void (*)(void* user, iot_link_t*, const void* data, unsigned long size);

constexpr size_t kMostLinks = 100;
constexpr std::chrono::seconds kUsualTimeout{10};

// Nothing is sent before a caller knows how much room the library needs.
std::atomic<bool> headSizeIsKnown = false;

// Whether this thread is inside a caller's function, and so can't wait for a link of the library.
thread_local bool isCallingBack = false;

template <class Function, class... Arguments>
void CallBack(Function function, Arguments... arguments) {
  if (!function) return;
  const bool before = std::exchange(isCallingBack, true);
  function(arguments...);
  isCallingBack = before;
}

std::string Text(const char* text) {
  return text ? text : "";
}

iot_addr_t MakeAddress(const sockaddr_in& address, bool isTcp) {
  iot_addr_t made{.family = 2};
  const uint32_t ip = ntohl(address.sin_addr.s_addr);
  std::copy_n(reinterpret_cast<const uint8_t*>(&ip), sizeof ip, made.address);
  (isTcp ? made.tcp_port : made.udp_port) = ntohs(address.sin_port);
  return made;
}

iot_conn_info_t MakeInfo(const ConnectReport& report) {
  const auto ms = [](base::milliseconds time) { return static_cast<uint32_t>(time.count()); };
  return {.peer = MakeAddress(report.device, report.isTcp),
          .sid = report.session,
          .link_type = static_cast<uint32_t>(report.type),
          .total = ms(report.total),
          .total_ip = ms(report.direct.time),
          .total_hole = ms(report.hole.time),
          .total_turn = ms(report.relay.time),
          .search_ip = ms(report.search),
          .connect_ip = ms(report.connectDevice),
          .resolve = ms(report.askGateway),
          .connect_p2p = ms(report.connectServer),
          .request_turn = ms(report.requestRelay),
          .connect_turn = ms(report.connectRelay),
          .login_turn = ms(report.logIntoRelay),
          .open_link = ms(report.open)};
}

}  // namespace

struct iot_t final : public Acceptor::Owner {
 public:
  iot_t(const iot_init_info_t& info, const iot_link_ops_t& callbacks)
      : isDevice(info.role == IOT_DEVICE), ops(callbacks), info_(info) {}

  ~iot_t() { Stop(); }

  // False when it can't take links.
  bool Listen(uint16_t port) {
    acceptor_ = std::make_unique<Acceptor>(*this, port);
    registration_ = std::make_unique<Registration>(
        *acceptor_, library, [this](int code, const std::string& text) { OnError(code, text); });
    acceptor_->SetIntroducer(*registration_);
    if (searches_.emplace(base::settings().linkSearchPort)) {
      acceptor_->Watch(searches_->fd(), [this, &own = *acceptor_] { AnswerSearch(own); });
    }
    return acceptor_->Start();
  }
  // Ends the threads that call the application, but for those of links.
  void Stop() {
    std::unique_lock lock(mutex_);
    const std::unique_ptr<Acceptor> acceptor = std::move(acceptor_);
    lock.unlock();
    if (acceptor) registration_->End();
    library->lanSearch().Stop();
  }
  // Makes the device known by its id, if somebody can be asked to.
  void Register() {
    if (!isDevice) return;
    const bool hasGateway = library->options().gateway || !base::settings().linkGatewayHost.empty();
    const std::lock_guard lock(mutex_);
    if (hasGateway && acceptor_) registration_->Begin(info_);
  }

  void SetInfo(const iot_init_info_t& info) {
    const std::lock_guard lock(mutex_);
    info_ = info;
  }

  const bool isDevice;
  const iot_link_ops_t ops;
  base::Gate gate;  // in front of what the application hears of the instance itself
  const std::shared_ptr<LinkLibrary> library = std::make_shared<LinkLibrary>();
  std::atomic<DataHook> dataHook = nullptr;

 private:
  void OnOpen(const std::shared_ptr<AcceptedLink>& link) override;
  void OnError(int code, const std::string& text) override {
    gate.Pass([&] { CallBack(ops.on_error, nullptr, nullptr, code, text.c_str()); });
  }

  void AnswerSearch(const Acceptor& acceptor);

  std::mutex mutex_;
  iot_init_info_t info_;  // guarded by mutex_

  std::optional<base::UdpSocket> searches_;     // of clients on the local network
  std::unique_ptr<Registration> registration_;  // outlives the acceptor, which calls it
  std::unique_ptr<Acceptor> acceptor_;
};

struct iot_link_t final : LinkSink {
 public:
  // What a device sends waits until the application has heard of the link, or until it sends
  // something while it hears of it: it may wait for the answer there.
  enum class Phase { kReady, kConnecting, kTelling };

  iot_link_t(std::shared_ptr<iot_t> instance, void* itsUser)
      : iot(std::move(instance)), user(itsUser), link(CreateLink(*this, iot->library)) {}
  iot_link_t(std::shared_ptr<iot_t> instance, std::shared_ptr<Link> accepted)
      : iot(std::move(instance)), user(nullptr), link(std::move(accepted)) {}

  // False when the link is in another phase: other threads may connect it, too.
  bool Go(Phase from, Phase to) { return phase.compare_exchange_strong(from, to); }

  void ReportConnect() {
    const ConnectReport report = link->report();
    const iot_conn_info_t info = MakeInfo({.type = report.type,
                                           .session = report.session,
                                           .device = report.device,
                                           .isTcp = report.isTcp});
    const int kind = KindCode(report.type);
    Tell(iot->ops.on_connect, &info, kind, ResultText(kind));
  }

  bool HasRoom() override { return phase == Phase::kReady; }
  void OnData(std::span<const uint8_t> message) override {
    const DataHook hook = iot->dataHook;
    Tell(hook ? hook : iot->ops.on_data, message.data(), message.size());
  }
  void OnClose(int code) override;
  void OnError(int code) override { Tell(iot->ops.on_error, code, ResultText(code)); }
  void OnBandwidth(const iot_bandwidth_stat_t& traffic) override {
    Tell(iot->ops.on_bandwidth_stat, &traffic, 0, ResultText(kOk));
  }

  const std::shared_ptr<iot_t> iot;
  void* const user;
  base::Gate gate;  // in front of what the application hears of the link
  std::atomic<Phase> phase = Phase::kReady;
  const std::shared_ptr<Link> link;  // ends first: until then it calls this object

 private:
  template <class Function, class... Arguments>
  void Tell(Function function, Arguments... arguments) {
    gate.Pass([&] { CallBack(function, user, this, arguments...); });
  }
};

namespace {

// The instances and links whose pointers are good.
class Handles {
 public:
  void Add(std::shared_ptr<iot_t> iot) {
    const std::lock_guard lock(mutex_);
    instances_.push_back(std::move(iot));
  }
  std::shared_ptr<iot_t> Find(const iot_t* iot) {
    const std::lock_guard lock(mutex_);
    const auto found = std::ranges::find(instances_, iot, &std::shared_ptr<iot_t>::get);
    return found == instances_.end() ? nullptr : *found;
  }
  // Null if it isn't there. Its links go with it.
  std::shared_ptr<iot_t> Take(const iot_t* iot, std::vector<std::shared_ptr<iot_link_t>>& links) {
    const std::lock_guard lock(mutex_);
    const auto found = std::ranges::find(instances_, iot, &std::shared_ptr<iot_t>::get);
    if (found == instances_.end()) return nullptr;
    std::shared_ptr<iot_t> taken = std::move(*found);
    instances_.erase(found);
    std::erase_if(links_, [&](const auto& entry) {
      const bool isIts = entry.second->iot.get() == iot;
      if (isIts) links.push_back(entry.second);
      return isIts;
    });
    return taken;
  }

  // False when the instance has as many as it may have, or is gone.
  bool Add(const std::shared_ptr<iot_link_t>& link) {
    const std::lock_guard lock(mutex_);
    if (std::ranges::find(instances_, link->iot) == instances_.end()) return false;
    const auto isIts = [&](const auto& entry) { return entry.second->iot == link->iot; };
    if (static_cast<size_t>(std::ranges::count_if(links_, isIts)) >= kMostLinks) return false;
    links_[link.get()] = link;
    return true;
  }
  std::shared_ptr<iot_link_t> Find(const iot_link_t* link) {
    const std::lock_guard lock(mutex_);
    const auto found = links_.find(link);
    return found == links_.end() ? nullptr : found->second;
  }
  void Remove(const iot_link_t* link) {
    const std::lock_guard lock(mutex_);
    links_.erase(link);
  }

 private:
  std::mutex mutex_;
  // Guarded by mutex_:
  std::vector<std::shared_ptr<iot_t>> instances_;
  std::map<const iot_link_t*, std::shared_ptr<iot_link_t>> links_;
};

Handles& handles() {
  static auto& all = *new Handles;  // the links' threads may outlive the static objects
  return all;
}

// What has to wait for the library's threads can't do so on one of them.
void Finish(std::function<void()> task) {
  if (isCallingBack) {
    base::RunInBackground(std::move(task));
  } else {
    task();
  }
}

// Changes what the next connects are made with.
template <class Choice>
int Choose(const iot_t* handle, Choice choice) {
  const std::shared_ptr<iot_t> iot = handles().Find(handle);
  if (!iot) return kFailed;
  iot->library->SetOptions(choice);
  return kOk;
}

}  // namespace

void iot_t::OnOpen(const std::shared_ptr<AcceptedLink>& link) {
  auto opened = std::static_pointer_cast<iot_link_t>(link->sink);
  if (!opened) {
    opened = std::make_shared<iot_link_t>(handles().Find(this), link);
    if (!opened->iot || !handles().Add(opened)) return link->Close();
    link->sink = opened;
  }
  opened->ReportConnect();
}

void iot_t::AnswerSearch(const Acceptor& acceptor) {
  const auto question = searches_->Receive(base::Clock::now());
  if (!question) return;
  std::unique_lock lock(mutex_);
  const iot_init_info_t info = info_;
  lock.unlock();
  const PeerAddress address{.ip = base::LocalAddress(question->from).sin_addr,
                            .udpPort = acceptor.udpPort(),
                            .tcpPort = acceptor.tcpPort()};
  const std::string answer = AnswerLanSearch(question->data, info, address);
  if (!answer.empty()) searches_->Send(answer, question->from);
}

void iot_link_t::OnClose(int code) {
  Tell(iot->ops.on_close, code, ResultText(code));
  // A device's link is gone; a client closes its own.
  if (iot->isDevice) handles().Remove(this);
}

const char* IOT_GetVersion() {
  return "1.2.3.2";
}

const char* IOT_Strerror(int32_t code) {
  return ResultText(code);
}

int IOT_GetLastError() {
  return kOk;
}

int IOT_SetLog(uint32_t level, const char* folder) {
  if (level > 6) {
    linkLog(base::kLogError, "invalid level :%u", level);
    return kFailed;
  }
  ChooseLinkLog(static_cast<int>(level), Text(folder));
  return kOk;
}

iot_t* IOT_Init(const char*, int32_t port, const iot_init_info_t* info, const iot_link_ops_t* ops) {
  if (!info || !ops) return nullptr;
  StartLinkLog();
  base::IgnoreBrokenPipes();
  base::KeepStandardStreams();
  const auto iot = std::make_shared<iot_t>(*info, *ops);
  handles().Add(iot);
  const bool isReady = !iot->isDevice || iot->Listen(static_cast<uint16_t>(port));
  if (isReady) {
    iot->Register();
    return iot.get();
  }
  iot_t* failed = iot.get();
  IOT_Deinit(&failed);
  return nullptr;
}

int IOT_Deinit(iot_t** handle) {
  if (!handle || !*handle) return kFailed;
  std::vector<std::shared_ptr<iot_link_t>> links;
  const std::shared_ptr<iot_t> iot = handles().Take(std::exchange(*handle, nullptr), links);
  if (!iot) return kOk;
  for (const auto& link : links) link->link->BeginClose();
  for (const auto& link : links) link->gate.Close();
  iot->gate.Close();
  iot->library->lanSearch().StopReports();
  Finish([iot, links] {
    for (const auto& link : links) link->link->Close();
    iot->Stop();
  });
  return kOk;
}

// --- Links

iot_link_t* IOT_LINK_Create(iot_t* handle, void* user) {
  std::shared_ptr<iot_t> iot = handles().Find(handle);
  if (!iot) return nullptr;
  const auto link = std::make_shared<iot_link_t>(std::move(iot), user);
  return handles().Add(link) ? link.get() : nullptr;
}

int IOT_LINK_Connect(iot_link_t* handle, const char* uid, const char* address, int32_t timeout) {
  const std::shared_ptr<iot_link_t> link = handles().Find(handle);
  if (!link || (!uid && !address)) return kBadArguments;
  if (link->iot->isDevice) return kFailed;  // clients connect to it
  const std::string to = Text(address);
  const size_t colon = to.find(':');
  int port = colon == to.npos ? 0 : std::atoi(to.c_str() + colon + 1);
  if (port < 0 || port > UINT16_MAX) port = 0;
  if (Text(uid).empty() && port == 0) {
    linkLog(base::kLogError, "invalid connect args: uid:%s svraddr:%s", "", to.c_str());
    return kFailed;
  }
  const base::milliseconds limit = timeout > 0 ? base::milliseconds(timeout) : kUsualTimeout;
  using Phase = iot_link_t::Phase;
  if (!link->Go(Phase::kReady, Phase::kConnecting)) return kFailed;
  const int result =
      link->link->Connect(Text(uid), to.substr(0, colon), static_cast<uint16_t>(port), limit);
  link->Go(Phase::kConnecting, Phase::kTelling);
  if (result == kOk) link->ReportConnect();
  link->Go(Phase::kTelling, Phase::kReady);
  link->link->Resume();
  return result;
}

int IOT_GetLinkHdrSize() {
  headSizeIsKnown = true;
  return Packet::kHeadSize;
}

int IOT_LINK_Send(iot_link_t* handle, void* payload, uint64_t size, uint64_t prior) {
  if (!headSizeIsKnown) {
    linkLog(base::kLogError, "IOT_LINK_GetHdrSize_should_called_first");
    return kFailed;
  }
  const std::shared_ptr<iot_link_t> link = handles().Find(handle);
  if (!link || !payload || size > INT32_MAX) return kFailed;
  link->Go(iot_link_t::Phase::kTelling, iot_link_t::Phase::kReady);
  switch (link->link->SendInPlace({static_cast<uint8_t*>(payload), size}, prior == 1)) {
    case SendResult::kSent:
      return static_cast<int>(size);
    case SendResult::kNoRoom:
      return 0;
    case SendResult::kGone:
      break;
  }
  return kFailed;
}

int IOT_LINK_Close(iot_link_t** handle) {
  if (!handle || !*handle) return kFailed;
  const std::shared_ptr<iot_link_t> link = handles().Find(std::exchange(*handle, nullptr));
  if (!link) return kFailed;
  handles().Remove(link.get());
  link->link->BeginClose();
  link->gate.Close();
  Finish([link] { link->link->Close(); });
  return kOk;
}

int IOT_LINK_GetConnInfo(iot_link_t* handle, iot_conn_info_t* info) {
  const std::shared_ptr<iot_link_t> link = handles().Find(handle);
  if (!link || !info) return kFailed;
  *info = MakeInfo(link->link->report());
  return kOk;
}

int IOT_LINK_SetShellHooks(iot_t* handle, void** hooks) {
  const std::shared_ptr<iot_t> iot = handles().Find(handle);
  if (!iot || !hooks) return kFailed;
  iot->dataHook = reinterpret_cast<DataHook>(hooks[0]);
  return kOk;
}

// --- Devices on the local network

int IOT_SearchDeviceStart(iot_t* handle, iot_found_device_t found, void* user) {
  const std::shared_ptr<iot_t> iot = handles().Find(handle);
  if (!iot || !found || iot->isDevice) return kBadArguments;
  const bool isStarted = iot->library->lanSearch().StartReports(
      [=](const std::string& uid) { CallBack(found, uid.c_str(), user); });
  return isStarted ? kOk : kFailed;
}

int IOT_SearchDeviceStop(iot_t* handle) {
  const std::shared_ptr<iot_t> iot = handles().Find(handle);
  if (!iot) return kBadArguments;
  iot->library->lanSearch().StopReports();
  return kOk;
}

// --- Options

int IOT_SetLinkType(iot_t* handle, int32_t type) {
  const std::shared_ptr<iot_t> iot = handles().Find(handle);
  if (!iot) return kFailed;
  iot->library->SetLinkType(type);
  return kOk;
}

int IOT_SetForceTcp(iot_t* handle, int32_t on) {
  linkLog(base::kLogResult, "forcetcp:%d", on);
  return Choose(handle, [&](LinkOptions& options) { options.forceTcp = on != 0; });
}

int IOT_SetHole(iot_t* handle, int32_t) {
  return Choose(handle, [](LinkOptions&) {});
}

int IOT_SetClientInfo(iot_t* handle, const iot_client_info_t* info) {
  const std::shared_ptr<iot_t> iot = handles().Find(handle);
  if (!iot || !info) return kFailed;
  iot->library->SetClient(*info);
  return kOk;
}

int IOT_SetP2PSvr(iot_t* handle, const char* address) {
  if (!handles().Find(handle) || Text(address).empty()) return kFailed;
  linkLog(base::kLogResult, "can't set yet!set by ngw!!");
  return kOk;
}

int IOT_SetTurnSvr(iot_t* handle, const char* address) {
  const std::shared_ptr<iot_t> iot = handles().Find(handle);
  // Only clients ask for a relay.
  if (!iot || Text(address).empty() || iot->isDevice) return kFailed;
  iot->library->SetRelay(address);
  return kOk;
}

int IOT_SetNgw(iot_t* handle, const char* address) {
  const std::shared_ptr<iot_t> iot = handles().Find(handle);
  if (!iot || Text(address).empty()) return kFailed;
  iot->library->SetGateway(address);
  iot->Register();
  return kOk;
}

int IOT_SetPingPong(iot_t* handle, int32_t on) {
  return Choose(handle, [&](LinkOptions& options) { options.keepsAlive = on != 0; });
}

int IOT_SetBandwithStatInterval(iot_t* handle, int32_t seconds) {
  return Choose(handle, [&](LinkOptions& options) {
    if (seconds > 0) options.statisticsInterval = std::chrono::seconds(seconds);
  });
}

int IOT_UpdatePeerInfo(iot_t* handle, const iot_init_info_t* info) {
  const std::shared_ptr<iot_t> iot = handles().Find(handle);
  if (!iot || !info) return kFailed;
  iot->SetInfo(*info);
  iot->Register();
  return kOk;
}

// --- Routers

int GetNatType(const char* server) {
  return server ? base::GetNatType(server) : base::kNatUnknown;
}

const char* GetNatTypeStr(int type) {
  return base::GetNatTypeStr(type);
}
