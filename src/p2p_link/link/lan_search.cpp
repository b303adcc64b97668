#include "p2p_link/link/lan_search.h"

#include <algorithm>
#include <cstdlib>

#include "base/json_text.h"
#include "base/settings.h"
#include "base/text_format.h"
#include "base/thread.h"
#include "p2p_link/json.h"
#include "p2p_link/link/options.h"
#include "p2p_link/log.h"

namespace p2p_link {
namespace {

using base::Clock;
using namespace std::chrono_literals;

constexpr size_t kMaxKnownDevices = 1000;
constexpr auto kIdleTimeout = 60s;  // how long the thread runs after the last search
constexpr int kInitialQueries = 9;
constexpr auto kInitialQueryInterval = 30ms;
constexpr auto kQueryInterval = 3s;
// FindDevice() also finds a device that doesn't answer now, but has answered an earlier search
// within this time.
constexpr auto kAnswerLifetime = 3 * kQueryInterval;
constexpr auto kReportInterval = 1s;
// FindDevice() searches in this many rounds. In each round, it sends a query and waits this long
// for answers.
constexpr int kFindRounds = 4;
constexpr auto kRoundDuration = 125ms;

// Returns the number at the beginning of the string, or 0.
uint64_t ParseLeadingNumber(const std::string& text) {
  return std::strtoull(text.c_str(), nullptr, 10);
}

sockaddr_in BroadcastAddress(uint16_t port) {
  return base::ParseIpv4(base::settings().lanBroadcast, port).value_or(sockaddr_in{});
}

}  // namespace

void LanSearch::StopSearch() {
  std::unique_lock lock(mutex_);
  stop_ = true;
  std::thread thread = std::move(thread_);
  lock.unlock();
  if (thread.joinable()) thread.join();
}

LanSearchResult LanSearch::FindDevice(const std::string& uid, const std::atomic<bool>& stop) {
  constexpr auto kCheckInterval = 25ms;
  const uint64_t id = uid.find_first_not_of("0123456789") == uid.npos ? ParseLeadingNumber(uid) : 0;
  const std::string soupQuery = base::Format(
      "<SOUP version=\"1.1\"><Discover yoraid=\"%s\"  remote_playback=\"\" remote_setup=\"\"/>\n"
      "</SOUP>",
      uid.c_str());
  if (id == 0) {
    linkLog(base::kLogError, "uid=%s&timeout&time=%llu", uid.c_str(),
            static_cast<unsigned long long>((kFindRounds * kRoundDuration).count()));
    return {};
  }
  std::unique_lock lock(mutex_);
  if (!StartOrExtendSearch()) return {};
  const auto start = Clock::now();
  for (int round = 0; round < kFindRounds && !stop; ++round) {
    lock.unlock();
    BroadcastSearchQuery();
    socket_->Send(soupQuery, BroadcastAddress(base::settings().soupDiscoverPort));
    lock.lock();
    // First wait for a new answer, because the device may have a new address. If no new answer
    // arrives, use an earlier one, because some devices answer slowly.
    const auto knownDevice = [&] {
      return knownDevices_.contains(id) ? knownDevices_[id] : KnownDevice{};
    };
    const auto end = Clock::now() + kRoundDuration;
    while (knownDevice().linkAnswerTime < start && !stop && Clock::now() < end)
      deviceAnswered_.wait_for(lock, kCheckInterval);
    // If a device supports both links and SOUP, prefer links.
    const KnownDevice found = knownDevice();
    if (found.linkAnswerTime > start - kAnswerLifetime) {
      const auto& [ip, udpPort, tcpPort] = found.address;
      linkLog(base::kLogResult, "uid:%s ip:%08x uport:%u tport:%u", uid.c_str(), ntohl(ip.s_addr),
              udpPort, tcpPort);
      return {LanSearchResult::kDevice, found.address};
    }
    if (found.soupAnswerTime > start - kAnswerLifetime) return {LanSearchResult::kSoupDevice, {}};
  }
  if (stop) return {};
  const auto time = std::chrono::duration_cast<base::milliseconds>(Clock::now() - start);
  linkLog(base::kLogResult, "uid:%s timeout:%llu", uid.c_str(),
          static_cast<unsigned long long>(time.count()));
  return {};
}

// --- The search thread

bool LanSearch::StartOrExtendSearch() {
  if (stop_) return false;
  if (!socket_ || !*socket_) socket_.emplace();
  lastSearchTime_ = Clock::now();
  if (isRunning_ || !*socket_) return bool(*socket_);
  if (thread_.joinable()) thread_.join();  // doesn't wait, because the previous thread has finished
  isRunning_ = base::StartThread(thread_, "link_search", [this] { RunSearchLoop(); });
  return isRunning_;
}

void LanSearch::RunSearchLoop() {
  Time nextQuery = Clock::now();
  Time nextReport = nextQuery;
  for (int queryCount = 0;;) {
    const auto now = Clock::now();
    bool hasReports = false;
    {
      const std::lock_guard lock(mutex_);
      hasReports = isReporting_;
      isRunning_ = !stop_ && (hasReports || now < lastSearchTime_ + kIdleTimeout);
      if (!isRunning_) return;
    }
    if (now >= nextQuery) {
      BroadcastSearchQuery();
      nextQuery = now + (++queryCount < kInitialQueries ? Clock::duration(kInitialQueryInterval)
                                                        : kQueryInterval);
    }
    if (hasReports && now >= nextReport) {
      ReportKnownDevices();
      nextReport = now + kReportInterval;
    }
    const auto answer = socket_->Receive(std::min(nextQuery, now + kReportInterval), &stop_);
    if (answer) OnAnswer(*answer);
  }
}

void LanSearch::BroadcastSearchQuery() {
  const std::string query =
      base::Format("{\"version\": \"1.0\",\"method\": \"search\",\"uid\": \"\",\"ticket\": %u}",
                   std::max(1u, base::clock_ms() / 1000));
  socket_->Send(query, BroadcastAddress(base::settings().linkSearchPort));
}

void LanSearch::OnAnswer(const base::Datagram& answer) {
  constexpr std::string_view kSoupId = "yoraid=\"";
  uint64_t id = 0;
  std::optional<PeerAddress> address;
  if (const size_t at = answer.data.find(kSoupId);
      at != std::string::npos && answer.data.find("</SOUP>") != std::string::npos) {
    id = ParseLeadingNumber(answer.data.substr(at + kSoupId.size()));
  } else {
    const Json device(answer.data);
    const std::string serialNumber = device.GetText("sn");
    const auto ip = base::ParseIpv4(device.GetText("ip"), 0);
    const auto port = [&](const char* name) {
      return static_cast<uint16_t>(device.GetNumber(name).value_or(0));
    };
    if (serialNumber.size() <= 6 || !ip || port("udpport") == 0) return;
    // A serial number consists of a model name with six characters and the device's id, which can
    // have leading zeros.
    id = ParseLeadingNumber(serialNumber.substr(6));
    address = {ip->sin_addr, port("udpport"), port("tcpport")};
  }
  if (id == 0) return;
  {
    const std::lock_guard lock(mutex_);
    if (knownDevices_.size() >= kMaxKnownDevices && !knownDevices_.contains(id)) {
      // Any host can send answers, so the number of known devices is limited. If there are too
      // many, remove the device that hasn't answered for the longest time.
      knownDevices_.erase(std::ranges::min_element(knownDevices_, {}, [](const auto& entry) {
        return std::max(entry.second.linkAnswerTime, entry.second.soupAnswerTime);
      }));
    }
    KnownDevice& known = knownDevices_[id];
    (address ? known.linkAnswerTime : known.soupAnswerTime) = Clock::now();
    if (address) known.address = *address;
  }
  deviceAnswered_.notify_all();
}

// --- Reporting devices

bool LanSearch::StartReportingDevices(DeviceCallback callback) {
  const std::lock_guard lock(mutex_);
  if (isReporting_ || !StartOrExtendSearch()) return false;
  isReporting_ = true;
  reporter_ = std::make_shared<Reporter>();
  reporter_->callback = std::move(callback);
  return true;
}

void LanSearch::StopReportingDevices() {
  std::unique_lock lock(mutex_);
  isReporting_ = false;
  const std::shared_ptr<Reporter> reporter = reporter_;
  lock.unlock();
  if (reporter) reporter->gate.CloseAndWaitForCallbacks();
}

void LanSearch::ReportKnownDevices() {
  std::unique_lock lock(mutex_);
  const auto known = knownDevices_;
  const std::shared_ptr<Reporter> reporter = reporter_;
  lock.unlock();
  for (const auto& [id, device] : known) {
    reporter->gate.RunIfOpen([&] { reporter->callback(std::to_string(id)); });
  }
}

// --- The answer of a device

std::string MakeLanSearchAnswer(const std::string& query, const iot_init_info_t& device,
                                const PeerAddress& address) {
  const Json search(query);
  const auto ticket = static_cast<uint32_t>(search.GetNumber("ticket").value_or(0));
  if (search.GetText("method") != "search" || ticket == 0) return "";
  return base::Format(
      "{\"version\": \"1.0\",\"method\": \"search\",\"sn\": %s,\"uid\": \"\",\"max_ch\": %d,"
      "\"sdkversion\" : \"%s\",\"fwversion\" : %s,\"ip\" : \"%s\",\"udpport\" : %u,"
      "\"tcpport\" : %u,\"ticket\": %u}",
      base::ToJsonString(ReadTextField(device.sn)).c_str(), device.max_ch, IOT_GetVersion(),
      base::ToJsonString(ReadTextField(device.fwversion)).c_str(),
      base::FormatIpAddress(address.udpAddress()).c_str(), address.udpPort, address.tcpPort,
      ticket);
}

}  // namespace p2p_link
