// What the exported functions share: the process's kit, and what they have made of it.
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

// From UIDL_Initialize to UIDL_DeInitialize. A function that uses it holds it meanwhile.
struct Module {
  Module(std::shared_ptr<Kit> kit, size_t sessions) : kit(std::move(kit)), sessions(sessions) {}
  // Calls that went on meanwhile may have opened sessions after the others were closed.
  ~Module() { CloseSessions(); }
  void CloseSessions();

  const std::shared_ptr<Kit> kit;
  std::atomic<bool> isEnding = false;  // calls that wait return
  base::Handles<SessionEntry> sessions;

  std::atomic<int> wrongIds = 0;  // with which a device has tried to log in
  std::atomic<bool> listens = false;
  std::atomic<bool> stopsListening = false;

  std::mutex mutex;
  // Guarded by mutex:
  std::optional<Joined<DeviceSearch>> search;
  std::shared_ptr<Device> device;  // once it has tried to log in

  std::shared_ptr<Device> GetDevice() {
    const std::lock_guard lock(mutex);
    return device;
  }
};

// Null when the kit isn't initialised.
std::shared_ptr<Module> GetModule();

// Ends a session and frees its number, unless another call does so. The caller gives up its hold on the
// module: a callback may end the kit, which waits until nobody has one.
void CloseSession(std::shared_ptr<Module> module, int sid,
                  const std::shared_ptr<SessionEntry>& entry);

// For calls that read: in a callback they get what is there. What read returns for nothing is the last
// argument.
template <class Read>
int ReadWithin(milliseconds limit, Read read, int nothing) {
  if (limit == milliseconds(0) || MayWait()) return read(limit);
  const int result = read(milliseconds(0));
  return result == nothing ? UIDL_ER_STOPPED : result;
}

// What callers have set for the sessions to come.
class Preferences {
 public:
  static Preferences& Get();

  Limits limits() const;
  Manners manners() const;
  // What the end of the kit sets back.
  void Reset();

  std::atomic<int> sessions = 128;
  std::atomic<int> lanMs = -1;  // below 0: as usual
  std::atomic<int> p2pMs = -1;
  std::atomic<int> networkCheckMs = 10000;
  std::atomic<int> searchPort = -1;  // below 0: as usual
  std::atomic<uint32_t> silentSeconds = 60;
  std::array<std::atomic<uint8_t>, 4> options{1, 0, 0, 0};
  std::atomic<bool> usesOnlyTcpRelays = false;
  std::atomic<bool> wakesDevices = false;
  std::atomic<bool> reportsErrors = false;
  std::atomic<bool> needsAdvance = false;

  std::string deviceName() const;
  void SetDeviceName(std::string name);
  // Four customised masters; "" for one that isn't set.
  std::vector<std::string> masters() const;
  void SetMasters(std::vector<std::string> masters);

 private:
  mutable std::mutex mutex_;
  // Guarded by mutex_:
  std::string deviceName_;
  std::vector<std::string> masters_ = std::vector<std::string>(4);
};

// As much of a text as a record has room for.
template <size_t Size>
void Copy(char (&to)[Size], const std::string& text) {
  to[text.copy(to, Size - 1)] = '\0';
}

}  // namespace uidl
