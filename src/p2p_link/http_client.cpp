#include "p2p_link/http_client.h"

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

CURLcode Perform(CURL* transfer, const std::atomic<bool>& stop) {
  constexpr int kLookMs = 50;
  const std::unique_ptr<CURLM, decltype(&curl_multi_cleanup)> all(curl_multi_init(),
                                                                  curl_multi_cleanup);
  if (!all || curl_multi_add_handle(all.get(), transfer) != CURLM_OK) return CURLE_FAILED_INIT;
  CURLcode result = CURLE_ABORTED_BY_CALLBACK;
  int running = 1;
  while (!stop && curl_multi_perform(all.get(), &running) == CURLM_OK && running != 0) {
    curl_multi_poll(all.get(), nullptr, 0, kLookMs, nullptr);
  }
  int left = 0;
  if (const CURLMsg* message = curl_multi_info_read(all.get(), &left)) {
    result = message->data.result;
  }
  curl_multi_remove_handle(all.get(), transfer);
  return result;
}

}  // namespace

std::optional<std::string> Fetch(const HttpRequest& request, const std::atomic<bool>& stop,
                                 bool* hasNoAddress) {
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
  set(CURLOPT_PROTOCOLS_STR, request.toGateway ? "http" : "https");
  set(CURLOPT_FAILONERROR, request.toGateway ? 0L : 1L);
  if (request.toGateway) set(CURLOPT_NOPROXY, "*");
  set(CURLOPT_TIMEOUT_MS, static_cast<long>(request.limit.count()));
  set(CURLOPT_NOSIGNAL, 1L);
  set(CURLOPT_QUICK_EXIT, 1L);  // don't wait for a name server that doesn't respond
  set(CURLOPT_HTTPHEADER, headers.get());
  set(CURLOPT_WRITEFUNCTION, TakePiece);
  set(CURLOPT_WRITEDATA, &answer);
  if (const std::string& file = base::settings().trustedCertificates; !file.empty()) {
    set(CURLOPT_CAINFO, file.c_str());
    set(CURLOPT_CAPATH, static_cast<const char*>(nullptr));
  }
  if (!request.body.empty()) {
    set(CURLOPT_POSTFIELDSIZE, static_cast<long>(request.body.size()));
    set(CURLOPT_POSTFIELDS, request.body.data());
  }
  const std::unique_ptr<curl_mime, decltype(&curl_mime_free)> form(curl_mime_init(curl.get()),
                                                                   curl_mime_free);
  for (const HttpRequest::Part& each : request.form) {
    curl_mimepart* part = curl_mime_addpart(form.get());
    curl_mime_name(part, each.name.c_str());
    curl_mime_data(part, each.value.data(), each.value.size());
    if (!each.fileName.empty()) curl_mime_filename(part, each.fileName.c_str());
  }
  if (!request.form.empty()) set(CURLOPT_MIMEPOST, form.get());
  const CURLcode result = Perform(curl.get(), stop);
  if (hasNoAddress) *hasNoAddress = result == CURLE_COULDNT_RESOLVE_HOST;
  if (result == CURLE_OK) return answer;
  // The URL isn't logged, because it can contain a signature.
  vlnkLog(base::kLogError, "request to the cloud: %s", curl_easy_strerror(result));
  return std::nullopt;
}

}  // namespace p2p_link
