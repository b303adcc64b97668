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

constexpr auto kPunchTimeout = 3s;
constexpr auto kPunchInterval = 500ms;
constexpr int kNoPunchReceived = -1;

// The client and the device send each other their addresses through the P2P server. The payload of
// these messages is:
//
//     0       device id, 32 bytes
//    32  i32  type of the sender's router, always 0
//    36  u32  key of the client's connection to the P2P server
//    40  u32  number that both sides then send in their punch messages
//    44       address fields: the sender's local address, its second address, its public address
//             (not in the client's request), and the address of the echo server
//
// This library doesn't know its public address. It leaves the second address empty, and a device
// sends its local address as the public one. The P2P server passes on the address from which the
// message has arrived instead.
constexpr size_t kAddressesOffset = 44;

std::string MakeHoleRequest(const std::string& uid, const GatewayResponse& gatewayResponse,
                            const sockaddr_in& local) {
  std::string request = PadTextWithZeros(uid, 32);
  base::AppendLittleEndian32(request, 0);
  base::AppendLittleEndian32(request, gatewayResponse.serverKey);
  base::AppendLittleEndian32(request, gatewayResponse.deviceKey);
  return request + EncodeAddress(local) + EncodeAddress({}) +
         EncodeAddress(gatewayResponse.echoServer);
}

// Reads the peer's addresses, to which punch messages must be sent. Also adds the next few ports of
// its public address, because routers often use a new port for each destination. Leaves out this
// side's own address. Otherwise, this side would receive its own punch message and try to connect
// to itself.
std::vector<sockaddr_in> ReadPunchTargets(std::span<const uint8_t> payload,
                                          const sockaddr_in& own) {
  constexpr int kPortsTried = 10;
  if (payload.size() < kAddressesOffset + 3 * kAddressSize) return {};
  std::vector<sockaddr_in> targets;
  for (int i = 0; i < 3; ++i) {
    sockaddr_in address = DecodeAddress(&payload[kAddressesOffset + i * kAddressSize]);
    const int port = ntohs(address.sin_port);
    if (address.sin_addr.s_addr == 0 || port == 0) continue;
    const int last = i == 2 ? std::min(port + kPortsTried - 1, 65535) : port;
    for (int each = port; each <= last; ++each) {
      address.sin_port = htons(static_cast<uint16_t>(each));
      if (!base::IsSameAddress(address, own)) targets.push_back(address);
    }
  }
  return targets;
}

void LogReceivedPunch(const Packet& punch, const sockaddr_in& from) {
  linkLog(base::kLogResult, "sid:%d punch_ecode:%d random:%u raddr[%08x:%u]", punch.session,
          punch.code, base::ReadLittleEndian32(punch.payload.data()), ntohl(from.sin_addr.s_addr),
          ntohs(from.sin_port));
}

}  // namespace

PunchResult PunchHole(PacketChannel& channel, const std::string& uid,
                      const GatewayResponse& gatewayResponse) {
  std::string number;
  base::AppendLittleEndian32(number, gatewayResponse.deviceKey);
  const auto sendPunch = [&](const sockaddr_in& to, int code) {
    channel.SendConnectionlessPacket({.command = Command::kHolePunch,
                                      .value = base::clock_ms() / 1000,
                                      .code = code,
                                      .payload = base::AsBytes(number)},
                                     to);
  };

  const sockaddr_in local = channel.LocalAddressFor(gatewayResponse.server.udpAddress());
  channel.SendRequestToServer(Command::kHoleRequest, MakeHoleRequest(uid, gatewayResponse, local));

  PunchResult punchResult{.result = kHolePunchingFailed};
  std::optional<int> answer;  // the status in the P2P server's answer
  bool hasReceivedPunch = false;
  std::vector<sockaddr_in> targets;
  const auto readReady = [&](const Packet& packet) {
    targets = ReadPunchTargets(packet.payload, local);
    if (packet.payload.size() >= kAddressesOffset + 2 * kAddressSize) {
      punchResult.secondDeviceAddress =
          DecodeAddress(&packet.payload[kAddressesOffset + kAddressSize]);
    }
    answer = packet.code;
    if (packet.code == kServerReportsOffline) punchResult.result = kDeviceOffline;
  };
  const auto onPacket = [&](const Packet& packet, const sockaddr_in& from) {
    if (packet.command == Command::kHoleReady && !packet.isConnectionless) {
      readReady(packet);
      return true;
    }
    if (packet.command != Command::kHolePunch ||
        !std::ranges::equal(packet.payload, base::AsBytes(number))) {
      return false;
    }
    LogReceivedPunch(packet, from);
    hasReceivedPunch = true;
    if (packet.code == 0) {  // the device has also received a punch message from this side
      punchResult.result = kOk;
      punchResult.deviceAddress = from;
      return true;
    }
    sendPunch(from, 0);
    return false;
  };
  const auto start = Clock::now();
  const auto deadline = start + kPunchTimeout;
  const auto left = [&](auto most) {
    return std::min<base::milliseconds>(
        most, std::chrono::ceil<base::milliseconds>(deadline - Clock::now()));
  };
  channel.WaitForAnswer(kPunchTimeout, onPacket);
  while (punchResult.result != kOk && answer == 0 && !targets.empty() && !channel.stopFlag() &&
         channel.isConnected() && left(kPunchInterval).count() > 0) {
    for (const sockaddr_in& target : targets)
      sendPunch(target, hasReceivedPunch ? 0 : kNoPunchReceived);
    channel.WaitForAnswer(left(kPunchInterval), onPacket);
  }
  linkLog(base::kLogResult, "sid:%d req:%s punch:%s ecode:%d time:%d", gatewayResponse.session,
          answer ? "ok" : "timeout", punchResult.result == kOk ? "ok" : "timeout",
          answer.value_or(0), static_cast<int>(TimeSince(start).count()));
  return punchResult;
}

