#include "p2p_link/client_session.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "base/bytes.h"
#include "base/thread.h"
#include "p2p_link/log.h"

namespace p2p_link {
namespace {

constexpr std::chrono::seconds kConnectTimeout{10};
constexpr int kLoggedFrames = 5;

int ToConnectResult(int linkResult) {
  // With these results, another device library may be able to reach the device.
  constexpr int kOtherLibraryResults[] = {-310, -311, -321, -334};
  if (linkResult == 0) return kSuccess;
  return std::ranges::count(kOtherLibraryResults, linkResult) != 0 ? kUseOtherLibrary
                                                                   : kLinkFailure;
}

// Copies the data into a string, because some callbacks expect a NUL after the data. Returns
// nullopt if the device has announced more data than it has sent.
std::optional<std::string> ReadAnnouncedText(Bytes bytes, size_t announcedSize) {
  if (bytes.size() < announcedSize) {
    vlnkLog(base::kLogError, "a reply has %zu of %zu bytes", bytes.size(), announcedSize);
    return std::nullopt;
  }
  return std::string(bytes.begin(), bytes.begin() + announcedSize);
}

}  // namespace

ClientSession::ClientSession(ClientEvents& events, const void* context,
                             std::shared_ptr<LinkLibrary> library)
    : events_(events), context_(context), link_(CreateClientLink(*this, std::move(library))) {}

// --- Connection

bool ClientSession::TryBeginConnect() {
  std::unique_lock lock(mutex_);
  if (phase_ == Phase::kLost) {
    const std::thread::id receiver = receiveThread_.get_id();
    lock.unlock();
    // If the connection was lost, OnDisconnect may still be running on the old receive thread. Wait
    // for it, but with a time limit, because OnDisconnect may itself be waiting for this function.
    if (!eventGate_.WaitForCallbacksOfThread(receiver, kConnectTimeout)) return false;
    lock.lock();
  }
  if (phase_ != Phase::kNew && phase_ != Phase::kLost) return false;
  phase_ = Phase::kConnecting;
  // The old receive thread ends by itself as soon as OnDisconnect has returned.
  if (receiveThread_.joinable()) receiveThread_.detach();
  lock.unlock();
  inbox_.Reset();
  return true;
}

int ClientSession::Connect(const std::string& uid, const std::string& host, uint16_t port) {
  if (!TryBeginConnect()) return kLinkFailure;
  const int code = link_->Connect(uid, host, port, kConnectTimeout);
  const std::string address = host.empty() ? "null" : host + ":" + std::to_string(port);
  vlnkLog(base::kLogResult,
          "IOT_LINK_Connect(link=%p, uid=%s, device_addr=%s, timeout=%d) --> rc=%d",
          static_cast<void*>(link_.get()), uid.c_str(), address.c_str(),
          static_cast<int>(base::milliseconds(kConnectTimeout).count()), code);
  int result = kLinkFailure;
  eventGate_.RunIfOpen([&] { result = FinishConnect(code); });
  return result;
}

int ClientSession::FinishConnect(int linkResult) {
  {
    const std::lock_guard lock(mutex_);
    if (phase_ == Phase::kClosed) return kLinkFailure;
    phase_ = linkResult == 0 ? Phase::kConnected : Phase::kNew;
    if (linkResult != 0) return ToConnectResult(linkResult);
  }
  events_.OnConnect(link_->linkTypeName());
  const std::lock_guard lock(mutex_);
  if (phase_ == Phase::kClosed) return kLinkFailure;
  const auto receive = [self = shared_from_this()] { self->ReceiveMessages(); };
  return base::StartThread(receiveThread_, "proc_thread", receive) ? kSuccess : kLinkFailure;
}

void ClientSession::BeginClose() {
  {
    const std::lock_guard lock(mutex_);
    if (std::exchange(phase_, Phase::kClosed) == Phase::kConnected) mustReportClose_ = true;
  }
  changed_.notify_all();
  inbox_.StopAndClear();
  link_->BeginClose();
}

void ClientSession::Close() {
  BeginClose();
  link_->Close();
  const bool isInEvent = !eventGate_.CloseAndWaitForCallbacks();
  std::unique_lock lock(mutex_);
  std::thread receiver = std::move(receiveThread_);
  lock.unlock();
  if (receiver.joinable()) isInEvent ? receiver.detach() : receiver.join();
  closeEventGate_.RunIfOpen([&] {
    if (mustReportClose_.exchange(false)) events_.OnDisconnect(VLNK_CLOSED);
  });
  closeEventGate_.CloseAndWaitForCallbacks();
}

void ClientSession::OnClose(int code) {
  vlnkLog(base::kLogResult, "link closed(p2p_handle=%p) --> rc=%d", static_cast<void*>(this), code);
  inbox_.StopAcceptingMessages();
}

bool ClientSession::CanAcceptData() {
  // Set isDevicePaused_ before checking the inbox. Otherwise, the receive thread could empty the
  // inbox just after the check, and the link would never be resumed.
  isDevicePaused_ = true;
  if (inbox_.HasFreeSpace()) isDevicePaused_ = false;
  return !isDevicePaused_;
}

void ClientSession::OnBandwidthStatistics(const iot_bandwidth_stat_t& traffic) {
  const auto& rates = traffic.rx_rate;
  const uint64_t sum = std::accumulate(std::begin(rates), std::end(rates), uint64_t{0});
  const auto report = bandwidthReporter_.GetRateToReport(
      static_cast<uint32_t>(sum / std::size(rates)), base::Clock::now());
  if (!report) return;
  constexpr size_t kPayloadSize = 36;
  inbox_.PostTask([this, payload = PadText(PackNumbers({*report}), kPayloadSize)] {
    SendRequest(kBandwidth, payload);
  });
}

void ClientSession::OnError(int code) {
  inbox_.PostTask([this, text = std::string_view(ResultText(code))] {
    eventGate_.RunIfOpen([&] { events_.OnError(text); });
  });
}

// --- Requests

int ClientSession::Send(const std::string& message) {
  return link_->Send(base::AsBytes(message), false) ? kSuccess : kNotSent;
}

int ClientSession::SendRequest(Request request, std::string_view payload, std::string_view data) {
  return Send(MakeRequest(request, nextRequestId_++, payload, data));
}

RequestResult ClientSession::SendRequestAndWait(Request request, base::milliseconds timeout,
                                                std::string_view payload, std::string_view data,
                                                std::stop_token stop) {
  std::unique_lock lock(mutex_);
  // Refuse to wait where no thread could read the reply. The receive thread reads all replies, so
  // it can't wait for one itself. And while OnConnect is running, there is no receive thread yet.
  //
  // If the application has connected again inside OnDisconnect, the session has a new receive
  // thread. The old one, which is still running OnDisconnect, may then wait.
  const bool isInEvent = receiveThread_.joinable()
                             ? receiveThread_.get_id() == std::this_thread::get_id()
                             : eventGate_.IsCurrentThreadInCallback();
  if (isInEvent) return {kInvalidCall};
  const uint32_t id = nextRequestId_++;
  const auto isClosed = [this] { return phase_ == Phase::kClosed; };
  changed_.wait(lock, stop, [&] { return !isRequestPending_ || isClosed(); });
  if (isClosed() || stop.stop_requested()) return {kInvalidCall};
  isRequestPending_ = true;
  pendingRequestId_ = id;
  pendingResult_.reset();

  lock.unlock();
  const bool isSent = link_->Send(base::AsBytes(MakeRequest(request, id, payload, data)), true);
  lock.lock();
  if (isSent) {
    changed_.wait_for(lock, stop, timeout,
                      [&] { return pendingResult_ || phase_ != Phase::kConnected; });
  }
  isRequestPending_ = false;
  pendingRequestId_.reset();
  changed_.notify_all();
  if (!isSent) return {kNotSent};
  if (pendingResult_) return std::move(*pendingResult_);
  return {isClosed() || stop.stop_requested() ? kInvalidCall : kNoReply};
}

int ClientSession::OpenStream(uint32_t channel, uint32_t stream) {
  inbox_.SkipToNextKeyFrame(kLive, channel);
  {
    const std::lock_guard lock(mutex_);
    streamRequestTime_ = base::Clock::now();
    framesToLog_ = kLoggedFrames;
  }
  return SendRequest(kStream, PackNumbers({channel, stream, kOpenStream}));
}

// --- Receive thread

void ClientSession::ReceiveMessages() {
  while (std::optional<std::vector<uint8_t>> message = inbox_.WaitForMessage()) {
    if (isDevicePaused_ && inbox_.HasFreeSpace()) link_->ResumeReceiving();
    eventGate_.RunIfOpen([&] { OnMessage(std::move(*message)); });
  }
  eventGate_.RunIfOpen([&] { OnConnectionLost(); });
}

void ClientSession::OnMessage(std::vector<uint8_t> message) {
  if (const std::optional<Frame> frame = ReadFrame(message)) return OnFrame(*frame);
  const std::optional<Reply> reply = ReadReply(message);
  if (!reply) return;
  OnReply(*reply);
  const std::lock_guard lock(mutex_);
  if (reply->id != pendingRequestId_) return;
  pendingResult_ = {reply->status, std::move(message)};
  changed_.notify_all();
}

void ClientSession::OnConnectionLost() {
  {
    const std::lock_guard lock(mutex_);
    if (phase_ == Phase::kClosed) return;
    phase_ = Phase::kLost;
  }
  changed_.notify_all();
  events_.OnDisconnect(VLNK_LOST);
}

void ClientSession::OnFrame(const Frame& frame) {
  if (frame.kind == kLive && frame.IsVideo()) LogIfAmongFirstFrames(frame);
  const bool isForClients =
      frame.IsVideo() || frame.type == kSound || frame.type == kDeviceInformation;
  if (frame.kind == kRecorded || (frame.kind == kLive && isForClients)) events_.OnFrame(frame);
}

// Logs the frame if it is one of the first frames of a live stream. Also logs how long ago the
// stream was requested.
void ClientSession::LogIfAmongFirstFrames(const Frame& frame) {
  {
    const std::lock_guard lock(mutex_);
    if (framesToLog_ == 0) return;
    --framesToLog_;
  }
  vlnkLog(
      base::kLogResult,
      "proc_live_data(p2p_handle=%p session:%p ctx:%p frame:%u len:%zu, time_since_open:%lld ms",
      static_cast<void*>(this), static_cast<void*>(link_.get()), context_, frame.type,
      frame.data.size(), MsSinceStreamRequest());
}

long long ClientSession::MsSinceStreamRequest() {
  const std::lock_guard lock(mutex_);
  return std::chrono::duration_cast<base::milliseconds>(base::Clock::now() - streamRequestTime_)
      .count();
}

void ClientSession::OnReply(const Reply& reply) {
  const auto log = [&](const char* operation) {
    vlnkLog(base::kLogResult, "%s rsp --> p2p_handle=%p, context=%p, rc=%d", operation,
            static_cast<void*>(this), context_, reply.status);
  };
  switch (reply.command - 1) {
    case kLogin:
    case kSignedLogin:
    case kLongLogin:
      events_.OnRequestResult(kLogin, reply.status);
      break;
    case kPtz:
      log("vlnk_ptz_ctrl");
      events_.OnRequestResult(kPtz, reply.status);
      break;
    case kStream:
      OnStreamReply(reply);
      break;
    case kTalk:
      events_.OnRequestResult(kTalk, reply.status);
      break;
    case kVconData:
      vlnkLog(base::kLogResult, "vlnk_vcon_rsp --> p2p_handle=%p, context=%p, channel=%u, rc=%d",
              static_cast<void*>(this), context_, reply.ReadPayloadNumber(0), reply.status);
      if (const auto data = ReadAnnouncedText(reply.data, reply.ReadPayloadNumber(36))) {
        events_.OnVconData(reply.ReadPayloadNumber(0), *data);
      }
      break;
    case kSetup:
      log("vlnk_remote_setup");
      if (reply.payload.size() >= 4)
        OnSetupReply(reply, reply.payload.subspan(4), reply.ReadPayloadNumber(0));
      break;
    case kLongSetup:
      log("vlnk_remote_setup");
      OnSetupReply(reply, reply.data, reply.ReadPayloadNumber(32));
      break;
  }
}

void ClientSession::OnStreamReply(const Reply& reply) {
  const uint32_t channel = reply.ReadPayloadNumber(0);
  const uint32_t stream = reply.ReadPayloadNumber(4);
  const uint32_t operation = reply.ReadPayloadNumber(8);
  if (operation == kOpenStream) {
    vlnkLog(base::kLogResult,
            "vlnk_open_stream(p2p_handle=%p, channel=%u, stream=%u) rsp --> rc=%d "
            "time_since_open:%lld ms",
            static_cast<void*>(this), channel, stream, reply.status, MsSinceStreamRequest());
    events_.OnStreamReply(kOpenStream, channel, stream, reply.status, reply.ReadPayloadText(12));
  } else if (operation == kCloseStream) {
    vlnkLog(base::kLogResult,
            "vlnk_close_stream(p2p_handle=%p, channel=%u, stream=%u) rsp --> rc=%d",
            static_cast<void*>(this), channel, stream, reply.status);
    events_.OnStreamReply(kCloseStream, channel, stream, reply.status, {});
  }
}

void ClientSession::OnSetupReply(const Reply& reply, Bytes receivedData, uint32_t announcedSize) {
  if (reply.status != 0) return;
  if (const auto data = ReadAnnouncedText(receivedData, announcedSize)) events_.OnSetupReply(*data);
}

}  // namespace p2p_link
