#include "device_link/bubble/vcon.h"

#include <array>
#include <vector>

#include "base/bytes.h"
#include "base/log.h"

namespace device_link {
namespace {

using std::chrono::seconds;

constexpr size_t kMaxVcons = 100;
constexpr seconds kConnectTimeout{5};
constexpr seconds kSendTimeout{5};

}  // namespace

int VconOverBubble::VconCreate(int vcon, const std::string& program, const sockaddr_in& address) {
  const auto channel = std::make_shared<Channel>();
  std::vector<ChannelPointer> ended;  // destroyed after the mutex is unlocked
  {
    const std::lock_guard lock(mutex_);
    if (closed_) return -1;
    ended = RemoveEndedChannels();
    if (channels_.size() >= kMaxVcons) {
      base::deviceLog(base::kLogResult, "vcon session create failed, max:%zu", kMaxVcons);
      return -1;
    }
    channels_[vcon] = channel;
  }
  if (channel->link.Connect(address, kConnectTimeout) &&
      channel->link.StartReceiving("bubble vcon",
                                   [this, vcon, &own = *channel] { ReceiveVconData(vcon, own); })) {
    base::deviceLog(base::kLogDetail, "create a bubble vcon succed with id[%d], app:%s", vcon,
                    program.c_str());
    return 0;
  }
  base::deviceLog(base::kLogResult, "bubble vcon Connect svr failed, app:%s", program.c_str());
  const std::lock_guard lock(mutex_);
  channels_.erase(vcon);
  return -1;
}

// Removes the channels that the device has closed, because applications don't have to close them.
// Returns the removed channels, so that the caller can destroy them after it has unlocked mutex_.
std::vector<VconOverBubble::ChannelPointer> VconOverBubble::RemoveEndedChannels() {
  std::vector<ChannelPointer> ended;
  const auto take = [&](const ChannelPointer& channel) {
    const bool isEnded = channel->hasEnded;
    if (isEnded) ended.push_back(channel);
    return isEnded;
  };
  std::erase_if(channels_, [&](const auto& one) { return take(one.second); });
  std::erase_if(destroyed_, take);
  return ended;
}

void VconOverBubble::ReceiveVconData(int vcon, Channel& channel) {
  base::TcpLink& link = channel.link;
  std::array<uint8_t, 64 * 1024> buffer;
  while (const size_t count = link.closing() ? 0 : link.Receive(buffer)) {
    channel.gate.RunIfOpen([&] { onVconRecv_(vcon, std::span(buffer).first(count)); });
  }
  link.Disconnect();  // makes later calls of VconSend fail
  if (!link.closing()) channel.gate.RunIfOpen([&] { onVconRecv_(vcon, {}); });
  channel.hasEnded = true;
}

int VconOverBubble::VconSend(int vcon, std::span<const uint8_t> data) {
  if (!data.data()) return -1;
  ChannelPointer channel;
  {
    const std::lock_guard lock(mutex_);
    const auto found = channels_.find(vcon);
    if (found == channels_.end()) return -1;
    channel = found->second;
  }
  if (channel->link.Send(base::AsText(data), kSendTimeout)) return 0;
  base::deviceLog(base::kLogResult, "bubble vcon send failed, id[%d]", vcon);
  return -1;
}

int VconOverBubble::VconDestroy(int vcon) {
  std::unique_lock lock(mutex_);
  const auto found = channels_.find(vcon);
  if (found == channels_.end()) return 0;
  const ChannelPointer channel = found->second;
  channels_.erase(found);
  destroyed_.push_back(channel);
  lock.unlock();
  channel->link.Disconnect();
  // If a callback of this channel has called this function, return without waiting for the
  // channel's thread. The thread can end only after the callback has returned.
  if (!channel->gate.CloseAndWaitForCallbacks()) return 0;
  lock.lock();
  const bool isStillListed = std::erase(destroyed_, channel) > 0;
  lock.unlock();
  if (isStillListed) channel->link.Close();
  return 0;
}

void VconOverBubble::Close() {
  std::vector<ChannelPointer> channels;
  {
    const std::lock_guard lock(mutex_);
    closed_ = true;
    channels.swap(destroyed_);
    for (const auto& [vcon, channel] : channels_) channels.push_back(channel);
    channels_.clear();
  }
  for (const ChannelPointer& channel : channels) channel->link.Close();
}

}  // namespace device_link
