#include "device_link/client_info.h"

#include <array>
#include <mutex>

#include "base/log.h"
#include "base/never_destroyed_singleton.h"

namespace device_link {
namespace {

struct Field {
  size_t maxLength;
  std::string text = {};
};

struct Store {
  std::mutex mutex;
  // Guarded by mutex:
  std::array<Field, 7> fields = {
      {{31, "symmetric"}, {31}, {63}, {31}, {63}, {31}, {31, kLibraryVersion}}};
};

Store& GetStore() {
  return base::NeverDestroyedSingleton<Store>();
}

}  // namespace

int ClientInfo::SetClientInfo(const char* text, Index index) {
  if (!text) return -1;
  base::deviceLog(base::kLogDetail, "SetClientInfo [%s] type:%d", text, index);
  Store& store = GetStore();
  const std::lock_guard lock(store.mutex);
  Field& field = store.fields[index];
  field.text = std::string(text).substr(0, field.maxLength);
  return 0;
}

std::string ClientInfo::GetClientInfo(Index index) {
  Store& store = GetStore();
  const std::lock_guard lock(store.mutex);
  return store.fields[index].text;
}

}  // namespace device_link
