// The exported functions of av.h: video, sound and messages over the channels of a session.
#include "av.h"

#include <algorithm>
#include <set>

#include "base/bytes.h"
#include "base/text_format.h"
#include "base/thread.h"
#include "base/undying.h"
#include "uidl/api/av_table.h"

namespace uidl {
namespace {

using base::Text;
using std::chrono::seconds;

// Sessions for which avClientStart (logins) or avServStart (starts) doesn't wait for the peer.
struct InBackground {
  std::mutex mutex;
  // Guarded by mutex:
  std::set<int> logins;
  std::set<int> starts;
};

InBackground& inBackground() {
  return base::Undying<InBackground>();
}

bool IsIn(const std::set<int> InBackground::*sessions, int sid) {
  const std::lock_guard lock(inBackground().mutex);
  return (inBackground().*sessions).contains(sid);
}

void Set(std::set<int> InBackground::*sessions, int sid, bool isIn) {
  const std::lock_guard lock(inBackground().mutex);
  if (isIn) {
    (inBackground().*sessions).insert(sid);
  } else {
    (inBackground().*sessions).erase(sid);
  }
}

Clock::time_point In(uint32_t ms) {
  return Clock::now() + milliseconds(ms);
}

// If the error is a mistake of the application, reports it to the servers.
// Returns the result unchanged.
int Report(int sid, int result, const char* function) {
  constexpr int kReported[] = {AV_ER_CHANNEL_TAKEN, AV_ER_ACCOUNT_TOO_LONG, AV_ER_LITE_MODE,
                               AV_ER_NOT_STARTED,   AV_ER_NO_FREE_CHANNEL,  AV_ER_NO_MEMORY,
                               UIDL_ER_CHANNEL_OFF, UIDL_ER_NOT_INITIALIZED};
  if (sid >= 0 && std::ranges::find(kReported, result) != std::end(kReported)) {
    UIDL_SendErrorCode(sid, result, function, nullptr, 0);
  }
  return result;
}

int LogIn(int sid, const AvLogin& login, uint32_t timeoutS, uint32_t* serviceType, uint8_t channel,
          int* resend) {
  const bool waits = !IsIn(&InBackground::logins, sid);
  if (waits && !MayWait()) return UIDL_ER_STOPPED;
  const auto table = AvTable::Get();
  const int index = OpenAvClient(sid, channel);
  if (index < 0) return index;
  const AvEntryPointer entry = table->entries().Get(index);
  if (!entry) return AV_ER_CLIENT_ABORTED;
  AvClient& client = *entry->client;
  if (!waits) {
    const int error = client.BeginLogIn(login.account, login.password, login.wantsResending);
    if (error != 0) table->Close(index);
    return error != 0 ? error : index;
  }
  const int error = client.LogIn(login.account, login.password, Clock::now() + seconds(timeoutS),
                                 login.wantsResending);
  if (error != 0) {
    table->Close(index);
    return error;
  }
  if (serviceType) *serviceType = client.answer()->serviceType;
  if (resend) *resend = client.answer()->resends;
  return index;
}

int WaitForClient(int sid, uint8_t channel, AvServer::Options options, uint32_t timeoutS,
                  int* resend) {
  constexpr uint32_t kLongest = 4294966;
  if (resend) *resend = 0;
  const bool waits = !IsIn(&InBackground::starts, sid);
  if (waits && !MayWait()) return UIDL_ER_STOPPED;
  const auto table = AvTable::Get();
  const int index = OpenAvServer(sid, channel, std::move(options));
  if (index < 0 || !waits) return index;
  const AvEntryPointer entry = table->entries().Get(index);
  if (!entry) return AV_ER_SERVER_ABORTED;
  const bool isLimited = timeoutS != 0 && timeoutS <= kLongest;
  const int error = entry->server->WaitForClient(isLimited ? Clock::now() + seconds(timeoutS)
                                                           : AvChannel::kForEver);
  if (error != 0) {
    table->Close(index);
    return error;
  }
  if (resend) *resend = entry->server->resends();
  return index;
}

// Starts a reset without waiting until the client has confirmed it. The request is repeated
// whenever the device tries to send a frame, and a new reset may replace it.
int BeginReset(AvServer& server, AvKind kind) {
  const int error = server.BeginReset(kind);
  if (error == 0) server.GiveUpReset();
  return error;
}

// Makes the options of a server that accepts this account and password only. Null accepts any text.
AvServer::Options Expect(const char* account, const char* password, uint32_t serviceType) {
  const auto isRight = [](const std::optional<std::string>& expected, const std::string& text) {
    return !expected || *expected == text;
  };
  const auto optional = [](const char* text) {
    return text ? std::optional<std::string>(text) : std::nullopt;
  };
  return {.check =
              [=, account = optional(account), password = optional(password)](
                  const std::string& itsAccount, const std::string& itsPassword) {
                return isRight(account, itsAccount) && isRight(password, itsPassword);
              },
          .serviceType = serviceType};
}

// Calls a function with the server of an AV index. If the index isn't in use, and this process has
// never had a server, the result is AV_ER_NOT_SUPPORTED.
template <class Send>
int SendAsDevice(int av, Send send) {
  const auto table = AvTable::Get();
  const bool isDevice = table && table->isDevice();
  return WithAvServer(av, send, isDevice ? AV_ER_SESSION_INVALID : AV_ER_NOT_SUPPORTED);
}

// Returns how much of the limit is in use, from 0 to 1. Returns 0 if the limit is 0.
float Rate(size_t bytes, size_t limit) {
  return limit == 0 ? 0.0f : std::min(1.0f, static_cast<float>(bytes) / static_cast<float>(limit));
}

}  // namespace
}  // namespace uidl

