// The exported functions that search for devices on the local network.
#include <algorithm>
#include <thread>

#include "base/text_format.h"
#include "uidl.h"
#include "uidl/api/module.h"

namespace uidl {
namespace {

template <class Result>
void CopyDevice(Result& result, const DeviceSearch::Device& device) {
  CopyText(result.uid, device.uid);
  CopyText(result.ip, base::FormatIpAddress(device.address));
  result.port = ntohs(device.address.sin_port);
  if constexpr (requires { result.device_name; }) CopyText(result.device_name, device.name);
}

template <class Result>
int SearchLan(Result* results, int max, int timeoutMs, int periodMs,
              uint32_t numbers = DeviceSearch::kSearchGroups) {
  if (!results || max < 1 || timeoutMs < 1 || periodMs < 1) return UIDL_ER_INVALID_ARGUMENT;
  const auto module = GetModule();
  if (!module) return UIDL_ER_NOT_INITIALIZED;
  if (!MayCurrentThreadBlock()) return UIDL_ER_STOPPED;
  const RegisteredHandler<DeviceSearch> search(module->endpoint, milliseconds(timeoutMs),
                                               milliseconds(periodMs), numbers);
  constexpr milliseconds kLook{10};
  while (!search->isFinished() && !module->isEnding) std::this_thread::sleep_for(kLook);
  const auto devices = search->GetFoundDevices(max, true);
  for (size_t i = 0; i < devices.size(); ++i) CopyDevice(results[i] = {}, devices[i]);
  return static_cast<int>(devices.size());
}

constexpr int kUsualPeriodMs = 50;

// Receives the answer to a capability query. Such a query asks a device on this machine which
// functions it supports.
class CapabilityQuery final : public MessageHandler {
 public:
  CapabilityQuery(const std::shared_ptr<Endpoint>&, std::string uid) : uid_(std::move(uid)) {}

  std::optional<Message> Wait(milliseconds limit) {
    std::unique_lock lock(mutex_);
    received_.wait_for(lock, limit, [&] { return answer_.has_value(); });
    return answer_;
  }

  bool AcceptsMessage(const Message& message) const override {
    return message.command() == MSG_QUERY_CAPABILITY_R && message.Text(16, kUidLength) == uid_;
  }
  void OnMessage(const Message& message, const Peer&) override {
    const std::lock_guard lock(mutex_);
    answer_ = message;
    received_.notify_all();
  }
  Clock::time_point RunDueTasks(Clock::time_point) override { return Clock::time_point::max(); }

 private:
  const std::string uid_;
  std::mutex mutex_;
  std::condition_variable received_;
  std::optional<Message> answer_;  // guarded by mutex_
};

}  // namespace
}  // namespace uidl

using namespace uidl;

int UIDL_Search_Device_Start(int timeoutMs, int periodMs) {
  constexpr int kShortestPeriodMs = 10;
  const auto module = GetModule();
  if (!module) return UIDL_ER_NOT_INITIALIZED;
  if (timeoutMs < 0 || periodMs < 0) return UIDL_ER_INVALID_ARGUMENT;
  const std::lock_guard lock(module->mutex);
  if (module->search && !(*module->search)->isFinished()) return UIDL_ER_SEARCH_RUNS;
  const int period = periodMs == 0 ? kUsualPeriodMs : std::max(periodMs, kShortestPeriodMs);
  module->search.emplace(module->endpoint, milliseconds(timeoutMs), milliseconds(period));
  return 0;
}

int UIDL_Search_Device_Result(UIDL_LanSearchResult* results, int max, int mode) {
  if (!results || max < 1 || mode < 0 || mode > 1) return UIDL_ER_INVALID_ARGUMENT;
  const auto module = GetModule();
  if (!module) return UIDL_ER_NO_SEARCH;
  const std::lock_guard lock(module->mutex);
  if (module->search && (*module->search)->isFinished()) module->search.reset();
  if (!module->search) return UIDL_ER_NO_SEARCH;
  const auto devices = (*module->search)->GetFoundDevices(max, mode == 1);
  for (size_t i = 0; i < devices.size(); ++i) {
    CopyDevice(results[i] = {}, devices[i]);
    results[i].is_new = devices[i].isNew;
  }
  return static_cast<int>(devices.size());
}

int UIDL_Search_Device_Stop() {
  const auto module = GetModule();
  if (!module) return UIDL_ER_NO_SEARCH;
  const std::lock_guard lock(module->mutex);
  const bool runs = module->search && !(*module->search)->isFinished();
  module->search.reset();
  return runs ? 0 : UIDL_ER_NO_SEARCH;
}

int UIDL_Set_LanSearchPort(uint32_t port) {
  if (port > UINT16_MAX) return UIDL_ER_INVALID_ARGUMENT;
  Preferences::Get().searchPort = static_cast<int>(port);
  if (const auto module = GetModule()) module->endpoint->SetLanSearchPort(port);
  return 0;
}

int UIDL_Lan_Search(LanSearchInfo* results, int max, int timeoutMs) {
  return SearchLan(results, max, timeoutMs, kUsualPeriodMs);
}

int UIDL_Lan_Search2(LanSearchInfo2* results, int max, int timeoutMs) {
  return SearchLan(results, max, timeoutMs, kUsualPeriodMs);
}

int UIDL_Lan_Search2_Ex(LanSearchInfo2* results, int max, int timeoutMs, int intervalMs) {
  return SearchLan(results, max, timeoutMs, intervalMs, 1);
}

// Sends a message with the device's uid at offset 16, and waits for the answer. Fields of the
// answer, by byte offset:
//   16  uid of the device
//   44  i32 result: see UIDL_Capability
//   48  seven capability bytes
int UIDL_Get_Capability(const char* text, UIDL_Capability* capability, uint32_t guard) {
  constexpr int kWrongGuard = -9999;
  constexpr int kOldDevice = -2;
  constexpr uint8_t kOldProtocol = 5;
  constexpr std::chrono::seconds kLimit{1};
  if (guard != UIDL_GUARD) return kWrongGuard;
  const auto module = GetModule();
  if (!module) return UIDL_ER_NO_SOCKET;
  if (!MayCurrentThreadBlock()) return UIDL_ER_STOPPED;
  const std::string uid = NormalizeUid(base::TextOrEmpty(text));
  const RegisteredHandler<CapabilityQuery> answer(module->endpoint, uid);
  Message query(MSG_QUERY_CAPABILITY, kToDevice, 44);
  query.SetText(16, uid);
  module->endpoint->Send(query, *base::ParseIpv4("127.0.0.1", module->endpoint->lanSearchPort()));
  const auto received = answer->Wait(kLimit);
  if (!received || !capability) return 0;
  const int result = static_cast<int>(received->Number32(44));
  if (result < 1) {
    capability->result = received->Byte(2) <= kOldProtocol ? kOldDevice : result;
    return 0;
  }
  *capability = {};
  CopyText(capability->uid, received->Text(16, sizeof capability->uid));
  capability->result = result;
  for (size_t i = 0; i < sizeof capability->capability; ++i) {
    capability->capability[i] = received->Byte(48 + i);
  }
  return 0;
}
