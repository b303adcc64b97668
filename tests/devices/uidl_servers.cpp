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
std::string ReplaceCommand(int command, std::string message) {
  return message.replace(8, 2, LittleEndian(uint16_t(command)));
}

}  // namespace

class UidlServers::ClientStream final : public Session {
 public:
  ClientStream(UidlServers& servers, Link& link) : Session(link), servers_(servers) {}

 private:
  size_t ConsumeMessage(std::string_view received) override {
    constexpr size_t kHeaderSize = 16;
    if (received.size() < kHeaderSize) return 0;
    const std::string head = UnscrambleMessage(std::string(received.substr(0, kHeaderSize)));
    const size_t size = kHeaderSize + (ReadLittle32(head, 4) & 0xFFFF);
    if (received.size() < size) return 0;
    servers_.OnClientMessage(UnscrambleMessage(std::string(received.substr(0, size))),
                             *base::ResolveIpv4("127.0.0.1", 1), [&](const std::string& message) {
                               link_.Send(ScrambleMessage(message));
                             });
    return size;
  }

  UidlServers& servers_;
};

UidlServers::UidlServers(UidlDevice& device, const Options& options)
    : simulatedDevice_(device),
      deviceAddress_(*base::ResolveIpv4("127.0.0.1", device.port())),
      options_(options),
      punches_(options.punch),
      tcp_(0, [this](Link& link) { return std::make_unique<ClientStream>(*this, link); }),
      thread_([this] { RunThread(); }) {}

UidlServers::~UidlServers() {
  stop_ = true;
  WakeReader(socket_);
  thread_.join();
}

void UidlServers::MakeClientsUseServers() const {
  base::Settings settings = base::settings();
  settings.lanBroadcast = "127.0.0.1";
  settings.uidlSearchPort = socket_.port();  // nothing answers searches on this port
  settings.uidlMasters = {"127.0.0.1"};
  settings.uidlMasterPort = socket_.port();
  settings.uidlTcpPorts = {tcp_.port()};
  std::copy_n(kUidlKey, settings.uidlKey.size(), settings.uidlKey.begin());
  base::SetSettings(settings);
}

int UidlServers::WaitForConnectResult() {
  std::unique_lock lock(mutex_);
  reported_.wait_for(lock, std::chrono::seconds(20), [&] { return !results_.empty(); });
  return results_.empty() ? 1 : results_.back();
}

void UidlServers::RunThread() {
  while (!stop_) {
    const auto datagram = socket_.Receive(base::Clock::now() + std::chrono::hours(1), &stop_);
    if (!datagram) continue;
    const std::string message = UnscrambleMessage(datagram->data);
    if (datagram->from.sin_port == deviceAddress_.sin_port) {
      OnDeviceMessage(message);
    } else if (!options_.overTcp) {
      client_ = datagram->from;
      OnClientMessage(message, client_, [&](const std::string& answer) { Send(answer, client_); });
    }
  }
}

