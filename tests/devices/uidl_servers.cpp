#include "test_devices/uidl_servers.h"

#include "base/settings.h"
#include "test_devices/udp_peer.h"
#include "test_devices/uidl_wire.h"
#include "test_devices/wire.h"

namespace test_devices {
namespace {

using namespace std::string_literals;

constexpr char kVersion[] = "\x21\x05\x01\x03";
constexpr char kOldVersion[] = "\x04\x01\x0D\x01";
constexpr uint32_t kRelayId = 0x1234;

std::string Zeros(size_t count) {
  return std::string(count, '\0');
}

// Returns the same message with another command.
std::string As(int command, std::string message) {
  return message.replace(8, 2, Little(uint16_t(command)));
}

}  // namespace

class UidlServers::Stream final : public Session {
 public:
  Stream(UidlServers& servers, Link& link) : Session(link), servers_(servers) {}

 private:
  size_t OnMessage(std::string_view received) override {
    constexpr size_t kHead = 16;
    if (received.size() < kHead) return 0;
    const std::string head = Unscrambled(std::string(received.substr(0, kHead)));
    const size_t size = kHead + (ReadLittle32(head, 4) & 0xFFFF);
    if (received.size() < size) return 0;
    servers_.OnClient(Unscrambled(std::string(received.substr(0, size))),
                      *base::ResolveIpv4("127.0.0.1", 1),
                      [&](const std::string& message) { link_.Send(Scrambled(message)); });
    return size;
  }

