// The exported functions of av.h: video, sound and messages over the channels of a session.
#include "av.h"

#include <algorithm>
#include <set>

#include "base/bytes.h"
#include "base/never_destroyed_singleton.h"
#include "base/text_format.h"
#include "base/thread.h"
#include "uidl/api/av_table.h"

namespace uidl {
namespace {

using base::TextOrEmpty;
using std::chrono::seconds;

// The sessions for which the application has turned off waiting. In these sessions, avClientStart
// and avServStart return immediately, and the log-in continues in the background.
struct BackgroundSessions {
  std::mutex mutex;
  // Guarded by mutex:
  std::set<int> clientSessions;  // sessions in which avClientStart doesn't wait
  std::set<int> deviceSessions;  // sessions in which avServStart doesn't wait
};

BackgroundSessions& backgroundSessions() {
  return base::NeverDestroyedSingleton<BackgroundSessions>();
}

bool IsInBackground(const std::set<int> BackgroundSessions::*sessions, int sid) {
  const std::lock_guard lock(backgroundSessions().mutex);
  return (backgroundSessions().*sessions).contains(sid);
}

void SetInBackground(std::set<int> BackgroundSessions::*sessions, int sid, bool isIn) {
  const std::lock_guard lock(backgroundSessions().mutex);
  if (isIn) {
    (backgroundSessions().*sessions).insert(sid);
  } else {
    (backgroundSessions().*sessions).erase(sid);
  }
}

Clock::time_point DeadlineAfter(uint32_t ms) {
  return Clock::now() + milliseconds(ms);
}

// Returns "result". Also reports some errors to the device's servers, mostly mistakes of the
// application.
int ReportMisuse(int sid, int result, const char* function) {
  constexpr int kReported[] = {AV_ER_CHANNEL_TAKEN, AV_ER_ACCOUNT_TOO_LONG, AV_ER_LITE_MODE,
                               AV_ER_NOT_STARTED,   AV_ER_NO_FREE_CHANNEL,  AV_ER_NO_MEMORY,
                               UIDL_ER_CHANNEL_OFF, UIDL_ER_NOT_INITIALIZED};
  if (sid >= 0 && std::ranges::find(kReported, result) != std::end(kReported)) {
    UIDL_SendErrorCode(sid, result, function, nullptr, 0);
  }
  return result;
}

int LogIn(int sid, const AvLoginRequest& login, uint32_t timeoutS, uint32_t* serviceType,
          uint8_t channel, int* resend) {
  const bool waits = !IsInBackground(&BackgroundSessions::clientSessions, sid);
  if (waits && !MayCurrentThreadBlock()) return UIDL_ER_STOPPED;
  const auto table = AvTable::Get();
  const int index = OpenAvClient(sid, channel);
  if (index < 0) return index;
  const AvEntryPointer entry = table->entries().Get(index);
  if (!entry) return AV_ER_CLIENT_ABORTED;
  AvClient& client = *entry->client;
  if (!waits) {
    const int error = client.BeginLogIn(login.account, login.password, login.wantsLostVideoResent);
    if (error != 0) table->CloseChannel(index);
    return error != 0 ? error : index;
  }
  const int error = client.LogIn(login.account, login.password, Clock::now() + seconds(timeoutS),
                                 login.wantsLostVideoResent);
  if (error != 0) {
    table->CloseChannel(index);
    return error;
  }
  if (serviceType) *serviceType = client.loginAnswer()->serviceType;
  if (resend) *resend = client.loginAnswer()->resends;
  return index;
}

int WaitForClient(int sid, uint8_t channel, AvServer::Options options, uint32_t timeoutS,
                  int* resend) {
  constexpr uint32_t kLongest = 4294966;
  if (resend) *resend = 0;
  const bool waits = !IsInBackground(&BackgroundSessions::deviceSessions, sid);
  if (waits && !MayCurrentThreadBlock()) return UIDL_ER_STOPPED;
  const auto table = AvTable::Get();
  const int index = OpenAvServer(sid, channel, std::move(options));
  if (index < 0 || !waits) return index;
  const AvEntryPointer entry = table->entries().Get(index);
  if (!entry) return AV_ER_SERVER_ABORTED;
  const bool isLimited = timeoutS != 0 && timeoutS <= kLongest;
  const int error = entry->server->WaitForClientLogin(isLimited ? Clock::now() + seconds(timeoutS)
                                                                : AvChannel::kNoDeadline);
  if (error != 0) {
    table->CloseChannel(index);
    return error;
  }
  if (resend) *resend = entry->server->resendsLostFrames();
  return index;
}

// Asks the client to drop its unread frames, without waiting for its confirmation. The application
// can begin another reset even before the client has confirmed this one.
int BeginReset(AvServer& server, MediaKind kind) {
  const int error = server.BeginClientBufferReset(kind);
  if (error == 0) server.AbandonClientBufferReset();
  return error;
}

// Makes options for a device that accepts only this account and this password. A null account or
// password isn't checked.
AvServer::Options MakeServerOptionsForAccount(const char* account, const char* password,
                                              uint32_t serviceType) {
  const auto isRight = [](const std::optional<std::string>& expected, const std::string& text) {
    return !expected || *expected == text;
  };
  const auto optional = [](const char* text) {
    return text ? std::optional<std::string>(text) : std::nullopt;
  };
  return {.checkPassword =
              [=, account = optional(account), password = optional(password)](
                  const std::string& itsAccount, const std::string& itsPassword) {
                return isRight(account, itsAccount) && isRight(password, itsPassword);
              },
          .serviceType = serviceType};
}

// Calls "send" with the device's end of the media channel "av". Returns the result of "send", or an
// error code if there is no such media channel.
template <class Send>
int SendAsDevice(int av, Send send) {
  const auto table = AvTable::Get();
  const bool isDevice = table && table->hasOpenedAvServer();
  return RunWithAvServer(av, send, isDevice ? AV_ER_SESSION_INVALID : AV_ER_NOT_SUPPORTED);
}

// Returns how full a buffer is, from 0 (empty) to 1 (full).
float UsageRate(size_t bytes, size_t limit) {
  return limit == 0 ? 0.0f : std::min(1.0f, static_cast<float>(bytes) / static_cast<float>(limit));
}

}  // namespace
}  // namespace uidl