// --- Hole punching on the device

void DeviceHolePuncher::OnPacket(const Packet& packet, const sockaddr_in& from,
                                 Connection* connection) {
  constexpr int kMostAnswers = 5;
  if (packet.command == Command::kHoleOffer && connection)
    return PrepareHolePunching(packet, from, *connection);
  const auto found = clients_.find(packet.session);
  if (found == clients_.end()) return;
  Client& client = found->second;
  if (packet.command == Command::kHoleStart && connection) {
    client.nextPunchTime = Clock::now();
    client.deadline = client.nextPunchTime + kPunchTimeout;
  } else if (packet.command == Command::kHolePunch && packet.payload.size() >= 4 &&
             base::ReadLittleEndian32(packet.payload.data()) == client.punchNumber) {
    LogReceivedPunch(packet, from);
    client.hasReceivedPunch = true;
    if (++client.answerCount <= kMostAnswers) SendPunchMessage(packet.session, client, from);
  }
}

void DeviceHolePuncher::PrepareHolePunching(const Packet& request, const sockaddr_in& from,
                                            Connection& server) {
  constexpr size_t kMostClients = 100;
  constexpr size_t kEchoServerOffset = kAddressesOffset + 3 * kAddressSize;
  const auto payload = request.payload;
  if (payload.size() < kEchoServerOffset + kAddressSize) return;
  if (clients_.size() >= kMostClients) {
    static std::atomic<uint32_t> lastLoggedSecond = 0;
    if (base::IsFirstLogThisSecond(lastLoggedSecond))
      linkLog(base::kLogError, "no room for more clients' punches");
    return;
  }
  const sockaddr_in own = acceptor_.LocalAddressFor(from);
  clients_[request.session] = {.punchNumber = base::ReadLittleEndian32(&payload[40]),
                               .targets = ReadPunchTargets(payload, own),
                               .deadline = Clock::now() + 2 * kPunchTimeout};

  const std::string local = EncodeAddress(own);
  std::string answer(payload.begin(), payload.begin() + kAddressesOffset);
  answer.replace(32, 4, std::string(4, '\0'));
  answer += local + EncodeAddress({}) + local;
  answer.append(payload.begin() + kEchoServerOffset,
                payload.begin() + kEchoServerOffset + kAddressSize);
  PacketSender().Send(server, {.command = Command::kHoleAccepted,
                               .value = request.value,
                               .session = request.session,
                               .payload = base::AsBytes(answer)});
}

void DeviceHolePuncher::SendPunchMessage(uint32_t session, const Client& client,
                                         const sockaddr_in& to) {
  std::string number;
  base::AppendLittleEndian32(number, client.punchNumber);
  acceptor_.SendDatagram(EncodePacket({.command = Command::kHolePunch,
                                       .value = base::clock_ms() / 1000,
                                       .session = session,
                                       .code = client.hasReceivedPunch ? 0 : kNoPunchReceived,
                                       .isConnectionless = true,
                                       .payload = base::AsBytes(number)}),
                         to);
}

Clock::time_point DeviceHolePuncher::SendDuePunches(Clock::time_point now) {
  std::erase_if(clients_, [&](const auto& entry) { return entry.second.deadline <= now; });
  Clock::time_point next = Clock::time_point::max();
  for (auto& [session, client] : clients_) {
    if (client.nextPunchTime <= now) {
      for (const sockaddr_in& target : client.targets) SendPunchMessage(session, client, target);
      client.nextPunchTime = now + kPunchInterval;
    }
    next = std::min({next, client.nextPunchTime, client.deadline});
  }
  return next;
}

}  // namespace p2p_link
