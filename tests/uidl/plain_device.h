// A simulated device that does only what a test asks for: it accepts clients, and sends and
// receives single messages.
#pragma once

#include <future>
#include <set>

#include "base/settings.h"
#include "base/udp.h"
#include "test_devices/uidl_wire.h"
#include "test_devices/wire.h"
#include "uidl/connect.h"

class PlainDevice {
 public:
  static constexpr char kUid[] = "PLAINDEVICE000000001";

  struct Client {
    sockaddr_in address{};
    std::string id;  // of its session
    std::shared_ptr<uidl::Session> session;
  };

  // Makes the clients of this process search for devices at this object's port. Their
  // only master never answers.
  PlainDevice() {
    base::Settings settings = base::settings();
    settings.lanBroadcast = "127.0.0.1";
    settings.uidlSearchPort = socket_.port();
    settings.uidlMasters = {"127.0.0.1"};
    settings.uidlMasterPort = silentMaster_.port();
    settings.uidlTcpPorts = {};
    std::copy_n(test_devices::kUidlKey, settings.uidlKey.size(), settings.uidlKey.begin());
    base::SetSettings(settings);
  }

  // Answers searches until a client has confirmed its session. Returns the client, or
  // nullopt at the deadline.
  std::optional<Client> AcceptClient(base::Clock::time_point deadline) {
    using test_devices::LittleEndian;
    while (const auto message = Receive(deadline)) {
      const int command = test_devices::ReadUidlCommand(*message);
      if ((command != 0x0601 && command != 0x0603) || message->size() < 68) continue;
      const std::string id = message->substr(56, 8);
      const uint32_t searchType = test_devices::ReadLittle32(*message, 64);
      // Clients confirm their session several times.
      if (searchType == 2 && confirmedIds_.insert(id).second)
        return Client{lastSender_, id, nullptr};
      if (searchType == 2) continue;
      std::string answer =
          kUid + std::string(148, '\0') + "\x21\x05\x01\x03" + id + LittleEndian(searchType);
      Send(lastSender_, test_devices::MakeUidlMessage(0x0602, 0x12, answer));
    }
    return std::nullopt;
  }

  // Connects a client of this process to this device.
  Client ConnectClient() {
    std::atomic<bool> stop = false;
    auto connect = std::async(std::launch::async, [&] {
      return uidl::Connect(kUid, {.total = std::chrono::seconds(10)}, stop);
    });
    Client client = AcceptClient(base::Clock::now() + std::chrono::seconds(10)).value_or(Client{});
    client.session = connect.get().session;
    return client;
  }

  // Returns the first bytes of the next message, at most maxLength, or nullopt at the deadline.
  std::optional<std::string> Receive(base::Clock::time_point deadline, size_t maxLength = 2048) {
    const auto datagram = socket_.Receive(deadline);
    if (!datagram) return std::nullopt;
    lastSender_ = datagram->from;
    return test_devices::UnscrambleMessage(datagram->data.substr(0, maxLength));
  }

  void Send(const sockaddr_in& to, const std::string& message) {
    socket_.Send(test_devices::ScrambleMessage(message), to);
  }

  // Makes a datagram with data for a channel, ready to be sent.
  static std::string MakeDataMessage(const Client& client, const std::string& data,
                                     uint8_t channel = 0) {
    const std::string header = test_devices::LittleEndian(uint32_t{12}) + client.id;
    std::string message = test_devices::MakeUidlMessage(0x0408, 0x12, header + data, 8);
    message[14] = static_cast<char>(channel);
    return test_devices::ScrambleMessage(message);
  }
  void SendData(const Client& client, const std::string& data, uint8_t channel = 0) {
    socket_.Send(MakeDataMessage(client, data, channel), client.address);
  }

 private:
  base::UdpSocket socket_;
  base::UdpSocket silentMaster_;
  std::set<std::string> confirmedIds_;
  sockaddr_in lastSender_{};
};

// Counts the datagrams of a channel.
struct Counter final : uidl::ChannelSink {
  void OnMessage(std::span<const uint8_t>) override { ++count; }
  void OnSessionEnd(uidl::SessionStatus) override {}

  std::atomic<int> count = 0;
};
