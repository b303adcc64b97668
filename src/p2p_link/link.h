// A link: a connection that carries messages between a client and a device. It can be a direct
// connection, use hole punching, or go over a relay.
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

// Receives the data and the events of a link. The functions are called on threads of the library. A
// sink can send messages inside these functions, but must neither close nor destroy the link there.
class LinkSink {
 public:
  // The message is valid only during the call.
  virtual void OnData(std::span<const uint8_t> message) = 0;
  // Returns whether the sink can accept more data. If this returns false, the device has to wait
  // until the sink calls Link::ResumeReceiving.
  virtual bool CanAcceptData() { return true; }
  // Called when the peer has closed the link or the connection is lost. After this, the link
  // doesn't call the sink any more, unless it is connected again.
  virtual void OnClose(int code) = 0;
  virtual void OnError(int code) {}
  // Reports how much data the link has sent and received. Called once a second, unless the
  // application has chosen another interval.
  virtual void OnBandwidthStatistics(const iot_bandwidth_stat_t& statistics) {}

 protected:
  ~LinkSink() = default;
};

// Describes an attempt to connect to a device: its result and the duration of each step. The
// address of a server that wasn't contacted is empty.
struct ConnectReport {
  struct Step {
    int result = kFailed;  // stays kFailed if the step was skipped
    base::milliseconds duration{0};
  };
  int result = kFailed;
  // How the client has reached the device. Also set if the device has then refused the link.
  LinkType type = LinkType::kNone;
  uint32_t session = 0;

  // The direct connection: to the given address, or to the address that a search on the local
  // network has found.
  Step direct;
  Step holePunching;
  Step relay;
  // How long each part of the attempt took:
  base::milliseconds lanSearch{0};
  base::milliseconds connectDevice{0};
  base::milliseconds queryGateway{0};
  base::milliseconds connectServer{0};
  base::milliseconds requestRelay{0};
  base::milliseconds connectRelay{0};
  base::milliseconds logIntoRelay{0};
  base::milliseconds openLink{0};
  base::milliseconds total{0};  // duration of the complete attempt

  sockaddr_in p2pServer{};  // server that arranges hole punching and relays
  sockaddr_in relayServer{};
  sockaddr_in device{};  // address from which the device's messages arrive; can be a relay
  bool isTcp = false;    // whether the device's messages arrive over TCP
  // The device's second address, which the P2P server has sent for hole punching.
  sockaddr_in secondDeviceAddress{};
};

enum class SendResult { kSent, kBufferFull, kNotConnected };

// One end of a link. All functions can be called from any thread, even while another thread is
// inside Connect.
class Link {
 public:
  // Closes the link if it is still open.
  virtual ~Link() = default;

  // Connects to the device with the id "uid" or the address "host". One of them can be empty.
  // Returns 0, or a negative code if the device can't be reached. "relayLoginTimeout" limits only
  // the log-in to a relay, because all other steps have fixed timeouts.
  virtual int Connect(const std::string& uid, const std::string& host, uint16_t port,
                      base::milliseconds relayLoginTimeout) = 0;
  // Returns how the device was reached, for example "IpUdp" or "TurnTcp".
  virtual std::string linkTypeName() const = 0;
  // Returns the report about the latest completed attempt to connect.
  virtual ConnectReport report() const = 0;
  // Sends a message. If the send buffer is full, this can wait up to five seconds for free space.
  // Messages with priority never wait. Returns false if the message can't be sent.
  virtual bool Send(std::span<const uint8_t> message, bool hasPriority) = 0;
  // Sends a message, or returns kBufferFull instead of waiting for free space. The 32 bytes of
  // memory before the message must be writable, because the link writes its header there.
  virtual SendResult TrySend(std::span<uint8_t> message, bool hasPriority) = 0;
  // The sink must call this function when it can accept data again after LinkSink::CanAcceptData
  // has returned false.
  virtual void ResumeReceiving() = 0;
  // Starts to close the link permanently, or cancels an attempt to connect. Doesn't wait. To close
  // several links quickly, call this for all of them before the first Close.
  virtual void BeginClose() = 0;
  // Closes the link permanently. A client's link first waits until it no longer calls its sink,
  // which can take a second.
  virtual void Close() = 0;
};

// Creates a link for a client. All links with the same library share its options and its search for
// devices. If "library" is null, the link has a library of its own.
std::unique_ptr<Link> CreateClientLink(LinkSink& sink,
                                       std::shared_ptr<LinkLibrary> library = nullptr);

}  // namespace p2p_link
