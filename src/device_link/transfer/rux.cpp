#include "device_link/transfer/rux.h"

#include <utility>

#include "base/log.h"

namespace device_link {
namespace {

constexpr int kAskedFor = 1;  // user data of the stream that Connect makes
constexpr size_t kLongestMessage = 64 << 20;
thread_local bool isDelivering = false;  // on the kit's thread, which has to make room itself

std::span<const uint8_t> Bytes(const unsigned char* data, int length) {
  return {data, static_cast<size_t>(length)};
}

int SendBuff(IRuxTcp& stream, std::span<const uint8_t> message) {
  return stream.SendBuff(const_cast<unsigned char*>(message.data()),
                         static_cast<int>(message.size()));
}

}  // namespace

TransferRux::TransferRux(TransferSink& sink, base::UdpSocket socket, rux::Version version,
                         std::string channelName)
    : sink_(sink),
      channelName_(std::move(channelName)),
      socket_(std::move(socket)),
      endpoint_(version == rux::Version::kOne ? CreateRivaRoz() : RUX2::CreateRivaRoz()) {
  constexpr int kLimitOfVersionOne = 5;  // seconds
  if (version == rux::Version::kOne) endpoint_->SetConnectTimeOut(kLimitOfVersionOne);
  endpoint_->SetServerBlockSize(0);
  endpoint_->SetSink(this);
  endpoint_->Attach(socket_.fd());
}

TransferRux::~TransferRux() {
  Close();
  endpoint_->Destroy();
}

int TransferRux::Connect(const std::string& ip, uint16_t port, const std::string&) {
  std::string host = ip, channel = channelName_;
  if (!channel.empty()) endpoint_->GetRuxTrans()->OpenChannel(host.data(), port, channel.data());
  endpoint_->Connect(host.data(), port, 1, kAskedFor, 0, 50, channel.data(), nullptr, nullptr);
  const std::lock_guard lock(mutex_);
  isConnected_ = stream_ && stream_->IsConnected();
  base::deviceLog(base::kLogDetail, "RUXTcp[%p] OnstreamConnect<%s:%u>, erro:%d",
                  static_cast<void*>(this), ip.c_str(), port, isConnected_ ? 0 : 3);
  if (!isConnected_) return -1;
  flow_.ResetFlowData();
  return 0;
}

void TransferRux::Close() {
  endpoint_->Dettach();
  const std::lock_guard lock(mutex_);
  if (IRuxTcp* const stream = std::exchange(stream_, nullptr)) stream->Destroy();
}

int TransferRux::SendData(std::span<const uint8_t> message) {
  constexpr int kPause = 100;
  if (message.empty()) return 0;
  std::unique_lock lock(mutex_);
  IRuxTcp* const stream = stream_;
  if (!stream || message.size() > kLongestMessage) return -1;
  if (isDelivering) {
    if (!waiting_.empty() || !SendBuff(*stream, message)) {
      waiting_.emplace_back(message.begin(), message.end());
    }
    flow_.AddSent(message.size());
    return 0;
  }
  stream->AddLife();
  lock.unlock();
  bool isSent = false;
  while (!isSent && stream->IsConnected()) {
    isSent = SendBuff(*stream, message);
    if (!isSent) stream->GetWaitEvent()->Wait(kPause);
  }
  stream->ReleaseLife();
  if (!isSent) return -1;
  flow_.AddSent(message.size());
  return 0;
}

void TransferRux::OnStreamNeedMoreData(IRuxTcp* stream, int) {
  const std::lock_guard lock(mutex_);
  while (!waiting_.empty()) {
    const std::string& message = waiting_.front();
    if (!SendBuff(*stream, {reinterpret_cast<const uint8_t*>(message.data()), message.size()})) {
      return;
    }
    waiting_.pop_front();
  }
}

// Only the device that was asked for may talk. Its stream is held from here on: it could be gone by
// the time that Connect goes on.
void TransferRux::OnStreamConnect(IRuxTcp* stream, int result) {
  constexpr int kMostOnItsWay = 2048;  // bytes, before the next message waits
  if (stream->GetUserData() != kAskedFor) return stream->Close();
  if (result != 0) return;
  stream->SetFloatDataSize(kMostOnItsWay);
  stream->SetTimeOut(10, 2, 30);
  stream->AddLife();
  const std::lock_guard lock(mutex_);
  stream_ = stream;
}

void TransferRux::Deliver(IRuxTcp* stream, std::span<const uint8_t> message) {
  if (stream->GetUserData() != kAskedFor) return;
  isDelivering = true;
  sink_.OnPack(message);
  isDelivering = false;
}

void TransferRux::OnStreamRead(IRuxTcp* stream, unsigned char* data, int length) {
  flow_.AddReceived(length);
  Deliver(stream, Bytes(data, length));
}

void TransferRux::OnStreamMsgRead(IRuxTcp* stream, unsigned char* data, int length) {
  Deliver(stream, Bytes(data, length));
}

void TransferRux::OnStreamBroken(IRuxTcp* stream) {
  base::deviceLog(base::kLogDetail, "RUXTcp[%p] OnStreamBroken!!", static_cast<void*>(this));
  {
    const std::lock_guard lock(mutex_);
    if (stream != stream_ || !isConnected_) return;
  }
  sink_.OnDisconnect();
}

}  // namespace device_link
