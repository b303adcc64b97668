// Tests damaged messages that carry the ids of a live session, sent by its peer or by servers.
// Nothing may crash or trigger a sanitizer, and the session has to stay open.
#include <gtest/gtest.h>

#include <future>
#include <random>
#include <thread>

#include "base/bytes.h"
#include "plain_device.h"
#include "uidl/device/device.h"

namespace {

using namespace std::string_literals;
using namespace test_devices;
using base::Clock;
using std::chrono::milliseconds;
using std::chrono::seconds;

// All commands that the library knows, except those that end a session.
constexpr int kCommands[] = {
    0x000A, 0x000B, 0x000C, 0x000D, 0x0102, 0x0103, 0x0105, 0x0106, 0x0108, 0x0109, 0x010A, 0x0114,
    0x0203, 0x0205, 0x0206, 0x0207, 0x0208, 0x0209, 0x0211, 0x0212, 0x0213, 0x0214, 0x0215, 0x0227,
    0x0228, 0x0229, 0x0301, 0x0303, 0x030C, 0x0401, 0x0402, 0x0404, 0x0407, 0x0408, 0x0427, 0x0428,
    0x0501, 0x0502, 0x0503, 0x0504, 0x0521, 0x0522, 0x0523, 0x0524, 0x0601, 0x0602, 0x0603, 0x0801,
    0x0802, 0x0803, 0x0804, 0x0805, 0x0A01, 0x0A02, 0x0A03, 0x0A07, 0x0A08, 0x1005, 0x1006, 0x1007,
    0x1008, 0x1009, 0x100A, 0x8003, 0x8004, 0x8005, 0xFFFF};

std::string DamagedMessage(std::mt19937& random, const std::string& uid, const std::string& id) {
  std::string rest(random() % 700, '\0');
  for (char& byte : rest) {
    const auto number = random();
    byte = number % 3 ? char(number >> 8) : '\xFF';
  }
  if (rest.size() >= 20) rest.replace(0, 20, uid);
  const size_t idAt[] = {0, 4, 20, 24, 40, 56, 100, 172};
  const size_t at = idAt[random() % std::size(idAt)];
  if (rest.size() >= at + 8) rest.replace(at, 8, id);
  const int command = kCommands[random() % std::size(kCommands)];
  return MakeUidlMessage(command, random(), rest, random() % 16);
}

// Sends damaged messages on two threads: 100,000, or as many as they can send in four seconds.
template <class Send>
void SendDamaged(const std::string& uid, const std::string& id, Send send) {
  const auto end = Clock::now() + seconds(4);
  const auto run = [&](unsigned seed) {
    std::mt19937 random(seed);
    for (int i = 0; i < 50'000 && Clock::now() < end; ++i) send(DamagedMessage(random, uid, id));
  };
  std::thread other(run, 8);
  run(7);
  other.join();
}

TEST(DamagedMessages, OfADeviceDoNotEndASession) {
  PlainDevice device;
  const PlainDevice::Client client = device.ConnectClient();
  ASSERT_TRUE(client.session);
  Counter counter;
  ASSERT_EQ(client.session->TurnOnChannel(0, counter), 0);
  SendDamaged(PlainDevice::kUid, client.id,
              [&](const std::string& message) { device.Send(client.address, message); });
  EXPECT_EQ(client.session->status(), uidl::kConnected);
  const int before = counter.count;
  device.SendData(client, "sound");
  for (int i = 0; i < 2000 && counter.count == before; ++i) {
    std::this_thread::sleep_for(milliseconds(10));
  }
  EXPECT_GT(counter.count, before);
  client.session->TurnOffChannel(0);
}

// The simulated client opens its session with the first data that it sends.
TEST(DamagedMessages, OfAClientDoNotEndASession) {
  base::UdpSocket client, master;
  uidl::Endpoint::Options options;
  options.broadcastAddress = "127.0.0.1";
  options.searchPort = 0;
  options.masters = {"127.0.0.1"};
  options.masterPort = master.port();
  base::Settings settings = base::settings();
  std::copy_n(kUidlKey, settings.uidlKey.size(), settings.uidlKey.begin());
  base::SetSettings(settings);
  const auto endpoint = uidl::Endpoint::Start(options);
  const std::string uid = "HOSTILETODEVICES0001";
  uidl::Device device(endpoint, {.uid = uid});
  device.StartLogin({.uid = uid}, {});
  const sockaddr_in address = *base::ResolveIpv4("127.0.0.1", endpoint->port());
  const auto send = [&](const std::string& message) {
    client.Send(ScrambleMessage(message), address);
  };

  const std::string id = "\1\2\3\4\5\6\7\10";
  const std::string wish = uid + std::string(16, '\0') + "\x21\5\1\3" + id + "\1\0\0\0"s;
  const std::string data = MakeUidlMessage(0x0407, 0x21, "\x0C\0\0\0"s + id + "data", 8);
  send(MakeUidlMessage(0x0601, 0x21, wish));
  send(data);
  const std::atomic<bool> stop = false;
  const auto session = device.acceptor().AcceptSession(Clock::now() + seconds(20), stop);
  ASSERT_TRUE(session);
  SendDamaged(uid, id, send);
  EXPECT_EQ(session->status(), uidl::kConnected);
  Counter counter;
  ASSERT_EQ(session->TurnOnChannel(0, counter), 0);
  for (int i = 0; i < 2000 && counter.count == 0; ++i) {
    send(data);
    std::this_thread::sleep_for(milliseconds(10));
  }
  EXPECT_GT(counter.count, 0);
  session->TurnOffChannel(0);
}

TEST(DamagedMessages, OfServersOnlyMakeConnectsFail) {
  PlainDevice device;
  base::UdpSocket socket;
  base::Settings settings = base::settings();
  settings.uidlSearchPort = socket.port();
  settings.uidlMasterPort = socket.port();
  base::SetSettings(settings);
  std::atomic<bool> end = false;
  std::thread server([&] {
    std::mt19937 random(3);
    const auto address = [&](int port) {
      return MakeAddressRecord(*base::ResolveIpv4("127.0.0.1", port));
    };
    const std::string self = address(socket.port());
    while (!end) {
      const auto datagram = socket.Receive(Clock::now() + milliseconds(50), &end);
      if (!datagram) continue;
      const std::string message = UnscrambleMessage(datagram->data);
      const int command = ReadUidlCommand(message);
      const std::string uid = PlainDevice::kUid;
      const size_t idAt = command == 0x0203 ? 100 : 36;
      const std::string id =
          message.size() >= idAt + 8 ? message.substr(idAt, 8) : std::string(8, '\0');
      const auto send = [&](int answer, std::string rest) {
        for (int damage = random() % 4; damage > 0 && !rest.empty(); --damage) {
          if (random() % 2) {
            rest[random() % rest.size()] = char(random());
          } else {
            rest.resize(random() % (rest.size() + 200));
          }
        }
        const int flags = random() % 3 ? 0 : random() % 16;
        socket.Send(ScrambleMessage(MakeUidlMessage(answer, random(), rest, flags)),
                    datagram->from);
      };
      for (int i = 0; i < 8; ++i) {
        std::string list = self;
        for (int more = random() % 60; more > 0; --more) list += address(1 + random() % 60000);
        const uint16_t size = random() % 3 ? list.size() : random();
        if (command == 0x1007) {
          send(0x1008, uid + std::string(16, '\0') + self + "\0\0"s +
                           LittleEndian(uint16_t(random() % 9)) + "\2\0"s + LittleEndian(size) +
                           list);
        }
        if (command == 0x8003) send(random() % 4 ? 0x8004 : 0x8005, self);
        if (command == 0x0211) {
          send(random() % 6 ? 0x0212 : 0x0213,
               uid + std::string(16, '\0') + char(random() % 5) + "\0\0\0\x21\5\1\3"s);
        }
        if (command == 0x0203) {
          send(0x0301, uid + self + self + self + self + self + id + "\2\0\0\0\2\0\0\0"s +
                           std::string(random() % 2 ? 160 : 0, char(random())));
        }
        if (command == 0x0205) {
          send(random() % 2 ? 0x0206 : 0x0208, uid + LittleEndian(-int32_t(random() % 9)) + id);
        }
        if (command == 0x0209) {
          send(0x0303, uid + LittleEndian(uint32_t(random())) + self + self + id +
                           std::string(28, char(random() % 22)));
        }
        if (command == 0x0504 && message.size() >= 28) {
          send(0x0503, "\x0C\0\0\0"s + message.substr(20, 8) + "data");
        }
      }
    }
  });
  const auto connect = [] {
    std::atomic<bool> stop = false;
    std::thread stopper([&] {
      std::this_thread::sleep_for(milliseconds(500));
      stop = true;
    });
    const auto session = uidl::Connect(PlainDevice::kUid, {.total = seconds(10)}, stop).session;
    stopper.join();
    if (!session) return;
    Counter counter;
    session->TurnOnChannel(0, counter);
    for (int k = 0; k < 20; ++k) session->Write(0, base::AsBytes("x"));
    std::this_thread::sleep_for(milliseconds(50));
    session->TurnOffChannel(0);
  };
  for (int i = 0; i < 2; ++i) {
    std::vector<std::future<void>> connects;
    for (int k = 0; k < 10; ++k) connects.push_back(std::async(std::launch::async, connect));
  }
  end = true;
  server.join();
}

}  // namespace
