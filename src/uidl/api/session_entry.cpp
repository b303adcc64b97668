#include "uidl/api/session_entry.h"

#include <utility>

namespace uidl {
namespace {

// Passes what a session receives on a channel to the application's callbacks.
class CallbackSink final : public ChannelSink {
 public:
  CallbackSink(int session, uint8_t channel, UIDL_ReceiveCb receive, UIDL_IdleCb idle)
      : session_(session), channel_(channel), receive_(receive), idle_(idle) {}

  void OnMessage(std::span<const uint8_t> message) override {
    receive_(session_, channel_, reinterpret_cast<const char*>(message.data()),
             static_cast<int>(message.size()), 0);
  }
  void OnEnd(SessionStatus status) override { receive_(session_, channel_, nullptr, 0, status); }
  void OnIdle() override {
    if (idle_) idle_(session_, channel_);
  }

 private:
  const int session_;
  const uint8_t channel_;
  const UIDL_ReceiveCb receive_;
  const UIDL_IdleCb idle_;
};

std::atomic<SessionEntry::OnRoad> theOnRoad = nullptr;

}  // namespace

void SessionEntry::SetOnRoad(OnRoad onRoad) {
  OnRoad none = nullptr;
  theOnRoad.compare_exchange_strong(none, onRoad);
}

void SessionEntry::TellOfRoads() {
  const std::shared_ptr<Link> link = this->link();
  if (!link) return;
  link->SetOnRoad([number = number_](Road road) {
    if (const OnRoad onRoad = theOnRoad) onRoad(number, static_cast<int>(road), 0, nullptr);
  });
}

bool SessionEntry::Connect(const std::shared_ptr<Kit>& kit, const Connecting::Options& options,
                           Connecting::Done done) {
  {
    const std::lock_guard lock(mutex_);
    if (link_ || !slot_) return false;
    connecting_ = Connecting::Start(kit, options, std::exchange(slot_, nullptr), std::move(done));
    link_ = connecting_->link();
    if (isStopped_) connecting_->Stop();
    for (uint8_t channel = 0; channel < callbacks_.size(); ++channel) Apply(channel);
  }
  if (!options.onlyLooks) TellOfRoads();
  return true;
}

std::shared_ptr<Connecting> SessionEntry::connecting() const {
  const std::lock_guard lock(mutex_);
  return connecting_;
}

void SessionEntry::StopConnecting() {
  const std::lock_guard lock(mutex_);
  isStopped_ = true;
  if (connecting_) connecting_->Stop();
}

std::shared_ptr<Link> SessionEntry::link() const {
  const std::lock_guard lock(mutex_);
  return link_;
}

bool SessionEntry::Close(int reason) {
  std::shared_ptr<Connecting> connecting;
  std::shared_ptr<Link> link;
  std::array<Callbacks, Link::kChannels> callbacks;
  {
    const std::lock_guard lock(mutex_);
    if (std::exchange(isClosed_, true)) return false;
    connecting.swap(connecting_);
    link.swap(link_);
    callbacks.swap(callbacks_);
    slot_.reset();
  }
  if (connecting) {
    connecting->End();
  } else if (link) {
    link->Close();
  }
  for (uint8_t channel = 0; channel < callbacks.size(); ++channel) {
    if (callbacks[channel].close) callbacks[channel].close(number_, channel, reason);
  }
  return true;
}

int SessionEntry::TurnOff(uint8_t channel) {
  const std::shared_ptr<Link> link = this->link();
  if (!link) return UIDL_ER_INVALID_SESSION;
  if (channel == 0) return 0;  // channel 0 is always on
  {
    const std::lock_guard lock(mutex_);
    callbacks_[channel].receive = nullptr;
    callbacks_[channel].idle = nullptr;
  }
  link->ChannelOff(channel);
  return 0;
}

void SessionEntry::SetReceive(uint8_t channel, UIDL_ReceiveCb callback) {
  const std::lock_guard lock(mutex_);
  callbacks_[channel].receive = callback;
  Apply(channel);
}

void SessionEntry::SetIdle(uint8_t channel, UIDL_IdleCb callback) {
  const std::lock_guard lock(mutex_);
  callbacks_[channel].idle = callback;
  Apply(channel);
}

void SessionEntry::SetClose(uint8_t channel, UIDL_CloseCb callback) {
  const std::lock_guard lock(mutex_);
  callbacks_[channel].close = callback;
}

void SessionEntry::Apply(uint8_t channel) {
  const auto& [receive, idle, close] = callbacks_[channel];
  if (!link_) return;
  link_->SetSink(
      channel, receive ? std::make_shared<CallbackSink>(number_, channel, receive, idle) : nullptr,
      receive && idle);
}

}  // namespace uidl
