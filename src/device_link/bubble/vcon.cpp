#include "device_link/bubble/vcon.h"

#include <sys/socket.h>

#include <array>
#include <functional>
#include <thread>
#include <utility>

#include "base/clock.h"
#include "base/log.h"
#include "base/socket.h"

namespace device_link {
namespace {

using std::chrono::seconds;

constexpr seconds kConnectLimit{5};
constexpr seconds kSendLimit{5};

}  // namespace

// Shared with whoever is sending: the socket stays open that long.
struct VconOverBubble::Channel {
  base::Socket socket;
  std::thread thread;  // receives
  std::atomic<bool> isEnding = false;

  void End() {
    isEnding = true;
    socket.Shutdown();
    thread.join();
  }
};

int VconOverBubble::VconCreate(const std::string& app, const sockaddr_in& address) {
  base::Socket socket = base::ConnectTcp(address, kConnectLimit, &closing_);
  if (!socket) {
    base::deviceLog(base::kLogResult, "bubble vcon Connect svr failed, app:%s", app.c_str());
    return -1;
  }
  const auto channel = std::make_shared<Channel>();
  channel->socket = std::move(socket);
  const std::lock_guard lock(mutex_);
  if (closing_) return -1;
  const int id = ++lastId_;
  channel->thread = std::thread(&VconOverBubble::Receive, this, id, std::cref(*channel));
  channels_[id] = channel;
  base::deviceLog(base::kLogDetail, "create a bubble vcon succed with id[%d], app:%s", id,
                  app.c_str());
  return id;
}

void VconOverBubble::Receive(int id, const Channel& channel) {
  base::NameThread("bubble vcon");
  std::array<uint8_t, 64 * 1024> buffer;
  for (ssize_t count; (count = recv(channel.socket.fd(), buffer.data(), buffer.size(), 0)) > 0;) {
    sink_.OnVconRecv(id, std::span(buffer).first(count));
  }
  if (!channel.isEnding) sink_.OnVconRecv(id, {});
}

int VconOverBubble::VconSend(int vcon, std::span<const uint8_t> data) {
  std::shared_ptr<Channel> channel;
  {
    const std::lock_guard lock(mutex_);
    const auto found = channels_.find(vcon);
    if (found == channels_.end()) return -1;
    channel = found->second;
  }
  if (base::SendAll(channel->socket.fd(), data.data(), data.size(), kSendLimit)) return 0;
  channel->socket.Shutdown();  // the application may have got a part
  base::deviceLog(base::kLogResult, "bubble vcon send failed, id[%d]", vcon);
  return -1;
}

int VconOverBubble::VconDestroy(int vcon) {
  std::unique_lock lock(mutex_);
  const auto found = channels_.extract(vcon);
  lock.unlock();
  if (found) found.mapped()->End();
  return 0;
}

void VconOverBubble::Close() {
  std::map<int, std::shared_ptr<Channel>> channels;
  {
    const std::lock_guard lock(mutex_);
    closing_ = true;
    channels.swap(channels_);
  }
  for (const auto& [id, channel] : channels) channel->End();
}

}  // namespace device_link
