// The state that the exported functions share: the endpoint, the sessions, and the settings of the
// process.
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

// The state of the library between UIDL_Initialize and UIDL_DeInitialize. Each function that uses
// the module has a shared pointer to it. UIDL_DeInitialize waits until all these pointers are
// released.
struct Module {
  Module(std::shared_ptr<Endpoint> endpoint, size_t sessions)
      : endpoint(std::move(endpoint)), sessions(sessions) {}
  // Closes the sessions that other threads may have opened after UIDL_DeInitialize had closed all
  // sessions.
  ~Module() { CloseSessions(); }
  void CloseSessions();

  const std::shared_ptr<Endpoint> endpoint;
  std::atomic<bool> isEnding = false;  // true during shutdown; waiting functions then return
  base::Handles<SessionEntry> sessions;

  // How many log-ins had an invalid id. After three of them, all further log-ins fail.
  std::atomic<int> invalidUidCount = 0;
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

// Closes a session and frees its number, unless another call is already doing so. Pass the module
// with std::move: a close callback may call UIDL_DeInitialize, which waits until all references to
// the module are released.
void CloseSession(std::shared_ptr<Module> module, int sid,
                  const std::shared_ptr<SessionEntry>& entry);

// Calls "read" with the timeout, and returns its result. In callbacks, which must not wait, the
// timeout is 0. If "read" then returns noDataResult, because there is no data, the result is
// UIDL_ER_STOPPED.
template <class Read>
int ReadWithTimeout(milliseconds timeout, Read read, int noDataResult) {
  if (timeout == milliseconds(0) || MayCurrentThreadBlock()) return read(timeout);
  const int result = read(milliseconds(0));
  return result == noDataResult ? UIDL_ER_STOPPED : result;
}

// The application's settings for future sessions. They can be changed even before the library is
// initialised.
class Preferences {
 public:
  static Preferences& Get();

  ConnectTimeouts timeouts() const;
  ConnectOptions connectOptions() const;
  // Resets the settings that are valid only until UIDL_DeInitialize is called.
  void ResetTemporarySettings();

  std::atomic<int> maxSessions = 128;
  std::atomic<int> lanTimeoutMs = -1;  // a negative value stands for the default timeout
  std::atomic<int> p2pTimeoutMs = -1;
  std::atomic<int> networkCheckTimeoutMs = 10000;
  std::atomic<int> searchPort = -1;  // a negative value stands for the default port
  std::atomic<uint32_t> sessionTimeoutSeconds = 60;
  std::array<std::atomic<uint8_t>, 4> connectionOptions{1, 0, 0, 0};
  std::atomic<bool> usesOnlyTcpRelays = false;
  std::atomic<bool> wakesDevices = false;
  std::atomic<bool> reportsErrors = false;
  std::atomic<bool> requiresAdvanceMode = false;

  std::string deviceName() const;
  void SetDeviceName(std::string name);
  // Returns the host names of the four master servers that the application can add. Names that
  // aren't set are empty.
  std::vector<std::string> customMasterServers() const;
  void SetCustomMasterServers(std::vector<std::string> hostNames);

 private:
  mutable std::mutex mutex_;
  // Guarded by mutex_:
  std::string deviceName_;
  std::vector<std::string> customMasters_ = std::vector<std::string>(4);
};

// Copies a string into an array. If the string is too long, its end is cut off.
template <size_t Size>
void CopyText(char (&to)[Size], const std::string& text) {
  to[text.copy(to, Size - 1)] = '\0';
}

}  // namespace uidl
