// Virtual connections of the bubble protocol: byte channels to applications on the device, each
// over a TCP connection of its own. (SOUP carries its own ones inside its messages.)
#pragma once

#include <netinet/in.h>

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <string>

#include "device_link/protocol/protocol.h"

namespace device_link {

// Any thread may call, but none Close or VconDestroy from inside a call of the sink.
class VconOverBubble {
 public:
  // What comes goes to the sink's OnVconRecv, on a thread for each channel.
  explicit VconOverBubble(ProtocolSink& sink) : sink_(sink) {}
  ~VconOverBubble() { Close(); }

  // Connects to whatever listens there; the application's name is for the log. The channel's id, or
  // -1.
  int VconCreate(const std::string& app, const sockaddr_in& address);
  int VconSend(int vcon, std::span<const uint8_t> data);  // 0, or -1
  // Once it has returned, the sink hears nothing more of the channel. 0, also when it is gone.
  int VconDestroy(int vcon);
  // Ends all channels, and attempts at one, for good.
  void Close();

 private:
  struct Channel;

  void Receive(int id, const Channel& channel);

  ProtocolSink& sink_;
  std::atomic<bool> closing_ = false;

  std::mutex mutex_;
  // Guarded by mutex_:
  std::map<int, std::shared_ptr<Channel>> channels_;  // by id
  int lastId_ = 0;
};

}  // namespace device_link
