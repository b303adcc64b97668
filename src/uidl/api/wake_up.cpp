// The exported functions for devices that sleep, and for clients that wake them.
#include "uidl/api/wake_up.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "base/never_destroyed_singleton.h"
#include "base/text_format.h"
#include "uidl/api/module.h"
#include "uidl/device/sleep_messages.h"
#include "uidl_device.h"

namespace uidl {
namespace {

constexpr int kWrongGuard = 9999;

// A packet that a sleeping device's network card keeps sending to a server, and the pattern by
// which the card recognises the message that wakes the device.
struct SleepRecord {
  sockaddr_in server;
  std::string packet;
  std::string pattern;
};

struct WakeUp {
  std::atomic<UIDL_LoginPacketCb> onLogin = nullptr;
  std::atomic<UIDL_SleepAnswerCb> onSleepAcknowledged = nullptr;
  std::atomic<int> acknowledgedServers = 0;

  std::mutex mutex;
  // Guarded by mutex:
  bool isInitialized = false;
  bool isOverTcp = false;
  std::vector<SleepRecord> records;  // one for each server that the device has logged in to
};

WakeUp& wakeUp() {
  return base::NeverDestroyedSingleton<WakeUp>();
}

char* CopyBytes(const std::string& bytes) {
  char* copy = static_cast<char*>(std::malloc(bytes.size()));
  if (copy) std::memcpy(copy, bytes.data(), bytes.size());
  return copy;
}

// Copies the records for the application, which frees them with UIDL_WakeUp_DeInit. The last record
// is empty and marks the end.
UIDL_WakeUpRecord* CopyRecords(const std::vector<SleepRecord>& records) {
  constexpr uint32_t kPeriodSeconds = 25;
  auto* copies =
      static_cast<UIDL_WakeUpRecord*>(std::calloc(records.size() + 1, sizeof(UIDL_WakeUpRecord)));
  if (!copies) return nullptr;
  for (size_t i = 0; i < records.size(); ++i) {
    const SleepRecord& record = records[i];
    copies[i] = {.server = record.server.sin_addr.s_addr,
                 .port = ntohs(record.server.sin_port),
                 .packet_length = record.packet.size(),
                 .packet = CopyBytes(record.packet),
                 .period = kPeriodSeconds,
                 .pattern_length = record.pattern.size(),
                 .pattern = CopyBytes(record.pattern)};
  }
  return copies;
}

std::shared_ptr<Login> GetLogin() {
  const auto module = GetModule();
  const auto device = module ? module->GetDevice() : nullptr;
  return device ? device->login() : nullptr;
}

uint32_t MakeRandomSerial() {
  return static_cast<uint32_t>(base::RandomNumber()) << 1 | 1;
}

}  // namespace

void OnLoginSent(const Message& login, const sockaddr_in& server, bool isOverTcp) {
  if (const auto callback = wakeUp().onLogin.load()) {
    const auto bytes = login.DataFrom(0);
    callback(reinterpret_cast<const char*>(bytes.data()), static_cast<int>(bytes.size()),
             server.sin_addr.s_addr, ntohs(server.sin_port), isOverTcp);
  }
  const std::lock_guard lock(wakeUp().mutex);
  wakeUp().isOverTcp = isOverTcp;
  if (!wakeUp().isInitialized || isOverTcp) return;
  const auto isIt = [&](const SleepRecord& record) { return IsSameAddress(record.server, server); };
  if (std::ranges::any_of(wakeUp().records, isIt)) return;
  const std::string uid = login.Text(16, kUidLength);
  wakeUp().records.push_back({server, MakeSleepingLoginPacket(login), MakeWakeUpPattern(uid)});
}

void OnSleepAcknowledged(const sockaddr_in& server) {
  ++wakeUp().acknowledgedServers;
  if (const auto callback = wakeUp().onSleepAcknowledged.load()) {
    callback(server.sin_addr.s_addr, ntohs(server.sin_port));
  }
}

}  // namespace uidl

using namespace uidl;

void UIDL_WakeUp_Init() {
  const std::lock_guard lock(wakeUp().mutex);
  wakeUp().records.clear();
  wakeUp().acknowledgedServers = 0;
  wakeUp().isInitialized = true;
}

void UIDL_WakeUp_DeInit(UIDL_WakeUpRecord* records) {
  for (UIDL_WakeUpRecord* record = records; record && record->packet; ++record) {
    std::free(record->packet);
    std::free(record->pattern);
  }
  std::free(records);
  const std::lock_guard lock(wakeUp().mutex);
  wakeUp().records.clear();
  wakeUp().isInitialized = false;
}

