#include "link_cloud.h"

#include <cstdio>
#include <utility>

#include "test_devices/wire.h"

using test_devices::LinkClient;
using test_devices::LittleEndian;
using test_devices::ReadLittle32;

namespace {

constexpr char kId[] = "12345678";
constexpr uint32_t kTicket = 77;
constexpr size_t kHeaderSize = 32;

enum Command : uint32_t {
  kNonceRequest = 0,
  kNonce,
  kSessionRequest,
  kSession,
  kDeviceLogin,
  kDeviceLoggedIn,
  kHoleRequest,
  kHoleOffer,
  kHoleAccepted,
  kHoleStart,
  kHoleReady,
  kRelayRequest = 12,
  kRelayOffer = 14,
  kRelayAnswer,
  kRelayReady,
  kPing,
  kPong,
  kClose = 22,
  kDeviceRelayLogin = 34,
  kDeviceRelayLoginAnswer,
  kRelayLogin,
  kRelayLoginAnswer,
};

std::string PadText(std::string_view text, size_t size) {
  std::string field(text);
  field.resize(size);
  return field;
}

std::string HexText(size_t number) {
  char text[20];
  std::snprintf(text, sizeof text, "%zx", number);
  return text;
}

std::string AddressField(const sockaddr_in& address) {
  return LittleEndian(ntohl(address.sin_addr.s_addr)) + std::string(16, '\0') +
         LittleEndian(uint32_t{ntohs(address.sin_port)});
}

// Makes the payload that the P2P server sends to the peer for hole punching: the beginning of the
// sender's own payload, the sender's public address twice, and the address of the echo server.
std::string AddPublicAddress(const LinkClient& from, std::string_view payload,
                             std::string_view echoServer) {
  const std::string publicAddress = AddressField(from.address());
  return std::string(payload.substr(0, 68)) + publicAddress + publicAddress +
         std::string(echoServer);
}

}  // namespace

struct LinkCloud::Gateway final : test_devices::Session {
  Gateway(test_devices::Link& link, LinkCloud& cloud) : Session(link), cloud(cloud) {}

  size_t ConsumeMessage(std::string_view received) override {
    const size_t headEnd = received.find("\r\n\r\n");
    if (headEnd == received.npos) return 0;
    const size_t lengthField = received.find("Content-Length: ");
    const size_t bodySize =
        lengthField < headEnd ? std::stoul(std::string(received.substr(lengthField + 16, 8))) : 0;
    const size_t size = headEnd + 4 + bodySize;
    if (received.size() < size) return 0;
    const std::string answer = cloud.MakeGatewayResponse(std::string(received.substr(0, size)));
    link_.Send("HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n",
               HexText(answer.size()) + "\r\n" + answer + "\r\n0\r\n\r\n");
    return size;
  }

  LinkCloud& cloud;
};

LinkCloud::LinkCloud(Options options)
    : options_(std::move(options)),
      relay_(
          {}, {},
          [this](LinkClient& from, auto packet) { return RelayPacket(relayLinks_, from, packet); },
          options_.host.c_str()),
      server_(
          {}, {}, [this](LinkClient& from, auto packet) { return OnServerPacket(from, packet); },
          options_.host.c_str()),
      gateway_(
          0, [this](test_devices::Link& link) { return std::make_unique<Gateway>(link, *this); },
          options_.host.c_str()) {}

sockaddr_in LinkCloud::MakeAddress(uint16_t port) const {
  return *base::ParseIpv4(options_.host, port);
}

std::string LinkCloud::MakeGatewayResponse(const std::string& request) {
  const std::string port = std::to_string(server_.port());
  const std::string host = "\"ipv4\":\"" + options_.host + "\"";
  const std::string server =
      "{" + host + ",\"udpport\":" + port + ",\"tcpport\":" + port + ",\"stun\":{" + host +
      ",\"port\":9},\"forcetcp\":" + std::to_string(options_.closesDeviceLinks) + ",";
  log.Add(request);
  if (request.starts_with("POST /address/device?sn=MODEL_12345678&max_ch=1 HTTP/1.1\r\n")) {
    if (!options_.deviceError.empty()) return "{\"error\":" + options_.deviceError + "}";
    return server + "\"id\":\"" + kId + "\",\"pconv\":" + std::to_string(kDeviceKey) + "}";
  }
  if (request.starts_with("GET /address/client?id=12345678&")) {
    const uint32_t session = options_.reusesSession ? lastSession_.load() : ++lastSession_;
    return server + "\"echo\":{" + host + ",\"port\":7},\"sid\":" + std::to_string(session) +
           ",\"apconv\":" + std::to_string(session - 1000) +
           ",\"adconv\":" + std::to_string(session - 2000) +
           ",\"amconv\":" + std::to_string(session - 3000) + "}";
  }
  return "{\"error\":1008}";  // the device isn't registered
}

// --- The server

void LinkCloud::CloseDeviceLink() {
  server_.ForEachLink([](LinkClient& client) {
    if (client.session == kDeviceKey) client.SendPacket(kClose, 0, {});
  });
}

