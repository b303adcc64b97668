#include "device_link/transfer/rux.h"

#include <utility>

#include "base/log.h"

namespace device_link {
namespace {

using base::deviceLog;
using base::kLogDetail;
using base::kLogResult;

// Connect gives this user data to the streams that it opens. OnStreamConnect closes all other
// streams, because other hosts have opened them.
constexpr int kOwnStream = 1;
constexpr size_t kMaxMessageSize = 64 << 20;

std::span<const uint8_t> ToBytes(const unsigned char* data, int length) {
  return {data, static_cast<size_t>(length)};
}

int SendBuff(IRuxTcp& stream, std::span<const uint8_t> message) {
  return stream.SendBuff(const_cast<unsigned char*>(message.data()),
                         static_cast<int>(message.size()));
}

}  // namespace

TransferRux::TransferRux(TransferSink& sink, base::UdpSocket socket, rux::Version version,
                         std::string channelName, std::chrono::seconds timeout)
    : sink_(sink),
      channelName_(std::move(channelName)),
      timeout_(timeout),
      versionSuffix_(version == rux::Version::kOne ? "" : "2"),
      socket_(std::move(socket)),
      endpoint_(version == rux::Version::kOne ? CreateRivaRoz() : RUX2::CreateRivaRoz()) {
  constexpr int kVersionOneTimeout = 5;  // seconds
  deviceLog(kLogDetail, "TransferRux%s[%p]", versionSuffix_, static_cast<void*>(this));
  deviceLog(kLogDetail, "CreateRivaRoz%s:%p", versionSuffix_, static_cast<void*>(endpoint_));
  if (version == rux::Version::kOne) endpoint_->SetConnectTimeOut(kVersionOneTimeout);
  endpoint_->SetServerBlockSize(0);
  endpoint_->SetSink(this);
  endpoint_->Attach(socket_.fd());
  deviceLog(kLogDetail, "RUX%s[%p] listen on port(%u)", versionSuffix_,
            static_cast<void*>(endpoint_), socket_.port());
}

TransferRux::~TransferRux() {
  Close();
  endpoint_->Destroy();
  deviceLog(kLogDetail, "~TransferRux%s[%p]", versionSuffix_, static_cast<void*>(this));
}

int TransferRux::Connect(const std::string& ip, uint16_t port, const std::string&) {
  constexpr int kAttempts = 3;  // an attempt fails if another host answers before the device
  const auto device = base::ParseIpv4(ip, port);
  if (!device) return -1;
  std::string host = ip, channel = channelName_;
  if (!channel.empty()) {
    deviceLog(kLogDetail, "RUX%s[%p] open TurnChn:%s on Svr(%s:%u)", versionSuffix_,
              static_cast<void*>(endpoint_), channel.c_str(), ip.c_str(), port);
    endpoint_->GetRuxTrans()->OpenChannel(host.data(), port, channel.data());
  }
  const std::string channelText = channel.empty() ? "" : " chnName:" + channel;
  std::unique_lock lock(mutex_);
  peerAddress_ = *device;
  hasUnknownHostAnswered_ = true;
  for (int i = 0; i < kAttempts && hasUnknownHostAnswered_; ++i) {
    hasUnknownHostAnswered_ = false;
    lock.unlock();
    deviceLog(kLogResult, "RUX%sTcp[%p]--->%s Connect <%s:%u>%s", versionSuffix_,
              static_cast<void*>(this), channelText.empty() ? "hole" : "turn", ip.c_str(), port,
              channelText.c_str());
    endpoint_->Connect(host.data(), port, 1, kOwnStream, 0, 50, channel.data(), nullptr, nullptr);
    lock.lock();
  }
  if (stream_ && !stream_->IsConnected()) std::exchange(stream_, nullptr)->Destroy();
  isConnected_ = stream_ != nullptr;
  if (!isConnected_) return -1;
  flow_.ResetFlowData();
  return 0;
}

void TransferRux::Close() {
  endpoint_->Dettach();
  const std::lock_guard lock(mutex_);
  if (IRuxTcp* const stream = std::exchange(stream_, nullptr)) {
    deviceLog(kLogDetail, "RUX%sSession[%p] Close Tcp(%p)", versionSuffix_,
              static_cast<void*>(this), static_cast<void*>(stream));
    stream->Destroy();
  }
}

int TransferRux::SendData(std::span<const uint8_t> message) {
  constexpr int kRetryWaitMs = 100;
  if (message.empty()) return 0;
  std::unique_lock lock(mutex_);
  IRuxTcp* const stream = stream_;
  if (!stream || message.size() > kMaxMessageSize) return -1;
  stream->AddLife();
  lock.unlock();
  bool isSent = false;
  while (!isSent && stream->IsConnected()) {
    isSent = SendBuff(*stream, message);
    if (!isSent) stream->GetWaitEvent()->Wait(kRetryWaitMs);
  }
  stream->ReleaseLife();
  if (!isSent) return -1;
  flow_.CountSentBytes(message.size());
  return 0;
}

void TransferRux::TrySend(std::span<const uint8_t> message) {
  const std::lock_guard lock(mutex_);
  if (stream_ && !message.empty() && SendBuff(*stream_, message))
    flow_.CountSentBytes(message.size());
}

// Accepts a stream only if Connect has requested it and if it comes from the peer's address.
// AddLife prevents the stream from being destroyed before Connect uses it.
void TransferRux::OnStreamConnect(IRuxTcp* stream, int result) {
  constexpr int kSendBufferSize = 2048;  // bytes; SendBuff fails while the buffer is full
  if (stream->GetUserData() != kOwnStream) return stream->Close();
  const sockaddr_in from = *reinterpret_cast<const sockaddr_in*>(stream->GetRemoteAddr());
  const std::string ip = base::FormatIpAddress(from);
  void* const id = stream;
  deviceLog(kLogDetail, "RUX%sTcp[%p] OnstreamConnect<%s:%u>, erro:%d", versionSuffix_, id,
            ip.c_str(), ntohs(from.sin_port), result);
  if (result != 0)
    return deviceLog(kLogDetail, "RUX%sTcp[%p] Timeout, ForceClose", versionSuffix_, id);
  const std::lock_guard lock(mutex_);
  if (from.sin_addr.s_addr != peerAddress_.sin_addr.s_addr ||
      from.sin_port != peerAddress_.sin_port) {
    deviceLog(kLogDetail, "RUX%sTcp[%p] OnStreamConnect: dummy <%s:%u> != <%s:%u>", versionSuffix_,
              id, base::FormatIpAddress(peerAddress_).c_str(), ntohs(peerAddress_.sin_port),
              ip.c_str(), ntohs(from.sin_port));
    hasUnknownHostAnswered_ = true;
    return stream->Close();
  }
  stream->SetFloatDataSize(kSendBufferSize);
  stream->SetTimeOut(10, 2, static_cast<int>(timeout_.count()));
  stream->AddLife();
  stream_ = stream;
}

void TransferRux::PassMessageToSink(IRuxTcp* stream, std::span<const uint8_t> message) {
  if (stream->GetUserData() == kOwnStream) sink_.OnPack(message);
}

void TransferRux::OnStreamRead(IRuxTcp* stream, unsigned char* data, int length) {
  flow_.CountReceivedBytes(length);
  PassMessageToSink(stream, ToBytes(data, length));
}

void TransferRux::OnStreamMsgRead(IRuxTcp* stream, unsigned char* data, int length) {
  PassMessageToSink(stream, ToBytes(data, length));
}

void TransferRux::OnStreamBroken(IRuxTcp* stream) {
  deviceLog(kLogDetail, "RUX%sTcp[%p] OnStreamBroken!!", versionSuffix_,
            static_cast<void*>(stream));
  {
    const std::lock_guard lock(mutex_);
    if (stream != stream_ || !isConnected_) return;
  }
  sink_.OnDisconnect();
}

}  // namespace device_link
