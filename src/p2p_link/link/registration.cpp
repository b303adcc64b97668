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

constexpr auto kAnswerTimeout = 10s;
constexpr auto kRelayLoginWait = 20s;
constexpr size_t kNonceSize = 64;
constexpr size_t kUidSize = 32;

uint32_t ClockSeconds() {
  return base::clock_ms() / 1000;
}

uint32_t ReadNumberAt(std::span<const uint8_t> payload, size_t offset) {
  return payload.size() >= offset + 4 ? base::ReadLittleEndian32(&payload[offset]) : 0;
}

}  // namespace

Registration::Registration(Acceptor& acceptor, std::shared_ptr<LinkLibrary> library,
                           OnEvent onEvent)
    : acceptor_(acceptor), library_(std::move(library)), onEvent_(std::move(onEvent)) {}

void Registration::StartRegistration(const iot_init_info_t& device) {
  {
    const std::lock_guard lock(mutex_);
    deviceInfo_ = device;
    isInterrupted_ = true;
    if (!thread_.joinable())
      base::StartThread(thread_, "link_device", [this] { RunRegistrationLoop(); });
  }
  stateChanged_.notify_all();
  acceptor_.WakeThreads();
}

void Registration::StopRegistration() {
  std::thread thread;
  {
    const std::lock_guard lock(mutex_);
    stop_ = isInterrupted_ = true;
    thread.swap(thread_);
  }
  stateChanged_.notify_all();
  acceptor_.WakeThreads();
  if (thread.joinable()) thread.join();
  std::unique_lock lock(mutex_);
  stateChanged_.wait(lock, [this] { return relayThreads_ == 0; });
}

// --- The steps of a registration

void Registration::RunRegistrationLoop() {
  while (true) {
    std::unique_lock lock(mutex_);
    if (stop_) return;
    isInterrupted_ = false;
    const iot_init_info_t device = *deviceInfo_;
    lock.unlock();
    RegisterAndStayOnline(device);
  }
}

