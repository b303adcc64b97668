#include "discovery/lan_address.h"

#include <cstdio>
#include <cstring>

#include "base/log.h"
#include "base/settings.h"
#include "base/text_format.h"
#include "base/udp.h"
#include "base/xml.h"
#include "discovery/recorder_answer.h"

namespace discovery {
namespace {

using base::Clock;
using base::milliseconds;

// Broadcasts the request several times. After each broadcast, waits for answers for the next
// duration in "waits". Calls "accept" with each answer, and returns early when "accept" returns
// true.
template <class Accept>
void BroadcastUntilAnswered(const std::string& request, uint16_t port,
                            std::initializer_list<milliseconds> waits, const Stop& stop,
                            const Accept& accept) {
  base::UdpSocket socket;
  const auto broadcastAddress = base::ResolveIpv4(base::settings().lanBroadcast, port);
  if (!socket || !broadcastAddress) return;
  for (const milliseconds wait : waits) {
    const auto deadline = Clock::now() + wait;
    socket.Send(request, *broadcastAddress);
    while (const auto answer = socket.Receive(deadline, &stop)) {
      if (accept(*answer)) return;
    }
  }
}

Address ReadBubbleAnswer(const base::Datagram& datagram, const std::string& id) {
  const RecorderAnswer answer(datagram.data);
  if (answer.GetValue("ID") != base::UpperCase(id)) return std::nullopt;
  const auto port = static_cast<uint16_t>(answer.GetNumber("PORT"));
  return port == 0 ? std::nullopt : ReplacePort(datagram.from, port);
}

// Reads the port from the text port="..." that follows "word" in the device's answer. Returns the
// device's IP address with this port, or nullopt if the answer doesn't contain the word or the
// port.
Address ReadPortAfter(const char* word, const char* protocol, const base::Datagram& answer,
                      const std::string& id) {
  const char* at = strstr(answer.data.c_str(), word);
  if (!at) return std::nullopt;
  at = strstr(at, "port");
  uint16_t port = 0;
  if (at && sscanf(at, "port=\"%hu\"", &port) == 1 && port != 0)
    return ReplacePort(answer.from, port);
  base::deviceLog(base::kLogDetail, "RAI task: [%s]P2PDiscover Err:invalid %s discover response!",
                  id.c_str(), protocol);
  return std::nullopt;
}

}  // namespace

Address ReplacePort(Address address, uint16_t port) {
  if (address) address->sin_port = htons(port);
  return address;
}

Address FindBubbleAddress(const std::string& deviceId, const Stop& stop) {
  Address found;
  BroadcastUntilAnswered("SEARCHKE" + deviceId + "&", base::settings().bubbleSearchPort,
                         {milliseconds(250), milliseconds(750)}, stop,
                         [&](const base::Datagram& answer) {
                           found = ReadBubbleAnswer(answer, deviceId);
                           return found.has_value();
                         });
  return found;
}

SoupAddresses FindSoupDeviceAddresses(const std::string& deviceId, const Stop& stop) {
  SoupAddresses found;
  BroadcastUntilAnswered(
      "<SOUP version=\"1.1\">\n\t<Discover yoraid=\"" + base::EscapeXml(deviceId) +
          "\"  remote_playback=\"\" remote_setup=\"\"/>\n</SOUP>",
      base::settings().soupDiscoverPort, {milliseconds(250), milliseconds(250)}, stop,
      [&](const base::Datagram& answer) {
        if (answer.data.find("yoraid=\"" + base::EscapeXml(deviceId) + '"') == std::string::npos) {
          return false;
        }
        found = {ReadPortAfter("ltcp", "Local Tcp", answer, deviceId),
                 ReadPortAfter("rux", "Rux", answer, deviceId)};
        return bool(found);
      });
  return found;
}

}  // namespace discovery
