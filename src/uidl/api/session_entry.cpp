#include "uidl/api/session_entry.h"

#include <utility>

namespace uidl {
namespace {

// Passes the messages that arrive on one channel of a session to the application's callbacks.
class CallbackSink final : public ChannelSink {
 public:
  CallbackSink(int session, uint8_t channel, UIDL_ReceiveCb receive, UIDL_IdleCb idle)
      : session_(session), channel_(channel), receive_(receive), idle_(idle) {}

  void OnMessage(std::span<const uint8_t> message) override {
    receive_(session_, channel_, reinterpret_cast<const char*>(message.data()),
             static_cast<int>(message.size()), 0);
  }
  void OnSessionEnd(SessionStatus status) override {
    receive_(session_, channel_, nullptr, 0, status);
  }
  void OnIdle() override {
    if (idle_) idle_(session_, channel_);
  }

 private:
  const int session_;
  const uint8_t channel_;
  const UIDL_ReceiveCb receive_;
  const UIDL_IdleCb idle_;
};

std::atomic<SessionEntry::RouteCallback> routeCallback = nullptr;

}  // namespace

void SessionEntry::SetRouteCallback(RouteCallback callback) {
  RouteCallback none = nullptr;
  routeCallback.compare_exchange_strong(none, callback);
}

void SessionEntry::ReportRouteChanges() {
  const std::shared_ptr<Link> link = this->link();
  if (!link) return;
  link->SetRouteCallback([number = number_](RouteKind route) {
    if (const RouteCallback callback = routeCallback)
      callback(number, static_cast<int>(route), 0, nullptr);
  });
}

bool SessionEntry::StartConnecting(const std::shared_ptr<Endpoint>& endpoint,
                                   const ConnectAttempt::Options& options,
                                   ConnectAttempt::ResultCallback onResult) {
  {
    const std::lock_guard lock(mutex_);
    if (link_ || !slot_) return false;
    connectAttempt_ = ConnectAttempt::Start(endpoint, options, std::exchange(slot_, nullptr),
                                            std::move(onResult));
    link_ = connectAttempt_->link();
    if (isConnectStopped_) connectAttempt_->Stop();
    for (uint8_t channel = 0; channel < callbacks_.size(); ++channel) SetLinkSink(channel);
  }
  if (!options.onlyChecksPresence) ReportRouteChanges();
  return true;
}

std::shared_ptr<ConnectAttempt> SessionEntry::connectAttempt() const {
  const std::lock_guard lock(mutex_);
  return connectAttempt_;
}

void SessionEntry::StopConnecting() {
  const std::lock_guard lock(mutex_);
  isConnectStopped_ = true;
  if (connectAttempt_) connectAttempt_->Stop();
}

std::shared_ptr<Link> SessionEntry::link() const {
  const std::lock_guard lock(mutex_);
  return link_;
}

bool SessionEntry::CloseSessionIfOpen(int reason) {
  std::shared_ptr<ConnectAttempt> connectAttempt;
  std::shared_ptr<Link> link;
  std::array<Callbacks, Link::kChannelCount> callbacks;
  {
    const std::lock_guard lock(mutex_);
    if (std::exchange(isClosed_, true)) return false;
    connectAttempt.swap(connectAttempt_);
    link.swap(link_);
    callbacks.swap(callbacks_);
    slot_.reset();
  }
  if (connectAttempt) {
    connectAttempt->Close();
  } else if (link) {
    link->Close();
  }
  for (uint8_t channel = 0; channel < callbacks.size(); ++channel) {
    if (callbacks[channel].close) callbacks[channel].close(number_, channel, reason);
  }
  return true;
}

int SessionEntry::TurnOffChannel(uint8_t channel) {
  const std::shared_ptr<Link> link = this->link();
  if (!link) return UIDL_ER_INVALID_SESSION;
  if (channel == 0) return 0;  // channel 0 is always on
  {
    const std::lock_guard lock(mutex_);
    callbacks_[channel].receive = nullptr;
    callbacks_[channel].idle = nullptr;
  }
  link->TurnOffChannel(channel);
  return 0;
}

void SessionEntry::SetReceiveCallback(uint8_t channel, UIDL_ReceiveCb callback) {
  const std::lock_guard lock(mutex_);
  callbacks_[channel].receive = callback;
  SetLinkSink(channel);
}

void SessionEntry::SetIdleCallback(uint8_t channel, UIDL_IdleCb callback) {
  const std::lock_guard lock(mutex_);
  callbacks_[channel].idle = callback;
  SetLinkSink(channel);
}

void SessionEntry::SetCloseCallback(uint8_t channel, UIDL_CloseCb callback) {
  const std::lock_guard lock(mutex_);
  callbacks_[channel].close = callback;
}

void SessionEntry::SetLinkSink(uint8_t channel) {
  const auto& [receive, idle, close] = callbacks_[channel];
  if (!link_) return;
  link_->SetSink(
      channel, receive ? std::make_shared<CallbackSink>(number_, channel, receive, idle) : nullptr,
      receive && idle);
}

}  // namespace uidl
