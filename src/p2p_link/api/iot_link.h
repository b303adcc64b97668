// One link, as applications of the link library know it.
#pragma once

#include "p2p_link/api/iot_instance.h"
#include "p2p_link/link.h"

// Any thread may call.
struct iot_link_t final : p2p_link::LinkSink {
 public:
  iot_link_t(std::shared_ptr<iot_t> instance, void* user)
      : iot(std::move(instance)), user_(user), link_(CreateLink(*this, iot->library)) {}
  // One that a client has opened.
  iot_link_t(std::shared_ptr<iot_t> instance, std::shared_ptr<p2p_link::Link> accepted)
      : iot(std::move(instance)), user_(nullptr), link_(std::move(accepted)) {}

  // As p2p_link::Link has it, and the application hears of it. kFailed while another thread connects.
  int Connect(const std::string& uid, const std::string& host, uint16_t port,
              base::milliseconds relayLoginLimit);
  void ReportConnect();
  p2p_link::SendResult Send(std::span<uint8_t> message, bool hasPriority);
  iot_conn_info_t info() const;

  // The steps of a close, each for all links that close together.
  void BeginClose() { link_->BeginClose(); }
  void EndCallbacks() { gate_.Close(); }
  void Close() { link_->Close(); }

  const std::shared_ptr<iot_t> iot;

 private:
  // What a device sends waits until the application has heard of the link, or until it sends
  // something while it hears of it: it may wait for the answer there.
  enum class Phase { kReady, kConnecting, kTelling };

  // False when the link is in another phase: other threads may connect it, too.
  bool Go(Phase from, Phase to) { return phase_.compare_exchange_strong(from, to); }

  bool HasRoom() override { return phase_ == Phase::kReady; }
  void OnData(std::span<const uint8_t> message) override;
  void OnClose(int code) override;
  void OnError(int code) override;
  void OnBandwidth(const iot_bandwidth_stat_t& traffic) override;

  template <class Function, class... Arguments>
  void Tell(Function function, Arguments... arguments) {
    iot->gate.Pass(
        [&] { gate_.Pass([&] { p2p_link::CallBack(function, user_, this, arguments...); }); });
  }

  void* const user_;
  base::Gate gate_;  // in front of what the application hears of the link
  std::atomic<Phase> phase_ = Phase::kReady;
  const std::shared_ptr<p2p_link::Link> link_;  // ends first: until then it calls this object
};

namespace p2p_link {

// Null for a pointer that is no good (any more).
std::shared_ptr<iot_link_t> FindLink(const iot_link_t* link);

}  // namespace p2p_link
