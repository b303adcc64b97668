#include "p2p_link/link/registration.h"

#include <unistd.h>

#include <algorithm>
#include <future>

#include "base/bytes.h"
#include "base/nat_type.h"
#include "base/settings.h"
#include "base/thread.h"
#include "p2p_link/log.h"

namespace p2p_link {
namespace {

using base::Clock;
using namespace std::chrono_literals;

constexpr auto kAnswerLimit = 10s;
constexpr auto kRelayLimit = 20s;
constexpr size_t kNonceSize = 64;
constexpr size_t kUidSize = 32;

uint32_t ClockSeconds() {
  return base::clock_ms() / 1000;
}

uint32_t NumberAt(std::span<const uint8_t> payload, size_t offset) {
  return payload.size() >= offset + 4 ? base::ReadLittle32(&payload[offset]) : 0;
}

}  // namespace

Registration::Registration(Acceptor& acceptor, std::shared_ptr<LinkLibrary> library,
                           OnEvent onEvent)
    : acceptor_(acceptor), library_(std::move(library)), onEvent_(std::move(onEvent)) {}

void Registration::Begin(const iot_init_info_t& device) {
  {
    const std::lock_guard lock(mutex_);
    device_ = device;
    isInterrupted_ = true;
    if (!thread_.joinable()) base::StartThread(thread_, "link_device", [this] { Run(); });
  }
  changed_.notify_all();
  acceptor_.Wake();
}

void Registration::End() {
  std::thread thread;
  {
    const std::lock_guard lock(mutex_);
    stop_ = isInterrupted_ = true;
    thread.swap(thread_);
  }
  changed_.notify_all();
  acceptor_.Wake();
  if (thread.joinable()) thread.join();
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [this] { return relays_ == 0; });
}

// --- The steps of a registration

void Registration::Run() {
  while (true) {
    std::unique_lock lock(mutex_);
    if (stop_) return;
    isInterrupted_ = false;
    const iot_init_info_t device = *device_;
    lock.unlock();
    Register(device);
  }
}

void Registration::Register(const iot_init_info_t& device) {
  const base::milliseconds pause(base::settings().linkRegistrationPauseMs);
  const LinkOptions options = library_->options();
  const DeviceIntroduction introduction = RegisterDevice(device, options, isInterrupted_);
  if (introduction.result != kOk) {
    Pause(3 * pause);
    if (!isInterrupted_) onEvent_(introduction.result, ResultText(introduction.result));
    return;
  }
  acceptor_.SetDeviceId(introduction.id);
  const auto server = acceptor_.Connect(introduction.serverKey, introduction.server,
                                        options.forceTcp || introduction.tcpOnly, isInterrupted_);
  if (!server) {
    Pause(pause);
    if (!isInterrupted_) onEvent_(kDeviceLacksServer, ResultText(kDeviceLacksServer));
    return;
  }
  {
    const std::lock_guard lock(mutex_);
    server_ = server;
  }
  const auto start = Clock::now();
  if (LogIn(device, introduction, *server)) StayOnline(introduction.id, *server);
  if (stop_) {
    SayGoodbye(*server);
  } else {
    server->End();
  }
  acceptor_.Wake();
  {
    const std::lock_guard lock(mutex_);
    server_ = nullptr;
    keepAlive_.reset();
  }
  // Don't connect again immediately, because the server may be overloaded.
  if (Clock::now() < start + pause) Pause(pause);
}

