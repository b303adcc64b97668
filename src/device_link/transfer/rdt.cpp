#include "device_link/transfer/rdt.h"

#include "base/log.h"
#include "base/thread.h"
#include "device_link/transfer/ltcp.h"
#include "uidl.h"
#include "uidl/connect.h"

namespace device_link {

using base::deviceLog;
using base::kLogDetail;

void TransferRdt::ReopenUdpSocket() {
  UIDL_ReInitSocket(0);
}

int TransferRdt::Connect(const std::string&, uint16_t, const std::string& id) {
  constexpr std::chrono::seconds kOpenTimeout{10};
  constexpr uidl::ConnectTimeouts kTimeouts{.lan = std::chrono::seconds(5),
                                            .p2p = std::chrono::seconds(10),
                                            .total = std::chrono::seconds(10),
                                            .session = std::chrono::seconds(15)};
  const auto [result, session] = uidl::Connect(id, kTimeouts, closing_);
  if (!session) {
    deviceLog(kLogDetail, "TransferRDT:UIDL Connect failed(%d)", result);
    return -1;
  }
  deviceLog(kLogDetail, "UIDL Session %s", session->routeName());
  const auto channel = std::make_shared<uidl::RdtChannel>(session, 0);
  if (const int error = channel->Open(kOpenTimeout, closing_); error < 0) {
    deviceLog(kLogDetail, "TransferRDT:Connect: RDT Create failed(%d)", error);
    return -1;
  }
  const std::lock_guard lock(mutex_);
  if (closing_ || channel_) return -1;
  channel_ = channel;
  flow_.ResetFlowData();
  if (base::StartThread(thread_, "soup", [this] { RecvThread(); })) return 0;
  channel_ = nullptr;
  return -1;
}

int TransferRdt::SendData(std::span<const uint8_t> message) {
  const auto channel = GetChannel();
  if (!channel) return -1;
  flow_.CountSentBytes(message.size());
  const std::lock_guard lock(sendMutex_);
  return channel->Write(AddLtcpHeader(message)) ? 0 : -1;
}

void TransferRdt::TrySend(std::span<const uint8_t> message) {
  // If more data than this is unacknowledged, TrySend drops the message. Otherwise, Write might
  // have to wait.
  constexpr size_t kMaxUnsentBytes = 64 << 10;
  const auto channel = GetChannel();
  const std::unique_lock lock(sendMutex_, std::try_to_lock);
  if (!channel || !lock || channel->status().unacknowledgedBytes > kMaxUnsentBytes) return;
  flow_.CountSentBytes(message.size());
  channel->Write(AddLtcpHeader(message));
}

std::shared_ptr<uidl::RdtChannel> TransferRdt::GetChannel() {
  const std::lock_guard lock(mutex_);
  return channel_;
}

void TransferRdt::Close() {
  {
    const std::lock_guard lock(mutex_);
    closing_ = true;
    if (channel_) channel_->AbortStream();
  }
  if (!thread_.joinable()) return;
  thread_.join();
  deviceLog(kLogDetail, "RDT Closed!");
  std::shared_ptr<uidl::RdtChannel> channel;  // destroyed after the mutex is unlocked
  const std::lock_guard lock(mutex_);
  channel.swap(channel_);
}

void TransferRdt::RecvThread() {
  uidl::RdtChannel& channel = *channel_;
  const DisconnectReason reason =
      ReadLtcpMessages([&](std::span<uint8_t> buffer) { return channel.ReadFully(buffer); },
                       [&](std::span<const uint8_t> message) {
                         flow_.CountReceivedBytes(message.size());
                         sink_.OnPack(message);
                       });
  deviceLog(kLogDetail, "transfer[%p] recv thread: exit! RDT %s", static_cast<void*>(this),
            reason.c_str());
  channel.AbortStream();
  if (!closing_) sink_.OnDisconnect();
}

}  // namespace device_link
