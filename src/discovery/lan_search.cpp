#include "discovery/lan_search.h"

#include <poll.h>

#include <algorithm>
#include <atomic>
#include <cctype>
#include <cstdlib>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "base/log.h"
#include "base/settings.h"
#include "base/text_format.h"
#include "base/udp.h"

namespace discovery {
namespace {

using base::Datagram;
using base::deviceLog;
using base::kLogDetail;

constexpr std::chrono::seconds kSearchTime{1};

template <size_t Size>
void Copy(char (&to)[Size], std::string_view text) {
  text = text.substr(0, Size - 1);
  std::fill(std::copy(text.begin(), text.end(), to), to + Size, '\0');
}

// The text behind the key's first occurrence, up to the end mark; "" when the key is missing.
std::string Value(const std::string& text, const char* key, const char* end) {
  const size_t at = text.find(key);
  if (at == text.npos) return {};
  const size_t begin = at + std::string_view(key).size();
  return text.substr(begin, text.find(end, begin) - begin);
}

unsigned long Number(const std::string& text) {
  return std::strtoul(text.c_str(), nullptr, 10);
}

// "KEIP10.0.0.5&IDAB12&PORT88&HTTP80&CH4&MODELX1", in any case. Only a device that names its own
// address counts.
std::optional<SearchDeviceResult> ReadRecorder(Datagram answer) {
  std::string& text = answer.data;
  std::ranges::transform(text, text.begin(), [](unsigned char c) { return std::toupper(c); });
  SearchDeviceResult device{};
  Copy(device.ip, Value(text, "KEIP", "&"));
  if (device.ip != base::AddressText(answer.from)) return std::nullopt;
  Copy(device.id, Value(text, "ID", "&"));
  device.port = Number(Value(text, "PORT", "&"));
  device.channel_count = Number(Value(text, "CH", "&"));
  Copy(device.model, Value(text, "MODEL", "&"));
  return device;
}

// Lines such as "Device-Model=X1". The answers to other searchers come here too.
std::optional<SearchDeviceResult> ReadCamera(const Datagram& answer, const std::string& clientId) {
  const std::string& text = answer.data;
  if (text.find("HDS/1.0 200 OK") == text.npos || text.find(clientId) == text.npos) {
    return std::nullopt;
  }
  SearchDeviceResult device{};
  Copy(device.ip, Value(text, "IP=", "\r\n"));
  Copy(device.id, Value(text, "Yora-ID=", "\r\n"));
  device.port = Number(Value(text, "Http-Port=", "\r\n"));
  device.channel_count = Number(Value(text, "Channel-Cnt=", "\r\n"));
  Copy(device.model, Value(text, "Device-Model=", "\r\n"));
  return device;
}

class Search {
 public:
  void Run();
  std::map<std::string, SearchDeviceResult>& found() { return found_; }

 private:
  void Ask();
  void Add(const std::optional<SearchDeviceResult>& device);

  const base::Settings& settings_ = base::settings();
  const std::string clientId_ = base::Format("KemuMobileSearchDevice%010u",
                                             static_cast<unsigned>(base::WallClockMs() / 1000));
  base::UdpSocket recorders_;
  base::UdpSocket cameras_{settings_.cameraSearchPort};
  std::map<std::string, SearchDeviceResult> found_;  // by address
};

void Search::Ask() {
  if (const auto all = base::ResolveIpv4(settings_.lanBroadcast, settings_.bubbleSearchPort);
      !all || !recorders_ || !recorders_.Send("SEARCHDEV", *all)) {
    deviceLog(kLogDetail, "LAN search: recorders can't be asked");
  }
  const auto group = base::ResolveIpv4(settings_.cameraSearchGroup, settings_.cameraSearchPort);
  const std::string request = "SEARCH * HDS/1.0\r\nCSeq:1\r\nClient-ID:" + clientId_ +
                              "\r\nAccept-Type:text/HDP\r\nContent-Length:0\r\n\r\n";
  if (!group || !cameras_ || !cameras_.JoinGroup(*group) ||
      !base::UdpSocket().Send(request, *group)) {
    deviceLog(kLogDetail, "LAN search: cameras can't be asked");
  }
}

void Search::Run() {
  const auto deadline = base::Clock::now() + kSearchTime;
  Ask();
  // Both kinds of answer trickle in side by side.
  constexpr base::milliseconds kTurn{10};
  while (base::Clock::now() < deadline) {
    if (recorders_) {
      if (const auto answer = recorders_.Receive(base::Clock::now() + kTurn)) {
        Add(ReadRecorder(*answer));
      }
    }
    if (cameras_) {
      if (const auto answer = cameras_.Receive(base::Clock::now() + kTurn)) {
        Add(ReadCamera(*answer, clientId_));
      }
    }
  }
}

// A device may answer both ways: the second answer only fills the first one's gaps.
void Search::Add(const std::optional<SearchDeviceResult>& device) {
  if (!device) return;
  deviceLog(kLogDetail, "LAN search: [%s][%s][%s]", device->model, device->id, device->ip);
  SearchDeviceResult& known = found_.try_emplace(device->ip, *device).first->second;
  if (!known.id[0]) Copy(known.id, device->id);
  if (!known.model[0]) Copy(known.model, device->model);
}

std::atomic<bool> isSearching = false;

}  // namespace
}  // namespace discovery

int search_device(void (*callback)(SearchDeviceResult*, void*), void* user) {
  if (discovery::isSearching.exchange(true)) {
    base::deviceLog(base::kLogDetail, "a search devcie task already run!!!");
    return -1;
  }
  discovery::Search search;
  search.Run();
  discovery::isSearching = false;
  for (auto& [address, device] : search.found()) {
    if (callback) callback(&device, user);
  }
  return 0;
}
