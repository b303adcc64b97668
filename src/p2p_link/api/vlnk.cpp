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

using base::Text;

// Calls the function with the session and returns its result. Returns kInvalidCall if there is no
// session with this handle.
template <class Call>
int Use(proc_context_t* handle, Call call) {
  const std::shared_ptr<proc_context_t> session = sessions().Find(handle);
  if (session) return call(*session);
  vlnkLog(base::kLogError, "proc_send_req: session not found");
  return kBadCall;
}

// Calls the function with the library. Returns kInvalidCall if the library isn't initialised.
template <class Call>
int UseLibrary(Call call) {
  const std::shared_ptr<LinkLibrary> library = sessions().library();
  if (!library) return kBadCall;
  call(*library);
  return kSuccess;
}

// Returns nullopt if the data is too large for a message, or if the pointer is null.
std::optional<std::string_view> View(const void* data, uint64_t size) {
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
  if (!callbacks || sessions().IsOpen()) return kBadCall;
  base::KeepStandardStreams();
  StartClientLog();
  const vlnk_callbacks_t& c = *callbacks;
  const bool isComplete = c.on_connect && c.on_disconnect && c.on_login_result &&
                          c.on_open_stream && c.on_close_stream && c.on_live_frame &&
                          c.on_replay_frame && c.on_remote_setup && c.on_vcon_data;
  if (!isComplete) {
    vlnkLog(base::kLogError, "check_parameters: assert failed");
    return kBadCall;
  }
  if (!sessions().Begin(c)) return kBadCall;
  StartLinkLog();
  return kSuccess;
}

int vlnk_exit() {
  return sessions().End() ? kSuccess : kBadCall;
}

int vlnk_set_connect_type(int32_t type) {
  const int result = UseLibrary([&](LinkLibrary& library) { library.SetLinkType(type); });
  vlnkLog(base::kLogResult, "IOT_SetLinkType(link_type=%d) --> rc=%d", type, result);
  return result;
}

int vlnk_set_turn_server(const char* relay) {
  const std::string address = Text(relay);
  const int result = address.empty()
                         ? kBadCall
                         : UseLibrary([&](LinkLibrary& library) { library.SetRelay(address); });
  vlnkLog(base::kLogResult, "IOT_LINK_SetTurnSvr(turnsvr=%s) --> rc=%d", address.c_str(), result);
  return result;
}

int vlnk_set_client_info(const iot_client_info_t* info) {
  const int result =
      info ? UseLibrary([&](LinkLibrary& library) { library.SetClient(*info); }) : kBadCall;
  vlnkLog(base::kLogResult, "IOT_SetClientInfo(client_info=%p) --> rc=%d",
          static_cast<const void*>(info), result);
  return result;
}

int vlnk_search_device_start(void* context) {
  const std::shared_ptr<LinkLibrary> library = sessions().library();
  const auto report = [](const std::string& uid) {
    vlnkLog(base::kLogResult, "uid: %s", uid.c_str());
  };
  const int result = library && library->lanSearch().StartReports(report) ? kSuccess : kBadCall;
  vlnkLog(base::kLogResult, "IOT_LINK_SearchDeviceStart(ctx=%p) --> rc=%d", context, result);
  return result;
}

int vlnk_search_device_stop() {
  const int result = UseLibrary([](LinkLibrary& library) { library.lanSearch().StopReports(); });
  vlnkLog(base::kLogResult, "IOT_LINK_SearchDeviceStop() --> rc=%d", result);
  return result;
}

proc_context_t* vlnk_create(void* user) {
  proc_context_t* handle = sessions().Create(user);
  vlnkLog(base::kLogResult, "vlnk_create(context=%p) --> p2p_handle=%p", user,
          static_cast<void*>(handle));
  return handle;
}

int vlnk_close(proc_context_t* handle) {
  const bool hasBegun = sessions().IsOpen();
  // If another thread is inside vlnk_exit, this waits until that thread has closed the session.
  sessions().Close(handle);
  if (!hasBegun) return kBadCall;
  vlnkLog(base::kLogResult, "vlnk_close(p2p_handle=%p)", static_cast<void*>(handle));
  return kSuccess;
}

