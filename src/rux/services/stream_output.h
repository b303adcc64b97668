// The interface through which file transfers and live media send their data over a stream. Tests
// replace the stream with a simulated one.
#pragma once

#include <string_view>

namespace rux {

class StreamOutput {
 public:
  virtual ~StreamOutput() = default;

  virtual bool IsConnected() = 0;
  // Returns whether the send buffer has free space for data.
  virtual bool CanSendData() = 0;
  // Returns whether there is data that hasn't arrived at the peer yet.
  virtual bool HasUndeliveredData() = 0;
  // Queues data for sending. Returns false if the send buffer has no free space. The caller must
  // then try again later.
  virtual bool SendData(std::string_view data) = 0;
  virtual void SendMessage(std::string_view message) = 0;
};

}  // namespace rux