int UIDL_WakeUp_Get_SleepPacket(void (*callback)(UIDL_WakeUpRecord* records, int count, int result),
                                int timeoutMs) {
  constexpr milliseconds kUsualLimit{6000};
  if (!callback || timeoutMs < 0) return UIDL_ER_INVALID_ARGUMENT;
  const auto login = GetLogin();
  if (!login) return UIDL_ER_NO_TASK;
  wakeUp().acknowledgedServers = 0;
  const uint32_t serial = MakeRandomSerial();
  const std::string& uid = login->uid();
  login->GoToSleep(
      serial, timeoutMs == 0 ? kUsualLimit : milliseconds(timeoutMs),
      [callback, serial, uid](const std::vector<sockaddr_in>& servers) {
        if (servers.empty()) return callback(nullptr, 0, UIDL_ER_TIMED_OUT);
        std::vector<SleepRecord> records;
        for (const sockaddr_in& server : servers) {
          records.push_back({server, MakeSleepingDeviceKeepAlive(uid, serial).Scrambled(),
                             MakeWakeUpPattern(uid)});
        }
        callback(CopyRecords(records), static_cast<int>(records.size()), 0);
      });
  return 0;
}

int UIDL_WakeUp_Get_KeepAlivePacket(UIDL_WakeUpRecord** records, int* count) {
  if (!records || !count) return UIDL_ER_INVALID_ARGUMENT;
  const std::lock_guard lock(wakeUp().mutex);
  if (!wakeUp().isInitialized) return UIDL_ER_WAKE_UP_NOT_INITIALIZED;
  if (wakeUp().isOverTcp) return UIDL_ER_LOGIN_OVER_TCP;
  *records = CopyRecords(wakeUp().records);
  *count = *records ? static_cast<int>(wakeUp().records.size()) : 0;
  return 0;
}

int UIDL_WakeUp_ResponsedServerNum() {
  return wakeUp().acknowledgedServers;
}

int UIDL_WakeUp_WakeDevice(const char* uid, void*, void*) {
  return UIDL_Send_WakeUp_Internal(uid, UIDL_GUARD);
}

void UIDL_WakeUp_Setup_Auto_WakeUp(int isOn) {
  Preferences::Get().wakesDevices = isOn != 0;
}

int UIDL_Send_WakeUp_Internal(const char* text, uint32_t guard) {
  constexpr int kNotSent = -1;
  const auto module = GetModule();
  const std::string uid = NormalizeUid(base::TextOrEmpty(text));
  if (guard != UIDL_GUARD || !module || uid.empty()) return kNotSent;
  const Message message = MakeWakeUpMessage(uid);
  int result = kNotSent;
  for (const sockaddr_in& server : module->endpoint->knownDevices().FindDevice(uid).servers) {
    result = module->endpoint->Send(message, server) ? static_cast<int>(message.size()) : 0;
  }
  return result;
}

int UIDL_Setup_Auto_WakeUp_Internal(int isOn, uint32_t guard) {
  if (guard != UIDL_GUARD) return kWrongGuard;
  UIDL_WakeUp_Setup_Auto_WakeUp(isOn);
  return 0;
}

uint32_t UIDL_Get_RandomID32(uint32_t guard) {
  return guard == UIDL_GUARD ? MakeRandomSerial() : kWrongGuard;
}

int UIDL_Get_SleepingDevicePacket(char** packet, int* length, uint32_t value, uint32_t guard) {
  if (guard != UIDL_GUARD) return kWrongGuard;
  const auto login = GetLogin();
  if (!packet || !length || !login) return UIDL_ER_INVALID_ARGUMENT;
  const Message message = MakeSleepingDeviceKeepAlive(login->uid(), value);
  const auto bytes = message.DataFrom(0);
  *packet = CopyBytes({bytes.begin(), bytes.end()});
  *length = *packet ? static_cast<int>(bytes.size()) : 0;
  return *packet ? 0 : UIDL_ER_NO_MEMORY;
}

void UIDL_Register_LoginPacketCallback(UIDL_LoginPacketCb callback, uint32_t guard) {
  UIDL_LoginPacketCb none = nullptr;
  if (guard == UIDL_GUARD) wakeUp().onLogin.compare_exchange_strong(none, callback);
}

void UIDL_UnRegister_LoginPacketCallback(uint32_t guard) {
  if (guard == UIDL_GUARD) wakeUp().onLogin = nullptr;
}

void UIDL_Register_LoginR_SleepCallback(UIDL_SleepAnswerCb callback, uint32_t guard) {
  UIDL_SleepAnswerCb none = nullptr;
  if (guard == UIDL_GUARD) wakeUp().onSleepAcknowledged.compare_exchange_strong(none, callback);
}

void UIDL_UnRegister_LoginR_SleepCallback(uint32_t guard) {
  if (guard == UIDL_GUARD) wakeUp().onSleepAcknowledged = nullptr;
}
