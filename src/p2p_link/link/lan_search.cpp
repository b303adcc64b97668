#include "p2p_link/link/lan_search.h"

#include <algorithm>
#include <cstdlib>

#include "base/json_text.h"
#include "base/settings.h"
#include "base/text_format.h"
#include "base/udp.h"
#include "p2p_link/link/json.h"
#include "p2p_link/link/options.h"

namespace p2p_link {
namespace {

using base::Clock;
using namespace std::chrono_literals;

constexpr auto kLimit = 500ms;
constexpr auto kRepeat = 150ms;

// Of the digits that the text begins with.
uint64_t ToNumber(const std::string& text) {
  return std::strtoull(text.c_str(), nullptr, 10);
}

// A serial number is a model of six characters and the id, which may have a zero in front.
PeerAddress ReadDeviceAnswer(const std::string& text, uint64_t id) {
  const Json answer(text);
  const std::string serialNumber = answer.Text("sn");
  if (serialNumber.size() <= 6 || ToNumber(serialNumber.substr(6)) != id) return {};
  const auto ip = base::ParseIpv4(answer.Text("ip"), 0);
  if (!ip) return {};
  return {.ip = ip->sin_addr,
          .udpPort = static_cast<uint16_t>(answer.Number("udpport").value_or(0)),
          .tcpPort = static_cast<uint16_t>(answer.Number("tcpport").value_or(0))};
}

bool IsSoupAnswer(const std::string& text, uint64_t id) {
  constexpr std::string_view kName = "yoraid=\"";
  const size_t at = text.find(kName);
  return at != text.npos && text.find("</SOUP>") != text.npos &&
         ToNumber(text.substr(at + kName.size())) == id;
}

}  // namespace

LanAnswer FindOnLan(const std::string& uid, const std::atomic<bool>& stop) {
  const base::Settings& settings = base::settings();
  const bool isNumber = uid.find_first_not_of("0123456789") == uid.npos;
  const uint64_t id = isNumber ? ToNumber(uid) : 0;
  const auto everyone = base::ResolveIpv4(settings.lanBroadcast, settings.linkSearchPort);
  base::UdpSocket socket;
  if (id == 0 || !everyone || !socket) return {};
  sockaddr_in soupEveryone = *everyone;
  soupEveryone.sin_port = htons(settings.soupDiscoverPort);

  const std::string question =
      base::Format("{\"version\": \"1.0\",\"method\": \"search\",\"uid\": \"\",\"ticket\": %u}",
                   std::max(1u, base::clock_ms() / 1000));
  const std::string soupQuestion = base::Format(
      "<SOUP version=\"1.1\"><Discover yoraid=\"%s\"  remote_playback=\"\" remote_setup=\"\"/>\n"
      "</SOUP>",
      uid.c_str());

  // A device may answer both; links are the better way then, so that this answer gets a chance.
  bool speaksSoup = false;
  const auto end = Clock::now() + kLimit;
  while (!stop && !speaksSoup && Clock::now() < end) {
    socket.Send(question, *everyone);
    socket.Send(soupQuestion, soupEveryone);
    const auto repeat = std::min(end, Clock::now() + kRepeat);
    while (const auto answer = socket.Receive(repeat, &stop)) {
      const PeerAddress address = ReadDeviceAnswer(answer->data, id);
      if (address.udpPort != 0) return {LanAnswer::kDevice, address};
      speaksSoup |= IsSoupAnswer(answer->data, id);
    }
  }
  return {speaksSoup ? LanAnswer::kOtherDevice : LanAnswer::kNone, {}};
}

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