using namespace uidl;

// ---- the module

int avGetAVApiVer() {
  return kKitVersion;
}

void AV_Set_Log_Path(const char*, int) {}

int AvCheckChannelLastStatus(int av) {
  constexpr int kNoSuchIndex = -1;
  const int error = FindAv(av, 0).error;
  return error == AV_ER_BAD_ARGUMENT || error == AV_ER_NOT_STARTED ? kNoSuchIndex : error;
}

int avSetCanalStatusCB(int av, AV_CanalStatusCb callback) {
  const auto [entry, error] = FindAv(av, AV_ER_BAD_ARGUMENT);
  if (entry) entry->onCanalStatus = callback;
  return error;
}

int avSetServerStatusCB(int av, AV_StatusCb callback) {
  const auto [entry, error] = FindAv(av, AV_ER_BAD_ARGUMENT);
  if (entry) entry->onStatus = callback;
  return error;
}

int avEnableCheckSendIOCtrlByTask(int av) {
  const auto [entry, error] = FindAv(av, AV_ER_BAD_ARGUMENT);
  if (entry) entry->sendsInBackground = true;
  return error;
}

int avEnableCheckLoginToServerByTask(int sid, int is_on) {
  Set(&InBackground::logins, sid, is_on != 0);
  return 0;
}

int avEnableCheckClientStartByTask(int sid) {
  Set(&InBackground::starts, sid, true);
  return 0;
}

// ---- messages

int avSendIOCtrl(int av, uint32_t type, const void* data, int length) {
  const auto bytes = base::AsBytes(data, length);
  const int wrongIndex = CheckAvIndex(AvTable::Get().get(), av);
  if (wrongIndex != 0) return wrongIndex;
  if (bytes.size() > kLongestIOCtrl) return AV_ER_TOO_BIG;
  const auto [entry, error] = FindAv(av);
  if (!entry) return error;
  if (length < 0 || (length > 0 && !data)) return AV_ER_BAD_ARGUMENT;
  if (!entry->sendsInBackground && MayWait()) return entry->av().SendIOCtrl(type, bytes);
  const int result = entry->av().BeginIOCtrl(type, bytes);
  // The message has to be repeated on another thread until the peer confirms it. A
  // canal has such a thread.
  if (result == 0 && !entry->canal()) {
    base::RunInBackground([entry = entry] { entry->av().FinishIOCtrl(); });
  }
  return result;
}

