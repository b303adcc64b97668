// The exported functions of canal.h, except those that only clients use.
#include "canal.h"

#include <algorithm>
#include <climits>
#include <cstdio>
#include <cstring>
#include <utility>

#include "base/bytes.h"
#include "base/never_destroyed_singleton.h"
#include "uidl/api/canal_listener.h"
#include "uidl/api/canals.h"

namespace uidl {

CanalThread::Callbacks MakeCanalCallbacks(const AvEntryPointer& entry) {
  return {.onStatus =
              [weak = std::weak_ptr(entry)](int code, int value) {
                if (const auto entry = weak.lock()) entry->ReportStatus(code, value);
              },
          .onEnd =
              [weak = std::weak_ptr(entry)](int code) {
                const auto entry = weak.lock();
                if (entry && entry->endError == 0) entry->ReportChannelEnd(code);
              }};
}

int StartCanal(int index) {
  const auto entry = FindAvEntry(index).entry;
  if (entry && CanalThread::StartThread(entry->canal())) return index;
  if (const auto table = AvTable::Get()) table->CloseChannel(index);
  return AV_ER_TASK_FAILED;
}

namespace {

constexpr size_t kUsualLimit = 256 * 1024;

size_t BufferLimit(int kilobytes) {
  return kilobytes > 0 ? size_t(kilobytes) * 1024 : kUsualLimit;
}

uint8_t CountViewers() {
  const auto table = AvTable::Get();
  return static_cast<uint8_t>(table ? table->viewerCount() : 0);
}

// Returns the AV index of the first open media channel for which "matches" returns true. Returns -1
// if there is none.
template <class IsIt>
int FindCanal(IsIt matches) {
  const auto table = AvTable::Get();
  if (!table) return -1;
  for (const auto& entry : table->entries().GetAll()) {
    if (entry && entry->endError == 0 && matches(*entry)) return entry->index;
  }
  return -1;
}

// ---- the module

struct Process {
  std::mutex mutex;
  // Guarded by mutex:
  bool isInitialized = false;
  bool hasStartedLibrary = false;
  bool hasStartedAv = false;
  int channel = 0;
  std::shared_ptr<CanalListener> listener;
};

Process& process() {
  return base::NeverDestroyedSingleton<Process>();
}

std::shared_ptr<CanalListener> GetListener() {
  const std::lock_guard lock(process().mutex);
  return process().listener;
}

// Initialises the libraries of uidl.h and av.h, unless the application has done so itself. Returns
// how many canals can be open at a time, or a negative error code. process().mutex must be locked.
int Initialize(int sessions, int canals, uint16_t port) {
  if (sessions <= 0 || canals <= 0 || canals > INT_MAX / sessions) return AV_ER_BAD_ARGUMENT;
  if (process().isInitialized) return AV_ER_ALREADY_STARTED;
  UIDL_Set_Max_Session_Number(sessions);
  const int startError = UIDL_Initialize2(port);
  if (startError != 0 && startError != UIDL_ER_ALREADY_INITIALIZED) return startError;
  const bool hadAv = AvTable::Get() != nullptr;
  const int64_t all = int64_t{sessions} * canals;
  const int count = avInitialize(static_cast<int>(std::min<int64_t>(all, INT32_MAX)));
  if (count < 0) {
    if (startError == 0) UIDL_DeInitialize();
    return count;
  }
  process().isInitialized = true;
  process().hasStartedLibrary = startError == 0;
  process().hasStartedAv = !hadAv;
  return count;
}

}  // namespace
}  // namespace uidl

using namespace uidl;

int DIDIZ2_ServerInitial(int sessions, int canals, uint16_t port) {
  const std::lock_guard lock(process().mutex);
  return Initialize(sessions, canals, port);
}

int DIDIZ2_SetCanalLimit(int sessions, int canals) {
  return DIDIZ2_ServerInitial(sessions, canals, 0);
}

int DIDIZ2_GetVersion(char* buffer, int size) {
  if (!buffer || size < 2) return AV_ER_BAD_ARGUMENT;
  uint32_t libraryVersion = 0;
  UIDL_Get_Version(&libraryVersion);
  const auto av = static_cast<uint32_t>(avGetAVApiVer());
  const auto byte = [](uint32_t version, int index) { return version >> (24 - 8 * index) & 0xff; };
  std::snprintf(buffer, static_cast<size_t>(size),
                "ZARODAR version[%u.%u.%u.%u] DIDIZ2 version[%u.%u.%u.%u]\n",
                byte(libraryVersion, 0), byte(libraryVersion, 1), byte(libraryVersion, 2),
                byte(libraryVersion, 3), byte(av, 0), byte(av, 1), byte(av, 2), byte(av, 3));
  return 0;
}

int DIDIZ2_GetAVCanalBySIDChannel(int sid, int channel) {
  return FindCanal(
      [&](const AvEntry& entry) { return entry.sid == sid && entry.channel == channel; });
}