using namespace uidl;

// ---- the module

int avGetAVApiVer() {
  return kLibraryVersion;
}

void AV_Set_Log_Path(const char*, int) {}

int AvCheckChannelLastStatus(int av) {
  constexpr int kNoSuchIndex = -1;
  const int error = FindAvEntry(av, 0).error;
  return error == AV_ER_BAD_ARGUMENT || error == AV_ER_NOT_STARTED ? kNoSuchIndex : error;
}

int avSetCanalStatusCB(int av, AV_CanalStatusCb callback) {
  const auto [entry, error] = FindAvEntry(av, AV_ER_BAD_ARGUMENT);
  if (entry) entry->onCanalStatus = callback;
  return error;
}

int avSetServerStatusCB(int av, AV_StatusCb callback) {
  const auto [entry, error] = FindAvEntry(av, AV_ER_BAD_ARGUMENT);
  if (entry) entry->onStatus = callback;
  return error;
}

int avEnableCheckSendIOCtrlByTask(int av) {
  const auto [entry, error] = FindAvEntry(av, AV_ER_BAD_ARGUMENT);
  if (entry) entry->sendsIOCtrlInBackground = true;
  return error;
}

int avEnableCheckLoginToServerByTask(int sid, int is_on) {
  SetInBackground(&BackgroundSessions::clientSessions, sid, is_on != 0);
  return 0;
}

int avEnableCheckClientStartByTask(int sid) {
  SetInBackground(&BackgroundSessions::deviceSessions, sid, true);
  return 0;
}

// ---- messages

int avSendIOCtrl(int av, uint32_t type, const void* data, int length) {
  const auto bytes = base::AsBytes(data, length);
  const int wrongIndex = CheckAvIndex(AvTable::Get().get(), av);
  if (wrongIndex != 0) return wrongIndex;
  if (bytes.size() > kMaxIOCtrlData) return AV_ER_TOO_BIG;
  const auto [entry, error] = FindAvEntry(av);
  if (!entry) return error;
  if (length < 0 || (length > 0 && !data)) return AV_ER_BAD_ARGUMENT;
  if (!entry->sendsIOCtrlInBackground && MayCurrentThreadBlock())
    return entry->avChannel().SendIOCtrl(type, bytes);
  const int result = entry->avChannel().StartSendingIOCtrl(type, bytes);
  // The message must be repeated until the peer confirms it. A canal does this on its own thread.
  // Without a canal, use a background thread.
  if (result == 0 && !entry->canal()) {
    base::RunInBackground([entry = entry] { entry->avChannel().WaitForIOCtrlDelivery(); });
  }
  return result;
}

