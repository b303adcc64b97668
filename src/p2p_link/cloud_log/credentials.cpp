#include "p2p_link/cloud_log/credentials.h"

#include <cjson/cJSON.h>

#include <memory>

#include "base/clock.h"
#include "base/digest.h"
#include "base/settings.h"
#include "base/text_codec.h"
#include "base/text_format.h"
#include "p2p_link/http_client.h"

namespace p2p_link {
namespace {

std::string RandomQuery() {
  return "r=" + std::to_string(base::RandomNumber());
}

// An answer of the gateway, whose members may lie in objects of any depth.
class Answer {
 public:
  explicit Answer(const std::string& text)
      : root_(cJSON_ParseWithLength(text.data(), text.size()), cJSON_Delete) {}
  Answer(const std::string& url, const std::atomic<bool>& stop)
      : Answer(Fetch({.url = url}, stop).value_or("")) {
    if (hasError()) root_.reset();
  }

  bool hasError() const { return Find(root_.get(), "error") != nullptr; }

  std::string Text(const char* name) const {
    const char* text = cJSON_GetStringValue(Find(root_.get(), name));
    return text ? text : "";
  }
  int64_t Number(const char* name) const {
    const cJSON* found = Find(root_.get(), name);
    return cJSON_IsNumber(found) ? static_cast<int64_t>(found->valuedouble) : 0;
  }

 private:
  static const cJSON* Find(const cJSON* object, const char* name) {
    const cJSON* member = nullptr;
    cJSON_ArrayForEach(member, object) {
      if (const cJSON* found = Find(member, name)) return found;
      if (member->string && std::string_view(member->string) == name) return member;
    }
    return nullptr;
  }

  std::unique_ptr<cJSON, decltype(&cJSON_Delete)> root_;
};

}  // namespace

std::string Sign(std::string_view requestId, std::string_view nonce) {
  return base::LowerCase(base::Md5Text(base::UpperCase(requestId) +
                                       base::settings().cloudLogSecret + base::UpperCase(nonce)));
}

std::optional<Proof> GetProof(const std::string& server, const std::atomic<bool>& stop) {
  const Answer nonce(server + "/secure/nonce?" + RandomQuery(), stop);
  const std::string requestId = nonce.Text("request_id");
  if (requestId.empty() || nonce.Text("nonce").empty()) return std::nullopt;
  return Proof{requestId, Sign(requestId, nonce.Text("nonce"))};
}

bool HasError(const std::string& answer) {
  return Answer(answer).hasError();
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
  const Answer answer(gateway + "/secure/sts?sign=" + proof->sign +
                          "&request_id=" + base::url_encode(proof->requestId) + "&" + RandomQuery(),
                      stop_);
  const Credentials fetched{answer.Text("accessKeyId"), answer.Text("accessKeySecret"),
                            answer.Text("stsToken"), answer.Number("expire")};
  if (fetched.accessKeyId.empty() || fetched.accessKeySecret.empty()) return std::nullopt;
  return fetched;
}

}  // namespace p2p_link