int DIDIZ2_GetAVCanalByUIDChannel(const char* uid, int channel) {
  if (!uid || channel < 0) return AV_ER_BAD_ARGUMENT;
  const std::string wanted(uid, strnlen(uid, kUidLength));
  return FindCanal([&](const AvEntry& entry) {
    return entry.channel == channel && entry.session->uid() == wanted;
  });
}

int DIDIZ2_GetSessionIDByAVCanal(int canal) {
  const auto [entry, error] = FindAvEntry(canal, -1);
  return entry ? entry->sid : error;
}

int DIDIZ2_GetChannelByAVCanal(int canal) {
  const auto [entry, error] = FindAvEntry(canal, -1);
  return entry ? entry->channel : error;
}

int DIDIZ2_GetUIDByAVCanal(int canal, char* uid) {
  if (!uid) return AV_ER_BAD_ARGUMENT;
  const auto [entry, error] = FindAvEntry(canal);
  if (!entry) return error;
  uid[entry->session->uid().copy(uid, kUidLength)] = '\0';
  return 0;
}

// ---- messages

int DIDIZ2_SendIOCtrl(int canal, uint32_t type, const void* data, int length) {
  return DIDIZ2_SendIOCtrlWithCallBack(canal, type, data, length, nullptr);
}

int DIDIZ2_SendIOCtrlWithCallBack(int canal, uint32_t type, const void* data, int length,
                                  DIDIZ2_IoCtrlDoneCb done) {
  if (length < 0 || (length > 0 && !data)) return AV_ER_BAD_ARGUMENT;
  return RunWithCanal(canal, [&](CanalThread& thread, AvEntry& entry) {
    CanalThread::DeliveryHandler onDone;
    if (done) {
      onDone = [done, canal, type, user = entry.user.load()] { done(0, canal, type, user); };
    }
    return thread.QueueIOCtrl(type, base::AsBytes(data, length), std::move(onDone));
  });
}

// ---- device

int DIDIZ2_ServerStart(const char* uid, int channel, int service_type, AV_PasswordCb check,
                       AV_StatusCb status, AV_CanalStatusCb canal_status,
                       DIDIZ2_ServerIoCtrlCb io_ctrl) {
  constexpr int kUsualSessions = 128;
  constexpr int kUsualCanals = 16;
  if (UIDL_IsLiteMode(UIDL_GUARD)) return AV_ER_LITE_MODE;
  const bool isComplete = uid && *uid && check && status;
  if (!isComplete || channel >= static_cast<int>(Link::kChannelCount)) return AV_ER_BAD_ARGUMENT;
  std::shared_ptr<CanalListener> earlier;
  {
    const std::lock_guard lock(process().mutex);
    earlier.swap(process().listener);
  }
  if (earlier) earlier->Stop();
  const std::lock_guard lock(process().mutex);
  // While the mutex was unlocked, another thread may have started a listener.
  if (process().listener) return AV_ER_ALREADY_STARTED;
  if (!process().isInitialized) {
    if (const int count = Initialize(kUsualSessions, kUsualCanals, 0); count < 0) return count;
  }
  if (channel >= 0) process().channel = channel;
  const auto listener = std::make_shared<CanalListener>(CanalListener::Options{
      uid, process().channel, service_type, check, status, canal_status, io_ctrl});
  if (!CanalListener::Start(listener)) return AV_ER_TASK_FAILED;
  process().listener = listener;
  return 0;
}

int DIDIZ2_ServerStop() {
  std::shared_ptr<CanalListener> listener;
  bool hasStartedLibrary;
  bool hasStartedAv;
  {
    const std::lock_guard lock(process().mutex);
    listener.swap(process().listener);
    hasStartedLibrary = std::exchange(process().hasStartedLibrary, false);
    hasStartedAv = std::exchange(process().hasStartedAv, false);
    process().isInitialized = false;
  }
  if (listener) listener->Stop();
  if (const auto table = AvTable::Get()) {
    for (const auto& entry : table->entries().GetAll()) {
      if (entry && entry->canal()) DIDIZ2_ServerStopCanal(entry->index);
    }
  }
  if (hasStartedAv) avDeInitialize();
  if (hasStartedLibrary) UIDL_DeInitialize();
  return 0;
}

int DIDIZ2_ServerStopCanal(int canal) {
  const auto table = AvTable::Get();
  const auto entry = table ? table->entries().Get(canal) : nullptr;
  if (!entry) return 0;
  table->CloseChannel(canal);
  if (entry->endError == 0) UIDL_Session_Close(entry->sid);
  return 0;
}

int DIDIZ2_ServerExitCanal(int sid, uint8_t channel) {
  return avServExit(sid, channel);
}

uint32_t DIDIZ2_GetListenTaskRunTime() {
  return CanalListener::lastListenTime;
}