int avSendIOCtrlExit(int av) {
  const auto [entry, error] = FindAvEntry(av);
  if (entry) entry->avChannel().AbortSendingIOCtrl();
  return error;
}

int avRecvIOCtrl(int av, uint32_t* type, void* buffer, int size, uint32_t timeout_ms) {
  if (!type && !buffer) return AvTable::Get() ? AV_ER_BAD_ARGUMENT : AV_ER_NOT_STARTED;
  const auto [entry, error] = FindAvEntry(av);
  if (!entry) return error;
  IOCtrl message;
  const int result = ReadWithTimeout(
      milliseconds(timeout_ms),
      [&](milliseconds limit) {
        return entry->avChannel().RecvIOCtrl(message, Clock::now() + limit);
      },
      AV_ER_TIMED_OUT);
  if (result == AV_ER_TIMED_OUT && timeout_ms == 0) return AV_ER_FRAME_NOT_READY;
  if (result != 0) return result;
  const auto destination = AsBuffer(buffer, size);
  if (message.data.size() > destination.size()) return AV_ER_BUFFER_TOO_SMALL;
  if (type) *type = message.type;
  std::ranges::copy(message.data, destination.begin());
  return static_cast<int>(message.data.size());
}

// ---- client

int avClientStart(int sid, const char* account, const char* password, uint32_t timeout_s,
                  uint32_t* service_type, uint8_t channel) {
  const AvLoginRequest login{.account = TextOrEmpty(account), .password = TextOrEmpty(password)};
  return ReportMisuse(sid, LogIn(sid, login, timeout_s, service_type, channel, nullptr),
                      "avClientStart");
}

int avClientStart2(int sid, const char* account, const char* password, uint32_t timeout_s,
                   uint32_t* service_type, uint8_t channel, int* resend) {
  const AvLoginRequest login{.account = TextOrEmpty(account),
                             .password = TextOrEmpty(password),
                             .wantsLostVideoResent = true};
  return ReportMisuse(sid, LogIn(sid, login, timeout_s, service_type, channel, resend),
                      "avClientStart2");
}

int avClientStop(int av) {
  const auto table = AvTable::Get();
  if (!table) return AV_ER_NOT_STARTED;
  table->CloseChannel(av);
  return 0;
}

int avClientExit(int sid, uint8_t channel) {
  const auto table = AvTable::Get();
  const auto entry = table ? table->FindEntry(sid, channel) : nullptr;
  if (!entry || !entry->client) return AV_ER_BAD_ARGUMENT;
  entry->client->AbortLogIn();
  return 0;
}

void avClientSetMaxBufSize(uint32_t kilobytes) {
  AvChannel::maxUnreadBytes = size_t{kilobytes} * 1024;
}

int avRecvFrameData(int av, void* buffer, int size, void* info, int info_size, uint32_t* number) {
  if (!buffer || size <= 0 || !number) {
    return AvTable::Get() ? AV_ER_BAD_ARGUMENT : AV_ER_NOT_STARTED;
  }
  return RunWithAvClient(av, [&](AvClient& client) {
    FrameBuffers buffers{.data = AsBuffer(buffer, size),
                         .info = AsBuffer(info, info_size),
                         .cuttableInfoBytes = UINT16_MAX};
    const int result = client.ReadVideo(buffers);
    *number = buffers.number;
    return result;
  });
}

