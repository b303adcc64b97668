#include "p2p_link/cloud_log/credentials.h"

#include "base/clock.h"
#include "base/digest.h"
#include "base/settings.h"
#include "base/text_codec.h"
#include "base/text_format.h"
#include "p2p_link/http_client.h"
#include "p2p_link/json.h"

namespace p2p_link {
namespace {

std::string MakeRandomParameter() {
  return "r=" + std::to_string(base::RandomNumber());
}

// Requests a JSON object from the server. The object is empty if the request fails or if the server
// reports an error.
Json FetchJson(const std::string& url, const std::atomic<bool>& stop) {
  const std::string answer = SendHttpRequest({.url = url}, stop).value_or("");
  return Json(IsErrorResponse(answer) ? "" : answer, Json::kAnyDepth);
}

}  // namespace

std::string SignRequest(std::string_view requestId, std::string_view nonce) {
  return base::ToLowerCase(base::Md5Hex(base::UpperCase(requestId) +
                                        base::settings().cloudLogSecret + base::UpperCase(nonce)));
}

std::optional<RequestSignature> GetSignatureForNextRequest(const std::string& server,
                                                           const std::atomic<bool>& stop) {
  const Json nonce = FetchJson(server + "/secure/nonce?" + MakeRandomParameter(), stop);
  const std::string requestId = nonce.GetText("request_id");
  if (requestId.empty() || nonce.GetText("nonce").empty()) return std::nullopt;
  return RequestSignature{requestId, SignRequest(requestId, nonce.GetText("nonce"))};
}

bool IsErrorResponse(const std::string& response) {
  return Json(response, Json::kAnyDepth).HasMember("error");
}

std::optional<Credentials> CredentialStore::GetCredentials() {
  constexpr int64_t kRenewalTime = 300;
  constexpr int64_t kMinRemainingTime = 30;
  const auto now = static_cast<int64_t>(base::WallClockMs() / 1000);
  std::unique_lock lock(mutex_);
  if (credentials_.expiryTime < now + kRenewalTime) {
    lock.unlock();
    const std::optional<Credentials> fetched = FetchCredentials();
    lock.lock();
    if (fetched) credentials_ = *fetched;
  }
  if (credentials_.expiryTime < now + kMinRemainingTime) return std::nullopt;
  return credentials_;
}

std::optional<Credentials> CredentialStore::FetchCredentials() const {
  const std::string gateway = base::settings().cloudLogGateway;
  const std::optional<RequestSignature> proof = GetSignatureForNextRequest(gateway, stop_);
  if (!proof) return std::nullopt;
  const Json answer = FetchJson(gateway + "/secure/sts?sign=" + proof->signature +
                                    "&request_id=" + base::url_encode(proof->requestId) + "&" +
                                    MakeRandomParameter(),
                                stop_);
  const Credentials fetched{answer.GetText("accessKeyId"), answer.GetText("accessKeySecret"),
                            answer.GetText("stsToken"), answer.GetNumber("expire").value_or(0)};
  if (fetched.accessKeyId.empty() || fetched.accessKeySecret.empty()) return std::nullopt;
  return fetched;
}

}  // namespace p2p_link
