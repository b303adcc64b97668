// Virtual connections (vcons) of the bubble protocol. A vcon is a data channel to a program on the
// device. Each vcon uses its own TCP connection, while SOUP transmits the data of vcons inside its
// messages.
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

// All functions may be called from any thread, but Close must not be called from a callback.
class VconOverBubble {
 public:
  // Receives a channel's data on the channel's own thread. Empty data means that the device has
  // closed the channel.
  using OnVconRecv = std::function<void(int vcon, std::span<const uint8_t> data)>;

  explicit VconOverBubble(OnVconRecv onVconRecv) : onVconRecv_(std::move(onVconRecv)) {}
  ~VconOverBubble() { Close(); }

  // Opens a channel: connects to the program that listens at this address of the device. The
  // program's name is only written to the log. Returns 0, or -1 on failure.
  int VconCreate(int vcon, const std::string& program, const sockaddr_in& address);
  // Sends data over the channel to the program on the device. Returns 0, or -1 on failure.
  int VconSend(int vcon, std::span<const uint8_t> data);
  // Closes the channel and waits until its running callback has returned. Doesn't wait if this
  // callback is itself closing a channel, because the two threads could wait for each other
  // forever. Returns 0, even if the channel doesn't exist.
  int VconDestroy(int vcon);
  // Closes all channels permanently, and cancels attempts to open one.
  void Close();

 private:
  struct Channel {
    base::TcpLink link;
    base::Gate gate;                     // closed with the channel, to prevent further callbacks
    std::atomic<bool> hasEnded = false;  // set by the receive thread just before it ends
  };
  using ChannelPointer = std::shared_ptr<Channel>;

  void ReceiveVconData(int vcon, Channel& channel);
  std::vector<ChannelPointer> RemoveEndedChannels();

  const OnVconRecv onVconRecv_;

  std::mutex mutex_;
  // Guarded by mutex_:
  std::map<int, ChannelPointer> channels_;  // the open channels, by vcon id
  std::vector<ChannelPointer> destroyed_;  // closed channels whose threads may still run a callback
  bool closed_ = false;
};

}  // namespace device_link
