#include "p2p_link/link/keep_alive.h"

#include <algorithm>
#include <utility>

#include "base/bytes.h"
#include "p2p_link/log.h"

namespace p2p_link {
namespace {

using namespace std::chrono_literals;

constexpr auto kFirstPingDelay = 1s;
constexpr auto kPingInterval = 10s;
constexpr auto kPongInterval = 500ms;
constexpr int kMaxUnansweredPings = 6;

}  // namespace

KeepAlive::KeepAlive(std::string uid, uint32_t ticket, Time now, Send send)
    : uid_(std::move(uid)),
      send_(std::move(send)),
      ticket_(ticket),
      nextPing_(now + kFirstPingDelay) {}

bool KeepAlive::isPeerLost() const {
  return unansweredPings_ >= kMaxUnansweredPings;
}

void KeepAlive::LogPeerLoss() const {
  linkLog(base::kLogError, "pingpong lost cnt:%d rt:%d", unansweredPings_,
          isLastPingSent_ ? 0 : -1);
}

void KeepAlive::OnPacket(const Packet& packet) {
  unansweredPings_ = 0;
  if (packet.command == Command::kPing) {
    ticket_ = packet.value + 1;
    isPongDue_ = true;
  } else if (packet.command == Command::kPong && packet.payload.size() >= 4) {
    ticket_ = base::ReadLittleEndian32(packet.payload.data());
  }
}

KeepAlive::Time KeepAlive::SendDueMessages(Time now) {
  // Send at most one answer in each interval, even if the peer has sent more pings. Otherwise, a
  // peer that never reads the answers could fill the memory.
  if (isPongDue_ && now >= nextPong_) {
    isPongDue_ = false;
    nextPong_ = now + kPongInterval;
    std::string answer;
    base::AppendLittleEndian32(answer, ticket_);
    answer.resize(68);
    send_({.command = Command::kPong, .value = ticket_, .payload = base::AsBytes(answer)});
  }
  if (now >= nextPing_) {
    nextPing_ = now + kPingInterval;
    std::string payload = PadTextWithZeros(uid_, 32);
    payload.resize(96);
    isLastPingSent_ =
        send_({.command = Command::kPing, .value = ticket_, .payload = base::AsBytes(payload)});
    ++unansweredPings_;
  }
  return isPongDue_ ? std::min(nextPing_, nextPong_) : nextPing_;
}

}  // namespace p2p_link
