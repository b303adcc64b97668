// Measures the speed of UIDL sessions compared with plain sockets: datagrams with few and with many
// sessions, and a reliable stream. Also measures how often the library's threads wake up while a
// session is idle.
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <thread>

#include "../tests/uidl/plain_device.h"
#include "uidl/rdt/rdt_channel.h"

using namespace std::string_literals;
using namespace test_devices;
using base::Clock;
using std::chrono::milliseconds;
using std::chrono::seconds;

namespace {

constexpr size_t kSize = 1280;

double SecondsSince(Clock::time_point start) {
  return std::chrono::duration<double>(Clock::now() - start).count();
}

// Sends datagrams for a second and returns how many have arrived per second. Waits while more than
// 100 datagrams haven't arrived yet.
template <class Send>
double DatagramsPerSecond(const std::atomic<int>& arrived, Send send) {
  const auto start = Clock::now();
  const int before = arrived;
  for (int sent = 0; SecondsSince(start) < 1;) {
    for (int i = 0; i < 16; ++i, ++sent) send();
    while (sent - (arrived - before) > 100 && SecondsSince(start) < 1) std::this_thread::yield();
  }
  return (arrived - before) / SecondsSince(start);
}

double MeasureBareSockets() {
  base::UdpSocket from, to;
  std::atomic<int> arrived = 0;
  std::atomic<bool> stop = false;
  std::thread receiver([&] {
    while (to.Receive(Clock::time_point::max() - seconds(1), &stop)) ++arrived;
  });
  const auto address = *base::ResolveIpv4("127.0.0.1", to.port());
  const std::string data(kSize, 'x');
  const double result = DatagramsPerSecond(arrived, [&] { from.Send(data, address); });
  stop = true;
  receiver.join();
  return result;
}

double MeasureSession(const PlainDevice::Client& client) {
  Counter counter;
  client.session->TurnOnChannel(0, counter);
  base::UdpSocket from;
  const std::string datagram = PlainDevice::MakeDataMessage(client, std::string(kSize, 'x'));
  const double result =
      DatagramsPerSecond(counter.count, [&] { from.Send(datagram, client.address); });
  client.session->TurnOffChannel(0);
  return result;
}

// Returns how many bytes per second a client can write to a reliable stream. The simulated device
// only acknowledges each packet.
double MeasureReliableStream(PlainDevice& device) {
  const PlainDevice::Client client = device.ConnectClient();
  std::atomic<bool> stop = false;
  std::atomic<uint64_t> bytes = 0;
  std::thread deviceThread([&] {
    while (!stop) {
      constexpr size_t kHeaderSize = 48;
      const auto message = device.Receive(Clock::now() + milliseconds(50), kHeaderSize);
      if (!message || message->size() < kHeaderSize || (*message)[8] != 7) continue;
      std::string packet = message->substr(28, 20);
      const char type = packet[4];
      if (type != 1 && type != 2) continue;
      bytes += ReadLittle32(packet, 6) & 0xFFFF;
      packet[4] = char(type | 0x40);
      packet.replace(6, 2, "\0\0"s);
      if (type == 2) packet[17] = 0;
      device.SendData(client, packet);
      if (type == 1)
        device.SendData(client, "\x5A\x97\xC2\xF1\1\4"s + std::string(11, '\0') + "\x09\0\0"s);
    }
  });
  double result = 0;
  {
    uidl::RdtChannel channel(client.session, 0);
    if (channel.Open(seconds(5), stop) == 0) {
      const auto start = Clock::now();
      while (SecondsSince(start) < 3) channel.Write(std::string(64 * kSize, 'x'));
      result = bytes / SecondsSince(start);
    }
    channel.AbortStream();
  }
  stop = true;
  deviceThread.join();
  return result;
}

// Returns how often the library's threads have gone to sleep since they were started.
long CountThreadSleeps() {
  long sum = 0;
  for (const auto& task : std::filesystem::directory_iterator("/proc/self/task")) {
    std::string name, line;
    std::ifstream(task.path() / "comm") >> name;
    if (!name.starts_with("uidl")) continue;
    std::ifstream status(task.path() / "status");
    while (std::getline(status, line)) {
      if (line.starts_with("voluntary_ctxt_switches:")) sum += std::stol(line.substr(24));
    }
  }
  return sum;
}

}  // namespace

int main() {
  PlainDevice device;
  const double bare = MeasureBareSockets();
  std::printf("bare sockets: %.0f datagrams/s, %.0f MB/s\n", bare, bare * kSize / 1e6);
  std::vector<PlainDevice::Client> clients;
  for (const size_t count : {1, 16, 64, 128}) {
    while (clients.size() < count) clients.push_back(device.ConnectClient());
    std::printf("%3zu sessions: %.0f datagrams/s\n", count, MeasureSession(clients.back()));
  }
  clients.resize(1);
  const long before = CountThreadSleeps();
  std::this_thread::sleep_for(seconds(4));
  std::printf("one session that rests: %.1f wake-ups/s\n", (CountThreadSleeps() - before) / 4.0);
  std::printf("reliable stream: %.0f MB/s\n", MeasureReliableStream(device) / 1e6);
}
