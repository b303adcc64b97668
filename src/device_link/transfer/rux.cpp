#include "device_link/transfer/rux.h"

#include "base/log.h"

namespace device_link {
namespace {

using std::chrono::seconds;

constexpr size_t kMostUnacknowledged = 2048;  // bytes, before the next message waits

rux::EndpointOptions Options(rux::Version version) {
  return {.version = version,
          .limits = {.connect = seconds(version == rux::Version::kOne ? 5 : 10),
                     .silence = seconds(30),
                     .tick = seconds(2),
                     .unacknowledged = kMostUnacknowledged}};
}

}  // namespace

TransferRux::TransferRux(TransferSink& sink, base::UdpSocket socket, rux::Version version,
                         std::string channelName)
    : sink_(sink),
      channelName_(std::move(channelName)),
      endpoint_(std::move(socket), Options(version), *this) {}

int TransferRux::Connect(const std::string& ip, uint16_t port, const std::string&) {
  const auto address = base::ParseIpv4(ip, port);
  if (!address) return -1;
  if (!channelName_.empty()) endpoint_.OpenChannel(*address, channelName_);
  const rux::StreamPtr stream = endpoint_.Connect(*address, channelName_);
  base::deviceLog(base::kLogDetail, "RUXTcp[%p] OnstreamConnect<%s:%u>, erro:%d",
                  static_cast<void*>(this), ip.c_str(), port, stream ? 0 : 3);
  const std::lock_guard lock(mutex_);
  if (!stream || stream == broken_) return -1;
  flow_.ResetFlowData();
  stream_ = stream;
  return 0;
}

int TransferRux::SendData(std::span<const uint8_t> message) {
  std::unique_lock lock(mutex_);
  const rux::StreamPtr stream = stream_;
  lock.unlock();
  if (!stream || !endpoint_.Send(stream, message)) return -1;
  flow_.AddSent(message.size());
  return 0;
}

void TransferRux::OnMessage(const rux::StreamPtr&, std::span<const uint8_t> message) {
  flow_.AddReceived(message.size());
  sink_.OnPack(message);
}

void TransferRux::OnBroken(const rux::StreamPtr& stream) {
  base::deviceLog(base::kLogDetail, "RUXTcp[%p] OnStreamBroken!!", static_cast<void*>(this));
  {
    const std::lock_guard lock(mutex_);
    broken_ = stream;
    if (stream != stream_) return;
  }
  sink_.OnDisconnect();
}

}  // namespace device_link