void Registration::RegisterAndStayOnline(const iot_init_info_t& device) {
  const base::milliseconds pause(base::settings().linkRegistrationRetryMs);
  const LinkOptions options = library_->options();
  const RegistrationResponse gatewayResponse = RegisterDevice(device, options, isInterrupted_);
  if (gatewayResponse.result != kOk) {
    PauseUnlessInterrupted(3 * pause);
    if (!isInterrupted_) onEvent_(gatewayResponse.result, ResultText(gatewayResponse.result));
    return;
  }
  acceptor_.SetDeviceId(gatewayResponse.id);
  const auto server =
      acceptor_.ConnectToServer(gatewayResponse.serverKey, gatewayResponse.server,
                                options.forceTcp || gatewayResponse.tcpOnly, isInterrupted_);
  if (!server) {
    PauseUnlessInterrupted(pause);
    if (!isInterrupted_)
      onEvent_(kServerUnreachableForDevice, ResultText(kServerUnreachableForDevice));
    return;
  }
  {
    const std::lock_guard lock(mutex_);
    server_ = server;
  }
  const auto start = Clock::now();
  if (LogIn(device, gatewayResponse, *server)) WaitUntilOffline(gatewayResponse.id, *server);
  if (stop_) {
    SendCloseMessage(*server);
  } else {
    server->CloseNow();
  }
  acceptor_.WakeThreads();
  {
    const std::lock_guard lock(mutex_);
    server_ = nullptr;
    keepAlive_.reset();
  }
  // Don't connect again immediately, because the server may be overloaded.
  if (Clock::now() < start + pause) PauseUnlessInterrupted(pause);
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
bool Registration::LogIn(const iot_init_info_t& device, const RegistrationResponse& gatewayResponse,
                         Connection& server) {
  const uint32_t session = server.connectionKey();
  const auto nonce = RequestValidAnswer(
      server, {.command = Command::kNonceRequest, .value = ClockSeconds(), .session = session},
      Command::kNonce, kNoNonce, [](const Answer& answer) {
        return answer.payload.size() >= kNonceSize && answer.payload[0] != 0;
      });
  if (!nonce) return false;

  // The server expects the two halves of the nonce in reverse order.
  std::vector<uint8_t> swapped(nonce->payload.begin(), nonce->payload.begin() + kNonceSize);
  std::ranges::rotate(swapped, swapped.begin() + kNonceSize / 2);
  const auto ticket = RequestValidAnswer(server,
                                         {.command = Command::kSessionRequest,
                                          .value = ClockSeconds(),
                                          .session = session,
                                          .payload = swapped},
                                         Command::kSession, kNoSession, [](const Answer& answer) {
                                           return ReadNumberAt(answer.payload, 4) != 0;
                                         });
  if (!ticket) return false;

  std::string login(kUidSize, '\0');
  login += PadTextWithZeros(gatewayResponse.id, kUidSize) +
           PadTextWithZeros(ReadTextField(device.fwversion), 32);
  login += PadTextWithZeros(IOT_GetVersion(), 32) + PadTextWithZeros(ReadTextField(device.odm), 16);
  for (const int number : {0, device.max_ch, FindNatType(gatewayResponse.stunServer)}) {
    base::AppendLittleEndian32(login, static_cast<uint32_t>(number));
  }
  const auto accepted =
      RequestValidAnswer(server,
                         {.command = Command::kDeviceLogin,
                          .value = ReadNumberAt(ticket->payload, 4),
                          .session = session,
                          .payload = base::AsBytes(login)},
                         Command::kDeviceLoggedIn, kServerRefusedDevice,
                         [](const Answer& answer) { return ReadNumberAt(answer.payload, 0) != 0; });
  if (!accepted) return false;
  if (!library_->options().usesKeepAlive) return true;
  const std::lock_guard lock(mutex_);
  keepAlive_.emplace(gatewayResponse.id, ReadNumberAt(accepted->payload, 0), Clock::now(),
                     [this, &server, session](Packet packet) {
                       packet.session = session;
                       return sender_.Send(server, packet);
                     });
  return true;
}

void Registration::WaitUntilOffline(const std::string& deviceId, Connection& server) {
  onEvent_(kOnline, deviceId);
  std::unique_lock lock(mutex_);
  stateChanged_.wait(lock, [&] { return isInterrupted_ || !server.isOpen(); });
  lock.unlock();
  if (!isInterrupted_) onEvent_(kOffline, deviceId);
}

// Logs the device out. Otherwise, the server would continue to tell clients that they can connect
// to the device.
void Registration::SendCloseMessage(Connection& server) {
  std::unique_lock lock(mutex_);
  const uint32_t ticket = keepAlive_ ? keepAlive_->ticket() : 0;
  lock.unlock();
  sender_.Send(server,
               {.command = Command::kClose, .value = ticket, .session = server.connectionKey()});
  server.CloseGracefully(false);
}

std::optional<Registration::Answer> Registration::RequestValidAnswer(Connection& server,
                                                                     const Packet& request,
                                                                     Command answerCommand,
                                                                     int failureCode,
                                                                     const AnswerCheck& isValid) {
  constexpr int kMaxFailures = 6;
  for (int i = 0; i < kMaxFailures && !isInterrupted_ && server.isOpen(); ++i) {
    std::optional<Answer> answer =
        SendRequestAndWait(server, request, answerCommand, kAnswerTimeout);
    if (answer && isValid(*answer)) return answer;
    if (isInterrupted_) break;
    onEvent_(failureCode, ResultText(failureCode));
    if (answer)
      PauseUnlessInterrupted(base::milliseconds(base::settings().linkRegistrationRetryMs));
  }
  return std::nullopt;
}

std::optional<Registration::Answer> Registration::SendRequestAndWait(Connection& server,
                                                                     const Packet& request,
                                                                     Command answerCommand,
                                                                     base::milliseconds timeout) {
  std::unique_lock lock(mutex_);
  const auto pendingRequest = pendingRequests_.insert(
      pendingRequests_.end(), {&server, request.session, answerCommand, {}});
  lock.unlock();
  SendPacket(server, request);
  lock.lock();
  stateChanged_.wait_for(
      lock, timeout, [&] { return pendingRequest->answer || isInterrupted_ || !server.isOpen(); });
  const std::optional<Answer> answer = std::move(pendingRequest->answer);
  pendingRequests_.erase(pendingRequest);
  return answer;
}

void Registration::SendPacket(Connection& to, const Packet& packet) {
  sender_.Send(to, packet);
  acceptor_.WakeThreads();
}

void Registration::PauseUnlessInterrupted(base::milliseconds duration) {
  std::unique_lock lock(mutex_);
  stateChanged_.wait_for(lock, duration, [this] { return isInterrupted_.load(); });
}

// Determines the type of the device's router. This takes several seconds, so it runs in the
// background. StopRegistration() then doesn't have to wait for it.
int Registration::FindNatType(const std::string& stunServer) {
  const auto isSwitchedOn = [](const char* file) { return access(file, F_OK) == 0; };
  const std::string& testStunServer = base::settings().linkTestStunHost;
  const bool usesTestServer = !testStunServer.empty() && (isSwitchedOn("/tmp/VURUD.nat.test.on") ||
                                                          isSwitchedOn("./VURUD.nat.test.on"));
  const auto type = std::make_shared<std::promise<int>>();
  std::future<int> found = type->get_future();
  base::RunInBackground([type, host = usesTestServer ? testStunServer : stunServer] {
    type->set_value(base::GetNatType(host));
  });
  while (!isInterrupted_) {
    if (found.wait_for(50ms) == std::future_status::ready) return found.get();
  }
  return base::kNatUnknown;
}

// --- Packets from servers

void Registration::OnPacket(const Packet& packet, const sockaddr_in& from, Connection* connection) {
  std::unique_lock lock(mutex_);
  for (PendingRequest& pendingRequest : pendingRequests_) {
    if (pendingRequest.server != connection || pendingRequest.session != packet.session ||
        pendingRequest.answerCommand != packet.command) {
      continue;
    }
    pendingRequest.answer = Answer{packet.code, {packet.payload.begin(), packet.payload.end()}};
    stateChanged_.notify_all();
  }
  // Any host can connect to this device, but only the P2P server may ask the device to send
  // something to another host.
  const bool isFromServer = connection && connection == server_.get();
  if (isFromServer && packet.session == connection->connectionKey()) {
    if (keepAlive_) keepAlive_->OnPacket(packet);
    if (packet.command == Command::kClose) server_->CloseGracefully(true);
  }
  lock.unlock();
  if (connection && !isFromServer) return;
  if (packet.command == Command::kRelayOffer) {
    if (connection) StartJoiningRelay(packet, *connection);
  } else {
    holePuncher_.OnPacket(packet, from, connection);
  }
}

bool Registration::IsServerConnection(const Connection& connection) {
  const std::lock_guard lock(mutex_);
  return &connection == server_.get();
}

Clock::time_point Registration::RunDueTasks(Clock::time_point now) {
  const auto next = holePuncher_.SendDuePunches(now);
  const std::lock_guard lock(mutex_);
  if (!server_) return next;
  const auto nextPing = keepAlive_ ? keepAlive_->SendDueMessages(now) : Clock::time_point::max();
  if (keepAlive_ && keepAlive_->isPeerLost() && server_->isOpen()) {
    keepAlive_->LogPeerLoss();
    server_->CloseNow();
  }
  if (!server_->isOpen()) stateChanged_.notify_all();
  return std::min(next, nextPing);
}

void Registration::StartJoiningRelay(const Packet& offer, Connection& server) {
  const std::lock_guard lock(mutex_);
  if (stop_) return;
  std::vector<uint8_t> record(offer.payload.begin(), offer.payload.end());
  const bool isStarted = base::StartDetachedThread(
      "link_relay", [this, offer, record, on = server.shared_from_this()] {
        JoinRelay(offer, record, *on);
        const std::lock_guard end(mutex_);
        --relayThreads_;
        stateChanged_.notify_all();
      });
  if (isStarted) ++relayThreads_;
}

// Connects to the relay that the P2P server offers, and reports the result to the server. The
// offer's payload, which is sent back with the result, is:
//
//     0  u32  session id
//     4       device id, 32 bytes
//    36  u32  kind of relay
//    40       address field of the relay
void Registration::JoinRelay(const Packet& offer, const std::vector<uint8_t>& offerPayload,
                             Connection& server) {
  constexpr uint32_t kSeparateRelay = 1;  // any other number means that the P2P server is the relay
  if (offerPayload.size() < 40 + kAddressSize) return;
  std::shared_ptr<Connection> relay = server.shared_from_this();
  if (ReadNumberAt(offerPayload, 36) == kSeparateRelay) {
    const sockaddr_in address = DecodeAddress(&offerPayload[40]);
    const PeerAddress peer{.ip = address.sin_addr, .tcpPort = ntohs(address.sin_port)};
    relay = acceptor_.ConnectToServer(offer.session, peer, true, stop_);
  }
  int result = relay ? kOk : kRelayRefused;
  if (relay) {
    std::string login(offerPayload.begin() + 4, offerPayload.begin() + 4 + kUidSize);
    login.resize(40);
    const auto answer = SendRequestAndWait(*relay,
                                           {.command = Command::kDeviceRelayLogin,
                                            .value = ClockSeconds(),
                                            .session = offer.session,
                                            .payload = base::AsBytes(login)},
                                           Command::kDeviceRelayLoginAnswer, kRelayLoginWait);
    if (!answer || answer->code != 0) result = kDeviceRelayTimeout;
  }
  linkLog(base::kLogResult, "sid:%u relay:%d", offer.session, result);
  if (result != kOk && relay && relay.get() != &server) relay->CloseNow();
  SendPacket(server, {.command = Command::kRelayAnswer,
                      .session = offer.session,
                      .code = result,
                      .payload = offerPayload});
}

}  // namespace p2p_link