int avSendIOCtrlExit(int av) {
  const auto [entry, error] = FindAv(av);
  if (entry) entry->av().AbortIOCtrl();
  return error;
}

int avRecvIOCtrl(int av, uint32_t* type, void* buffer, int size, uint32_t timeout_ms) {
  if (!type && !buffer) return AvTable::Get() ? AV_ER_BAD_ARGUMENT : AV_ER_NOT_STARTED;
  const auto [entry, error] = FindAv(av);
  if (!entry) return error;
  IOCtrl message;
  const int result = ReadWithin(
      milliseconds(timeout_ms),
      [&](milliseconds limit) { return entry->av().RecvIOCtrl(message, Clock::now() + limit); },
      AV_ER_TIMED_OUT);
  if (result == AV_ER_TIMED_OUT && timeout_ms == 0) return AV_ER_FRAME_NOT_READY;
  if (result != 0) return result;
  const auto room = AsRoom(buffer, size);
  if (message.data.size() > room.size()) return AV_ER_BUFFER_TOO_SMALL;
  if (type) *type = message.type;
  std::ranges::copy(message.data, room.begin());
  return static_cast<int>(message.data.size());
}

// ---- client

int avClientStart(int sid, const char* account, const char* password, uint32_t timeout_s,
                  uint32_t* service_type, uint8_t channel) {
  const AvLogin login{.account = Text(account), .password = Text(password)};
  return Report(sid, LogIn(sid, login, timeout_s, service_type, channel, nullptr), "avClientStart");
}

int avClientStart2(int sid, const char* account, const char* password, uint32_t timeout_s,
                   uint32_t* service_type, uint8_t channel, int* resend) {
  const AvLogin login{.account = Text(account), .password = Text(password), .wantsResending = true};
  return Report(sid, LogIn(sid, login, timeout_s, service_type, channel, resend), "avClientStart2");
}

int avClientStop(int av) {
  const auto table = AvTable::Get();
  if (!table) return AV_ER_NOT_STARTED;
  table->Close(av);
  return 0;
}

int avClientExit(int sid, uint8_t channel) {
  const auto table = AvTable::Get();
  const auto entry = table ? table->Find(sid, channel) : nullptr;
  if (!entry || !entry->client) return AV_ER_BAD_ARGUMENT;
  entry->client->AbortLogIn();
  return 0;
}

void avClientSetMaxBufSize(uint32_t kilobytes) {
  AvChannel::unreadLimit = size_t{kilobytes} * 1024;
}

int avRecvFrameData(int av, void* buffer, int size, void* info, int info_size, uint32_t* number) {
  if (!buffer || size <= 0 || !number) {
    return AvTable::Get() ? AV_ER_BAD_ARGUMENT : AV_ER_NOT_STARTED;
  }
  return WithAvClient(av, [&](AvClient& client) {
    FrameRoom room{
        .data = AsRoom(buffer, size), .info = AsRoom(info, info_size), .cuttableInfo = UINT16_MAX};
    const int result = client.ReadVideo(room);
    *number = room.number;
    return result;
  });
}

int avRecvFrameData2(int av, void* buffer, int size, int* received, int* frame_size, void* info,
                     int info_size, int* info_length, uint32_t* number) {
  const bool isComplete = buffer && size > 0 && received && frame_size && number;
  if (!isComplete) return AvTable::Get() ? AV_ER_BAD_ARGUMENT : AV_ER_NOT_STARTED;
  return WithAvClient(av, [&](AvClient& client) {
    FrameRoom room{.data = AsRoom(buffer, size), .info = AsRoom(info, info_size)};
    const int result = client.ReadVideo(room);
    *received = static_cast<int>(room.received);
    *frame_size = static_cast<int>(room.size);
    *number = room.number;
    if (info_length) *info_length = static_cast<int>(room.infoLength);
    return result;
  });
}

int avClientDropFrames(int av) {
  return WithAvClient(av, [](AvClient& client) { return client.DropVideo(); });
}

