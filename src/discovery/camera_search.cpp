#include "discovery/camera_search.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <string_view>

#include "base/log.h"
#include "base/never_destroyed_singleton.h"
#include "base/settings.h"
#include "base/text_format.h"
#include "ke_p2p.h"

namespace discovery {
namespace {

std::string MakeClientId(const char* task) {
  return base::Format("KemuMobile%sDevice%010u", task,
                      static_cast<unsigned>(base::WallClockMs() / 1000));
}

bool SendToGroup(const std::string& request) {
  const base::Settings& settings = base::settings();
  const auto group = base::ParseIpv4(settings.cameraSearchGroup, settings.cameraSearchPort);
  base::UdpSocket socket;
  return group && socket && socket.Send(request, *group);
}

// Parses a camera's answer, which consists of lines such as "Device-Model=X1".
HdsSearchItem parseSearchAck(const std::string& text) {
  const auto value = [&](std::string_view key) {
    const size_t at = text.find(key);
    if (at == text.npos) return std::string();
    const size_t begin = at + key.size();
    return text.substr(begin, text.find("\r\n", begin) - begin);
  };
  return {.name = value("Device-Name="),
          .model = value("Device-Model="),
          .cloud_id = value("Yora-ID="),
          .ip = value("IP="),
          .mask = value("MASK="),
          .gateway = value("Gateway="),
          .http_port = value("Http-Port="),
          .channel_count = value("Channel-Cnt="),
          .mac = value("MAC="),
          .device_id = value("Device-ID="),
          .nonce = value("nonce=")};
}

// The device ids of all cameras that were found. Applications identify a camera by its cloud id,
// but a request that sets up its network must contain its device id.
class CameraDeviceIds {
 public:
  void Add(const HdsSearchItem& camera) {
    constexpr size_t kMaxCameras = 1000;  // so that forged answers can't use up the memory
    const std::lock_guard lock(mutex_);
    if (ids_.size() >= kMaxCameras) ids_.clear();
    if (!camera.cloud_id.empty()) ids_[camera.cloud_id] = camera.device_id;
  }
  // Returns the device id for a cloud id, or the cloud id itself if no such camera was found.
  std::string FindDeviceId(const std::string& cloudId) {
    const std::lock_guard lock(mutex_);
    const auto found = ids_.find(cloudId);
    return found == ids_.end() ? cloudId : found->second;
  }

 private:
  std::mutex mutex_;
  std::map<std::string, std::string> ids_;  // key: cloud id, value: device id. Guarded by mutex_
};

CameraDeviceIds& GetCameraDeviceIds() {
  return base::NeverDestroyedSingleton<CameraDeviceIds>();
}

bool IsOneWord(const char* text) {
  return text && *text && std::string_view(text).find_first_of(" \t\r\n\v\f") == std::string::npos;
}

}  // namespace

CameraSearch::CameraSearch()
    : clientId_(MakeClientId("Search")), answers_(base::settings().cameraSearchPort) {}

bool CameraSearch::SendSearchRequest() {
  const base::Settings& settings = base::settings();
  const auto group = base::ParseIpv4(settings.cameraSearchGroup, settings.cameraSearchPort);
  return group && answers_ && answers_.JoinMulticastGroup(*group) &&
         SendToGroup("SEARCH * HDS/1.0\r\nCSeq:1\r\nClient-ID:" + clientId_ +
                     "\r\nAccept-Type:text/HDP\r\nContent-Length:0\r\n\r\n");
}

std::optional<HdsSearchItem> CameraSearch::ReceiveCameraAnswer() {
  const auto answer = answers_.Receive(base::Clock::now());
  const std::string text = answer ? answer->data : "";
  if (text.find("HDS/1.0 200 OK") == text.npos || text.find(clientId_) == text.npos) {
    return std::nullopt;
  }
  const HdsSearchItem camera = parseSearchAck(text);
  GetCameraDeviceIds().Add(camera);
  return camera;
}

}  // namespace discovery

using namespace discovery;

bool SetupDeviceNetwork(const char* id, const char* ssid, const char* psk, bool dhcp,
                        const char* ipaddr, const char* netmask, const char* gateway,
                        const char* dns1, const char* dns2) {
  const auto areWords = [](std::initializer_list<const char*> texts) {
    return std::ranges::all_of(texts, IsOneWord);
  };
  const std::string device_id = id ? GetCameraDeviceIds().FindDeviceId(id) : "";
  if (!areWords({device_id.c_str(), ssid, psk}) ||
      (!dhcp && !areWords({ipaddr, netmask, gateway, dns1, dns2}))) {
    base::deviceLog(base::kLogResult, "camera set-up: a text is missing or has blanks in it");
    return false;
  }
  const std::string content =
      dhcp ? base::Format(
                 "netconf set -wirelessStationDhcp true -wirelessApEssId %s "
                 "-wirelessApPsk %s ",
                 ssid, psk)
           : base::Format(
                 "netconf set -wirelessStationDhcp false -wirelessApEssId %s "
                 "-wirelessApPsk %s -ipaddr %s -netmask %s -gateway %s -fdnsip %s "
                 "-sdnsip %s\r\n",
                 ssid, psk, ipaddr, netmask, gateway, dns1, dns2);
  const base::Settings& settings = base::settings();
  return SendToGroup(base::Format(
      "CMD * HDS/1.0\r\nCSeq:0\r\nClient-ID:%s\r\nAccept-Type:text/HDP\r\n"
      "Authorization:Digest username=\"admin\",realm=\"G1\",uri=\"%s\",nonce=\"\",response=\"%s\","
      "algorithm=\"MD5\"\r\nDevice-ID:%s\r\nContent-Length:%zu\r\n\r\n%s",
      MakeClientId("Config").c_str(), settings.cameraSetupUri.c_str(),
      settings.cameraSetupResponse.c_str(), device_id.c_str(), content.size(), content.c_str()));
}