int DIDIZ2_CreateChannelForSend(int sid, int timeout_s, int service_type, uint8_t channel,
                                int resend, AV_StatusCb status, AV_CanalStatusCb canal_status) {
  const auto listener = GetListener();
  if (!status && listener) status = listener->onStatus();
  const int index = OpenAvServer(
      sid, channel, MakeServerOptions(nullptr, static_cast<uint32_t>(service_type), resend != 0),
      [&](const AvEntryPointer& entry) {
        if (listener) listener->ForwardMessagesToApplication(entry);
        entry->onStatus = status;
        entry->onCanalStatus = canal_status;
        entry->canalServer = std::make_shared<CanalServer>(
            entry->server, MakeCanalCallbacks(entry), std::chrono::seconds(std::max(timeout_s, 0)));
      });
  return index < 0 ? index : StartCanal(index);
}

int DIDIZ2_ReleaseChannelForSend(int canal) {
  return avServStop(canal);
}

int DIDIZ2_SendFrameData(int canal, uint16_t codec, uint8_t flags, const void* data, int length) {
  if (!data || length <= 0) return AV_ER_BAD_ARGUMENT;
  return RunWithCanalServer(canal, [&](CanalServer& server) {
    return server.SendVideo(codec, flags, CountViewers(), base::AsBytes(data, length));
  });
}

int DIDIZ2_SendAudioData(int canal, uint16_t codec, uint8_t flags, const void* data, int length) {
  if (!data || length <= 0) return AV_ER_BAD_ARGUMENT;
  return RunWithCanalServer(canal, [&](CanalServer& server) {
    return server.SendSound(codec, flags, CountViewers(), base::AsBytes(data, length));
  });
}

int DIDIZ2_SendMetaData(int canal, const void* data, int length, const void* info,
                        int info_length) {
  if (!data || length <= 0) return AV_ER_BAD_ARGUMENT;
  return RunWithCanalServer(canal, [&](CanalServer& server) {
    return server.SendMetaData(base::AsBytes(data, length), base::AsBytes(info, info_length));
  });
}

int DIDIZ2_ServerSetCongestionCtrlMode(int canal, uint32_t mode) {
  if (mode > DIDIZ2_AT_ONCE) return AV_ER_BAD_ARGUMENT;
  return RunWithCanalServer(canal, [&](CanalServer& server) {
    server.SetSendMode(mode);
    return 0;
  });
}

int DIDIZ2_ServerSetDASAEnable(int canal, uint32_t mode, int window, int usage, int least_seconds,
                               int good_seconds, int ratio, int level) {
  const int error = DIDIZ2_ServerSetCongestionCtrlMode(canal, mode);
  if (error != 0) return error;
  return avDASASetting(canal, 1, window, usage, least_seconds, good_seconds, ratio, level);
}

int DIDIZ2_ServerSetDASAReset(int canal, int level) {
  return avDASAReset(canal, level);
}

int DIDIZ2_ServerSetVideoPreBufSize(int canal, int kilobytes) {
  return RunWithCanalServer(canal, [&](CanalServer& server) {
    server.SetVideoQueueLimit(BufferLimit(kilobytes));
    return 0;
  });
}

int DIDIZ2_ServerSetAudioPreBufSize(int canal, int kilobytes) {
  return RunWithCanalServer(canal, [&](CanalServer& server) {
    server.SetSoundQueueLimit(BufferLimit(kilobytes));
    return 0;
  });
}

int DIDIZ2_ServerSetIoCtrlBufSize(int canal, int kilobytes) {
  return RunWithCanal(canal, [&](CanalThread& thread, AvEntry&) {
    thread.SetIOCtrlQueueLimit(BufferLimit(kilobytes));
    return 0;
  });
}

int DIDIZ2_ServerCleanBuf(int canal, int timeout_s) {
  return RunWithCanalServer(canal, [&](CanalServer& server) {
    return server.ClearBuffers(kVideoAndAudio, TimeoutOrDefault(timeout_s));
  });
}

int DIDIZ2_ServerCleanVideoBuf(int canal, int timeout_s) {
  return RunWithCanalServer(canal, [&](CanalServer& server) {
    return server.ClearBuffers(kVideo, TimeoutOrDefault(timeout_s));
  });
}

int DIDIZ2_ServerCleanAudioBuf(int canal, int timeout_s) {
  return RunWithCanalServer(canal, [&](CanalServer& server) {
    return server.ClearBuffers(kAudio, TimeoutOrDefault(timeout_s));
  });
}

int DIDIZ2_GetStatisticalData(int canal, AV_ServerStatistics* statistics) {
  if (!statistics) return AV_ER_BAD_ARGUMENT;
  const auto [entry, error] = FindAvEntry(canal);
  if (entry) *statistics = entry->avChannel().serverStatistics();
  return error;
}
