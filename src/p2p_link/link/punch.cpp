#include "p2p_link/link/punch.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "base/bytes.h"
#include "p2p_link/link/results.h"
#include "p2p_link/link/route.h"
#include "p2p_link/log.h"

namespace p2p_link {
namespace {

using base::Clock;
using namespace std::chrono_literals;

constexpr auto kLimit = 3s;
constexpr auto kPunchInterval = 500ms;
constexpr int kNothingHeard = -1;

// Client and device exchange their addresses through the P2P server. The payload of these messages
// is:
//
//     0       device id, 32 bytes
//    32  i32  type of the sender's router, always 0
//    36  u32  key of the client's connection to the P2P server
//    40  u32  number that identifies the punch messages
//    44       address fields: the sender's local address, its second address, its public address
//             (not in the client's request), and the address of the echo server
constexpr size_t kAddresses = 44;

std::string MakeRequest(const std::string& uid, const Introduction& introduction,
                        const sockaddr_in& local) {
  std::string request = TextField(uid, 32);
  base::AppendLittle32(request, 0);
  base::AppendLittle32(request, introduction.serverKey);
  base::AppendLittle32(request, introduction.deviceKey);
  return request + AddressField(local) + AddressField({}) + AddressField(introduction.echo);
}

// Reads the addresses to which punch messages must be sent. For the public address, several ports
// are tried, because routers often use the next port for each new peer.
std::vector<sockaddr_in> ReadTargets(std::span<const uint8_t> payload) {
  constexpr int kPortsTried = 10;
  if (payload.size() < kAddresses + 3 * kAddressSize) return {};
  std::vector<sockaddr_in> targets;
  for (int i = 0; i < 3; ++i) {
    sockaddr_in address = ReadAddress(&payload[kAddresses + i * kAddressSize]);
    const int port = ntohs(address.sin_port);
    if (address.sin_addr.s_addr == 0 || port == 0) continue;
    const int last = i == 2 ? std::min(port + kPortsTried - 1, 65535) : port;
    for (int each = port; each <= last; ++each) {
      address.sin_port = htons(static_cast<uint16_t>(each));
      targets.push_back(address);
    }
  }
  return targets;
}

void LogPunch(const Packet& punch, const sockaddr_in& from) {
  linkLog(base::kLogResult, "sid:%d punch_ecode:%d random:%u raddr[%08x:%u]", punch.session,
          punch.code, base::ReadLittle32(punch.payload.data()), ntohl(from.sin_addr.s_addr),
          ntohs(from.sin_port));
}

}  // namespace

PunchedWay Punch(PacketChannel& channel, const std::string& uid, const Introduction& introduction) {
  std::string number;
  base::AppendLittle32(number, introduction.deviceKey);
  const auto punch = [&](const sockaddr_in& to, int code) {
    channel.SendBare({.command = Command::kHolePunch,
                      .value = base::clock_ms() / 1000,
                      .code = code,
                      .payload = base::AsBytes(number)},
                     to);
  };

  const sockaddr_in local = channel.LocalAddress(introduction.server.udp());
  channel.Request(Command::kHoleRequest, MakeRequest(uid, introduction, local));

  PunchedWay way{.result = kHoleFailed};
  std::optional<int> answer;  // the status that the P2P server has sent
  bool hasHeard = false;
  std::vector<sockaddr_in> targets;
  const auto readReady = [&](const Packet& packet) {
    targets = ReadTargets(packet.payload);
    if (packet.payload.size() >= kAddresses + 2 * kAddressSize) {
      way.otherDevice = ReadAddress(&packet.payload[kAddresses + kAddressSize]);
    }
    answer = packet.code;
    if (packet.code == kServerSaysOffline) way.result = kDeviceOffline;
  };
  const auto onPacket = [&](const Packet& packet, const sockaddr_in& from) {
    if (packet.command == Command::kHoleReady && !packet.isBare) {
      readReady(packet);
      return true;
    }
    if (packet.command != Command::kHolePunch ||
        !std::ranges::equal(packet.payload, base::AsBytes(number))) {
      return false;
    }
    LogPunch(packet, from);
    hasHeard = true;
    if (packet.code == 0) {  // the device has also received a punch message
      way.result = kOk;
      way.device = from;
      return true;
    }
    punch(from, 0);
    return false;
  };
  const auto start = Clock::now();
  const auto deadline = start + kLimit;
  const auto left = [&](auto most) {
    return std::min<base::milliseconds>(
        most, std::chrono::ceil<base::milliseconds>(deadline - Clock::now()));
  };
  channel.Await(kLimit, onPacket);
  while (way.result != kOk && answer == 0 && !targets.empty() && !channel.stop() &&
         channel.isConnected() && left(kPunchInterval).count() > 0) {
    for (const sockaddr_in& target : targets) punch(target, hasHeard ? 0 : kNothingHeard);
    channel.Await(left(kPunchInterval), onPacket);
  }
  linkLog(base::kLogResult, "sid:%d req:%s punch:%s ecode:%d time:%d", introduction.session,
          answer ? "ok" : "timeout", way.result == kOk ? "ok" : "timeout", answer.value_or(0),
          static_cast<int>(Since(start).count()));
  return way;
}

// --- Hole punching on the device

void PunchAnswers::OnPacket(const Packet& packet, const sockaddr_in& from, Connection* on) {
  constexpr int kMostAnswers = 5;
  if (packet.command == Command::kHoleAsked && on) return Accept(packet, from, *on);
  const auto found = clients_.find(packet.session);
  if (found == clients_.end()) return;
  Client& client = found->second;
  if (packet.command == Command::kHoleStart && on) {
    client.next = Clock::now();
    client.end = client.next + kLimit;
  } else if (packet.command == Command::kHolePunch && packet.payload.size() >= 4 &&
             base::ReadLittle32(packet.payload.data()) == client.number) {
    LogPunch(packet, from);
    client.isHeard = true;
    if (++client.answers <= kMostAnswers) Punch(packet.session, client, from);
  }
}

void PunchAnswers::Accept(const Packet& request, const sockaddr_in& from, Connection& server) {
  constexpr size_t kMostClients = 100;
  constexpr size_t kEcho = kAddresses + 3 * kAddressSize;
  const auto payload = request.payload;
  if (payload.size() < kEcho + kAddressSize) return;
  if (clients_.size() >= kMostClients) {
    static std::atomic<uint32_t> lastLine = 0;
    if (base::IsFirstOfSecond(lastLine))
      linkLog(base::kLogError, "no room for more clients' punches");
    return;
  }
  clients_[request.session] = {.number = base::ReadLittle32(&payload[40]),
                               .targets = ReadTargets(payload),
                               .end = Clock::now() + 2 * kLimit};

  const std::string local = AddressField(acceptor_.LocalAddress(from));
  std::string answer(payload.begin(), payload.begin() + kAddresses);
  answer.replace(32, 4, std::string(4, '\0'));
  answer += local + AddressField({}) + local;
  answer.append(payload.begin() + kEcho, payload.begin() + kEcho + kAddressSize);
  PacketSender().Send(server, {.command = Command::kHoleAccepted,
                               .value = request.value,
                               .session = request.session,
                               .payload = base::AsBytes(answer)});
}

void PunchAnswers::Punch(uint32_t session, const Client& client, const sockaddr_in& to) {
  std::string number;
  base::AppendLittle32(number, client.number);
  acceptor_.SendDatagram(MakePacket({.command = Command::kHolePunch,
                                     .value = base::clock_ms() / 1000,
                                     .session = session,
                                     .code = client.isHeard ? 0 : kNothingHeard,
                                     .isBare = true,
                                     .payload = base::AsBytes(number)}),
                         to);
}

Clock::time_point PunchAnswers::Update(Clock::time_point now) {
  std::erase_if(clients_, [&](const auto& entry) { return entry.second.end <= now; });
  Clock::time_point next = Clock::time_point::max();
  for (auto& [session, client] : clients_) {
    if (client.next <= now) {
      for (const sockaddr_in& target : client.targets) Punch(session, client, target);
      client.next = now + kPunchInterval;
    }
    next = std::min({next, client.next, client.end});
  }
  return next;
}

}  // namespace p2p_link