float avClientRecvBufUsageRate(int av) {
  float rate = 0;
  const int error = WithAvClient(av, [&](AvClient& client) {
    rate = Rate(client.unreadVideo(), AvChannel::unreadLimit);
    return 0;
  });
  return error != 0 ? static_cast<float>(error) : rate;
}

int avRecvAudioData(int av, void* buffer, int size, void* info, int info_size, uint32_t* number) {
  if (!buffer || size <= 0 || !number) {
    return AvTable::Get() ? AV_ER_BAD_ARGUMENT : AV_ER_NOT_STARTED;
  }
  return WithAvClient(av, [&](AvClient& client) {
    FrameRoom room{.data = AsRoom(buffer, size), .info = AsRoom(info, info_size)};
    const int result = client.ReadSound(room);
    *number = room.number;
    return result;
  });
}

int avCheckAudioBuf(int av) {
  return WithAvClient(av, [](AvClient& client) { return client.CountSounds(); });
}

void avSetAudioSlotSize(int av, int count) {
  const auto entry = FindAv(av).entry;
  if (entry) entry->av().GrowSoundSlots(static_cast<size_t>(std::max(count, 0)));
}

int avSetAudioLostCondition(int av, int frames) {
  if (frames < 0) return AV_ER_BAD_ARGUMENT;
  return WithAvClient(av, [&](AvClient& client) {
    client.SetSoundLostCondition(static_cast<uint32_t>(frames));
    return 0;
  });
}

int avClientCleanLocalVideoBuf(int av) {
  return WithAvClient(
      av,
      [](AvClient& client) {
        client.CleanLocalVideo();
        return 0;
      },
      AV_ER_BAD_ARGUMENT);
}

int avClientCleanAudioBuf(int av) {
  return WithAvClient(
      av,
      [](AvClient& client) {
        client.CleanSound();
        return 0;
      },
      AV_ER_BAD_ARGUMENT);
}

int avClientCleanLocalBuf(int av) {
  const int error = avClientCleanLocalVideoBuf(av);
  return error != 0 ? error : avClientCleanAudioBuf(av);
}

int avClientCleanVideoBuf(int av) {
  if (!MayWait()) return avClientCleanVideoBuf_NB(av);
  return WithAvClient(
      av, [](AvClient& client) { return client.CleanVideo(AvChannel::kForEver); },
      AV_ER_BAD_ARGUMENT);
}

int avClientCleanVideoBuf_NB(int av) {
  return WithAvClient(
      av, [](AvClient& client) { return client.BeginCleanVideo(); }, AV_ER_BAD_ARGUMENT);
}

int avClientCleanBuf(int av) {
  const int error = avClientCleanVideoBuf(av);
  return error != 0 ? error : avClientCleanAudioBuf(av);
}

// ---- device

int avServStart(int sid, const char* account, const char* password, uint32_t timeout_s,
                uint32_t service_type, uint8_t channel) {
  const bool isTooLong = std::max(Text(account).size(), Text(password).size()) >= kLoginField;
  const int result = isTooLong
                         ? AV_ER_ACCOUNT_TOO_LONG
                         : WaitForClient(sid, channel, Expect(account, password, service_type),
                                         timeout_s, nullptr);
  return Report(sid, result, "avServStart");
}

int avServStart2(int sid, AV_PasswordCb check, uint32_t timeout_s, uint32_t service_type,
                 uint8_t channel) {
  const int result =
      WaitForClient(sid, channel, AskPasswordCb(check, service_type, false), timeout_s, nullptr);
  return Report(sid, result, "avServStart2");
}

int avServStart3(int sid, AV_PasswordCb check, uint32_t timeout_s, uint32_t service_type,
                 uint8_t channel, int* resend) {
  const int result =
      WaitForClient(sid, channel, AskPasswordCb(check, service_type, true), timeout_s, resend);
  return Report(sid, result, "avServStart3");
}

int avServStop(int av) {
  return avClientStop(av);
}

