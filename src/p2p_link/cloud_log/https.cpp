#include "p2p_link/cloud_log/https.h"

#include <curl/curl.h>

#include <memory>

#include "base/settings.h"
#include "p2p_link/log.h"

namespace p2p_link {
namespace {

size_t TakePiece(const char* data, size_t, size_t size, void* to) {
  constexpr size_t kLongestAnswer = 64 * 1024;
  auto& answer = *static_cast<std::string*>(to);
  if (answer.size() + size > kLongestAnswer) return 0;
  answer.append(data, size);
  return size;
}

int IsStopped(void* stop, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
  return *static_cast<const std::atomic<bool>*>(stop) ? 1 : 0;
}

}  // namespace

std::optional<std::string> Fetch(const HttpsRequest& request, const std::atomic<bool>& stop) {
  constexpr long kLimitMs = 10'000;
  const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> curl(curl_easy_init(),
                                                                 curl_easy_cleanup);
  if (!curl) return std::nullopt;
  std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)> headers(nullptr, curl_slist_free_all);
  for (const std::string& header : request.headers) {
    headers.reset(curl_slist_append(headers.release(), header.c_str()));
  }
  std::string answer;
  const auto set = [&](CURLoption option, auto value) {
    curl_easy_setopt(curl.get(), option, value);
  };
  set(CURLOPT_URL, request.url.c_str());
  set(CURLOPT_PROTOCOLS_STR, "https");
  set(CURLOPT_FAILONERROR, 1L);
  set(CURLOPT_TIMEOUT_MS, kLimitMs);
  set(CURLOPT_NOSIGNAL, 1L);
  set(CURLOPT_HTTPHEADER, headers.get());
  set(CURLOPT_WRITEFUNCTION, TakePiece);
  set(CURLOPT_WRITEDATA, &answer);
  set(CURLOPT_NOPROGRESS, 0L);
  set(CURLOPT_XFERINFOFUNCTION, IsStopped);
  set(CURLOPT_XFERINFODATA, &stop);
  if (const std::string& file = base::settings().trustedCertificates; !file.empty()) {
    set(CURLOPT_CAINFO, file.c_str());
    set(CURLOPT_CAPATH, static_cast<const char*>(nullptr));
  }
  if (!request.body.empty()) {
    set(CURLOPT_POSTFIELDSIZE, static_cast<long>(request.body.size()));
    set(CURLOPT_POSTFIELDS, request.body.data());
  }
  const CURLcode result = curl_easy_perform(curl.get());
  if (result == CURLE_OK) return answer;
  // The address may hold a signature: it isn't logged.
  vlnkLog(base::kLogResult, "cloud log: %s", curl_easy_strerror(result));
  return std::nullopt;
}

}  // namespace p2p_link
