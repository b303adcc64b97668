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

std::string RandomQuery() {
  return "r=" + std::to_string(base::RandomNumber());
}

// Requests a JSON object from the server. The object is empty if the request fails or if the server
// reports an error.
Json Ask(const std::string& url, const std::atomic<bool>& stop) {
  const std::string answer = Fetch({.url = url}, stop).value_or("");
  return Json(HasError(answer) ? "" : answer, Json::kAnyDepth);
}

}  // namespace

std::string Sign(std::string_view requestId, std::string_view nonce) {
  return base::LowerCase(base::Md5Text(base::UpperCase(requestId) +
                                       base::settings().cloudLogSecret + base::UpperCase(nonce)));
}

std::optional<Proof> GetProof(const std::string& server, const std::atomic<bool>& stop) {
  const Json nonce = Ask(server + "/secure/nonce?" + RandomQuery(), stop);
  const std::string requestId = nonce.Text("request_id");
  if (requestId.empty() || nonce.Text("nonce").empty()) return std::nullopt;
  return Proof{requestId, Sign(requestId, nonce.Text("nonce"))};
}

bool HasError(const std::string& answer) {
  return Json(answer, Json::kAnyDepth).Has("error");
}

std::optional<Credentials> CredentialStore::Current() {
  constexpr int64_t kFetchAhead = 300;
  constexpr int64_t kLeast = 30;
  const auto now = static_cast<int64_t>(base::WallClockMs() / 1000);
  std::unique_lock lock(mutex_);
  if (current_.expire < now + kFetchAhead) {
    lock.unlock();
    const std::optional<Credentials> fetched = FetchNew();
    lock.lock();
    if (fetched) current_ = *fetched;
  }
  if (current_.expire < now + kLeast) return std::nullopt;
  return current_;
}

std::optional<Credentials> CredentialStore::FetchNew() const {
  const std::string gateway = base::settings().cloudLogGateway;
  const std::optional<Proof> proof = GetProof(gateway, stop_);
  if (!proof) return std::nullopt;
  const Json answer = Ask(gateway + "/secure/sts?sign=" + proof->sign + "&request_id=" +
                              base::url_encode(proof->requestId) + "&" + RandomQuery(),
                          stop_);
  const Credentials fetched{answer.Text("accessKeyId"), answer.Text("accessKeySecret"),
                            answer.Text("stsToken"), answer.Number("expire").value_or(0)};
  if (fetched.accessKeyId.empty() || fetched.accessKeySecret.empty()) return std::nullopt;
  return fetched;
}

}  // namespace p2p_link