int avServExit(int sid, uint8_t channel) {
  const auto table = AvTable::Get();
  const auto entry = table ? table->Find(sid, channel) : nullptr;
  if (!entry || !entry->server) return AV_ER_BAD_ARGUMENT;
  entry->server->AbortWait();
  return 0;
}

int avSendFrameData(int av, const void* data, int length, const void* info, int info_length) {
  if (!data || length <= 0) return AvTable::Get() ? AV_ER_BAD_ARGUMENT : AV_ER_NOT_STARTED;
  return SendAsDevice(av, [&](AvServer& server) {
    return server.SendVideo(base::AsBytes(data, length), base::AsBytes(info, info_length));
  });
}

int avSendAudioData(int av, const void* data, int length, const void* info, int info_length) {
  const auto bytes = base::AsBytes(data, length);
  const auto infoBytes = base::AsBytes(info, info_length);
  if (bytes.empty()) return AvTable::Get() ? AV_ER_BAD_ARGUMENT : AV_ER_NOT_STARTED;
  const bool isTooLong = bytes.size() + infoBytes.size() > kLargestSound;
  if (isTooLong) return AvTable::Get() ? AV_ER_TOO_BIG : AV_ER_NOT_STARTED;
  return SendAsDevice(av, [&](AvServer& server) { return server.SendSound(bytes, infoBytes); });
}

int avSendAudioDataReliable(int av) {
  return WithAvServer(av, [](AvServer& server) { return server.MakeSoundReliable(); });
}

int avServResetBuffer(int av, int kind, int timeout_ms) {
  if (kind < 0 || kind > static_cast<int>(kVideoAndAudio)) return AV_ER_BAD_ARGUMENT;
  return WithAvServer(av, [&](AvServer& server) {
    if (!MayWait()) return BeginReset(server, static_cast<AvKind>(kind));
    const auto deadline =
        timeout_ms > 0 ? In(static_cast<uint32_t>(timeout_ms)) : AvChannel::kForEver;
    return server.Reset(static_cast<AvKind>(kind), deadline);
  });
}

int avServSetDelayInterval(int av, uint16_t datagrams, uint16_t ms) {
  return WithAvServer(av, [&](AvServer& server) {
    server.SetPause(datagrams, milliseconds(ms));
    return 0;
  });
}

int avServSetResendSize(int av, uint32_t kilobytes) {
  return WithAvServer(av, [&](AvServer& server) {
    server.SetResendLimit(size_t{kilobytes} * 1024);
    return 0;
  });
}

int avServGetResendSize(int av, uint32_t* bytes) {
  if (!bytes) return AV_ER_BAD_ARGUMENT;
  return WithAvServer(av, [&](AvServer& server) {
    *bytes = static_cast<uint32_t>(server.resendLimit());
    return 0;
  });
}

int avServGetResendFrmCount(int av, uint32_t* frames) {
  if (!frames) return AV_ER_BAD_ARGUMENT;
  return WithAvServer(av, [&](AvServer& server) {
    *frames = static_cast<uint32_t>(server.resendFrames());
    return 0;
  });
}

float avResendBufUsageRate(int av) {
  float rate = 0;
  const int error = WithAvServer(av, [&](AvServer& server) {
    rate = Rate(server.resendBytes(), server.resendLimit());
    return 0;
  });
  return error != 0 ? static_cast<float>(error) : rate;
}

int avServSetMaxBufSize(uint32_t) {
  return 0;
}

int avDASASetting(int av, int is_on, int window, int usage, int least_seconds, int good_seconds,
                  int ratio, int level) {
  return WithAvServer(av, [&](AvServer& server) {
    return is_on
               ? server.StartAdaptation({window, usage, least_seconds, good_seconds, ratio, level})
               : server.StopAdaptation();
  });
}

int avDASACheck(int av) {
  return WithAvServer(av, [](AvServer& server) { return server.quality(); });
}

int avDASAReset(int av, int level) {
  return WithAvServer(av, [&](AvServer& server) { return server.SetQuality(level); });
}
