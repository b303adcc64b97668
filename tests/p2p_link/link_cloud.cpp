#include "link_cloud.h"

#include <cstdio>
#include <utility>

#include "test_devices/wire.h"

using test_devices::LinkClient;
using test_devices::Little;
using test_devices::ReadLittle32;

namespace {

constexpr char kId[] = "12345678";
constexpr uint32_t kTicket = 77;
constexpr size_t kHead = 32;

enum Command : uint32_t {
  kNonceReq = 0,
  kNonceRes,
  kSessionReq,
  kSessionRes,
  kLoginReq,
  kLoginRes,
  kHoleReq,
  kHoleS2D,
  kHoleD2S,
  kHoleS2D2,
  kHoleS2A,
  kTurnReq = 12,
  kTurnS2D = 14,
  kTurnD2S,
  kTurnS2A,
  kPing,
  kPong,
  kClose = 22,
  kDeviceTurnLogin = 34,
  kDeviceTurnRes,
  kClientTurnLogin,
  kClientTurnRes,
};

std::string Text(std::string_view text, size_t size) {
  std::string field(text);
  field.resize(size);
  return field;
}

std::string HexText(size_t number) {
  char text[20];
  std::snprintf(text, sizeof text, "%zx", number);
  return text;
}

std::string Address(const sockaddr_in& address) {
  return Little(ntohl(address.sin_addr.s_addr)) + std::string(16, '\0') +
         Little(uint32_t{ntohs(address.sin_port)});
}

// Makes the payload that the P2P server sends to the peer for hole punching: the beginning of the
// sender's own payload, the sender's public address twice, and the address of the echo server.
std::string WithAddressOf(const LinkClient& from, std::string_view told, std::string_view echo) {
  const std::string seen = Address(from.address());
  return std::string(told.substr(0, 68)) + seen + seen + std::string(echo);
}

}  // namespace

struct LinkCloud::Gateway final : test_devices::Session {
  Gateway(test_devices::Link& link, LinkCloud& cloud) : Session(link), cloud(cloud) {}

  size_t OnMessage(std::string_view received) override {
    const size_t head = received.find("\r\n\r\n");
    if (head == received.npos) return 0;
    const size_t length = received.find("Content-Length: ");
    const size_t body =
        length < head ? std::stoul(std::string(received.substr(length + 16, 8))) : 0;
    const size_t size = head + 4 + body;
    if (received.size() < size) return 0;
    const std::string answer = cloud.Answer(std::string(received.substr(0, size)));
    link_.Send("HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n",
               HexText(answer.size()) + "\r\n" + answer + "\r\n0\r\n\r\n");
    return size;
  }

  LinkCloud& cloud;
};

LinkCloud::LinkCloud(Options options)
    : options_(std::move(options)),
      relay_(
          {}, {}, [this](LinkClient& from, auto packet) { return Relay(atRelay_, from, packet); },
          options_.host.c_str()),
      server_(
          {}, {}, [this](LinkClient& from, auto packet) { return OnServer(from, packet); },
          options_.host.c_str()),
      gateway_(
          0, [this](test_devices::Link& link) { return std::make_unique<Gateway>(link, *this); },
          options_.host.c_str()) {}

sockaddr_in LinkCloud::AddressOf(uint16_t port) const {
  return *base::ParseIpv4(options_.host, port);
}

std::string LinkCloud::Answer(const std::string& request) {
  const std::string port = std::to_string(server_.port());
  const std::string host = "\"ipv4\":\"" + options_.host + "\"";
  const std::string server = "{" + host + ",\"udpport\":" + port + ",\"tcpport\":" + port +
                             ",\"stun\":{" + host +
                             ",\"port\":9},\"forcetcp\":" + std::to_string(options_.hangsUp) + ",";
  log.Add(request);
  if (request.starts_with("POST /address/device?sn=MODEL_12345678&max_ch=1 HTTP/1.1\r\n")) {
    if (!options_.deviceError.empty()) return "{\"error\":" + options_.deviceError + "}";
    return server + "\"id\":\"" + kId + "\",\"pconv\":" + std::to_string(kDeviceKey) + "}";
  }
  if (request.starts_with("GET /address/client?id=12345678&")) {
    const uint32_t session = options_.repeatsSessions ? sessions_.load() : ++sessions_;
    return server + "\"echo\":{" + host + ",\"port\":7},\"sid\":" + std::to_string(session) +
           ",\"apconv\":" + std::to_string(session - 1000) +
           ",\"adconv\":" + std::to_string(session - 2000) +
           ",\"amconv\":" + std::to_string(session - 3000) + "}";
  }
  return "{\"error\":1008}";  // the device isn't registered
}

// --- The server

void LinkCloud::SendDeviceAway() {
  server_.ForEach([](LinkClient& each) {
    if (each.session == kDeviceKey) each.SendPacket(kClose, 0, {});
  });
}

