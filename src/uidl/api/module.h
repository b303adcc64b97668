// State that the exported functions share: the endpoint, the sessions and the
// settings of the process.
#pragma once

#include <array>
#include <optional>
#include <string>

#include "base/handles.h"
#include "uidl/api/session_entry.h"
#include "uidl/connect/device_search.h"
#include "uidl/device/device.h"
#include "uidl/endpoint.h"

namespace uidl {

// The state of the library from UIDL_Initialize to UIDL_DeInitialize. A function that uses the
// module keeps a shared pointer to it until it returns.
struct Module {
  Module(std::shared_ptr<Endpoint> endpoint, size_t sessions)
      : endpoint(std::move(endpoint)), sessions(sessions) {}
  // Closes sessions that other calls have opened since UIDL_DeInitialize closed all sessions.
  ~Module() { CloseSessions(); }
  void CloseSessions();

  const std::shared_ptr<Endpoint> endpoint;
  std::atomic<bool> isEnding = false;  // tells waiting calls to return
  base::Handles<SessionEntry> sessions;

  std::atomic<int> invalidUidCount = 0;  // log-ins with an invalid device id
  std::atomic<bool> isListening = false;
  std::atomic<bool> mustStopListening = false;

  std::mutex mutex;
  // Guarded by mutex:
  std::optional<RegisteredHandler<DeviceSearch>> search;
  std::shared_ptr<Device> device;  // null until the first log-in with a valid id

  std::shared_ptr<Device> GetDevice() {
    const std::lock_guard lock(mutex);
    return device;
  }
};

// Returns the module, or null if the library isn't initialised.
std::shared_ptr<Module> GetModule();

// Closes a session and frees its number. Does nothing if another call is closing the session
// already. The caller must not keep a reference to the module: a close callback may call
// UIDL_DeInitialize, which waits until the module is no longer in use.
void CloseSession(std::shared_ptr<Module> module, int sid,
                  const std::shared_ptr<SessionEntry>& entry);

// Reads data within the timeout. A callback must not wait, so there read is called with a timeout
// of 0. If it returns emptyResult, because there is no data, the callback gets UIDL_ER_STOPPED.
template <class Read>
int ReadWithTimeout(milliseconds timeout, Read read, int emptyResult) {
  if (timeout == milliseconds(0) || IsBlockingAllowed()) return read(timeout);
  const int result = read(milliseconds(0));
  return result == emptyResult ? UIDL_ER_STOPPED : result;
}

// Settings that the application makes for its future sessions, also before
// the library is initialised.
class Preferences {
 public:
  static Preferences& Get();

  ConnectTimeouts timeouts() const;
  ConnectOptions connectOptions() const;
  // Sets some settings back to their defaults, as UIDL_DeInitialize promises.
  void ResetOnShutdown();

  std::atomic<int> maxSessions = 128;
  std::atomic<int> lanTimeoutMs = -1;  // negative: the default timeout
  std::atomic<int> p2pTimeoutMs = -1;
  std::atomic<int> networkCheckTimeoutMs = 10000;
  std::atomic<int> searchPort = -1;  // negative: the default port
  std::atomic<uint32_t> sessionTimeoutSeconds = 60;
  std::array<std::atomic<uint8_t>, 4> connectionOptions{1, 0, 0, 0};
  std::atomic<bool> usesOnlyTcpRelays = false;
  std::atomic<bool> wakesDevices = false;
  std::atomic<bool> reportsErrors = false;
  std::atomic<bool> requiresAdvanceMode = false;

  std::string deviceName() const;
  void SetDeviceName(std::string name);
  // The host names of the four masters that the application can add. A name that isn't set is "".
  std::vector<std::string> customMasters() const;
  void SetCustomMasters(std::vector<std::string> masters);

 private:
  mutable std::mutex mutex_;
  // Guarded by mutex_:
  std::string deviceName_;
  std::vector<std::string> customMasters_ = std::vector<std::string>(4);
};

// Copies the text into a field of a record, and cuts off what doesn't fit.
template <size_t Size>
void CopyText(char (&to)[Size], const std::string& text) {
  to[text.copy(to, Size - 1)] = '\0';
}

}  // namespace uidl