int avRecvFrameData2(int av, void* buffer, int size, int* received, int* frame_size, void* info,
                     int info_size, int* info_length, uint32_t* number) {
  const bool isComplete = buffer && size > 0 && received && frame_size && number;
  if (!isComplete) return AvTable::Get() ? AV_ER_BAD_ARGUMENT : AV_ER_NOT_STARTED;
  return RunWithAvClient(av, [&](AvClient& client) {
    FrameBuffers buffers{.data = AsBuffer(buffer, size), .info = AsBuffer(info, info_size)};
    const int result = client.ReadVideo(buffers);
    *received = static_cast<int>(buffers.receivedBytes);
    *frame_size = static_cast<int>(buffers.frameSize);
    *number = buffers.number;
    if (info_length) *info_length = static_cast<int>(buffers.infoLength);
    return result;
  });
}

int avClientDropFrames(int av) {
  return RunWithAvClient(av, [](AvClient& client) { return client.DropNextVideoFrame(); });
}

float avClientRecvBufUsageRate(int av) {
  float rate = 0;
  const int error = RunWithAvClient(av, [&](AvClient& client) {
    rate = UsageRate(client.unreadVideoBytes(), AvChannel::maxUnreadBytes);
    return 0;
  });
  return error != 0 ? static_cast<float>(error) : rate;
}

int avRecvAudioData(int av, void* buffer, int size, void* info, int info_size, uint32_t* number) {
  if (!buffer || size <= 0 || !number) {
    return AvTable::Get() ? AV_ER_BAD_ARGUMENT : AV_ER_NOT_STARTED;
  }
  return RunWithAvClient(av, [&](AvClient& client) {
    FrameBuffers buffers{.data = AsBuffer(buffer, size), .info = AsBuffer(info, info_size)};
    const int result = client.ReadSound(buffers);
    *number = buffers.number;
    return result;
  });
}

int avCheckAudioBuf(int av) {
  return RunWithAvClient(av, [](AvClient& client) { return client.CountUnreadSoundFrames(); });
}

void avSetAudioSlotSize(int av, int count) {
  const auto entry = FindAvEntry(av).entry;
  if (entry) entry->avChannel().RaiseSoundBufferLimit(static_cast<size_t>(std::max(count, 0)));
}

int avSetAudioLostCondition(int av, int frames) {
  if (frames < 0) return AV_ER_BAD_ARGUMENT;
  return RunWithAvClient(av, [&](AvClient& client) {
    client.SetSoundLossThreshold(static_cast<uint32_t>(frames));
    return 0;
  });
}

int avClientCleanLocalVideoBuf(int av) {
  return RunWithAvClient(
      av,
      [](AvClient& client) {
        client.ClearLocalVideoBuffer();
        return 0;
      },
      AV_ER_BAD_ARGUMENT);
}

int avClientCleanAudioBuf(int av) {
  return RunWithAvClient(
      av,
      [](AvClient& client) {
        client.ClearLocalSoundBuffer();
        return 0;
      },
      AV_ER_BAD_ARGUMENT);
}

int avClientCleanLocalBuf(int av) {
  const int error = avClientCleanLocalVideoBuf(av);
  return error != 0 ? error : avClientCleanAudioBuf(av);
}

int avClientCleanVideoBuf(int av) {
  if (!MayCurrentThreadBlock()) return avClientCleanVideoBuf_NB(av);
  return RunWithAvClient(
      av, [](AvClient& client) { return client.ClearVideoBuffers(AvChannel::kNoDeadline); },
      AV_ER_BAD_ARGUMENT);
}

int avClientCleanVideoBuf_NB(int av) {
  return RunWithAvClient(
      av, [](AvClient& client) { return client.BeginClearingVideoBuffers(); }, AV_ER_BAD_ARGUMENT);
}

int avClientCleanBuf(int av) {
  const int error = avClientCleanVideoBuf(av);
  return error != 0 ? error : avClientCleanAudioBuf(av);
}

// ---- device

int avServStart(int sid, const char* account, const char* password, uint32_t timeout_s,
                uint32_t service_type, uint8_t channel) {
  const bool isTooLong =
      std::max(TextOrEmpty(account).size(), TextOrEmpty(password).size()) >= kLoginFieldSize;
  const int result =
      isTooLong ? AV_ER_ACCOUNT_TOO_LONG
                : WaitForClient(sid, channel,
                                MakeServerOptionsForAccount(account, password, service_type),
                                timeout_s, nullptr);
  return ReportMisuse(sid, result, "avServStart");
}

