// A link of the P2P link SDK: a connection between a client and a device that carries messages in
// both directions. The client reaches the device directly, by hole punching or over a relay.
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

// Receives the data and the events of a link. The functions are called on the library's threads.
// They may send messages, but must neither close nor destroy the link.
class LinkSink {
 public:
  // The message is valid only during the call, because it is stored in the receive buffer.
  virtual void OnData(std::span<const uint8_t> message) = 0;
  // Returns false if the device has to wait before it sends more data. The sink must call
  // Link::ResumeReceiving as soon as it can accept data again.
  virtual bool IsReadyForData() { return true; }
  // The peer has closed the link, or the link was lost. No function is called after this one,
  // unless the link is connected again.
  virtual void OnClose(int code) = 0;
  virtual void OnError(int /*code*/) {}
  // Reports how much data the link has sent and received. Called about once a second.
  virtual void OnBandwidthStatistics(const iot_bandwidth_stat_t&) {}

 protected:
  ~LinkSink() = default;
};

// Describes an attempt to connect to a device: its result and the duration of each step. The
// address of a server that wasn't contacted is empty.
struct ConnectReport {
  struct Step {
    int result = kFailed;  // also if the step was skipped
    base::milliseconds duration{0};
  };
  int result = kFailed;
  LinkType type = LinkType::kNone;  // how the device was reached, even if it refused the link
  uint32_t session = 0;

  Step direct;  // by the device's address, or by a search on the local network
  Step holePunching;
  Step relay;
  // How long each part of these steps and the complete attempt took:
  base::milliseconds lanSearch{0};
  base::milliseconds connectDevice{0};
  base::milliseconds queryGateway{0};
  base::milliseconds connectServer{0};
  base::milliseconds requestRelay{0};
  base::milliseconds connectRelay{0};
  base::milliseconds logIntoRelay{0};
  base::milliseconds openLink{0};
  base::milliseconds total{0};

  sockaddr_in p2pServer{};  // helps the client and the device to find each other
  sockaddr_in relayServer{};
  sockaddr_in device{};  // sender of the device's messages, which can be a relay
  bool isTcp = false;    // whether the device's messages arrive over TCP
  // Another address of the device, which was announced for hole punching.
  sockaddr_in secondDeviceAddress{};
};

enum class SendResult { kSent, kBufferFull, kNotConnected };

// One end of a link. All functions may be called from any thread, even while another thread is
// inside Connect.
class Link {
 public:
  // Closes the link if it is still open.
  virtual ~Link() = default;

  // Connects to the device. Returns 0, or a negative code if the device can't be reached. Either
  // "uid" or "host" may be empty. Every step has its own timeout; "relayLoginTimeout" is how long a
  // relay may take to accept the client.
  virtual int Connect(const std::string& uid, const std::string& host, uint16_t port,
                      base::milliseconds relayLoginTimeout) = 0;
  // Returns how the device was reached, for example "IpUdp" or "TurnTcp".
  virtual std::string linkTypeName() const = 0;
  // Returns the report about the last call of Connect that has returned.
  virtual ConnectReport report() const = 0;
  // Sends a message. If the send buffer is full, this may wait a while for free space, except for a
  // message with priority. Returns false if the message can't be sent.
  virtual bool Send(std::span<const uint8_t> message, bool hasPriority) = 0;
  // Sends a message without waiting for free space in the send buffer. The link writes its header
  // into the 32 bytes before the message, so the caller must have reserved them.
  virtual SendResult TrySend(std::span<uint8_t> message, bool hasPriority) = 0;
  // Makes the link ask the sink again whether it is ready for data.
  virtual void ResumeReceiving() = 0;
  // BeginClose stops the link, or an attempt to connect, permanently. Close does the same and waits
  // until a client's link no longer calls its sink. This can take a second. To close several links
  // quickly, call BeginClose for all of them before the first Close.
  virtual void BeginClose() = 0;
  virtual void Close() = 0;
};

// Creates a link for a client. If "library" is null, the link creates a library of its own.
std::unique_ptr<Link> CreateLink(LinkSink& sink, std::shared_ptr<LinkLibrary> library = nullptr);

}  // namespace p2p_link