// The device's log-in message:
//
//     0       32 zero bytes
//    32       device id, 32 bytes
//    64       firmware version, 32 bytes
//    96       version of this library, 32 bytes
//   128       manufacturer, 16 bytes
//   144  u32  0
//   148  u32  number of channels
//   152  i32  type of the device's router
bool Registration::LogIn(const iot_init_info_t& device, const DeviceIntroduction& introduction,
                         Connection& server) {
  const uint32_t session = server.key();
  const auto nonce = Insist(
      server, {.command = Command::kNonceRequest, .value = ClockSeconds(), .session = session},
      Command::kNonce, kNoNonce, [](const Answer& answer) {
        return answer.payload.size() >= kNonceSize && answer.payload[0] != 0;
      });
  if (!nonce) return false;

  // The server expects the two halves of the nonce in reverse order.
  std::vector<uint8_t> swapped(nonce->payload.begin(), nonce->payload.begin() + kNonceSize);
  std::ranges::rotate(swapped, swapped.begin() + kNonceSize / 2);
  const auto ticket = Insist(server,
                             {.command = Command::kSessionRequest,
                              .value = ClockSeconds(),
                              .session = session,
                              .payload = swapped},
                             Command::kSession, kNoSession,
                             [](const Answer& answer) { return NumberAt(answer.payload, 4) != 0; });
  if (!ticket) return false;

  std::string login(kUidSize, '\0');
  login += TextField(introduction.id, kUidSize) + TextField(TextOf(device.fwversion), 32);
  login += TextField(IOT_GetVersion(), 32) + TextField(TextOf(device.odm), 16);
  for (const int number : {0, device.max_ch, FindNatType(introduction.stunServer)}) {
    base::AppendLittle32(login, static_cast<uint32_t>(number));
  }
  const auto accepted =
      Insist(server,
             {.command = Command::kDeviceLogin,
              .value = NumberAt(ticket->payload, 4),
              .session = session,
              .payload = base::AsBytes(login)},
             Command::kDeviceLoggedIn, kServerRefusesDevice,
             [](const Answer& answer) { return NumberAt(answer.payload, 0) != 0; });
  if (!accepted) return false;
  if (!library_->options().keepsAlive) return true;
  const std::lock_guard lock(mutex_);
  keepAlive_.emplace(introduction.id, NumberAt(accepted->payload, 0), Clock::now(),
                     [this, &server, session](Packet packet) {
                       packet.session = session;
                       return sender_.Send(server, packet);
                     });
  return true;
}

void Registration::StayOnline(const std::string& id, Connection& server) {
  onEvent_(kOnline, id);
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [&] { return isInterrupted_ || !server.isOpen(); });
  lock.unlock();
  if (!isInterrupted_) onEvent_(kOffline, id);
}

// Logs the device out. Otherwise, the server would continue to send clients to this device.
void Registration::SayGoodbye(Connection& server) {
  std::unique_lock lock(mutex_);
  const uint32_t ticket = keepAlive_ ? keepAlive_->ticket() : 0;
  lock.unlock();
  sender_.Send(server, {.command = Command::kClose, .value = ticket, .session = server.key()});
  server.Leave(false);
}

std::optional<Registration::Answer> Registration::Insist(Connection& server, const Packet& request,
                                                         Command answeredBy, int failure,
                                                         const Check& isGood) {
  constexpr int kMostFailures = 6;
  for (int i = 0; i < kMostFailures && !isInterrupted_ && server.isOpen(); ++i) {
    std::optional<Answer> answer = Ask(server, request, answeredBy, kAnswerLimit);
    if (answer && isGood(*answer)) return answer;
    if (isInterrupted_) break;
    onEvent_(failure, ResultText(failure));
    if (answer) Pause(base::milliseconds(base::settings().linkRegistrationPauseMs));
  }
  return std::nullopt;
}

std::optional<Registration::Answer> Registration::Ask(Connection& server, const Packet& request,
                                                      Command answeredBy,
                                                      base::milliseconds limit) {
  std::unique_lock lock(mutex_);
  const auto question =
      questions_.insert(questions_.end(), {&server, request.session, answeredBy, {}});
  lock.unlock();
  Send(server, request);
  lock.lock();
  changed_.wait_for(lock, limit,
                    [&] { return question->answer || isInterrupted_ || !server.isOpen(); });
  const std::optional<Answer> answer = std::move(question->answer);
  questions_.erase(question);
  return answer;
}

void Registration::Send(Connection& to, const Packet& packet) {
  sender_.Send(to, packet);
  acceptor_.Wake();
}

void Registration::Pause(base::milliseconds time) {
  std::unique_lock lock(mutex_);
  changed_.wait_for(lock, time, [this] { return isInterrupted_.load(); });
}

// Determines the type of the device's router. The test takes several seconds, so it runs in the
// background, and StopRegistration() doesn't have to wait for it.
int Registration::FindNatType(const std::string& stunServer) {
  const auto isSwitchedOn = [](const char* file) { return access(file, F_OK) == 0; };
  const std::string& other = base::settings().linkTestStunHost;
  const bool asksOther = !other.empty() && (isSwitchedOn("/tmp/VURUD.nat.test.on") ||
                                            isSwitchedOn("./VURUD.nat.test.on"));
  const auto type = std::make_shared<std::promise<int>>();
  std::future<int> found = type->get_future();
  base::RunInBackground(
      [type, host = asksOther ? other : stunServer] { type->set_value(base::GetNatType(host)); });
  while (!isInterrupted_) {
    if (found.wait_for(50ms) == std::future_status::ready) return found.get();
  }
  return base::kNatUnknown;
}

