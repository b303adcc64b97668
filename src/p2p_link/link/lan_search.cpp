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

constexpr size_t kMostKnown = 1000;
constexpr auto kRest = 60s;  // how long the thread runs after the last search
constexpr int kFirstQuestions = 9;
constexpr auto kFirstInterval = 30ms;
constexpr auto kInterval = 3s;
constexpr auto kGoodFor = 3 * kInterval;  // how long an answer remains valid
constexpr auto kReportInterval = 1s;
// FindDevice() sends this many queries, and waits this long for answers to each of them.
constexpr int kRounds = 4;
constexpr auto kRound = 125ms;

// Returns the number at the beginning of the text, or 0.
uint64_t ToNumber(const std::string& text) {
  return std::strtoull(text.c_str(), nullptr, 10);
}

sockaddr_in Everyone(uint16_t port) {
  return base::ParseIpv4(base::settings().lanBroadcast, port).value_or(sockaddr_in{});
}

}  // namespace

void LanSearch::Stop() {
  std::unique_lock lock(mutex_);
  stop_ = true;
  std::thread thread = std::move(thread_);
  lock.unlock();
  if (thread.joinable()) thread.join();
}

LanAnswer LanSearch::Find(const std::string& uid, const std::atomic<bool>& stop) {
  constexpr auto kLook = 25ms;
  const uint64_t id = uid.find_first_not_of("0123456789") == uid.npos ? ToNumber(uid) : 0;
  const std::string soupQuestion = base::Format(
      "<SOUP version=\"1.1\"><Discover yoraid=\"%s\"  remote_playback=\"\" remote_setup=\"\"/>\n"
      "</SOUP>",
      uid.c_str());
  if (id == 0) {
    linkLog(base::kLogError, "uid=%s&timeout&time=%llu", uid.c_str(),
            static_cast<unsigned long long>((kRounds * kRound).count()));
    return {};
  }
  std::unique_lock lock(mutex_);
  if (!KeepSearching()) return {};
  const auto start = Clock::now();
  for (int round = 0; round < kRounds && !stop; ++round) {
    lock.unlock();
    Ask();
    socket_->Send(soupQuestion, Everyone(base::settings().soupDiscoverPort));
    lock.lock();
    // First wait for a new answer, because the device may have a new address. After that, an
    // earlier answer is good enough, because some devices answer slowly.
    const auto find = [&] { return known_.contains(id) ? known_[id] : Known{}; };
    const auto end = Clock::now() + kRound;
    while (find().links < start && !stop && Clock::now() < end) changed_.wait_for(lock, kLook);
    // Some devices answer both searches. Links are better than SOUP for them.
    const Known found = find();
    if (found.links > start - kGoodFor) {
      const auto& [ip, udpPort, tcpPort] = found.address;
      linkLog(base::kLogResult, "uid:%s ip:%08x uport:%u tport:%u", uid.c_str(), ntohl(ip.s_addr),
              udpPort, tcpPort);
      return {LanAnswer::kDevice, found.address};
    }
    if (found.soup > start - kGoodFor) return {LanAnswer::kOtherDevice, {}};
  }
  if (stop) return {};
  const auto time = std::chrono::duration_cast<base::milliseconds>(Clock::now() - start);
  linkLog(base::kLogResult, "uid:%s timeout:%llu", uid.c_str(),
          static_cast<unsigned long long>(time.count()));
  return {};
}

// --- The search thread

bool LanSearch::KeepSearching() {
  if (stop_) return false;
  if (!socket_ || !*socket_) socket_.emplace();
  needed_ = Clock::now();
  if (isRunning_ || !*socket_) return bool(*socket_);
  if (thread_.joinable()) thread_.join();  // the previous thread has finished
  isRunning_ = base::StartThread(thread_, "link_search", [this] { Run(); });
  return isRunning_;
}

