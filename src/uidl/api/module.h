// What the exported functions share: the process's kit, and what they have made of it.
#pragma once

#include <optional>

#include "uidl/api/handles.h"
#include "uidl/connect/device_search.h"
#include "uidl/kit.h"

namespace uidl {

// From UIDL_Initialize to UIDL_DeInitialize. A function that uses it holds it meanwhile.
struct Module {
  std::shared_ptr<Kit> kit;
  std::atomic<bool> isEnding = false;  // calls that wait return

  std::mutex mutex;
  std::optional<Joined<DeviceSearch>> search;  // guarded by mutex
};

// Null when the kit isn't initialised.
std::shared_ptr<Module> GetModule();

}  // namespace uidl
