#include "vlnk.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/socket.h"
#include "base/text_format.h"
#include "base/verify_token.h"
#include "p2p_link/api/client_sessions.h"
#include "p2p_link/device_requests.h"
#include "p2p_link/log.h"

using namespace p2p_link;

namespace {

using base::TextOrEmpty;

// Finds the session with this handle, passes it to the function, and returns the function's result.
// Returns kInvalidCall if there is no such session.
template <class Call>
int RunWithSession(proc_context_t* handle, Call call) {
  const std::shared_ptr<proc_context_t> session = sessions().FindSession(handle);
  if (session) return call(*session);
  vlnkLog(base::kLogError, "proc_send_req: session not found");
  return kInvalidCall;
}

// Passes the library to the function. Returns kInvalidCall if the library isn't initialised.
template <class Call>
int RunWithLibrary(Call call) {
  const std::shared_ptr<LinkLibrary> library = sessions().library();
  if (!library) return kInvalidCall;
  call(*library);
  return kSuccess;
}

// Returns nullopt if the data is too large for a message, or if the pointer is null but the size
// isn't 0.
std::optional<std::string_view> ToStringView(const void* data, uint64_t size) {
  if (size > UINT32_MAX || (!data && size > 0)) return std::nullopt;
  return std::string_view(static_cast<const char*>(data), size);
}

}  // namespace

const char* vlnk_get_version() {
  return "1.2.3.2";
}

int vlnk_set_log(int32_t level, const char* folder) {
  SetClientLogLevel(level);
  return IOT_SetLog(0, folder);
}

int vlnk_init(const vlnk_callbacks_t* callbacks) {
  if (!callbacks || sessions().IsLibraryInitialised()) return kInvalidCall;
  base::ReplaceClosedStandardStreams();
  StartClientLog();
  const vlnk_callbacks_t& c = *callbacks;
  const bool isComplete = c.on_connect && c.on_disconnect && c.on_login_result &&
                          c.on_open_stream && c.on_close_stream && c.on_live_frame &&
                          c.on_replay_frame && c.on_remote_setup && c.on_vcon_data;
  if (!isComplete) {
    vlnkLog(base::kLogError, "check_parameters: assert failed");
    return kInvalidCall;
  }
  if (!sessions().Initialise(c)) return kInvalidCall;
  StartLinkLog();
  return kSuccess;
}

int vlnk_exit() {
  return sessions().ShutDown() ? kSuccess : kInvalidCall;
}

int vlnk_set_connect_type(int32_t type) {
  const int result =
      RunWithLibrary([&](LinkLibrary& library) { library.SetAllowedLinkType(type); });
  vlnkLog(base::kLogResult, "IOT_SetLinkType(link_type=%d) --> rc=%d", type, result);
  return result;
}

int vlnk_set_turn_server(const char* relay) {
  const std::string address = TextOrEmpty(relay);
  const int result = address.empty() ? kInvalidCall : RunWithLibrary([&](LinkLibrary& library) {
    library.SetRelayServer(address);
  });
  vlnkLog(base::kLogResult, "IOT_LINK_SetTurnSvr(turnsvr=%s) --> rc=%d", address.c_str(), result);
  return result;
}

int vlnk_set_client_info(const iot_client_info_t* info) {
  const int result =
      info ? RunWithLibrary([&](LinkLibrary& library) { library.SetClientInfo(*info); })
           : kInvalidCall;
  vlnkLog(base::kLogResult, "IOT_SetClientInfo(client_info=%p) --> rc=%d",
          static_cast<const void*>(info), result);
  return result;
}

int vlnk_search_device_start(void* context) {
  const std::shared_ptr<LinkLibrary> library = sessions().library();
  const auto report = [](const std::string& uid) {
    vlnkLog(base::kLogResult, "uid: %s", uid.c_str());
  };
  const int result =
      library && library->lanSearch().StartReportingDevices(report) ? kSuccess : kInvalidCall;
  vlnkLog(base::kLogResult, "IOT_LINK_SearchDeviceStart(ctx=%p) --> rc=%d", context, result);
  return result;
}

int vlnk_search_device_stop() {
  const int result =
      RunWithLibrary([](LinkLibrary& library) { library.lanSearch().StopReportingDevices(); });
  vlnkLog(base::kLogResult, "IOT_LINK_SearchDeviceStop() --> rc=%d", result);
  return result;
}

proc_context_t* vlnk_create(void* user) {
  proc_context_t* handle = sessions().CreateSession(user);
  vlnkLog(base::kLogResult, "vlnk_create(context=%p) --> p2p_handle=%p", user,
          static_cast<void*>(handle));
  return handle;
}

