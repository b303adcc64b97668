#include "p2p_link/vlnk.h"

#include <algorithm>

#include "base/digest.h"
#include "base/settings.h"
#include "base/verify_token.h"
#include "p2p_link/log.h"
#include "p2p_link/sessions.h"

using namespace p2p_link;

namespace {

constexpr std::chrono::seconds kLoginLimit{10};

std::string Text(const char* text) {
  return text ? text : "";
}

// The call's result, unless the handle is no good.
template <class Call>
int Use(proc_context_t* handle, Call call) {
  const std::shared_ptr<proc_context_t> session = sessions().Find(handle);
  return session ? call(*session) : kBadCall;
}

// Whole blocks, each on its own.
std::string Encipher(std::string text) {
  const base::AesKey key = base::settings().linkLoginKey;
  base::AesBlock block;
  for (auto at = text.begin(); at != text.end(); at += block.size()) {
    std::copy_n(at, block.size(), block.begin());
    std::ranges::copy(base::AesEncrypt(key, block), at);
  }
  return text;
}

int LogIn(proc_context_t& session, const std::string& user, const std::string& password) {
  // Sizes of the texts' fields, with a NUL.
  constexpr size_t kShort = 32;
  constexpr size_t kLong = 1024;
  const size_t size = std::max(user.size(), password.size()) + 1;
  if (size > kLong) return kBadCall;
  if (size > kShort) {
    return session.Ask(kLongLogin, Field(user, kLong) + Field(password, kLong), kLoginLimit).result;
  }
  const std::string login = Encipher(Field(user, kShort) + Field(password, kShort));
  return session.Ask(kLogin, login, kLoginLimit).result;
}

}  // namespace

int vlnk_init(const vlnk_callbacks_t* callbacks) {
  if (!callbacks) return kBadCall;
  const vlnk_callbacks_t& c = *callbacks;
  const bool isComplete = c.on_connect && c.on_disconnect && c.on_login_result &&
                          c.on_open_stream && c.on_close_stream && c.on_live_frame &&
                          c.on_replay_frame && c.on_remote_setup && c.on_vcon_data;
  if (!isComplete) {
    vlnkLog(base::kLogResult, "check_parameters: assert failed");
    return kBadCall;
  }
  return sessions().Begin(c) ? kSuccess : kBadCall;
}

int vlnk_exit() {
  return sessions().End() ? kSuccess : kBadCall;
}

proc_context_t* vlnk_create(void* user) {
  proc_context_t* handle = sessions().Create(user);
  vlnkLog(base::kLogResult, "vlnk_create(context=%p) --> p2p_handle=%p", user,
          static_cast<void*>(handle));
  return handle;
}

int vlnk_close(proc_context_t* handle) {
  if (!sessions().IsOpen()) return kBadCall;
  sessions().Close(handle);
  vlnkLog(base::kLogResult, "vlnk_close(p2p_handle=%p)", static_cast<void*>(handle));
  return kSuccess;
}

int vlnk_connect(proc_context_t* handle, const char* uid, const char* ip, int32_t port) {
  constexpr size_t kLongestAddress = 47;
  const std::string id = Text(uid);
  const std::string address = Text(ip);
  const bool isPort = port >= 0 && port <= UINT16_MAX;
  if (!sessions().IsOpen() || (id.empty() && address.empty()) || !isPort ||
      address.size() > kLongestAddress) {
    return kBadCall;
  }
  const std::shared_ptr<proc_context_t> session = sessions().Find(handle);
  const int result =
      session ? session->Connect(id, address, static_cast<uint16_t>(port)) : kLinkFailure;
  vlnkLog(base::kLogResult, "vlnk_connect(p2p_handle=%p, uid=%s, ipaddr=%s, port=%d) --> rc=%d",
          static_cast<void*>(handle), id.c_str(), address.c_str(), port, result);
  return result;
}

int vlnk_connect2(proc_context_t* handle, const char* uid, const char* ip, int32_t port,
                  const char* verify) {
  const auto login = base::VerifyDecode(Text(verify), VLNK_LONGEST_NAME);
  if (!login) {
    vlnkLog(base::kLogResult, "vlnk_connect2: verify_decode failed");
    return kBadCall;
  }
  const int result = vlnk_connect(handle, uid, ip, port);
  return result == 0 ? vlnk_login(handle, login->user.c_str(), login->password.c_str()) : result;
}

int vlnk_login(proc_context_t* handle, const char* user, const char* password) {
  const int result = Use(
      handle, [&](proc_context_t& session) { return LogIn(session, Text(user), Text(password)); });
  vlnkLog(base::kLogResult, "vlnk_login(p2p_handle=%p, user=%s) --> rc=%d",
          static_cast<void*>(handle), Text(user).c_str(), result);
  return result;
}

int vlnk_open_stream(proc_context_t* handle, uint32_t channel, uint32_t stream) {
  const int result =
      Use(handle, [&](proc_context_t& session) { return session.OpenStream(channel, stream); });
  vlnkLog(base::kLogResult, "vlnk_open_stream(p2p_handle=%p, channel=%u, stream=%u) --> rc=%d",
          static_cast<void*>(handle), channel, stream, result);
  return result;
}

int vlnk_close_stream(proc_context_t* handle, uint32_t channel, uint32_t stream) {
  const int result = Use(handle, [&](proc_context_t& session) {
    return session.Tell(kStream, Words({channel, stream, kCloseStream}));
  });
  vlnkLog(base::kLogResult, "vlnk_close_stream(p2p_handle=%p, channel=%u, stream=%u) --> rc=%d",
          static_cast<void*>(handle), channel, stream, result);
  return result;
}
