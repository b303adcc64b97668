#include "uidl/tcp_relay.h"

#include <poll.h>

#include <algorithm>
#include <utility>

#include "base/settings.h"

namespace uidl {
namespace {

using std::chrono::seconds;

constexpr seconds kConnectLimit{5};
constexpr seconds kAnswerLimit{60};

}  // namespace

TcpRelay::TcpRelay(std::shared_ptr<Kit> kit, std::shared_ptr<const Masters> masters,
                   std::string uid, const RandomId& id)
    : kit_(std::move(kit)), masters_(std::move(masters)), uid_(std::move(uid)), id_(id) {
  thread_ = std::thread(&TcpRelay::Run, this);
}

TcpRelay::~TcpRelay() {
  Stop();
  thread_.join();
}

void TcpRelay::Stop() {
  stop_ = true;
  isDecided_ = true;
  const std::lock_guard lock(mutex_);
  socket_.Shutdown();
}

// Never waits: what doesn't fit into the connection is lost, as datagrams are.
bool TcpRelay::Send(const Message& message, const sockaddr_in&) {
  const std::string bytes = message.Scrambled();
  const std::lock_guard lock(mutex_);
  pollfd room{socket_.fd(), POLLOUT, 0};
  if (poll(&room, 1, 0) != 1) return false;
  if (base::SendAll(socket_.fd(), bytes.data(), bytes.size(), seconds(0))) return true;
  socket_.Shutdown();  // the relay may have got a part
  return false;
}

void TcpRelay::Run() {
  base::NameThread("uidl_tcp");
  if (!FindServers() || !ConnectToAny(servers_) || !AskForSession()) return;
  while (auto message = ReadMessage()) kit_->Post(std::move(*message), {this, server_});
}

// Masters and servers listen on the same port. Which one a network lets through has to be tried;
// each master is asked on one.
bool TcpRelay::FindServers() {
  const std::vector<uint16_t>& ports = base::settings().uidlTcpPorts;
  std::vector<sockaddr_in> masters = masters_->addresses;
  masters.resize(std::min(masters.size(), ports.size()));
  for (size_t i = 0; i < masters.size(); ++i) masters[i].sin_port = htons(ports[i]);
  if (!ConnectToAny(masters)) return false;
  const auto answer = Ask(MakeDeviceQuery(uid_), MSG_QUERY_DEVICE5_R, seconds(1));
  if (!answer) return false;
  servers_ = ReadServerList(*answer);
  for (sockaddr_in& server : servers_) server.sin_port = server_.sin_port;
  return true;
}

bool TcpRelay::AskForSession() {
  constexpr seconds kPeriod{2};
  if (!Ask(MakeQuestion(MSG_PRECHECK, uid_), MSG_PRECHECK_R, seconds(1))) return false;
  const auto end = Clock::now() + kAnswerLimit;
  for (;;) {
    const auto answer = Ask(MakeRelayRequest(uid_, id_), MSG_RLY_REQUEST_R2, kPeriod);
    if (!answer || Clock::now() > end) return false;
    if (ReadRelayResult(*answer) == 0) break;
  }
  constexpr uint32_t kNoDatagrams = 10;  // in place of a kind of router
  auto start = Ask(MakeRelayStart(uid_, id_, kNoDatagrams, true), MSG_RLY_SESSION_START, kPeriod);
  if (!start) return false;
  kit_->Post(std::move(*start), {this, server_});
  return true;
}

bool TcpRelay::ConnectToAny(const std::vector<sockaddr_in>& addresses) {
  isDecided_ = false;
  if (stop_) return false;
  {
    const std::lock_guard lock(mutex_);
    socket_.Close();
  }
  std::vector<std::jthread> attempts;
  for (const sockaddr_in& address : addresses) {
    attempts.emplace_back([this, address] {
      base::Socket socket = base::ConnectTcp(address, kConnectLimit, &isDecided_);
      const std::lock_guard lock(mutex_);
      if (!socket || isDecided_.exchange(true)) return;
      socket_ = std::move(socket);
      server_ = address;
    });
  }
  attempts.clear();
  return bool(socket_) && !stop_;
}

std::optional<Message> TcpRelay::Ask(const Message& question, Command answer, milliseconds period) {
  const auto end = Clock::now() + kAnswerLimit;
  while (!stop_ && Clock::now() < end) {
    if (!Send(question, server_)) break;
    const auto next = Clock::now() + period;
    while (base::WaitReadable(socket_.fd(), std::chrono::ceil<milliseconds>(next - Clock::now()))) {
      auto message = ReadMessage();
      if (!message || message->command() == answer) return message;
    }
  }
  return std::nullopt;
}

// Nothing once the connection has ended.
std::optional<Message> TcpRelay::ReadMessage() {
  const auto receive = [&](std::string& bytes, size_t size) {
    const size_t begin = bytes.size();
    bytes.resize(size);
    const std::span all(reinterpret_cast<uint8_t*>(bytes.data()), size);
    return base::ReceiveAll(socket_.fd(), all.subspan(begin));
  };
  std::string bytes;
  if (!receive(bytes, kHeadSize)) return std::nullopt;
  const auto size = Message::ReadSize(bytes);
  if (!size || !receive(bytes, *size)) return std::nullopt;
  return Message::Read(std::move(bytes));
}

}  // namespace uidl