void LinkCloud::SendIfConnected(const std::weak_ptr<LinkClient>& to, uint32_t session,
                                uint32_t command, uint32_t value, std::string_view payload,
                                int32_t code) {
  if (const auto client = to.lock())
    client->SendPacketForSession(session, command, value, payload, code);
}

bool LinkCloud::OnServerPacket(LinkClient& from, std::string_view packet) {
  const uint32_t command = ReadLittle32(packet, 4);
  const uint32_t value = ReadLittle32(packet, 12);
  const uint32_t session = ReadLittle32(packet, 16);
  const auto code = static_cast<int32_t>(ReadLittle32(packet, 24));
  const std::string_view payload = packet.substr(kHeaderSize);
  if (session == kDeviceKey) {
    from.session = session;
    OnDevicePacket(from, command, value, payload);
    return true;
  }
  RelayedLink& link = serverLinks_[session];
  switch (command) {
    case kHoleRequest:  // has only 116 bytes, because the client's public address is missing
      if (payload.size() != 116) log.Add("wrong hole request");
      link.client = from.weak_from_this();
      if (device_.expired() || !options_.allowsHolePunching) {
        from.SendPacketForSession(session, kHoleReady, 0, PadText(kId, 140), -1);
      } else {
        SendIfConnected(device_, session, kHoleOffer, 9,
                        AddPublicAddress(from, payload, payload.substr(92)));
      }
      return true;
    case kHoleAccepted: {
      // The payload must contain the device's id, the device's own address twice, and the address
      // of the echo server.
      const bool isValid = payload.size() == 140 && value == 9 &&
                           payload.starts_with(PadText(kId, 32)) &&
                           payload.substr(44, 24) == payload.substr(92, 24) &&
                           payload.substr(116) == AddressField(MakeAddress(7));
      if (!isValid) log.Add("wrong hole answer");
      SendIfConnected(link.client, session, kHoleReady, 0,
                      AddPublicAddress(from, payload, payload.substr(116)));
      from.SendPacketForSession(session, kHoleStart, 0, {});
      return true;
    }
    case kRelayRequest:
      if (payload != PadText(kId, 32) + LittleEndian(1) + LittleEndian(1))
        log.Add("wrong relay request");
      link.client = from.weak_from_this();
      SendIfConnected(device_, session, kRelayOffer, 0,
                      LittleEndian(session) + PadText(kId, 32) +
                          LittleEndian(options_.hasRelay ? 1 : 0) +
                          AddressField(MakeAddress(relay_.port())));
      return true;
    case kRelayAnswer:
      if (payload.size() != 64 || value != 0) log.Add("wrong relay answer");
      SendIfConnected(link.client, session, kRelayReady, 0, payload, code);
      return true;
  }
  return RelayPacket(serverLinks_, from, packet);
}

void LinkCloud::OnDevicePacket(LinkClient& device, uint32_t command, uint32_t value,
                               std::string_view payload) {
  const std::string firstHalf(32, 'a');
  const std::string secondHalf(32, 'b');
  switch (command) {
    case kNonceRequest:
      ++nonceCount_;
      return device.SendPacket(options_.closesDeviceLinks ? kClose : kNonce, 0,
                               firstHalf + secondHalf);
    case kSessionRequest: {
      const bool isValid =
          payload == secondHalf + firstHalf && nonceCount_ > options_.refusesFirstNonce;
      return device.SendPacket(kSession, 0, LittleEndian(0) + LittleEndian(isValid ? kTicket : 0));
    }
    case kDeviceLogin: {
      const std::string expectedStart = std::string(32, '\0') + PadText(kId, 32) +
                                        PadText("1.2.3.2", 32) + PadText("1.2.3.2", 32) +
                                        std::string(20, '\0') + LittleEndian(1);
      const bool isValid =
          payload.size() == 156 && payload.starts_with(expectedStart) && value == kTicket;
      const bool isAccepted =
          isValid && (!options_.refusesFirstLogin || std::exchange(hasRefusedLogin_, true));
      if (isAccepted) device_ = device.weak_from_this();
      device.isOpen = isAccepted;
      return device.SendPacket(kDeviceLoggedIn, 0, LittleEndian(isAccepted ? kTicket : 0));
    }
    case kPing:
      return device.SendPacket(kPong, value, LittleEndian(value + 1) + std::string(64, '\0'));
    case kClose:
      log.Add("close message");
  }
}

// --- Relaying

bool LinkCloud::RelayPacket(Links& links, LinkClient& from, std::string_view packet) {
  const uint32_t command = ReadLittle32(packet, 4);
  const uint32_t session = ReadLittle32(packet, 16);
  RelayedLink& link = links[session];
  from.isOpen = true;
  if (command == kDeviceRelayLogin) {
    if (packet.substr(kHeaderSize) != PadText(kId, 40)) log.Add("wrong relay log-in");
    link.device = from.weak_from_this();
    from.SendPacketForSession(session, kDeviceRelayLoginAnswer, 0, {});
  } else if (command == kRelayLogin) {
    link.client = from.weak_from_this();
    from.SendPacketForSession(session, kRelayLoginAnswer, 0, {});
  } else {
    const bool isClient = &from == link.client.lock().get();
    if (const auto other = (isClient ? link.device : link.client).lock()) {
      other->SendMessage(std::string(packet));
    }
  }
  return true;
}