int vlnk_close(proc_context_t* handle) {
  const bool wasInitialised = sessions().IsLibraryInitialised();
  // If another thread is inside vlnk_exit, this waits until that thread has closed the session.
  sessions().CloseSession(handle);
  if (!wasInitialised) return kInvalidCall;
  vlnkLog(base::kLogResult, "vlnk_close(p2p_handle=%p)", static_cast<void*>(handle));
  return kSuccess;
}

int vlnk_connect(proc_context_t* handle, const char* uid, const char* ip, int32_t port) {
  constexpr size_t kLongestAddress = 47;
  const std::string id = TextOrEmpty(uid);
  const std::string address = TextOrEmpty(ip);
  if (!sessions().IsLibraryInitialised()) return kInvalidCall;
  const std::shared_ptr<proc_context_t> session = sessions().FindSession(handle);
  int result = kInvalidCall;
  if (!session) {
    result = kLinkFailure;
  } else if (id.empty() && address.empty()) {
    vlnkLog(base::kLogError, "session_manager_connect: invalid device id and ip address");
  } else if (address.size() > kLongestAddress ||
             (!address.empty() && (port < 0 || port > UINT16_MAX))) {
    vlnkLog(base::kLogError, "session_manager_connect: invalid ip address");
  } else {
    result = session->Connect(id, address, static_cast<uint16_t>(port));
  }
  vlnkLog(base::kLogResult, "vlnk_connect(p2p_handle=%p, uid=%s, ipaddr=%s, port=%d) --> rc=%d",
          static_cast<void*>(handle), id.c_str(), ip ? ip : "null", port, result);
  return result;
}

int vlnk_connect2(proc_context_t* handle, const char* uid, const char* ip, int32_t port,
                  const char* verify) {
  const auto login = base::VerifyDecode(TextOrEmpty(verify), VLNK_LONGEST_NAME);
  if (!login) {
    vlnkLog(base::kLogError, "vlnk_connect2: verify_decode failed");
    return kInvalidCall;
  }
  int result = vlnk_connect(handle, uid, ip, port);
  if (result != 0) {
    vlnkLog(base::kLogError, "vlnk_connect2: vlnk_connect failed");
    return result;
  }
  result = vlnk_login(handle, login->user.c_str(), login->password.c_str());
  if (result != 0) vlnkLog(base::kLogError, "vlnk_connect2: vlnk_login failed");
  return result;
}

int vlnk_login(proc_context_t* handle, const char* user, const char* password) {
  const int result = RunWithSession(handle, [&](ClientSession& session) {
    return LogIn(session, TextOrEmpty(user), TextOrEmpty(password));
  });
  vlnkLog(base::kLogResult, "vlnk_login(p2p_handle=%p, user=%s) --> rc=%d",
          static_cast<void*>(handle), TextOrEmpty(user).c_str(), result);
  return result;
}

int vlnk_login_nonblock(proc_context_t* handle, const char* user, const char* password) {
  const int result = RunWithSession(handle, [&](ClientSession& session) {
    return SendLoginRequest(session, TextOrEmpty(user), TextOrEmpty(password));
  });
  vlnkLog(base::kLogResult, "vlnk_login_nonblock(p2p_handle=%p, user=%s) --> rc=%d",
          static_cast<void*>(handle), TextOrEmpty(user).c_str(), result);
  return result;
}

int vlnk_get_nonce(proc_context_t* handle, char* buffer, uint64_t size) {
  constexpr size_t kSize = 64;  // maximum size of a nonce, including a final NUL
  if (!buffer || size < kSize) {
    vlnkLog(base::kLogError, "proc_get_nonce_req: parameters error");
    return kInvalidCall;
  }
  const int result = RunWithSession(handle, [&](ClientSession& session) {
    const std::optional<std::string> nonce = GetNonce(session);
    if (!nonce) return kInvalidCall;
    std::ranges::copy(PadText(*nonce, kSize), buffer);
    return kSuccess;
  });
  vlnkLog(base::kLogResult,
          "vlnk_get_nonce(p2p_handle=%p, nonce_buff=%p, buff_size=%llu) --> rc=%d",
          static_cast<void*>(handle), static_cast<void*>(buffer),
          static_cast<unsigned long long>(size), result);
  return result;
}

int vlnk_login2(proc_context_t* handle, const char* authInfo, uint64_t authInfoLength,
                const char* signature, uint64_t signatureLength) {
  const auto info = ToStringView(authInfo, authInfoLength);
  const auto sign = ToStringView(signature, signatureLength);
  const int result = RunWithSession(handle, [&](ClientSession& session) {
    return info && sign ? LogInWithSignature(session, *info, *sign) : kInvalidCall;
  });
  vlnkLog(base::kLogResult,
          "vlnk_login2(p2p_handle=%p, auth_info_len=%llu, signature_len=%llu) --> rc=%d",
          static_cast<void*>(handle), static_cast<unsigned long long>(authInfoLength),
          static_cast<unsigned long long>(signatureLength), result);
  return result;
}

