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

// The body has 0 to 699 bytes. The uid and the session's id are put in after the random bytes, so
// that a message can match a live session and its damage reaches the code behind that comparison.
// A body that is too short for one of them goes without it.
std::string MakeDamagedMessage(std::mt19937& random, const std::string& uid,
                               const std::string& id) {
  std::string body(random() % 700, '\0');
  for (char& byte : body) {
    const auto number = random();
    // About a third of the bytes are 0xFF. Sizes and counts read from them are often huge, and
    // signed numbers are often -1.
    byte = number % 3 ? char(number >> 8) : '\xFF';
  }
  if (body.size() >= 20) body.replace(0, 20, uid);
  // Some of these are the offsets at which messages in these tests carry the id in their body: 4
  // in 0x0407, 24 in 0x0206, 40 in 0x0601, 56 in 0x0303 and 100 in 0x0301. Offsets 0 and 4
  // overwrite a part of the uid.
  const size_t idOffsets[] = {0, 4, 20, 24, 40, 56, 100, 172};
  const size_t idOffset = idOffsets[random() % std::size(idOffsets)];
  if (body.size() >= idOffset + 8) body.replace(idOffset, 8, id);
  const int command = kCommands[random() % std::size(kCommands)];
  return MakeUidlMessage(command, random(), body, random() % 16);
}

