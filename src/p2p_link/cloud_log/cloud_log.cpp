#include "p2p_link/cloud_log/cloud_log.h"

#include <cjson/cJSON.h>

#include <memory>

#include "base/clock.h"
#include "base/digest.h"
#include "base/json_text.h"
#include "base/settings.h"
#include "base/text_codec.h"
#include "base/text_format.h"
#include "base/thread.h"
#include "p2p_link/http_client.h"
#include "p2p_link/log.h"

namespace p2p_link {
namespace {

constexpr size_t kMaxQueuedRecords = 100;

std::string ServiceUrl(const LogOrigin& origin) {
  const base::Settings& settings = base::settings();
  return "https://kemu-yora." + settings.cloudLogRegion +
         (origin.isInCloudNetwork ? "-intranet." : ".") + settings.cloudLogDomain;
}

std::string MakeRequestBody(const LogOrigin& origin, const CloudLog::Record& record) {
  std::string body = "{\"__source__\":" + base::ToJsonString(origin.source) +
                     ",\"__topic__\":" + base::ToJsonString(origin.topic) +
                     ",\"__logs__\":[{\"__time__\":" + std::to_string(base::WallClockMs() / 1000);
  for (const auto& [name, value] : record) {
    body += "," + base::ToJsonString(name) + ":" + base::ToJsonString(value);
  }
  return body + "}]}";
}

}  // namespace

std::optional<CloudLog::Record> CloudLog::ParseRecord(const std::string& json) {
  const std::unique_ptr<cJSON, decltype(&cJSON_Delete)> root(
      cJSON_ParseWithLength(json.data(), json.size()), cJSON_Delete);
  if (!cJSON_IsObject(root.get())) return std::nullopt;
  Record record;
  const cJSON* member = nullptr;
  cJSON_ArrayForEach(member, root.get()) {
    std::string value;
    if (cJSON_IsString(member)) {
      value = member->valuestring;
    } else if (cJSON_IsNumber(member)) {
      const double number = member->valuedouble;
      value = number == member->valueint ? std::to_string(member->valueint)
                                         : base::Format("%f", number);
    } else if (cJSON_IsBool(member)) {
      value = cJSON_IsTrue(member) ? "true" : "false";
    } else if (cJSON_IsNull(member)) {
      value = "null";
    } else {
      return std::nullopt;
    }
    record.emplace_back(member->string, value);
  }
  return record;
}

CloudLog::CloudLog(LogOrigin origin) : origin_(std::move(origin)) {}

CloudLog::~CloudLog() {
  StopSending();
  if (thread_.joinable()) thread_.join();
}

void CloudLog::StopSending() {
  {
    const std::lock_guard lock(mutex_);
    stop_ = true;
  }
  changed_.notify_all();
}

void CloudLog::QueueRecord(Record record) {
  {
    const std::lock_guard lock(mutex_);
    if (base::settings().cloudLogDomain.empty() || records_.size() == kMaxQueuedRecords) return;
    if (!thread_.joinable() &&
        !base::StartThread(thread_, "cloud_log", [this] { SendQueuedRecords(); }))
      return;
    records_.push_back(std::move(record));
  }
  changed_.notify_all();
}

void CloudLog::SendQueuedRecords() {
  std::unique_lock lock(mutex_);
  while (true) {
    changed_.wait(lock, [this] { return stop_ || !records_.empty(); });
    if (stop_) return;
    const Record record = std::move(records_.front());
    records_.pop_front();
    lock.unlock();
    if (SendRecord(record) != Result::kSent)
      vlnkLog(base::kLogResult, "cloud log: a record is lost");
    lock.lock();
  }
}

// Tries for ten seconds to get credentials, so that no record is lost if the gateway fails for a
// moment.
std::optional<Credentials> CloudLog::WaitForCredentials() {
  constexpr std::chrono::seconds kTimeout{10};
  constexpr std::chrono::seconds kRetryInterval{1};
  const auto end = base::Clock::now() + kTimeout;
  while (true) {
    if (const std::optional<Credentials> found = credentials_.GetCredentials()) return found;
    std::unique_lock lock(mutex_);
    const bool isStopped = changed_.wait_for(lock, kRetryInterval, [this] { return stop_.load(); });
    if (isStopped || base::Clock::now() >= end) return std::nullopt;
  }
}

// Signs the record with the secret access key and sends it. The server checks the signature.
CloudLog::Result CloudLog::SendRecord(const Record& record) {
  const std::optional<Credentials> credentials = WaitForCredentials();
  if (!credentials) return Result::kNoCredentials;
  const std::string body = MakeRequestBody(origin_, record);
  const auto signature = base::HmacSha256(credentials->accessKeySecret, body);
  const HttpRequest request{
      .url = ServiceUrl(origin_) + "/vlnk",
      .headers = {"Content-Type: application/json", "Access-Key: " + credentials->accessKeyId,
                  "Security-Token: " + credentials->securityToken,
                  "Signature: " +
                      base::BASE64_encode(
                          {reinterpret_cast<const char*>(signature.data()), signature.size()})},
      .body = body};
  return SendHttpRequest(request, stop_) ? Result::kSent : Result::kFailed;
}

}  // namespace p2p_link
