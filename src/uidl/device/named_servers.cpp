#include "uidl/device/named_servers.h"

#include "uidl.h"

namespace uidl {

NamedServers HearMaster(Kit& kit, const std::string& uid, const Message& message,
                        bool needsAdvance) {
  if (message.command() == MSG_DEVICE_DENIED) return {.failure = UIDL_ER_DEVICE_DENIED};
  const MasterAnswer answer = ReadMasterAnswer(message);
  if (!TakeMasterAnswer(kit, answer, needsAdvance)) {
    return {.failure = UIDL_ER_DEVICE_DENIED, .seen = answer.seen};
  }
  if (answer.servers.empty()) return {.failure = UIDL_ER_NO_SERVER_LIST, .seen = answer.seen};
  kit.knownDevices().Add(uid, answer.ids, answer.servers);
  return {.addresses = answer.servers, .seen = answer.seen};
}

}  // namespace uidl