// --- Packets from servers

void Registration::OnPacket(const Packet& packet, const sockaddr_in& from, Connection* on) {
  std::unique_lock lock(mutex_);
  for (Question& question : questions_) {
    if (question.to != on || question.session != packet.session ||
        question.answeredBy != packet.command) {
      continue;
    }
    question.answer = Answer{packet.code, {packet.payload.begin(), packet.payload.end()}};
    changed_.notify_all();
  }
  // Any host can connect to this device, but only the P2P server may tell the device where to send
  // something.
  const bool isFromServer = on && on == server_.get();
  if (isFromServer && packet.session == on->key()) {
    if (keepAlive_) keepAlive_->OnPacket(packet);
    if (packet.command == Command::kClose) server_->Leave(true);
  }
  lock.unlock();
  if (on && !isFromServer) return;
  if (packet.command == Command::kRelayOffer) {
    if (on) OnRelayOffer(packet, *on);
  } else {
    punches_.OnPacket(packet, from, on);
  }
}

bool Registration::Uses(const Connection& connection) {
  const std::lock_guard lock(mutex_);
  return &connection == server_.get();
}

Clock::time_point Registration::Update(Clock::time_point now) {
  const auto next = punches_.Update(now);
  const std::lock_guard lock(mutex_);
  if (!server_) return next;
  const auto nextPing = keepAlive_ ? keepAlive_->Update(now) : Clock::time_point::max();
  if (keepAlive_ && keepAlive_->isPeerLost() && server_->isOpen()) {
    keepAlive_->LogLoss();
    server_->End();
  }
  if (!server_->isOpen()) changed_.notify_all();
  return std::min(next, nextPing);
}

void Registration::OnRelayOffer(const Packet& packet, Connection& server) {
  const std::lock_guard lock(mutex_);
  if (stop_) return;
  std::vector<uint8_t> record(packet.payload.begin(), packet.payload.end());
  const bool isStarted = base::StartDetachedThread(
      "link_relay", [this, packet, record, on = server.shared_from_this()] {
        JoinRelay(packet, record, *on);
        const std::lock_guard end(mutex_);
        --relays_;
        changed_.notify_all();
      });
  if (isStarted) ++relays_;
}

// Connects to the relay that the P2P server offers, and reports the result to the server. The
// offer's payload, which is sent back with the result, is:
//
//     0  u32  session id
//     4       device id, 32 bytes
//    36  u32  kind of relay
//    40       address field of the relay
void Registration::JoinRelay(const Packet& request, const std::vector<uint8_t>& record,
                             Connection& server) {
  constexpr uint32_t kByRelay = 1;  // for other kinds, the P2P server itself relays
  if (record.size() < 40 + kAddressSize) return;
  std::shared_ptr<Connection> relay = server.shared_from_this();
  if (NumberAt(record, 36) == kByRelay) {
    const sockaddr_in address = ReadAddress(&record[40]);
    const PeerAddress peer{.ip = address.sin_addr, .tcpPort = ntohs(address.sin_port)};
    relay = acceptor_.Connect(request.session, peer, true, stop_);
  }
  int result = relay ? kOk : kRelayRefused;
  if (relay) {
    std::string login(record.begin() + 4, record.begin() + 4 + kUidSize);
    login.resize(40);
    const auto answer = Ask(*relay,
                            {.command = Command::kDeviceRelayLogin,
                             .value = ClockSeconds(),
                             .session = request.session,
                             .payload = base::AsBytes(login)},
                            Command::kDeviceRelayAnswer, kRelayLimit);
    if (!answer || answer->code != 0) result = kDeviceRelayTimeout;
  }
  linkLog(base::kLogResult, "sid:%u relay:%d", request.session, result);
  if (result != kOk && relay && relay.get() != &server) relay->End();
  Send(server, {.command = Command::kRelayTaken,
                .session = request.session,
                .code = result,
                .payload = record});
}

}  // namespace p2p_link