int avServStart2(int sid, AV_PasswordCb check, uint32_t timeout_s, uint32_t service_type,
                 uint8_t channel) {
  const int result = WaitForClient(sid, channel, MakeServerOptions(check, service_type, false),
                                   timeout_s, nullptr);
  return ReportMisuse(sid, result, "avServStart2");
}

int avServStart3(int sid, AV_PasswordCb check, uint32_t timeout_s, uint32_t service_type,
                 uint8_t channel, int* resend) {
  const int result =
      WaitForClient(sid, channel, MakeServerOptions(check, service_type, true), timeout_s, resend);
  return ReportMisuse(sid, result, "avServStart3");
}

int avServStop(int av) {
  return avClientStop(av);
}

int avServExit(int sid, uint8_t channel) {
  const auto table = AvTable::Get();
  const auto entry = table ? table->FindEntry(sid, channel) : nullptr;
  if (!entry || !entry->server) return AV_ER_BAD_ARGUMENT;
  entry->server->AbortWaitForClientLogin();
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
  const bool isTooLong = bytes.size() + infoBytes.size() > kMaxSoundFrameSize;
  if (isTooLong) return AvTable::Get() ? AV_ER_TOO_BIG : AV_ER_NOT_STARTED;
  return SendAsDevice(av, [&](AvServer& server) { return server.SendSound(bytes, infoBytes); });
}

int avSendAudioDataReliable(int av) {
  return RunWithAvServer(av, [](AvServer& server) { return server.KeepSoundUntilAcknowledged(); });
}

int avServResetBuffer(int av, int kind, int timeout_ms) {
  if (kind < 0 || kind > static_cast<int>(kVideoAndAudio)) return AV_ER_BAD_ARGUMENT;
  return RunWithAvServer(av, [&](AvServer& server) {
    if (!MayCurrentThreadBlock()) return BeginReset(server, static_cast<MediaKind>(kind));
    const auto deadline =
        timeout_ms > 0 ? DeadlineAfter(static_cast<uint32_t>(timeout_ms)) : AvChannel::kNoDeadline;
    return server.ResetClientBuffers(static_cast<MediaKind>(kind), deadline);
  });
}

int avServSetDelayInterval(int av, uint16_t datagrams, uint16_t ms) {
  return RunWithAvServer(av, [&](AvServer& server) {
    server.SetSendPause(datagrams, milliseconds(ms));
    return 0;
  });
}

int avServSetResendSize(int av, uint32_t kilobytes) {
  return RunWithAvServer(av, [&](AvServer& server) {
    server.SetResendBufferLimit(size_t{kilobytes} * 1024);
    return 0;
  });
}

int avServGetResendSize(int av, uint32_t* bytes) {
  if (!bytes) return AV_ER_BAD_ARGUMENT;
  return RunWithAvServer(av, [&](AvServer& server) {
    *bytes = static_cast<uint32_t>(server.resendBufferLimit());
    return 0;
  });
}

int avServGetResendFrmCount(int av, uint32_t* frames) {
  if (!frames) return AV_ER_BAD_ARGUMENT;
  return RunWithAvServer(av, [&](AvServer& server) {
    *frames = static_cast<uint32_t>(server.framesInResendBuffer());
    return 0;
  });
}

float avResendBufUsageRate(int av) {
  float rate = 0;
  const int error = RunWithAvServer(av, [&](AvServer& server) {
    rate = UsageRate(server.bytesInResendBuffer(), server.resendBufferLimit());
    return 0;
  });
  return error != 0 ? static_cast<float>(error) : rate;
}

int avServSetMaxBufSize(uint32_t) {
  return 0;
}

int avDASASetting(int av, int is_on, int window, int usage, int least_seconds, int good_seconds,
                  int ratio, int level) {
  return RunWithAvServer(av, [&](AvServer& server) {
    return is_on ? server.StartQualityAdaptation(
                       {window, usage, least_seconds, good_seconds, ratio, level})
                 : server.StopQualityAdaptation();
  });
}

int avDASACheck(int av) {
  return RunWithAvServer(av, [](AvServer& server) { return server.qualityLevel(); });
}

int avDASAReset(int av, int level) {
  return RunWithAvServer(av, [&](AvServer& server) { return server.SetQualityLevel(level); });
}
