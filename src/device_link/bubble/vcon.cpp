#include "device_link/bubble/vcon.h"

#include <array>
#include <utility>
#include <vector>

#include "base/bytes.h"
#include "base/log.h"

namespace device_link {
namespace {

using std::chrono::seconds;

constexpr size_t kMaxVcons = 100;
constexpr seconds kConnectLimit{5};
constexpr seconds kSendLimit{5};

}  // namespace

int VconOverBubble::VconCreate(int vcon, const std::string& app, const sockaddr_in& address) {
  const auto channel = std::make_shared<Channel>();
  std::vector<std::shared_ptr<Channel>> ended;  // let go behind the lock
  {
    const std::lock_guard lock(mutex_);
    if (closed_) return -1;
    if (channels_.size() >= kMaxVcons) {
      // Applications needn't destroy what the device has closed.
      std::erase_if(channels_, [&](const auto& one) {
        if (one.second->ended) ended.push_back(one.second);
        return one.second->ended.load();
      });
    }
    if (channels_.size() >= kMaxVcons) {
      base::deviceLog(base::kLogResult, "vcon session create failed, max:%zu", kMaxVcons);
      return -1;
    }
    channels_[vcon] = channel;
  }
  if (channel->link.Connect(address, kConnectLimit) &&
      channel->link.Start("bubble vcon", [this, vcon, &own = *channel] { Receive(vcon, own); })) {
    base::deviceLog(base::kLogDetail, "create a bubble vcon succed with id[%d], app:%s", vcon,
                    app.c_str());
    return 0;
  }
  base::deviceLog(base::kLogResult, "bubble vcon Connect svr failed, app:%s", app.c_str());
  VconDestroy(vcon);
  return -1;
}

void VconOverBubble::Receive(int vcon, Channel& channel) {
  channel.receiver = std::this_thread::get_id();
  base::TcpLink& link = channel.link;
  std::array<uint8_t, 64 * 1024> buffer;
  while (!channel.isDestroyed) {
    const size_t count = link.Receive(buffer);
    if (count == 0) break;
    onVconRecv_(vcon, std::span(buffer).first(count));
  }
  link.End();  // what is sent from now on would be lost
  if (!channel.isDestroyed && !link.closing()) onVconRecv_(vcon, {});
  channel.ended = true;
}

int VconOverBubble::VconSend(int vcon, std::span<const uint8_t> data) {
  std::shared_ptr<Channel> channel;
  {
    const std::lock_guard lock(mutex_);
    const auto found = channels_.find(vcon);
    if (found == channels_.end()) return -1;
    channel = found->second;
  }
  if (channel->link.Send(base::AsText(data), kSendLimit)) return 0;
  base::deviceLog(base::kLogResult, "bubble vcon send failed, id[%d]", vcon);
  return -1;
}

int VconOverBubble::VconDestroy(int vcon) {
  std::unique_lock lock(mutex_);
  const auto found = channels_.find(vcon);
  if (found == channels_.end()) return 0;
  const std::shared_ptr<Channel> channel = found->second;
  if (channel->receiver == std::this_thread::get_id()) {
    channel->isDestroyed = true;  // the thread ends by itself; who closes waits for it
    return 0;
  }
  channels_.erase(found);
  lock.unlock();
  channel->link.Close();
  return 0;
}

void VconOverBubble::Close() {
  Channels channels;
  {
    const std::lock_guard lock(mutex_);
    closed_ = true;
    channels.swap(channels_);
  }
  for (const auto& [vcon, channel] : channels) channel->link.Close();
}

}  // namespace device_link
