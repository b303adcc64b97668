#include "p2p_link/link/keep_alive.h"

#include <algorithm>
#include <utility>

#include "base/bytes.h"
#include "p2p_link/log.h"

namespace p2p_link {
namespace {

using namespace std::chrono_literals;

constexpr auto kFirstPing = 1s;
constexpr auto kInterval = 10s;
constexpr auto kPongInterval = 500ms;
constexpr int kMostUnanswered = 6;

}  // namespace

KeepAlive::KeepAlive(std::string uid, uint32_t ticket, Time now, Send send)
    : uid_(std::move(uid)), send_(std::move(send)), ticket_(ticket), next_(now + kFirstPing) {}

bool KeepAlive::isPeerLost() const {
  return unanswered_ >= kMostUnanswered;
}

void KeepAlive::LogLoss() const {
  linkLog(base::kLogError, "pingpong lost cnt:%d rt:%d", unanswered_, isSent_ ? 0 : -1);
}

void KeepAlive::OnPacket(const Packet& packet) {
  unanswered_ = 0;
  if (packet.command == Command::kPing) {
    ticket_ = packet.value + 1;
    owesPong_ = true;
  } else if (packet.command == Command::kPong && packet.payload.size() >= 4) {
    ticket_ = base::ReadLittle32(packet.payload.data());
  }
}

KeepAlive::Time KeepAlive::Update(Time now) {
  // Answer many pings at once. Otherwise, a peer that never reads the answers could fill the
  // memory.
  if (owesPong_ && now >= nextPong_) {
    owesPong_ = false;
    nextPong_ = now + kPongInterval;
    std::string answer;
    base::AppendLittle32(answer, ticket_);
    answer.resize(68);
    send_({.command = Command::kPong, .value = ticket_, .payload = base::AsBytes(answer)});
  }
  if (now >= next_) {
    next_ = now + kInterval;
    std::string payload = TextField(uid_, 32);
    payload.resize(96);
    isSent_ =
        send_({.command = Command::kPing, .value = ticket_, .payload = base::AsBytes(payload)});
    ++unanswered_;
  }
  return owesPong_ ? std::min(next_, nextPong_) : next_;
}

}  // namespace p2p_link