  UidlServers& servers_;
};

UidlServers::UidlServers(UidlDevice& device, const Options& options)
    : behind_(device),
      device_(*base::ResolveIpv4("127.0.0.1", device.port())),
      options_(options),
      punches_(options.punch),
      tcp_(0, [this](Link& link) { return std::make_unique<Stream>(*this, link); }),
      thread_([this] { Run(); }) {}

UidlServers::~UidlServers() {
  stop_ = true;
  WakeReader(socket_);
  thread_.join();
}

void UidlServers::Announce() const {
  base::Settings settings = base::settings();
  settings.lanBroadcast = "127.0.0.1";
  settings.uidlSearchPort = socket_.port();  // nothing answers searches on this port
  settings.uidlMasters = {"127.0.0.1"};
  settings.uidlMasterPort = socket_.port();
  settings.uidlTcpPorts = {tcp_.port()};
  std::copy_n(kUidlKey, settings.uidlKey.size(), settings.uidlKey.begin());
  base::SetSettings(settings);
}

int UidlServers::WaitForResult() {
  std::unique_lock lock(mutex_);
  reported_.wait_for(lock, std::chrono::seconds(20), [&] { return !results_.empty(); });
  return results_.empty() ? 1 : results_.back();
}

void UidlServers::Run() {
  while (!stop_) {
    const auto datagram = socket_.Receive(base::Clock::now() + std::chrono::hours(1), &stop_);
    if (!datagram) continue;
    const std::string message = Unscrambled(datagram->data);
    if (datagram->from.sin_port == device_.sin_port) {
      OnDevice(message);
    } else if (!options_.overTcp) {
      client_ = datagram->from;
      OnClient(message, client_, [&](const std::string& answer) { Send(answer, client_); });
    }
  }
}

void UidlServers::OnClient(const std::string& message, const sockaddr_in& from,
                           const Answer& answer) {
  const std::string seen = AddressRecord(from);
  const std::string uid = UidlDevice::kUid;
  switch (UidlCommand(message)) {
    case 0x1007:
      if (message.size() != 54 || message.substr(16, 20) != uid || message[52] != 6) return;
      return answer(
          UidlMessage(0x1008, 0x81,
                      uid + Zeros(16) + seen + "\0\0\2\0"s + "\1\0\6\0VVPPGG"s + "\2\0\x10\0"s +
                          AddressRecord(*base::ResolveIpv4("127.0.0.1", socket_.port()))));
    case 0x8003:
      return answer(UidlMessage(0x8004, 0xF3, seen));
    case 0x0211:
      return answer(UidlMessage(
          options_.answer, 0x42,
          uid + Zeros(16) + DeviceRouter() + (options_.oldDevice ? kOldVersion : kVersion)));
    case 0x0203:
      if (message.size() != (options_.oldDevice ? 52 : 288) || !punches_) return;
      if (options_.clientChangesPort && ++requests_ > 1) {
        // Simulate the answer of a distant server, which sees another port of the client.
        sockaddr_in other = from;
        other.sin_port ^= 1;
        answer(UidlMessage(0x8004, 0xF3, AddressRecord(other)));
      }
      if (!options_.oldDevice) return Punch(message.substr(100, 8), from);
      answer(UidlMessage(0x0301, 0x42, uid + AddressRecord(device_)));
      Send(UidlMessage(0x0301, 0x42, uid + AddressRecord(from)), device_);
      return;
    case 0x0205:
      if (!options_.relay || message.size() != (options_.oldDevice ? 36 : 48)) return;
      if (options_.oldDevice) return answer(UidlMessage(0x0206, 0x42, uid + Zeros(4)));
      return answer(UidlMessage(0x0208, 0x42, uid + Zeros(4) + message.substr(36, 8)));
    case 0x0209:
      if (!options_.relay) return;
      if (options_.oldDevice && message.size() == 36) {
        Send(UidlMessage(0x0404, 0x33, uid + Little(kRelayId)), device_);
        return answer(UidlMessage(0x0303, 0x42, uid + Little(kRelayId) + Zeros(36)));
      }
      if (message.size() == 60 && message[44] == 1) StartRelay(message.substr(36, 8), answer);
      return;
    case 0x0504:
    case 0x0514:
    case 0x0524:
      if ((ReadLittle32(message, 12) & 0xFFFF) != kRelayId) return;
      return Send(As(UidlCommand(message) - 0x0504 + 0x0407, message), device_);
    case 0x0804: {
      const std::lock_guard lock(mutex_);
      results_.push_back(ReadLittle32(message, 56));
      reported_.notify_all();
    }
  }
}

void UidlServers::OnDevice(std::string message) {
  const int command = UidlCommand(message);
  if (command < 0x0408 || command > 0x0428) return;
  message = As(command - 0x0408 + 0x0501, message);
  if (!options_.overTcp) return Send(message, client_);
  tcp_.ForEach([&](Link& link, Session&) { link.Send(Scrambled(message)); });
}

void UidlServers::Punch(const std::string& id, const sockaddr_in& client) {
  const auto punch = [&](const sockaddr_in& target) {
    return UidlMessage(
        0x0301, 0x42,
        UidlDevice::kUid + AddressRecord(target) + Zeros(64) + id + "\2\0\0\0"s + DeviceRouter());
  };
  if (options_.clientChangesPort) behind_.ShutOut(ntohs(client.sin_port));
  sockaddr_in seen = device_;
  if (options_.deviceChangesPort) seen.sin_port = htons(ntohs(seen.sin_port) - 3);
  Send(punch(seen), client);
  if (!options_.deviceChangesPort && !options_.clientChangesPort) Send(punch(client), device_);
}

void UidlServers::StartRelay(const std::string& id, const Answer& answer) {
  Send(UidlMessage(0x0601, 0x21, UidlDevice::kUid + Zeros(16) + kVersion + id + "\2\0\0\0"s),
       device_);
  answer(UidlMessage(0x0303, 0x42,
                     UidlDevice::kUid + Little(kRelayId) + Zeros(32) + id + Zeros(4) + kVersion +
                         Zeros(4) + "\x14\0\0\0"s + Zeros(4) + "\2\0\0\0"s));
}

void UidlServers::Send(const std::string& message, const sockaddr_in& to) {
  socket_.Send(Scrambled(message), to);
}

}  // namespace test_devices
