// Connects to a device. Tries all connection methods at the same time and keeps the best one that
// succeeds.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "device_link/protocol/protocol.h"

namespace device_link {

// The reasons why hole punching to a device has failed.
enum _enStatusEventCode {
  STATUS_CLOUD_ADDR_FAILED = 8,  // no cloud server knows the device
  STATUS_DEVICE_OFFLINE = 9,
  STATUS_HOLE_TIMEOUT = 10,
  STATUS_HOLE_NO_PUNCH = 11,
  STATUS_HOLE_NOT_READY = 12,
};

class ClientSink : public ProtocolSink {
 public:
  // Reports that hole punching has failed. The client continues to try the other connection
  // methods.
  virtual void OnHolePunchFailed(_enStatusEventCode reason) {}

 protected:
  ~ClientSink() = default;
};

// The client of one device. All functions may be called from any thread, but the sink's functions
// may call only GetConnectedProtocol.
class DeviceClient {
 public:
  // Closes the client if it is still open.
  virtual ~DeviceClient() = default;

  // Connects to the device by its host, its id, or both. Returns 0 when one of the connection
  // methods has succeeded. If all methods fail, returns -1 or, if hole punching has failed for a
  // known reason, the negative _enStatusEventCode.
  virtual int Connect(const std::string& host, const std::string& devid, uint16_t port) = 0;
  // Starts to close the client for good and returns immediately. A running Connect on another
  // thread fails at once.
  virtual void BeginClose() = 0;
  // Closes the client for good and waits until its threads have ended. After this returns, the sink
  // isn't called any more.
  virtual void Close() = 0;

  // Returns the protocol over which the device is connected, or null if it isn't connected. If this
  // connection is lost, the client's sink is notified with OnClose.
  virtual std::shared_ptr<Protocol> GetConnectedProtocol() = 0;

  // Sets the relay server for the WebSocket method. Without this call, the relay from the settings
  // is used.
  virtual void SetTcptServer(const std::string& host, uint16_t port) = 0;
};

std::unique_ptr<DeviceClient> CreateDeviceClient(ClientSink& sink);

// Returns the name of the first step of a connection method, for example "HoleBegin" for "hole".
// Returns null if the method isn't "bubble", "hole" or "turn".
const char* ConnectStepStr(const std::string& method);

}  // namespace device_link
