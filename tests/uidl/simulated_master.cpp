#include "simulated_master.h"

#include "test_devices/udp_peer.h"
#include "test_devices/uidl_wire.h"
#include "test_devices/wire.h"

using namespace std::string_literals;
using namespace test_devices;

namespace {

constexpr char kVersion[] = "\x21\x05\x01\x03";

std::string Zeros(size_t count) {
  return std::string(count, '\0');
}

}  // namespace

class SimulatedMaster::Stream final : public test_devices::Session {
 public:
  Stream(SimulatedMaster& server, Link& link) : Session(link), server_(server) {}

 private:
  size_t ConsumeMessage(std::string_view received) override {
    constexpr size_t kHeaderSize = 16;
    if (received.size() < kHeaderSize) return 0;
    const std::string header = UnscrambleMessage(std::string(received.substr(0, kHeaderSize)));
    const size_t size = kHeaderSize + (ReadLittle32(header, 4) & 0xFFFF);
    if (received.size() < size) return 0;
    server_.OnMessage(UnscrambleMessage(std::string(received.substr(0, size))),
                      {*base::ResolveIpv4("127.0.0.1", 1),
                       [link = std::weak_ptr(openLink_)](const std::string& message) {
                         if (const auto openLink = link.lock())
                           (*openLink)->Send(ScrambleMessage(message));
                       }});
    return size;
  }

  SimulatedMaster& server_;
  // The server remembers clients and devices after their connections have ended. So it keeps only
  // weak pointers to this connection.
  const std::shared_ptr<Link*> openLink_ = std::make_shared<Link*>(&link_);
};

SimulatedMaster::SimulatedMaster(const Options& options, uint16_t port, uint16_t tcpPort)
    : socket_(port),
      options_(options),
      tcp_(
          tcpPort, [this](Link& link) { return std::make_unique<Stream>(*this, link); },
          options.host.c_str()),
      thread_([this] { Run(); }) {
  base::Settings settings = base::settings();
  std::copy_n(kUidlKey, settings.uidlKey.size(), settings.uidlKey.begin());
  base::SetSettings(settings);
}

SimulatedMaster::~SimulatedMaster() {
  stop_ = true;
  test_devices::WakeReader(socket_);
  thread_.join();
}

uidl::Endpoint::Options SimulatedMaster::EndpointOptions() const {
  uidl::Endpoint::Options options;
  options.broadcastAddress = "127.0.0.1";
  options.searchPort = 0;
  options.masters = {"127.0.0.1"};
  options.masterPort = socket_.port();
  options.masterTcpPorts = {tcp_.port()};
  return options;
}

void SimulatedMaster::SetOptions(const Options& options) {
  const std::lock_guard lock(mutex_);
  options_ = options;
  if (options.deviceSleeps) device_ = {};
}

bool SimulatedMaster::WaitForCommand(int command, int count) {
  std::unique_lock lock(mutex_);
  const auto hasCommand = [&](const std::string& message) {
    return ReadUidlCommand(message) == command;
  };
  return received_.wait_for(lock, std::chrono::seconds(20),
                            [&] { return std::ranges::count_if(messages_, hasCommand) >= count; });
}

std::vector<std::string> SimulatedMaster::Messages(int command) {
  const std::lock_guard lock(mutex_);
  std::vector<std::string> matching;
  for (const std::string& message : messages_) {
    if (ReadUidlCommand(message) == command) matching.push_back(message);
  }
  return matching;
}

void SimulatedMaster::Run() {
  constexpr base::milliseconds kPeriod{200};
  auto nextRepetition = base::Clock::now() + kPeriod;
  while (!stop_) {
    const auto datagram = socket_.Receive(nextRepetition, &stop_);
    if (base::Clock::now() >= nextRepetition) {
      nextRepetition = base::Clock::now() + kPeriod;
      tcp_.RunOnServerThread([this] { RepeatRelayStarts(); });
    }
    if (!datagram || datagram->data.size() < 16) continue;
    {
      const std::lock_guard lock(mutex_);
      if (options_.onlyTcp) continue;
    }
    const sockaddr_in from = datagram->from;
    // All messages are handled on one thread.
    tcp_.RunOnServerThread([&] {
      OnMessage(UnscrambleMessage(datagram->data), {from, [this, from](const std::string& message) {
                                                      socket_.Send(ScrambleMessage(message), from);
                                                    }});
    });
  }
}

