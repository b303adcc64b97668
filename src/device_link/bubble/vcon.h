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
#include <vector>

#include "base/gate.h"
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
  // Once it has returned, nothing more comes of the channel. 0, also when it is gone. Callbacks may
  // destroy their own channel and each other's.
  int VconDestroy(int vcon);
  // Ends all channels, and attempts at one, for good.
  void Close();

 private:
  struct Channel {
    base::TcpLink link;
    base::Gate gate;                  // in front of onVconRecv_
    std::atomic<bool> ended = false;  // its thread uses nothing more
  };
  using ChannelPointer = std::shared_ptr<Channel>;

  void Receive(int vcon, Channel& channel);
  std::vector<ChannelPointer> TakeEnded();

  const OnVconRecv onVconRecv_;

  std::mutex mutex_;
  // Guarded by mutex_:
  std::map<int, ChannelPointer> channels_;  // by their ids
  std::vector<ChannelPointer> destroyed_;   // whose threads may still be inside a callback
  bool closed_ = false;
};

}  // namespace device_link