void UidlServers::OnClientMessage(const std::string& message, const sockaddr_in& from,
                                  const Answer& answer) {
  const std::string clientAddress = MakeAddressRecord(from);
  const std::string uid = UidlDevice::kUid;
  switch (ReadUidlCommand(message)) {
    case 0x1007:
      if (message.size() != 54 || message.substr(16, 20) != uid || message[52] != 6) return;
      return answer(MakeUidlMessage(
          0x1008, 0x81,
          uid + Zeros(16) + clientAddress + "\0\0\2\0"s + "\1\0\6\0VVPPGG"s + "\2\0\x10\0"s +
              MakeAddressRecord(*base::ResolveIpv4("127.0.0.1", socket_.port()))));
    case 0x8003:
      return answer(MakeUidlMessage(0x8004, 0xF3, clientAddress));
    case 0x0211:
      return answer(MakeUidlMessage(
          options_.answer, 0x42,
          uid + Zeros(16) + GetDeviceRouterType() + (options_.oldDevice ? kOldVersion : kVersion)));
    case 0x0203:
      if (message.size() != (options_.oldDevice ? 52 : 288) || !punches_) return;
      if (options_.clientChangesPort && ++requests_ > 1) {
        // Simulate the answer of a distant server, which sees another port of the client.
        sockaddr_in changedAddress = from;
        changedAddress.sin_port ^= 1;
        answer(MakeUidlMessage(0x8004, 0xF3, MakeAddressRecord(changedAddress)));
      }
      if (!options_.oldDevice) return SendPunchRequests(message.substr(100, 8), from);
      answer(MakeUidlMessage(0x0301, 0x42, uid + MakeAddressRecord(deviceAddress_)));
      Send(MakeUidlMessage(0x0301, 0x42, uid + MakeAddressRecord(from)), deviceAddress_);
      return;
    case 0x0205:
      if (!options_.relay || message.size() != (options_.oldDevice ? 36 : 48)) return;
      if (options_.oldDevice) return answer(MakeUidlMessage(0x0206, 0x42, uid + Zeros(4)));
      return answer(MakeUidlMessage(0x0208, 0x42, uid + Zeros(4) + message.substr(36, 8)));
    case 0x0209:
      if (!options_.relay) return;
      if (options_.oldDevice && message.size() == 36) {
        Send(MakeUidlMessage(0x0404, 0x33, uid + LittleEndian(kRelayId)), deviceAddress_);
        return answer(MakeUidlMessage(0x0303, 0x42, uid + LittleEndian(kRelayId) + Zeros(36)));
      }
      if (message.size() == 60 && message[44] == 1) StartRelay(message.substr(36, 8), answer);
      return;
    case 0x0504:
    case 0x0514:
    case 0x0524:
      if ((ReadLittle32(message, 12) & 0xFFFF) != kRelayId) return;
      return Send(ReplaceCommand(ReadUidlCommand(message) - 0x0504 + 0x0407, message),
                  deviceAddress_);
    case 0x0804: {
      const std::lock_guard lock(mutex_);
      results_.push_back(ReadLittle32(message, 56));
      reported_.notify_all();
    }
  }
}

void UidlServers::OnDeviceMessage(std::string message) {
  const int command = ReadUidlCommand(message);
  if (command < 0x0408 || command > 0x0428) return;
  message = ReplaceCommand(command - 0x0408 + 0x0501, message);
  if (!options_.overTcp) return Send(message, client_);
  tcp_.ForEachLink([&](Link& link, Session&) { link.Send(ScrambleMessage(message)); });
}

void UidlServers::SendPunchRequests(const std::string& id, const sockaddr_in& client) {
  const auto makePunchRequest = [&](const sockaddr_in& target) {
    return MakeUidlMessage(0x0301, 0x42,
                           UidlDevice::kUid + MakeAddressRecord(target) + Zeros(64) + id +
                               "\2\0\0\0"s + GetDeviceRouterType());
  };
  if (options_.clientChangesPort) simulatedDevice_.BlockPort(ntohs(client.sin_port));
  sockaddr_in announcedAddress = deviceAddress_;
  if (options_.deviceChangesPort)
    announcedAddress.sin_port = htons(ntohs(announcedAddress.sin_port) - 3);
  Send(makePunchRequest(announcedAddress), client);
  if (!options_.deviceChangesPort && !options_.clientChangesPort)
    Send(makePunchRequest(client), deviceAddress_);
}

void UidlServers::StartRelay(const std::string& id, const Answer& answer) {
  Send(MakeUidlMessage(0x0601, 0x21, UidlDevice::kUid + Zeros(16) + kVersion + id + "\2\0\0\0"s),
       deviceAddress_);
  answer(MakeUidlMessage(0x0303, 0x42,
                         UidlDevice::kUid + LittleEndian(kRelayId) + Zeros(32) + id + Zeros(4) +
                             kVersion + Zeros(4) + "\x14\0\0\0"s + Zeros(4) + "\2\0\0\0"s));
}

void UidlServers::Send(const std::string& message, const sockaddr_in& to) {
  socket_.Send(ScrambleMessage(message), to);
}

}  // namespace test_devices