int vlnk_open_stream(proc_context_t* handle, uint32_t channel, uint32_t stream) {
  const int result = RunWithSession(
      handle, [&](ClientSession& session) { return session.OpenStream(channel, stream); });
  vlnkLog(base::kLogResult,
          "vlnk_open_stream(p2p_handle=%p, channel=%u, stream=%u) --> rc=%d time_since_open:0",
          static_cast<void*>(handle), channel, stream, result);
  return result;
}

int vlnk_close_stream(proc_context_t* handle, uint32_t channel, uint32_t stream) {
  const int result = RunWithSession(
      handle, [&](ClientSession& session) { return CloseStream(session, channel, stream); });
  vlnkLog(base::kLogResult, "vlnk_close_stream(p2p_handle=%p, channel=%u, stream=%u) --> rc=%d",
          static_cast<void*>(handle), channel, stream, result);
  return result;
}

int vlnk_change_stream(proc_context_t* handle, uint32_t channel, uint32_t stream) {
  return vlnk_open_stream(handle, channel, stream);
}

int vlnk_ptz_ctrl(proc_context_t* handle, uint32_t channel, uint32_t action, uint32_t param1,
                  uint32_t param2) {
  const int result = RunWithSession(handle, [&](ClientSession& session) {
    return MoveCamera(session, channel, action, param1, param2);
  });
  vlnkLog(base::kLogResult,
          "vlnk_ptz_ctrl(p2p_handle=%p, channel=%u, action=%u, param1=%u, param2=%u) --> rc=%d",
          static_cast<void*>(handle), channel, action, param1, param2, result);
  return result;
}

int vlnk_remote_setup(proc_context_t* handle, const void* data, uint64_t size) {
  const std::optional<std::string_view> text = ToStringView(data, size);
  const int result = RunWithSession(handle, [&](ClientSession& session) {
    return text ? SendSetupRequest(session, *text) : kInvalidCall;
  });
  // The data itself isn't logged, because it can contain passwords.
  vlnkLog(base::kLogResult, "vlnk_remote_setup(p2p_handle=%p, data_size=%llu) --> rc=%d",
          static_cast<void*>(handle), static_cast<unsigned long long>(size), result);
  return result;
}

int vlnk_vcon_send(proc_context_t* handle, uint32_t channel, const void* data, uint64_t size) {
  const std::optional<std::string_view> bytes = ToStringView(data, size);
  const int result = RunWithSession(handle, [&](ClientSession& session) {
    return bytes ? SendVconData(session, channel, *bytes) : kInvalidCall;
  });
  vlnkLog(base::kLogResult, "vlnk_vcon_send(p2p_handle=%p, channel=%u, data_size=%llu) -> rc=%d",
          static_cast<void*>(handle), channel, static_cast<unsigned long long>(size), result);
  return result;
}

int vlnk_vop2p_call(proc_context_t* handle, uint32_t channel) {
  const int result = RunWithSession(
      handle, [&](ClientSession& session) { return StartVoiceCall(session, channel); });
  vlnkLog(base::kLogResult, "vlnk_vop2p_call(p2p_handle=%p, channel=%u) --> rc=%d",
          static_cast<void*>(handle), channel, result);
  return result;
}

int vlnk_vop2p_hangup(proc_context_t* handle) {
  const int result = RunWithSession(handle, EndVoiceCall);
  vlnkLog(base::kLogResult, "vlnk_vop2p_hangup(p2p_handle=%p) --> rc=%d",
          static_cast<void*>(handle), result);
  return result;
}

int vlnk_vop2p_send(proc_context_t* handle, const void* data, uint64_t size, uint64_t ms,
                    const char* codec, uint32_t sampleRate, uint32_t sampleWidth, uint32_t channels,
                    float ratio) {
  const std::optional<std::string_view> sound = ToStringView(data, size);
  if (!sound) return kInvalidCall;
  const int result = RunWithSession(handle, [&](ClientSession& session) {
    return SendVoice(session, {.data = base::AsBytes(*sound),
                               .timeMs = ms,
                               .codec = TextOrEmpty(codec),
                               .sampleRate = sampleRate,
                               .sampleWidth = sampleWidth,
                               .channels = channels,
                               .compressionRatio = ratio});
  });
  vlnkLog(base::kLogTrace,
          "vlnk_vop2p_send(p2p_handle=%p, voice_data=%p, voice_data_size=%zu, time_stamp=%llu, "
          "enc=%s, sample_rate=%u, sample_width=%u, channels=%u, compress_ratio=%f) --> rc=%d",
          static_cast<void*>(handle), data, sound->size(), static_cast<unsigned long long>(ms),
          TextOrEmpty(codec).c_str(), sampleRate, sampleWidth, channels, ratio, result);
  return result;
}