void LinkCloud::Send(const std::weak_ptr<LinkClient>& to, uint32_t session, uint32_t command,
                     uint32_t value, std::string_view payload, int32_t code) {
  if (const auto client = to.lock()) client->SendPacketOf(session, command, value, payload, code);
}

bool LinkCloud::OnServer(LinkClient& from, std::string_view packet) {
  const uint32_t command = ReadLittle32(packet, 4);
  const uint32_t value = ReadLittle32(packet, 12);
  const uint32_t session = ReadLittle32(packet, 16);
  const auto code = static_cast<int32_t>(ReadLittle32(packet, 24));
  const std::string_view payload = packet.substr(kHead);
  if (session == kDeviceKey) {
    from.session = session;
    OnDevice(from, command, value, payload);
    return true;
  }
  Ends& ends = atServer_[session];
  switch (command) {
    case kHoleReq:  // has only 116 bytes, because the client's public address is missing
      if (payload.size() != 116) log.Add("wrong hole request");
      ends.client = from.weak_from_this();
      if (device_.expired() || !options_.allowsHoles) {
        from.SendPacketOf(session, kHoleS2A, 0, Text(kId, 140), -1);
      } else {
        Send(device_, session, kHoleS2D, 9, WithAddressOf(from, payload, payload.substr(92)));
      }
      return true;
    case kHoleD2S: {
      // The payload must contain the device's id, the device's own address twice, and the address
      // of the echo server.
      const bool isRight = payload.size() == 140 && value == 9 &&
                           payload.starts_with(Text(kId, 32)) &&
                           payload.substr(44, 24) == payload.substr(92, 24) &&
                           payload.substr(116) == Address(AddressOf(7));
      if (!isRight) log.Add("wrong hole answer");
      Send(ends.client, session, kHoleS2A, 0, WithAddressOf(from, payload, payload.substr(116)));
      from.SendPacketOf(session, kHoleS2D2, 0, {});
      return true;
    }
    case kTurnReq:
      if (payload != Text(kId, 32) + Little(1) + Little(1)) log.Add("wrong relay request");
      ends.client = from.weak_from_this();
      Send(device_, session, kTurnS2D, 0,
           Little(session) + Text(kId, 32) + Little(options_.hasRelay ? 1 : 0) +
               Address(AddressOf(relay_.port())));
      return true;
    case kTurnD2S:
      if (payload.size() != 64 || value != 0) log.Add("wrong relay answer");
      Send(ends.client, session, kTurnS2A, 0, payload, code);
      return true;
  }
  return Relay(atServer_, from, packet);
}

void LinkCloud::OnDevice(LinkClient& device, uint32_t command, uint32_t value,
                         std::string_view payload) {
  const std::string a(32, 'a');
  const std::string b(32, 'b');
  switch (command) {
    case kNonceReq:
      ++nonces_;
      return device.SendPacket(options_.hangsUp ? kClose : kNonceRes, 0, a + b);
    case kSessionReq: {
      const bool isGood = payload == b + a && nonces_ > options_.refusesFirstNonce;
      return device.SendPacket(kSessionRes, 0, Little(0) + Little(isGood ? kTicket : 0));
    }
    case kLoginReq: {
      const std::string start = std::string(32, '\0') + Text(kId, 32) + Text("1.2.3.2", 32) +
                                Text("1.2.3.2", 32) + std::string(20, '\0') + Little(1);
      const bool isRight = payload.size() == 156 && payload.starts_with(start) && value == kTicket;
      const bool isAccepted =
          isRight && (!options_.refusesFirstLogin || std::exchange(hasRefused_, true));
      if (isAccepted) device_ = device.weak_from_this();
      device.isOpen = isAccepted;
      return device.SendPacket(kLoginRes, 0, Little(isAccepted ? kTicket : 0));
    }
    case kPing:
      return device.SendPacket(kPong, value, Little(value + 1) + std::string(64, '\0'));
    case kClose:
      log.Add("device leaves");
  }
}

// --- Relaying

bool LinkCloud::Relay(Links& links, LinkClient& from, std::string_view packet) {
  const uint32_t command = ReadLittle32(packet, 4);
  const uint32_t session = ReadLittle32(packet, 16);
  Ends& ends = links[session];
  from.isOpen = true;
  if (command == kDeviceTurnLogin) {
    if (packet.substr(kHead) != Text(kId, 40)) log.Add("wrong relay log-in");
    ends.device = from.weak_from_this();
    from.SendPacketOf(session, kDeviceTurnRes, 0, {});
  } else if (command == kClientTurnLogin) {
    ends.client = from.weak_from_this();
    from.SendPacketOf(session, kClientTurnRes, 0, {});
  } else {
    const bool isClient = &from == ends.client.lock().get();
    if (const auto other = (isClient ? ends.device : ends.client).lock()) {
      other->SendMessage(std::string(packet));
    }
  }
  return true;
}
