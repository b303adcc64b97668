#include "discovery/lan_search.h"

#include <arpa/inet.h>
#include <poll.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <iterator>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "base/log.h"
#include "base/settings.h"
#include "base/udp.h"
#include "discovery/camera_search.h"
#include "discovery/recorder_answer.h"

namespace discovery {
namespace {

using base::deviceLog;
using base::kLogDetail;
using base::milliseconds;

constexpr milliseconds kSearchDuration{1000};

template <size_t Size>
void Copy(char (&to)[Size], std::string_view text) {
  text = text.substr(0, Size - 1);
  std::fill(std::copy(text.begin(), text.end(), to), to + Size, '\0');
}

// Returns whether the text is this IPv4 address. Some recorders write their address with leading
// zeros ("192.168.001.010"), which inet_addr would read as octal numbers.
bool IsAddress(const std::string& text, const sockaddr_in& address) {
  unsigned a = 0, b = 0, c = 0, d = 0;
  return std::sscanf(text.c_str(), "%3u.%3u.%3u.%3u", &a, &b, &c, &d) == 4 &&
         (a << 24 | b << 16 | c << 8 | d) == ntohl(address.sin_addr.s_addr);
}

// Reads a recorder's answer. Returns nullopt if the IP address in the answer differs from the
// sender's address.
std::optional<SearchDeviceResult> ReadRecorder(const base::Datagram& datagram) {
  const RecorderAnswer answer(datagram.data);
  if (!IsAddress(answer.GetValue("KEIP"), datagram.from)) return std::nullopt;
  SearchDeviceResult device{};
  Copy(device.ip, base::FormatIpAddress(datagram.from));
  Copy(device.id, answer.GetValue("ID"));
  device.port = answer.GetNumber("PORT");
  device.channel_count = answer.GetNumber("CH");
  Copy(device.model, answer.GetValue("MODEL"));
  return device;
}

SearchDeviceResult ReadCamera(const HdsSearchItem& camera) {
  SearchDeviceResult device{};
  Copy(device.ip, camera.ip);
  Copy(device.id, camera.cloud_id);
  device.port = std::atoi(camera.http_port.c_str());
  device.channel_count = std::atoi(camera.channel_count.c_str());
  Copy(device.model, camera.model);
  return device;
}

class Search {
 public:
  void Run();
  std::map<std::string, SearchDeviceResult>& found() { return found_; }

 private:
  void SendRequests();
  void AddOrMerge(const char* kind, const SearchDeviceResult& device);

  base::UdpSocket recorders_;
  CameraSearch cameras_;
  std::map<std::string, SearchDeviceResult> found_;  // the key is the IP address
};

void Search::SendRequests() {
  const base::Settings& settings = base::settings();
  if (const auto all = base::ParseIpv4(settings.lanBroadcast, settings.bubbleSearchPort);
      !all || !recorders_ || !recorders_.Send("SEARCHDEV", *all)) {
    deviceLog(kLogDetail, "send \"SEARCHDEV\" to %s:%d,socket:%d ret:%d errno:%d",
              settings.lanBroadcast.c_str(), settings.bubbleSearchPort, recorders_.fd(), -1, errno);
  }
  if (!cameras_.SendSearchRequest()) deviceLog(kLogDetail, "LAN search: cameras can't be asked");
}

void Search::Run() {
  const auto deadline = base::Clock::now() + kSearchDuration;
  SendRequests();
  for (auto left = kSearchDuration; left.count() > 0;
       left = std::chrono::ceil<milliseconds>(deadline - base::Clock::now())) {
    pollfd sockets[] = {{recorders_.fd(), POLLIN, 0}, {cameras_.fd(), POLLIN, 0}};
    poll(sockets, std::size(sockets), static_cast<int>(left.count()));
    if (sockets[0].revents) {
      const auto answer = recorders_.Receive(base::Clock::now());
      if (const auto device = answer ? ReadRecorder(*answer) : std::nullopt) {
        AddOrMerge("Dvr/nvr", *device);
      }
    }
    if (sockets[1].revents) {
      if (const auto camera = cameras_.ReceiveCameraAnswer())
        AddOrMerge("IPC", ReadCamera(*camera));
    }
  }
}

// Adds a device to found_. Some devices answer twice, as a recorder and as a camera. The second
// answer only adds the id and the model if they were missing.
void Search::AddOrMerge(const char* kind, const SearchDeviceResult& device) {
  deviceLog(kLogDetail, "Got a %s SearchRes:[%s][%s][%s]", kind, device.model, device.id,
            device.ip);
  const auto [entry, isNew] = found_.try_emplace(device.ip, device);
  if (isNew) return;
  SearchDeviceResult& known = entry->second;
  deviceLog(kLogDetail, "exist record:%s", known.ip);
  const auto fill = [&](auto& text, const char* answer, const char* what) {
    if (text[0] || !answer[0]) return;
    deviceLog(kLogDetail, "update res[%s] %s to:%s", known.ip, what, answer);
    Copy(text, answer);
  };
  fill(known.id, device.id, "yora id");
  fill(known.model, device.model, "devmodel");
}

std::atomic<bool> isSearching = false;

}  // namespace
}  // namespace discovery

int search_device(void (*callback)(SearchDeviceResult*, void*), void* user) {
  using base::deviceLog;
  using base::kLogDetail;
  if (discovery::isSearching.exchange(true)) {
    deviceLog(kLogDetail, " a search devcie task already run!!!");
    return -1;
  }
  deviceLog(kLogDetail, "<search device task start> onRes:%p ctx:%p",
            reinterpret_cast<void*>(callback), user);
  discovery::Search search;
  search.Run();
  for (auto& [address, device] : search.found()) {
    deviceLog(kLogDetail, "DispatchRes:[MODEL:%s][CH:%u][ID:%10s][%16s:%u]", device.model,
              device.channel_count, device.id, device.ip, device.port);
    if (callback) callback(&device, user);
  }
  deviceLog(kLogDetail, "search device task over");
  discovery::isSearching = false;
  return 0;
}
