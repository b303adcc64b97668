// Virtual connections of the bubble protocol: byte channels to applications on the device, each
// over a TCP connection of its own. (SOUP carries its own ones inside its messages.)
#pragma once

#include <netinet/in.h>

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <thread>

#include "base/tcp_link.h"

namespace device_link {

// Any thread may call, but none Close from inside a callback.
class VconOverBubble {
 public:
  // Takes what comes, on a thread for each channel. An empty piece says that the channel is gone.
  using OnVconRecv = std::function<void(int vcon, std::span<const uint8_t> data)>;

  explicit VconOverBubble(OnVconRecv onVconRecv) : onVconRecv_(std::move(onVconRecv)) {}
  ~VconOverBubble() { Close(); }

  // Connects to whatever listens there; the application's name is for the log. 0, or -1.
  int VconCreate(int vcon, const std::string& app, const sockaddr_in& address);
  int VconSend(int vcon, std::span<const uint8_t> data);  // 0, or -1
  // Once it has returned, nothing more comes of the channel. 0, also when it is gone.
  int VconDestroy(int vcon);
  // Ends all channels, and attempts at one, for good.
  void Close();

 private:
  struct Channel {
    base::TcpLink link;
    std::atomic<std::thread::id> receiver;
    bool isDestroyed = false;         // from inside a callback; used by the receiver alone
    std::atomic<bool> ended = false;  // by the device; its thread uses nothing more
  };
  using Channels = std::map<int, std::shared_ptr<Channel>>;  // by their ids

  void Receive(int vcon, Channel& channel);

  const OnVconRecv onVconRecv_;

  std::mutex mutex_;
  // Guarded by mutex_:
  Channels channels_;
  bool closed_ = false;
};

}  // namespace device_link
