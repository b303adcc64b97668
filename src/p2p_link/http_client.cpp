#include "p2p_link/http_client.h"

#include <curl/curl.h>

#include <memory>

#include "base/settings.h"
#include "p2p_link/log.h"

namespace p2p_link {
namespace {

size_t AppendChunk(const char* data, size_t, size_t size, void* response) {
  constexpr size_t kMaxResponseSize = 64 * 1024;
  auto& body = *static_cast<std::string*>(response);
  if (body.size() + size > kMaxResponseSize) return 0;
  body.append(data, size);
  return size;
}

CURLcode RunTransfer(CURL* transfer, const std::atomic<bool>& stop) {
  constexpr int kStopCheckIntervalMs = 50;
  const std::unique_ptr<CURLM, decltype(&curl_multi_cleanup)> transfers(curl_multi_init(),
                                                                        curl_multi_cleanup);
  if (!transfers || curl_multi_add_handle(transfers.get(), transfer) != CURLM_OK)
    return CURLE_FAILED_INIT;
  CURLcode result = CURLE_ABORTED_BY_CALLBACK;
  int running = 1;
  while (!stop && curl_multi_perform(transfers.get(), &running) == CURLM_OK && running != 0) {
    curl_multi_poll(transfers.get(), nullptr, 0, kStopCheckIntervalMs, nullptr);
  }
  int left = 0;
  if (const CURLMsg* message = curl_multi_info_read(transfers.get(), &left)) {
    result = message->data.result;
  }
  curl_multi_remove_handle(transfers.get(), transfer);
  return result;
}

}  // namespace

std::optional<std::string> SendHttpRequest(const HttpRequest& request,
                                           const std::atomic<bool>& stop, bool* isHostUnknown) {
  const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> curl(curl_easy_init(),
                                                                 curl_easy_cleanup);
  if (!curl) return std::nullopt;
  std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)> headers(nullptr, curl_slist_free_all);
  for (const std::string& header : request.headers) {
    headers.reset(curl_slist_append(headers.release(), header.c_str()));
  }
  std::string body;
  const auto set = [&](CURLoption option, auto value) {
    curl_easy_setopt(curl.get(), option, value);
  };
  set(CURLOPT_URL, request.url.c_str());
  set(CURLOPT_PROTOCOLS_STR, request.isForAddressGateway ? "http" : "https");
  set(CURLOPT_FAILONERROR, request.isForAddressGateway ? 0L : 1L);
  if (request.isForAddressGateway) set(CURLOPT_NOPROXY, "*");
  set(CURLOPT_TIMEOUT_MS, static_cast<long>(request.timeout.count()));
  set(CURLOPT_NOSIGNAL, 1L);
  set(CURLOPT_QUICK_EXIT, 1L);  // so that a cancelled request doesn't wait for DNS
  set(CURLOPT_HTTPHEADER, headers.get());
  set(CURLOPT_WRITEFUNCTION, AppendChunk);
  set(CURLOPT_WRITEDATA, &body);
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
  for (const HttpRequest::FormField& each : request.form) {
    curl_mimepart* part = curl_mime_addpart(form.get());
    curl_mime_name(part, each.name.c_str());
    curl_mime_data(part, each.value.data(), each.value.size());
    if (!each.fileName.empty()) curl_mime_filename(part, each.fileName.c_str());
  }
  if (!request.form.empty()) set(CURLOPT_MIMEPOST, form.get());
  const CURLcode result = RunTransfer(curl.get(), stop);
  if (isHostUnknown) *isHostUnknown = result == CURLE_COULDNT_RESOLVE_HOST;
  if (result == CURLE_OK) return body;
  // The URL isn't logged, because it can contain a signature.
  vlnkLog(base::kLogError, "request to the cloud: %s", curl_easy_strerror(result));
  return std::nullopt;
}

}  // namespace p2p_link