int vlnk_connect(proc_context_t* handle, const char* uid, const char* ip, int32_t port) {
  constexpr size_t kLongestAddress = 47;
  const std::string id = Text(uid);
  const std::string address = Text(ip);
  if (!sessions().IsOpen()) return kBadCall;
  const std::shared_ptr<proc_context_t> session = sessions().Find(handle);
  int result = kBadCall;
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
  const auto login = base::VerifyDecode(Text(verify), VLNK_LONGEST_NAME);
  if (!login) {
    vlnkLog(base::kLogError, "vlnk_connect2: verify_decode failed");
    return kBadCall;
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
  const int result = Use(
      handle, [&](ClientSession& session) { return LogIn(session, Text(user), Text(password)); });
  vlnkLog(base::kLogResult, "vlnk_login(p2p_handle=%p, user=%s) --> rc=%d",
          static_cast<void*>(handle), Text(user).c_str(), result);
  return result;
}

int vlnk_login_nonblock(proc_context_t* handle, const char* user, const char* password) {
  const int result = Use(handle, [&](ClientSession& session) {
    return BeginLogIn(session, Text(user), Text(password));
  });
  vlnkLog(base::kLogResult, "vlnk_login_nonblock(p2p_handle=%p, user=%s) --> rc=%d",
          static_cast<void*>(handle), Text(user).c_str(), result);
  return result;
}

int vlnk_get_nonce(proc_context_t* handle, char* buffer, uint64_t size) {
  constexpr size_t kSize = 64;  // of the nonce, including a final NUL
  if (!buffer || size < kSize) {
    vlnkLog(base::kLogError, "proc_get_nonce_req: parameters error");
    return kBadCall;
  }
  const int result = Use(handle, [&](ClientSession& session) {
    const std::optional<std::string> nonce = GetNonce(session);
    if (!nonce) return kBadCall;
    std::ranges::copy(Field(*nonce, kSize), buffer);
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
  const auto info = View(authInfo, authInfoLength);
  const auto sign = View(signature, signatureLength);
  const int result = Use(handle, [&](ClientSession& session) {
    return info && sign ? LogInSigned(session, *info, *sign) : kBadCall;
  });
  vlnkLog(base::kLogResult,
          "vlnk_login2(p2p_handle=%p, auth_info_len=%llu, signature_len=%llu) --> rc=%d",
          static_cast<void*>(handle), static_cast<unsigned long long>(authInfoLength),
          static_cast<unsigned long long>(signatureLength), result);
  return result;
}

int vlnk_open_stream(proc_context_t* handle, uint32_t channel, uint32_t stream) {
  const int result =
      Use(handle, [&](ClientSession& session) { return session.OpenStream(channel, stream); });
  vlnkLog(base::kLogResult,
          "vlnk_open_stream(p2p_handle=%p, channel=%u, stream=%u) --> rc=%d time_since_open:0",
          static_cast<void*>(handle), channel, stream, result);
  return result;
}

int vlnk_close_stream(proc_context_t* handle, uint32_t channel, uint32_t stream) {
  const int result =
      Use(handle, [&](ClientSession& session) { return CloseStream(session, channel, stream); });
  vlnkLog(base::kLogResult, "vlnk_close_stream(p2p_handle=%p, channel=%u, stream=%u) --> rc=%d",
          static_cast<void*>(handle), channel, stream, result);
  return result;
}

int vlnk_change_stream(proc_context_t* handle, uint32_t channel, uint32_t stream) {
  return vlnk_open_stream(handle, channel, stream);
}

int vlnk_ptz_ctrl(proc_context_t* handle, uint32_t channel, uint32_t action, uint32_t param1,
                  uint32_t param2) {
  const int result = Use(handle, [&](ClientSession& session) {
    return MoveCamera(session, channel, action, param1, param2);
  });
  vlnkLog(base::kLogResult,
          "vlnk_ptz_ctrl(p2p_handle=%p, channel=%u, action=%u, param1=%u, param2=%u) --> rc=%d",
          static_cast<void*>(handle), channel, action, param1, param2, result);
  return result;
}

int vlnk_remote_setup(proc_context_t* handle, const void* data, uint64_t size) {
  const std::optional<std::string_view> text = View(data, size);
  const int result =
      Use(handle, [&](ClientSession& session) { return text ? SetUp(session, *text) : kBadCall; });
  // The data itself isn't logged, because it can contain passwords.
  vlnkLog(base::kLogResult, "vlnk_remote_setup(p2p_handle=%p, data_size=%llu) --> rc=%d",
          static_cast<void*>(handle), static_cast<unsigned long long>(size), result);
  return result;
}

int vlnk_vcon_send(proc_context_t* handle, uint32_t channel, const void* data, uint64_t size) {
  const std::optional<std::string_view> bytes = View(data, size);
  const int result = Use(handle, [&](ClientSession& session) {
    return bytes ? SendVconData(session, channel, *bytes) : kBadCall;
  });
  vlnkLog(base::kLogResult, "vlnk_vcon_send(p2p_handle=%p, channel=%u, data_size=%llu) -> rc=%d",
          static_cast<void*>(handle), channel, static_cast<unsigned long long>(size), result);
  return result;
}

int vlnk_vop2p_call(proc_context_t* handle, uint32_t channel) {
  const int result = Use(handle, [&](ClientSession& session) { return Call(session, channel); });
  vlnkLog(base::kLogResult, "vlnk_vop2p_call(p2p_handle=%p, channel=%u) --> rc=%d",
          static_cast<void*>(handle), channel, result);
  return result;
}

int vlnk_vop2p_hangup(proc_context_t* handle) {
  const int result = Use(handle, HangUp);
  vlnkLog(base::kLogResult, "vlnk_vop2p_hangup(p2p_handle=%p) --> rc=%d",
          static_cast<void*>(handle), result);
  return result;
}

int vlnk_vop2p_send(proc_context_t* handle, const void* data, uint64_t size, uint64_t ms,
                    const char* codec, uint32_t sampleRate, uint32_t sampleWidth, uint32_t channels,
                    float ratio) {
  const std::optional<std::string_view> sound = View(data, size);
  if (!sound) return kBadCall;
  const int result = Use(handle, [&](ClientSession& session) {
    return Say(session, {.ms = ms,
                         .codec = Text(codec),
                         .sampleRate = sampleRate,
                         .sampleWidth = sampleWidth,
                         .channels = channels,
                         .compressionRatio = ratio,
                         .data = base::AsBytes(*sound)});
  });
  vlnkLog(base::kLogTrace,
          "vlnk_vop2p_send(p2p_handle=%p, voice_data=%p, voice_data_size=%zu, time_stamp=%llu, "
          "enc=%s, sample_rate=%u, sample_width=%u, channels=%u, compress_ratio=%f) --> rc=%d",
          static_cast<void*>(handle), data, sound->size(), static_cast<unsigned long long>(ms),
          Text(codec).c_str(), sampleRate, sampleWidth, channels, ratio, result);
  return result;
}
