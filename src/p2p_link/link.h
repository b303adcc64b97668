// One link of the P2P link SDK to one device: found on the local network, through the address
// gateway, by hole punching or through a relay. It carries whole messages both ways.
#pragma once

#include <netinet/in.h>

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "base/clock.h"
#include "iot.h"
#include "p2p_link/link/results.h"

namespace p2p_link {

class LinkLibrary;

// Hears what happens on a link, on the library's threads. It may send, but neither close nor
// destroy the link.
class LinkSink {
 public:
  // The message lies in the receive buffer: it is good during the call only.
  virtual void OnData(std::span<const uint8_t> message) = 0;
  // False: the device has to wait. The link asks again when it is resumed.
  virtual bool HasRoom() { return true; }
  // The link ended without being asked to. The last call.
  virtual void OnClose(int code) = 0;
  virtual void OnError(int /*code*/) {}
  // What the link carries; about once a second.
  virtual void OnBandwidth(const iot_bandwidth_stat_t&) {}

 protected:
  ~LinkSink() = default;
};

// How a way to a device was looked for. Ports and addresses are empty where nobody was asked.
struct ConnectReport {
  struct Step {
    int result = kFailed;  // also: it wasn't tried
    base::milliseconds time{0};
  };
  int result = kFailed;
  LinkType type = LinkType::kNone;  // of the way that was found, also when no link came of it
  uint32_t session = 0;

  Step direct;  // on the local network
  Step hole;
  Step relay;
  // Parts of the steps, and the whole.
  base::milliseconds search{0};
  base::milliseconds connectDevice{0};
  base::milliseconds askGateway{0};
  base::milliseconds connectServer{0};
  base::milliseconds requestRelay{0};
  base::milliseconds connectRelay{0};
  base::milliseconds logIntoRelay{0};
  base::milliseconds open{0};
  base::milliseconds total{0};

  sockaddr_in server{};  // introduces client and device
  sockaddr_in relayServer{};
  sockaddr_in device{};       // where its messages come from
  bool isTcp = false;         // how they come
  sockaddr_in otherDevice{};  // the second address that it has told
};

enum class SendResult { kSent, kNoRoom, kGone };

// Any thread may call, also while another one is inside Connect.
class Link {
 public:
  // Closes first.
  virtual ~Link() = default;

  // Returns once the device is connected (0) or can't be: a negative code. Either the id or the host
  // may be empty. Every step has its own limit; the caller's is for a relay to let the client in.
  virtual int Connect(const std::string& uid, const std::string& host, uint16_t port,
                      base::milliseconds relayLoginLimit) = 0;
  // How the device was reached, such as "IpUdp" or "TurnTcp".
  virtual std::string kind() const = 0;
  // Of the last Connect that has returned.
  virtual ConnectReport report() const = 0;
  // Waits a while for room, but not with priority. False when there is none, or no link.
  virtual bool Send(std::span<const uint8_t> message, bool hasPriority) = 0;
  // For a message in front of which the link may write its head of 32 bytes. Doesn't wait for room.
  virtual SendResult SendInPlace(std::span<uint8_t> message, bool hasPriority) = 0;
  // The sink has room again.
  virtual void Resume() = 0;
  // Ends the link, or the attempt at one, for good. Once it has returned, the sink hears nothing
  // more. It may wait a second for the peer: whoever closes several links begins with all of them.
  virtual void BeginClose() = 0;
  virtual void Close() = 0;
};

// Without a library the link has one for itself.
std::unique_ptr<Link> CreateLink(LinkSink& sink, std::shared_ptr<LinkLibrary> library = nullptr);

}  // namespace p2p_link
