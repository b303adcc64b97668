// A link that an application uses. It is either a client's link, which IOT_LINK_Create has created,
// or a link that a client has opened to the application's device.
#pragma once

#include "p2p_link/api/iot_instance.h"
#include "p2p_link/link.h"

// Passes the events of a link to the application's callbacks. All functions can be called from any
// thread.
struct iot_link_t final : p2p_link::LinkSink {
 public:
  iot_link_t(std::shared_ptr<iot_t> instance, void* user)
      : iot(std::move(instance)), user_(user), link_(CreateClientLink(*this, iot->library)) {}
  // Creates the device's end of a link that a client has opened.
  iot_link_t(std::shared_ptr<iot_t> instance, std::shared_ptr<p2p_link::Link> accepted)
      : iot(std::move(instance)), user_(nullptr), link_(std::move(accepted)) {}

  // Connects the link to a device, and then calls on_connect. Returns 0 or a negative code. Returns
  // kFailed if another thread is connecting the link.
  int Connect(const std::string& uid, const std::string& host, uint16_t port,
              base::milliseconds relayLoginTimeout);
  void CallOnConnect();
  p2p_link::SendResult Send(std::span<uint8_t> message, bool hasPriority);
  iot_conn_info_t connectionInfo() const;

  // To close a link, call these three functions in this order. To close several links, call each
  // function for all links before calling the next function.
  void BeginClose() { link_->BeginClose(); }
  void StopCallbacks() { callbackGate_.CloseAndWaitForCallbacks(); }
  void Close() { link_->Close(); }

  const std::shared_ptr<iot_t> iot;

 private:
  // While on_connect is running (kReporting), received data has to wait. Sending a message ends
  // this phase, because on_connect may then wait for the answer.
  enum class Phase { kReady, kConnecting, kReporting };

  // Changes the phase from "from" to "to". Returns false if the current phase isn't "from".
  bool TryChangePhase(Phase from, Phase to) { return phase_.compare_exchange_strong(from, to); }

  bool CanAcceptData() override { return phase_ == Phase::kReady; }
  void OnData(std::span<const uint8_t> message) override;
  void OnClose(int code) override;
  void OnError(int code) override;
  void OnBandwidthStatistics(const iot_bandwidth_stat_t& traffic) override;

  template <class Function, class... Arguments>
  void CallApplication(Function function, Arguments... arguments) {
    iot->callbackGate.RunIfOpen([&] {
      callbackGate_.RunIfOpen([&] { p2p_link::RunCallback(function, user_, this, arguments...); });
    });
  }

  void* const user_;
  base::Gate callbackGate_;  // closing it stops the callbacks of this link
  std::atomic<Phase> phase_ = Phase::kReady;
  // Must be declared last, because the link uses the other members until it is destroyed.
  const std::shared_ptr<p2p_link::Link> link_;
};

namespace p2p_link {

// Returns the link that an application refers to by this handle. Returns null if the link doesn't
// exist or has been closed. The handle may be an invalid pointer, because it is never dereferenced.
std::shared_ptr<iot_link_t> FindLink(const iot_link_t* handle);

}  // namespace p2p_link