void SimulatedMaster::OnMessage(const std::string& message, const SessionSide& from) {
  const std::lock_guard lock(mutex_);
  const int command = ReadUidlCommand(message);
  if (command != 0x0504 && command != 0x0502) messages_.push_back(message);
  received_.notify_all();
  const std::string uid = message.size() >= 36 ? message.substr(16, 20) : "";
  const std::string senderAddress = MakeAddressRecord(from.address);
  const auto id = [&](size_t offset) {
    return message.size() >= offset + 8 ? message.substr(offset, 8) : "";
  };
  switch (command) {
    case 0x1007: {
      if (options_.deniesDevice) return from.send(MakeUidlMessage(0x000A, 0x81, uid));
      std::string servers = MakeAddressRecord(*base::ParseIpv4(options_.host, socket_.port()));
      for (const uint16_t port : options_.otherServerPorts) {
        servers += MakeAddressRecord(*base::ParseIpv4(options_.host, port));
      }
      return from.send(MakeUidlMessage(0x1008, 0x81,
                                       uid + Zeros(16) + senderAddress + "\0\0\2\0"s +
                                           "\1\0\6\0VVPPGG"s + "\2\0"s +
                                           LittleEndian(uint16_t(servers.size())) + servers));
    }
    case 0x8003:
      return from.send(MakeUidlMessage(0x8004, 0xF3, senderAddress));
    case 0x0105:
      device_ = from;
      device_.router = ReadLittle32(message, 52);
      device_.localAddresses = message.substr(36, 16);
      device_.publicAddresses = message.substr(60, 160);
      if (message.size() == 288 && message[220] & 1) {  // the device goes to sleep
        return from.send(MakeUidlMessage(0x0106, 0x41, uid + Zeros(184) + "\1"s + Zeros(67)));
      }
      return from.send(MakeUidlMessage(0x0106, 0x41, uid + senderAddress));
    case 0x0211:
    case 0x0214: {
      const int trueAnswer = device_.send ? command + 1 : options_.deviceSleeps ? 0x0229 : 0x0227;
      const int answer = options_.answer != 0 ? options_.answer : trueAnswer;
      if (answer != command + 1) {
        return from.send(MakeUidlMessage(
            answer, 0x42, uid + LittleEndian(int32_t{-6}) + LittleEndian(uint32_t{1})));
      }
      return from.send(MakeUidlMessage(
          answer, 0x42,
          uid + LittleEndian(uint32_t{1}) + Zeros(12) + LittleEndian(device_.router) + kVersion));
    }
    case 0x0203: {
      SessionSide client = from;
      client.router = options_.clientChangesPort ? 3 : ReadLittle32(message, 108);
      client.localAddresses = message.substr(36, 64);
      client.publicAddresses = message.substr(112, 160);
      return SendPunchRequests(uid, id(100), client);
    }
    case 0x0205:
    case 0x0207:
      if (!device_.send) return;
      clients_[id(36)] = from;
      return device_.send(MakeUidlMessage(0x0103, 0x41, uid + id(36)));
    case 0x0103:
      if (const auto client = clients_.find(id(40)); client != clients_.end()) {
        client->second.send(MakeUidlMessage(0x0208, 0x42, uid + message.substr(36, 4) + id(40)));
      }
      return;
    case 0x0209:
      // The client may have chosen another relay: then the field at offset 44 is 0.
      if (ReadLittle32(message, 44) == 0) return;
      clients_[id(36)] = from;
      clients_[id(36)].router = ReadLittle32(message, 56);
      return StartRelay(uid, id(36));
    case 0x030C: {
      const bool isFromDevice = message[10] == 0x14;
      std::erase_if(relayStarts_, [&](const RelayStart& start) {
        return start.id == id(36) && start.isForDevice == isFromDevice;
      });
      return;
    }
    case 0x0504:
    case 0x0514:
    case 0x0524:
      return RelayMessage(device_, message, command - 3);
    case 0x0502:
    case 0x0512:
    case 0x0522: {
      // Most messages have the session's id at offset 16. Data messages (0x0502) have it at offset
      // 20, and reliable messages have its two halves at offsets 20 and 28.
      const bool isReliable = message[3] & 4 && message.size() >= 32;
      const auto client = clients_.find(isReliable ? message.substr(20, 4) + message.substr(28, 4)
                                                   : id(command == 0x0502 ? 20 : 16));
      if (client != clients_.end()) RelayMessage(client->second, message, command + 1);
    }
  }
}

void SimulatedMaster::RelayMessage(const SessionSide& to, std::string message, int command) {
  if (to.send) to.send(message.replace(8, 2, LittleEndian(uint16_t(command))));
}

void SimulatedMaster::SendPunchRequests(const std::string& uid, const std::string& id,
                                        SessionSide client) {
  if (!device_.send || id.empty()) return;
  // Behind a router that changes ports, the client's port is close to the known one.
  if (options_.clientChangesPort) {
    client.address.sin_port = htons(ntohs(client.address.sin_port) - 3);
    client.publicAddresses = Zeros(client.publicAddresses.size());
  }
  const auto sendRequest = [&](const SessionSide& to, const SessionSide& peer) {
    to.send(MakeUidlMessage(0x0301, 0x42,
                            uid + MakeAddressRecord(peer.address) + peer.localAddresses +
                                Zeros(64 - peer.localAddresses.size()) + id +
                                LittleEndian(client.router) + LittleEndian(device_.router) +
                                peer.publicAddresses + Zeros(16)));
  };
  sendRequest(client, device_);
  sendRequest(device_, client);
}

void SimulatedMaster::StartRelay(const std::string& uid, const std::string& id) {
  const auto client = clients_.find(id);
  if (client == clients_.end() || !device_.send) return;
  const uint32_t relayId = relayIds_.try_emplace(id, 0x1000 + relayIds_.size()).first->second;
  const std::string start =
      MakeUidlMessage(0x0303, 0x42,
                      uid + LittleEndian(relayId) + MakeAddressRecord(client->second.address) +
                          MakeAddressRecord(device_.address) + id + kVersion + kVersion +
                          LittleEndian(uint32_t{20}) + LittleEndian(uint32_t{20}) +
                          LittleEndian(client->second.router) + LittleEndian(device_.router));
  device_.send(start);
  client->second.send(start);
  const auto hasSameId = [&](const RelayStart& other) { return other.id == id; };
  if (std::ranges::any_of(relayStarts_, hasSameId)) return;
  relayStarts_.push_back({id, true, device_, start});
  relayStarts_.push_back({id, false, client->second, start});
}

void SimulatedMaster::RepeatRelayStarts() {
  constexpr int kMaxRepeats = 50;
  const std::lock_guard lock(mutex_);
  std::erase_if(relayStarts_, [](const RelayStart& start) { return start.repeats == kMaxRepeats; });
  for (RelayStart& start : relayStarts_) {
    start.to.send(start.message);
    ++start.repeats;
  }
}