void LanSearch::Run() {
  Time nextQuestion = Clock::now();
  Time nextReport = nextQuestion;
  for (int asked = 0;;) {
    const auto now = Clock::now();
    bool hasReports = false;
    {
      const std::lock_guard lock(mutex_);
      hasReports = isReporting_;
      isRunning_ = !stop_ && (hasReports || now < needed_ + kRest);
      if (!isRunning_) return;
    }
    if (now >= nextQuestion) {
      Ask();
      nextQuestion =
          now + (++asked < kFirstQuestions ? Clock::duration(kFirstInterval) : kInterval);
    }
    if (hasReports && now >= nextReport) {
      ReportAll();
      nextReport = now + kReportInterval;
    }
    const auto answer = socket_->Receive(std::min(nextQuestion, now + kReportInterval), &stop_);
    if (answer) OnAnswer(*answer);
  }
}

void LanSearch::Ask() {
  const std::string question =
      base::Format("{\"version\": \"1.0\",\"method\": \"search\",\"uid\": \"\",\"ticket\": %u}",
                   std::max(1u, base::clock_ms() / 1000));
  socket_->Send(question, Everyone(base::settings().linkSearchPort));
}

// A serial number consists of a model name with six characters and the device's id, which can have
// leading zeros.
void LanSearch::OnAnswer(const base::Datagram& answer) {
  constexpr std::string_view kSoupId = "yoraid=\"";
  uint64_t id = 0;
  std::optional<PeerAddress> address;
  if (const size_t at = answer.data.find(kSoupId);
      at != std::string::npos && answer.data.find("</SOUP>") != std::string::npos) {
    id = ToNumber(answer.data.substr(at + kSoupId.size()));
  } else {
    const Json device(answer.data);
    const std::string serialNumber = device.Text("sn");
    const auto ip = base::ParseIpv4(device.Text("ip"), 0);
    const auto port = [&](const char* name) {
      return static_cast<uint16_t>(device.Number(name).value_or(0));
    };
    if (serialNumber.size() <= 6 || !ip || port("udpport") == 0) return;
    id = ToNumber(serialNumber.substr(6));
    address = {ip->sin_addr, port("udpport"), port("tcpport")};
  }
  if (id == 0) return;
  {
    const std::lock_guard lock(mutex_);
    if (known_.size() >= kMostKnown && !known_.contains(id)) {
      // Any host can send answers, so the number of devices is limited. Remove the device that
      // hasn't answered for the longest time.
      known_.erase(std::ranges::min_element(known_, {}, [](const auto& entry) {
        return std::max(entry.second.links, entry.second.soup);
      }));
    }
    Known& known = known_[id];
    (address ? known.links : known.soup) = Clock::now();
    if (address) known.address = *address;
  }
  changed_.notify_all();
}

// --- Reporting devices

bool LanSearch::StartReports(Report report) {
  const std::lock_guard lock(mutex_);
  if (isReporting_ || !KeepSearching()) return false;
  isReporting_ = true;
  reports_ = std::make_shared<Reports>();
  reports_->report = std::move(report);
  return true;
}

void LanSearch::StopReports() {
  std::unique_lock lock(mutex_);
  isReporting_ = false;
  const std::shared_ptr<Reports> reports = reports_;
  lock.unlock();
  if (reports) reports->gate.Close();
}

void LanSearch::ReportAll() {
  std::unique_lock lock(mutex_);
  const auto known = known_;
  const std::shared_ptr<Reports> reports = reports_;
  lock.unlock();
  for (const auto& [id, device] : known) {
    reports->gate.Pass([&] { reports->report(std::to_string(id)); });
  }
}

// --- The answer of a device

std::string AnswerLanSearch(const std::string& question, const iot_init_info_t& device,
                            const PeerAddress& address) {
  const Json search(question);
  const auto ticket = static_cast<uint32_t>(search.Number("ticket").value_or(0));
  if (search.Text("method") != "search" || ticket == 0) return "";
  return base::Format(
      "{\"version\": \"1.0\",\"method\": \"search\",\"sn\": %s,\"uid\": \"\",\"max_ch\": %d,"
      "\"sdkversion\" : \"%s\",\"fwversion\" : %s,\"ip\" : \"%s\",\"udpport\" : %u,"
      "\"tcpport\" : %u,\"ticket\": %u}",
      base::JsonString(TextOf(device.sn)).c_str(), device.max_ch, IOT_GetVersion(),
      base::JsonString(TextOf(device.fwversion)).c_str(), base::AddressText(address.udp()).c_str(),
      address.udpPort, address.tcpPort, ticket);
}

}  // namespace p2p_link
