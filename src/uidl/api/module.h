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
#include "uidl/kit.h"

namespace uidl {

// The state of the library from UIDL_Initialize to UIDL_DeInitialize. A function that uses the
// module keeps a shared pointer to it until it returns.
struct Module {
  Module(std::shared_ptr<Kit> kit, size_t sessions) : kit(std::move(kit)), sessions(sessions) {}
  // Closes sessions that other calls have opened since UIDL_DeInitialize closed all sessions.
  ~Module() { CloseSessions(); }
  void CloseSessions();

  const std::shared_ptr<Kit> kit;
  std::atomic<bool> isEnding = false;  // tells waiting calls to return
  base::Handles<SessionEntry> sessions;

  std::atomic<int> wrongIds = 0;  // log-ins with an invalid device id
  std::atomic<bool> listens = false;
  std::atomic<bool> stopsListening = false;

  std::mutex mutex;
  // Guarded by mutex:
  std::optional<Joined<DeviceSearch>> search;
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
int ReadWithin(milliseconds limit, Read read, int nothing) {
  if (limit == milliseconds(0) || MayWait()) return read(limit);
  const int result = read(milliseconds(0));
  return result == nothing ? UIDL_ER_STOPPED : result;
}

// Settings that the application makes for its future sessions, also before
// the library is initialised.
class Preferences {
 public:
  static Preferences& Get();

  Limits limits() const;
  Manners manners() const;
  // Sets some settings back to their defaults, as UIDL_DeInitialize promises.
  void Reset();

  std::atomic<int> sessions = 128;
  std::atomic<int> lanMs = -1;  // negative: the default timeout
  std::atomic<int> p2pMs = -1;
  std::atomic<int> networkCheckMs = 10000;
  std::atomic<int> searchPort = -1;  // negative: the default port
  std::atomic<uint32_t> silentSeconds = 60;
  std::array<std::atomic<uint8_t>, 4> options{1, 0, 0, 0};
  std::atomic<bool> usesOnlyTcpRelays = false;
  std::atomic<bool> wakesDevices = false;
  std::atomic<bool> reportsErrors = false;
  std::atomic<bool> needsAdvance = false;

  std::string deviceName() const;
  void SetDeviceName(std::string name);
  // The host names of the four masters that the application can add. A name that isn't set is "".
  std::vector<std::string> masters() const;
  void SetMasters(std::vector<std::string> masters);

 private:
  mutable std::mutex mutex_;
  // Guarded by mutex_:
  std::string deviceName_;
  std::vector<std::string> masters_ = std::vector<std::string>(4);
};

// Copies the text into a field of a record, and cuts off what doesn't fit.
template <size_t Size>
void Copy(char (&to)[Size], const std::string& text) {
  to[text.copy(to, Size - 1)] = '\0';
}

}  // namespace uidl
