// Reaches one device by every method at once and keeps the best that gets through.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "device_link/protocol/protocol.h"

namespace device_link {

// Why no hole could be punched to a device.
enum _enStatusEventCode {
  STATUS_CLOUD_ADDR_FAILED = 8,  // no cloud server knows the device
  STATUS_DEVICE_OFFLINE = 9,
  STATUS_HOLE_TIMEOUT = 10,
  STATUS_HOLE_NO_PUNCH = 11,
  STATUS_HOLE_NOT_READY = 12,
};

class ClientSink : public ProtocolSink {
 public:
  // Other methods go on trying.
  virtual void OnHoleFailed(_enStatusEventCode) {}

 protected:
  ~ClientSink() = default;
};

// Any thread may call, but not from inside a call of the sink.
class DeviceClient {
 public:
  // Closes first.
  virtual ~DeviceClient() = default;

  // Returns once a method is through (0) or none can be: -1, or the negative status of the
  // hole punch where there is one. The host may be empty, or the id.
  virtual int Connect(const std::string& host, const std::string& devid, uint16_t port) = 0;
  // Ends everything for good, without waiting: a Connect on another thread fails at once.
  virtual void Stop() = 0;
  // Stops, and waits for the threads. Once it has returned, the sink hears nothing more.
  virtual void Close() = 0;

  // The method that got through, which carries all that follows; null while there is none. Its
  // OnClose is the client's.
  virtual std::shared_ptr<Protocol> Current() = 0;

  // The relay for the WebSocket method; without one the cloud names it.
  virtual void SetTcptServer(const std::string& host, uint16_t port) = 0;
};

std::unique_ptr<DeviceClient> CreateDeviceClient(ClientSink& sink);

// The step at which the "bubble", "hole" or "turn" method begins; null for other names.
const char* ConnectStepStr(const std::string& method);

}  // namespace device_link
