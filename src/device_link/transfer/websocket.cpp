#include "device_link/transfer/websocket.h"

#include <future>
#include <map>
#include <utility>

#include "base/clock.h"
#include "base/log.h"
#include "base/never_destroyed_singleton.h"
#include "base/settings.h"
#include "base/text_codec.h"
#include "device_link/client_info.h"
#include "device_link/hang_detector.h"

namespace device_link {
namespace {

using base::Clock;
using base::deviceLog;
using base::kLogResult;
using std::chrono::seconds;

constexpr seconds kProxyTimeout{5};
constexpr seconds kRelayTimeout{15};
constexpr seconds kSendTimeout{15};

// The relay proxy's answer, which all connections to the same device share.
struct TcptInfo {
  bool failed = false;
  // The relay that the client must use instead of the proxy. Empty if the handshake has failed, or
  // if the proxy itself forwards the data.
  std::optional<RelayAddress> redirect;
};

// The handshakes that are in progress, by device id. This object is never destroyed, because
// connections can exist until the process ends.
struct TcptInfoMap {
  std::mutex mutex;
  std::map<std::string, std::shared_future<TcptInfo>> pending;  // guarded by mutex
};

// Asks the relay proxy through which relay the device can be reached. Connections to the same
// device that ask at the same time share one request.
WebSocketHandshake GetTcptInfo(const RelayAddress& proxy, const std::string& resource,
                               const std::string& id, const std::atomic<bool>& stop) {
  auto& map = base::NeverDestroyedSingleton<TcptInfoMap>();
  std::promise<TcptInfo> promise;
  std::shared_future<TcptInfo> shared;
  bool isFirst = false;
  {
    const std::lock_guard lock(map.mutex);
    std::shared_future<TcptInfo>& entry = map.pending[id];
    isFirst = !entry.valid();
    if (isFirst) entry = promise.get_future();
    shared = entry;
  }
  if (isFirst) {
    WebSocketHandshake own = WebSocketConnect(proxy, resource, kProxyTimeout, stop);
    {
      const std::lock_guard lock(map.mutex);
      map.pending.erase(id);
    }
    const bool failed = !own.socket && !own.redirect && !stop;
    promise.set_value({.failed = failed, .redirect = own.redirect});
    return own;
  }

  constexpr base::milliseconds kCheckInterval{50};
  while (shared.wait_for(kCheckInterval) != std::future_status::ready) {
    if (stop) return {};
  }
  const TcptInfo& info = shared.get();
  if (info.failed || info.redirect) return {.socket = {}, .redirect = info.redirect};
  return WebSocketConnect(proxy, resource, kProxyTimeout, stop);
}

}  // namespace

TransferWebSocket::TransferWebSocket(TransferSink& sink, std::chrono::milliseconds pingInterval)
    : StreamTransfer(sink, kSendTimeout), pingInterval_(pingInterval) {}

base::Socket TransferWebSocket::OpenSocket(const std::string& ip, uint16_t port,
                                           const std::string& id, const std::atomic<bool>& stop) {
  RelayAddress relay{ip, port};
  const std::string resource = "index?yoraid=" + base::url_encode(id) + "&bundleid=" +
                               base::url_encode(ClientInfo::GetClientInfo(ClientInfo::kBundleId));
  const bool isProxy = port == base::settings().relayProxyPort;
  WebSocketHandshake handshake = isProxy ? GetTcptInfo(relay, resource, id, stop)
                                         : WebSocketConnect(relay, resource, kRelayTimeout, stop);
  void* const log = this;
  if (handshake.redirect) {
    relay = *handshake.redirect;
    deviceLog(kLogResult, "TransferWebSocket[%p] redirect to >> [%s:%hu]", log, relay.host.c_str(),
              relay.port);
    handshake = WebSocketConnect(relay, resource, kRelayTimeout, stop);
  }
  if (handshake.socket) {
    deviceLog(kLogResult, "TransferWebSocket[%p] direct to >> %s:%hu", log, relay.host.c_str(),
              relay.port);
  } else {
    deviceLog(kLogResult, "TransferWebSocket[%p] Connect failed!", log);
  }
  return std::move(handshake.socket);  // empty if the second relay redirects, too
}

std::string TransferWebSocket::MakeFrame(std::span<const uint8_t> message) const {
  return wsMakeFrame2(kWsBinary, message);
}

// Delivers the received messages, and regularly sends a ping so that the relay keeps the
// connection.
DisconnectReason TransferWebSocket::ReadMessages(int fd) {
  std::vector<uint8_t> buffer;
  auto nextPing = Clock::now();
  for (;;) {
    const auto now = Clock::now();
    if (now >= nextPing) {
      link().TrySend(wsMakeFrame2(kWsPing, {}));
      nextPing = now + pingInterval_;
    }
    if (!base::WaitUntilReadable(fd, HangDetector::kCheckInterval)) {
      if (!IsDeviceResponding()) return "WebSocket";
      continue;
    }
    const auto message =
        WebSocketRecv([&](std::span<uint8_t> target) { return ReceiveAll(target); }, buffer);
    if (!message) return "WebSocket rcv failed";
    if (!message->empty()) PassMessageToSink(*message);
  }
}

}  // namespace device_link
