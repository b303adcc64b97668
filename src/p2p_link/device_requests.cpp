#include "p2p_link/device_requests.h"

#include <algorithm>

#include "base/digest.h"
#include "base/settings.h"
#include "p2p_link/log.h"

namespace p2p_link {
namespace {

enum TalkOperation : uint32_t { kCall = 1, kHangUp = 2 };

// Encrypts each AES block of the text separately. The text must consist of complete blocks.
std::string Encipher(std::string text) {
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
std::optional<LoginRequest> MakeLogin(const std::string& user, const std::string& password) {
  // Sizes of the fields that contain the user name and the password, including a final NUL.
  constexpr size_t kShort = 32;
  constexpr size_t kLong = 1024;
  const size_t size = std::max(user.size(), password.size()) + 1;
  if (size > kLong) {
    vlnkLog(base::kLogError, "userlen=%zu, passwdlen=%zu, too long", user.size(), password.size());
    return std::nullopt;
  }
  if (size > kShort) return LoginRequest{kLongLogin, Field(user, kLong) + Field(password, kLong)};
  return LoginRequest{kLogin, Encipher(Field(user, kShort) + Field(password, kShort))};
}

// The status of a device that refuses a short setup request and requires the long form instead.
constexpr int kAskInLongForm = -70;

}  // namespace

int LogIn(ClientSession& session, const std::string& user, const std::string& password,
          base::milliseconds limit, std::stop_token stop) {
  const std::optional<LoginRequest> login = MakeLogin(user, password);
  return login ? session.Ask(login->kind, limit, login->payload, {}, stop).result : kBadCall;
}

int BeginLogIn(ClientSession& session, const std::string& user, const std::string& password) {
  const std::optional<LoginRequest> login = MakeLogin(user, password);
  return login ? session.Tell(login->kind, login->payload) : kBadCall;
}

std::optional<std::string> GetNonce(ClientSession& session) {
  constexpr size_t kLongest = 63;
  const Answer answer = session.Ask(kNonce, kLoginLimit, Words({0}));
  const std::optional<Reply> reply = ReadReply(answer.reply);
  if (answer.result != 0 || !reply) {
    vlnkLog(base::kLogError, "nonce rsp result %d", answer.result);
    return std::nullopt;
  }
  return reply->Text(0).substr(0, kLongest);
}

int LogInSigned(ClientSession& session, std::string_view authInfo, std::string_view signature) {
  constexpr size_t kSize = 64;
  if (authInfo.size() > kSize || signature.size() > kSize) {
    vlnkLog(base::kLogError, "proc_auth2_req: auth_info_len or signature_len error");
    return kBadCall;
  }
  return session.Ask(kSignedLogin, kLoginLimit, Field(authInfo, kSize) + Field(signature, kSize))
      .result;
}

int CloseStream(ClientSession& session, uint32_t channel, uint32_t stream) {
  return session.Tell(kStream, Words({channel, stream, kCloseStream}));
}

int MoveCamera(ClientSession& session, uint32_t channel, uint32_t action, uint32_t param1,
               uint32_t param2) {
  return session.Tell(kPtz, Words({channel, action, param1, param2}));
}

int SetUp(ClientSession& session, std::string_view data, std::stop_token stop) {
  constexpr std::chrono::seconds kLimit{5};
  constexpr size_t kShortSize = 2048;  // including a final NUL
  const std::string size = Words({static_cast<uint32_t>(data.size())});
  if (data.size() < kShortSize) {
    const std::string request = size + Field(data, kShortSize);
    const int result = session.Ask(kSetup, kLimit, request, {}, stop).result;
    if (result != kAskInLongForm) return result;
  }
  return session.Ask(kLongSetup, kLimit, std::string(32, '\0') + size, data, stop).result;
}

int SendVconData(ClientSession& session, uint32_t channel, std::string_view data) {
  const std::string length = Words({static_cast<uint32_t>(data.size())});
  return session.Tell(kVconData, Field(Words({channel}), 36) + length, data);
}

int Call(ClientSession& session, uint32_t channel, std::stop_token stop) {
  constexpr std::chrono::seconds kLimit{10};
  return session.Ask(kTalk, kLimit, Words({kCall, channel}), {}, stop).result;
}

int HangUp(ClientSession& session) {
  return session.Tell(kTalk, Words({kHangUp, 0}));
}

int Say(ClientSession& session, const Frame& voice) {
  if (voice.codec.size() > kLongestCodecName) return kBadCall;
  return session.Send(MakeVoiceFrame(voice));
}

}  // namespace p2p_link
