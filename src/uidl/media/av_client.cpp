#include "uidl/media/av_client.h"

#include <algorithm>
#include <string_view>

#include "base/bytes.h"
#include "uidl/media/av_message.h"

namespace uidl {

namespace {

using base::Clock;
using base::milliseconds;

// Lower types belong to the link itself.
constexpr uint32_t kFirstApplicationType = 256;

// What nobody reads: about a megabyte.
constexpr size_t kMaxReceived = 1024;

milliseconds SendInterval(const Session& session) {
  const std::string_view mode = session.mode();
  return milliseconds(mode == "LAN" ? 50 : mode == "RLY" ? 400 : 100);
}

}  // namespace

AvClient::AvClient(std::shared_ptr<Session> session, uint8_t channel, std::stop_token stop)
    : session_(std::move(session)), channel_(channel), stop_(std::move(stop)) {
  session_->ChannelOn(channel_, *this);  // a channel that stays off takes no log-in
}

AvClient::~AvClient() {
  session_->ChannelOff(channel_);
}

template <class Condition>
int AvClient::SendUntil(Condition holds, const std::string& message, milliseconds interval,
                        Clock::time_point deadline) {
  std::unique_lock lock(mutex_);
  while (!holds()) {
    if (status_ != kConnected) return status_;
    if (stop_.stop_requested()) return AV_ER_CLIENT_ABORTED;
    const Clock::time_point now = Clock::now();
    if (now >= deadline) return AV_ER_TIMED_OUT;

    lock.unlock();
    const int sent = session_->Write(channel_, base::AsBytes(message));
    if (sent < 0) return sent;
    lock.lock();
    changed_.wait_until(lock, stop_, std::min(now + interval, deadline),
                        [&] { return holds() || status_ != kConnected; });
  }
  return 0;
}

int AvClient::LogIn(const std::string& account, const std::string& password,
                    Clock::time_point deadline) {
  enum { kAccepted = 0, kBadAccount = 3 };
  const size_t fieldSize = session_->HasOldDevice() ? 16 : 257;
  if (std::max(account.size(), password.size()) >= fieldSize) return AV_ER_ACCOUNT_TOO_LONG;

  // The device tells a new log-in from a repeated one by the serial number, which is never 0.
  const uint32_t serial = base::RandomNumber() + 1u;
  const int error = SendUntil([this] { return loginResult_ >= 0; },
                              LoginRequest(account, password, fieldSize, serial),
                              SendInterval(*session_), deadline);
  if (error != 0) return error;
  const std::lock_guard lock(mutex_);
  if (loginResult_ == kAccepted) return 0;
  return loginResult_ == kBadAccount ? AV_ER_BAD_ACCOUNT : AV_ER_LOGIN_REFUSED;
}

int AvClient::SendIOCtrl(uint32_t type, std::span<const uint8_t> data, Clock::time_point deadline) {
  if (data.size() > kLongestIOCtrl) return AV_ER_TOO_BIG;
  const uint32_t number = ++lastSent_;
  return SendUntil([&] { return lastAcknowledged_ == number; }, IOCtrlRequest(number, type, data),
                   SendInterval(*session_) / 2, deadline);
}

int AvClient::RecvIOCtrl(IOCtrl& message, Clock::time_point deadline) {
  std::unique_lock lock(mutex_);
  changed_.wait_until(lock, stop_, deadline,
                      [this] { return !received_.empty() || status_ != kConnected; });
  if (!received_.empty()) {
    message = std::move(received_.front());
    received_.pop_front();
    return 0;
  }
  if (status_ != kConnected) return status_;
  return stop_.stop_requested() ? AV_ER_CLIENT_ABORTED : AV_ER_TIMED_OUT;
}

void AvClient::OnMessage(std::span<const uint8_t> datagram) {
  const auto message = ReadAvMessage(datagram);
  if (!message) return;
  switch (message->type) {
    case AV_PKT_LOGIN_RESP:
    case AV_PKT_LOGIN_RESP2: {
      if (message->payload.empty()) return;
      const std::lock_guard lock(mutex_);
      loginResult_ = message->payload[0];
      break;
    }
    case AV_PKT_IOCTRL:
      OnIOCtrl(message->number, message->payload);
      // Also for one that came before: its answer may have been lost.
      session_->Write(channel_, base::AsBytes(IOCtrlAnswer(datagram)));
      break;
    case AV_PKT_IOCTRL_ACK: {
      const std::lock_guard lock(mutex_);
      lastAcknowledged_ = message->number;
      break;
    }
  }
  changed_.notify_all();
}

// A device sends its next message when it knows that this one has arrived.
void AvClient::OnIOCtrl(uint32_t number, std::span<const uint8_t> payload) {
  const std::lock_guard lock(mutex_);
  if (number <= lastReceived_ || payload.size() < sizeof(uint32_t)) return;
  lastReceived_ = number;
  const uint32_t type = base::ReadLittle32(payload.data());
  if (type < kFirstApplicationType || received_.size() == kMaxReceived) return;
  const auto data = payload.subspan(sizeof(type));
  received_.push_back({type, {data.begin(), data.end()}});
}

void AvClient::OnEnd(SessionStatus status) {
  {
    const std::lock_guard lock(mutex_);
    status_ = status;
  }
  changed_.notify_all();
}

}  // namespace uidl