// Sends damaged messages on two threads: 100,000, or as many as they can send in four seconds.
template <class Send>
void SendDamagedMessages(const std::string& uid, const std::string& id, Send send) {
  const auto end = Clock::now() + seconds(4);
  // Each thread has its own generator with a fixed seed, so both create the same two sequences in
  // each run. Only the interleaving and the point where the time runs out can differ.
  const auto sendMessages = [&](unsigned seed) {
    std::mt19937 random(seed);
    for (int i = 0; i < 50'000 && Clock::now() < end; ++i)
      send(MakeDamagedMessage(random, uid, id));
  };
  // Both threads call the same send function at the same time, so it has to allow that. The join
  // comes before the return because the second thread uses this function's parameters by
  // reference.
  std::thread secondThread(sendMessages, 8);
  sendMessages(7);
  secondThread.join();
}

TEST(DamagedMessages, OfADeviceDoNotEndASession) {
  PlainDevice device;
  const PlainDevice::Client client = device.ConnectClient();
  ASSERT_TRUE(client.session);
  Counter counter;
  ASSERT_EQ(client.session->TurnOnChannel(0, counter), 0);
  SendDamagedMessages(PlainDevice::kUid, client.id,
                      [&](const std::string& message) { device.Send(client.address, message); });
  EXPECT_EQ(client.session->status(), uidl::kConnected);
  // A damaged message can also be valid data for channel 0, so the count needn't be 0 here. Only
  // an increase shows that the session still receives.
  const int before = counter.count;
  device.SendData(client, "sound");
  for (int i = 0; i < 2000 && counter.count == before; ++i) {
    std::this_thread::sleep_for(milliseconds(10));
  }
  EXPECT_GT(counter.count, before);
  // The counter is a local variable, so the channel is turned off before it goes out of scope.
  client.session->TurnOffChannel(0);
}

// The simulated client opens its session with the first data that it sends.
TEST(DamagedMessages, OfAClientDoNotEndASession) {
  // Nobody reads from the master's socket. The log-in thus stays unanswered, and the session has
  // to open without help from a server.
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

  // The id consists of the bytes 1 to 8 (\10 is octal). It has no zero byte, so a plain literal
  // keeps its full length. The literals with zeros below need the suffix s.
  const std::string id = "\1\2\3\4\5\6\7\10";
  // The body has 20 + 16 + 4 + 8 + 4 = 52 bytes, with the id at offset 40.
  const std::string search = uid + std::string(16, '\0') + "\x21\5\1\3" + id + "\1\0\0\0"s;
  const std::string data = MakeUidlMessage(0x0407, 0x21, "\x0C\0\0\0"s + id + "data", 8);
  send(MakeUidlMessage(0x0601, 0x21, search));
  send(data);
  const std::atomic<bool> stop = false;
  const auto session = device.acceptor().AcceptSession(Clock::now() + seconds(20), stop);
  ASSERT_TRUE(session);
  SendDamagedMessages(uid, id, send);
  EXPECT_EQ(session->status(), uidl::kConnected);
  Counter counter;
  ASSERT_EQ(session->TurnOnChannel(0, counter), 0);
  for (int i = 0; i < 2000 && counter.count == 0; ++i) {
    // The data is sent again in each round, because a single datagram can get lost, for example
    // while the queue is still full of damaged messages.
    send(data);
    std::this_thread::sleep_for(milliseconds(10));
  }
  EXPECT_GT(counter.count, 0);
  session->TurnOffChannel(0);
}

// There are no expectations about the results. A connect may fail or succeed, as long as nothing
// crashes and each call returns.
TEST(DamagedMessages, OfServersOnlyMakeConnectsFail) {
  PlainDevice device;
  // This one socket plays the local network's search port, the master and each server whose
  // correct address the answers name, so that all follow-up requests arrive here as well.
  base::UdpSocket socket;
  base::Settings settings = base::settings();
  settings.uidlSearchPort = socket.port();
  settings.uidlMasterPort = socket.port();
  base::SetSettings(settings);
  std::atomic<bool> stopServer = false;
  std::thread server([&] {
    std::mt19937 random(3);
    const auto address = [&](int port) {
      return MakeAddressRecord(*base::ResolveIpv4("127.0.0.1", port));
    };
    const std::string serverAddress = address(socket.port());
    while (!stopServer) {
      const auto datagram = socket.Receive(Clock::now() + milliseconds(50), &stopServer);
      if (!datagram) continue;
      const std::string message = UnscrambleMessage(datagram->data);
      const int command = ReadUidlCommand(message);
      const std::string uid = PlainDevice::kUid;
      // The answers have to repeat the id of the request, or the client could ignore them. A
      // request that is too short for an id gets eight zeros instead.
      const size_t idOffset = command == 0x0203 ? 100 : 36;
      const std::string id =
          message.size() >= idOffset + 8 ? message.substr(idOffset, 8) : std::string(8, '\0');
      const auto send = [&](int answerCommand, std::string body) {
        // One in four answers stays intact, so that some connects get to the later steps. The
        // others get up to three changes: a random byte, or a new size between 0 and the old size
        // + 199. The check for an empty body also prevents a modulo by zero.
        for (int changes = random() % 4; changes > 0 && !body.empty(); --changes) {
          if (random() % 2) {
            body[random() % body.size()] = char(random());
          } else {
            body.resize(random() % (body.size() + 200));
          }
        }
        const int flags = random() % 3 ? 0 : random() % 16;
        socket.Send(ScrambleMessage(MakeUidlMessage(answerCommand, random(), body, flags)),
                    datagram->from);
      };
      // Each request gets eight answers with different damage, so late and repeated answers are
      // tested, too.
      for (int i = 0; i < 8; ++i) {
        std::string serverList = serverAddress;
        for (int more = random() % 60; more > 0; --more)
          serverList += address(1 + random() % 60000);
        // One in three lists announces a random size instead of its own. With two additional
        // servers, for example, the list has 48 bytes but may claim 65,000.
        const uint16_t listSize = random() % 3 ? serverList.size() : random();
        if (command == 0x1007) {
          send(0x1008, uid + std::string(16, '\0') + serverAddress + "\0\0"s +
                           LittleEndian(uint16_t(random() % 9)) + "\2\0"s + LittleEndian(listSize) +
                           serverList);
        }
        if (command == 0x8003) send(random() % 4 ? 0x8004 : 0x8005, serverAddress);
        if (command == 0x0211) {
          send(random() % 6 ? 0x0212 : 0x0213,
               uid + std::string(16, '\0') + char(random() % 5) + "\0\0\0\x21\5\1\3"s);
        }
        if (command == 0x0203) {
          // The id follows the uid and five addresses of 16 bytes each, at offset 20 + 80 = 100.
          send(0x0301, uid + serverAddress + serverAddress + serverAddress + serverAddress +
                           serverAddress + id + "\2\0\0\0\2\0\0\0"s +
                           std::string(random() % 2 ? 160 : 0, char(random())));
        }
        if (command == 0x0205) {
          // The result between the uid and the id is a number from -8 to 0.
          send(random() % 2 ? 0x0206 : 0x0208, uid + LittleEndian(-int32_t(random() % 9)) + id);
        }
        if (command == 0x0209) {
          send(0x0303, uid + LittleEndian(uint32_t(random())) + serverAddress + serverAddress + id +
                           std::string(28, char(random() % 22)));
        }
        // Without this check, substr would throw for a message of less than 20 bytes and return an
        // incomplete id for one of less than 28.
        if (command == 0x0504 && message.size() >= 28) {
          send(0x0503, "\x0C\0\0\0"s + message.substr(20, 8) + "data");
        }
      }
    }
  });
  const auto connect = [] {
    // The damaged answers can leave a connect waiting, so it's told to stop after half a second
    // instead of using its 10 seconds. The thread refers to the local flag and is therefore joined
    // on each path.
    std::atomic<bool> stop = false;
    std::thread stopThread([&] {
      std::this_thread::sleep_for(milliseconds(500));
      stop = true;
    });
    const auto session = uidl::Connect(PlainDevice::kUid, {.total = seconds(10)}, stop).session;
    stopThread.join();
    if (!session) return;
    Counter counter;
    session->TurnOnChannel(0, counter);
    for (int k = 0; k < 20; ++k) session->Write(0, base::AsBytes("x"));
    std::this_thread::sleep_for(milliseconds(50));
    session->TurnOffChannel(0);
  };
  for (int i = 0; i < 2; ++i) {
    // The destructor of a future from std::async waits for its thread. The end of this scope thus
    // ends the round of ten connects, and the server stops only after both rounds.
    std::vector<std::future<void>> connects;
    for (int k = 0; k < 10; ++k) connects.push_back(std::async(std::launch::async, connect));
  }
  stopServer = true;
  server.join();
}

}  // namespace
