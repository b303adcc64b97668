#include "p2p_link/device_requests.h"

#include <algorithm>

#include "base/digest.h"
#include "base/settings.h"
#include "p2p_link/log.h"

namespace p2p_link {
namespace {

enum TalkOperation : uint32_t { kCall = 1, kHangUp = 2 };

// Encrypts each AES block of the string separately. The string must consist of complete blocks.
std::string EncryptBlocks(std::string text) {
  const base::AesKey key = base::settings().linkLoginKey;
  base::AesBlock block;
  for (auto at = text.begin(); at != text.end(); at += block.size()) {
    std::copy_n(at, block.size(), block.begin());
    std::ranges::copy(base::AesEncrypt(key, block), at);
  }
  return text;
}

struct LoginRequest {
  Request kind;
  std::string payload;
};

// Returns nullopt if the user name or the password is too long.
std::optional<LoginRequest> MakeLoginRequest(const std::string& user, const std::string& password) {
  // The user name and the password are sent in fields of one of these sizes. Each field ends with a
  // NUL.
  constexpr size_t kShortFieldSize = 32;
  constexpr size_t kLongFieldSize = 1024;
  const size_t size = std::max(user.size(), password.size()) + 1;
  if (size > kLongFieldSize) {
    vlnkLog(base::kLogError, "userlen=%zu, passwdlen=%zu, too long", user.size(), password.size());
    return std::nullopt;
  }
  if (size > kShortFieldSize)
    return LoginRequest{kLongLogin,
                        PadText(user, kLongFieldSize) + PadText(password, kLongFieldSize)};
  return LoginRequest{
      kLogin, EncryptBlocks(PadText(user, kShortFieldSize) + PadText(password, kShortFieldSize))};
}

// Some devices return this status for the request kSetup, because they only accept kLongSetup.
constexpr int kLongRequestRequired = -70;

}  // namespace

int LogIn(ClientSession& session, const std::string& user, const std::string& password,
          base::milliseconds timeout, std::stop_token stop) {
  const std::optional<LoginRequest> login = MakeLoginRequest(user, password);
  return login ? session.SendRequestAndWait(login->kind, timeout, login->payload, {}, stop).result
               : kInvalidCall;
}

int SendLoginRequest(ClientSession& session, const std::string& user, const std::string& password) {
  const std::optional<LoginRequest> login = MakeLoginRequest(user, password);
  return login ? session.SendRequest(login->kind, login->payload) : kInvalidCall;
}

std::optional<std::string> GetNonce(ClientSession& session) {
  constexpr size_t kMaxNonceLength = 63;
  const RequestResult answer = session.SendRequestAndWait(kNonce, kLoginTimeout, PackNumbers({0}));
  const std::optional<Reply> reply = ReadReply(answer.reply);
  if (answer.result != 0 || !reply) {
    vlnkLog(base::kLogError, "nonce rsp result %d", answer.result);
    return std::nullopt;
  }
  return reply->ReadPayloadText(0).substr(0, kMaxNonceLength);
}

int LogInWithSignature(ClientSession& session, std::string_view authInfo,
                       std::string_view signature) {
  constexpr size_t kFieldSize = 64;
  if (authInfo.size() > kFieldSize || signature.size() > kFieldSize) {
    vlnkLog(base::kLogError, "proc_auth2_req: auth_info_len or signature_len error");
    return kInvalidCall;
  }
  return session
      .SendRequestAndWait(kSignedLogin, kLoginTimeout,
                          PadText(authInfo, kFieldSize) + PadText(signature, kFieldSize))
      .result;
}

int CloseStream(ClientSession& session, uint32_t channel, uint32_t stream) {
  return session.SendRequest(kStream, PackNumbers({channel, stream, kCloseStream}));
}

int MoveCamera(ClientSession& session, uint32_t channel, uint32_t action, uint32_t speedOrPreset,
               uint32_t extraParameter) {
  return session.SendRequest(kPtz, PackNumbers({channel, action, speedOrPreset, extraParameter}));
}

int SendSetupRequest(ClientSession& session, std::string_view data, std::stop_token stop) {
  constexpr std::chrono::seconds kTimeout{5};
  constexpr size_t kShortSize = 2048;  // size of the data field in a kSetup request
  const std::string size = PackNumbers({static_cast<uint32_t>(data.size())});
  if (data.size() < kShortSize) {
    const std::string request = size + PadText(data, kShortSize);
    const int result = session.SendRequestAndWait(kSetup, kTimeout, request, {}, stop).result;
    if (result != kLongRequestRequired) return result;
  }
  return session.SendRequestAndWait(kLongSetup, kTimeout, std::string(32, '\0') + size, data, stop)
      .result;
}

int SendVconData(ClientSession& session, uint32_t channel, std::string_view data) {
  const std::string length = PackNumbers({static_cast<uint32_t>(data.size())});
  return session.SendRequest(kVconData, PadText(PackNumbers({channel}), 36) + length, data);
}

int StartVoiceCall(ClientSession& session, uint32_t channel, std::stop_token stop) {
  constexpr std::chrono::seconds kTimeout{10};
  return session.SendRequestAndWait(kTalk, kTimeout, PackNumbers({kCall, channel}), {}, stop)
      .result;
}

int EndVoiceCall(ClientSession& session) {
  return session.SendRequest(kTalk, PackNumbers({kHangUp, 0}));
}

int SendVoice(ClientSession& session, const base::DeviceFrame& voice) {
  if (voice.codec.size() > kLongestCodecName) return kInvalidCall;
  return session.Send(MakeVoiceFrame(voice));
}

}  // namespace p2p_link
