// rux_bench [ROUNDS [NAME]]: measures how fast RUX streams are on this computer, compared with
// plain sockets that send datagrams of the same size, either one by one or many with one call
// (UDP_SEGMENT). With NAME, runs only the measurements whose names begin with it.
//
// The measurements take turns in several rounds, so that other programs affect all of them equally.
// The protocol limits a stream to 839 MB/s.
#include <netinet/udp.h>
#include <sys/socket.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <thread>
#include <vector>

#include "base/udp.h"
#include "rux.h"

namespace {

using base::Clock;
using std::chrono::milliseconds;

constexpr size_t kDatagram = 1024;
constexpr size_t kPayload = 1014;

sockaddr_in LocalAddress(uint16_t port) {
  return *base::ResolveIpv4("127.0.0.1", port);
}

double MeasureSpeedForOneSecond(const std::atomic<uint64_t>& bytes) {
  const uint64_t before = bytes;
  const auto start = Clock::now();
  std::this_thread::sleep_for(milliseconds(1000));
  return (bytes - before) / std::chrono::duration<double>(Clock::now() - start).count();
}

// Returns the number of bytes per second when it doesn't increase any more. Streams begin slowly.
double MeasureSteadySpeed(const std::atomic<uint64_t>& bytes) {
  constexpr int kMaxSeconds = 15;
  double best = MeasureSpeedForOneSecond(bytes);
  int sinceBest = 0;
  for (int second = 1; second < kMaxSeconds && sinceBest < 3; ++second) {
    const double speed = MeasureSpeedForOneSecond(bytes);
    sinceBest = speed > best * 1.05 ? 0 : sinceBest + 1;
    best = std::max(best, speed);
  }
  return best;
}

double MeasureSockets(size_t datagramsAtOnce) {
  base::UdpSocket in, out;
  const int bufferSize = 4 << 20;
  setsockopt(out.fd(), SOL_SOCKET, SO_SNDBUF, &bufferSize, sizeof bufferSize);
  const int size = kDatagram;
  if (datagramsAtOnce > 1) setsockopt(out.fd(), SOL_UDP, UDP_SEGMENT, &size, sizeof size);
  const sockaddr_in to = LocalAddress(in.port());
  std::atomic<bool> stop = false;
  std::atomic<uint64_t> bytes = 0;
  std::thread sender([&] {
    const std::string data(datagramsAtOnce * kDatagram, 'd');
    while (!stop) out.Send(data, to);
  });
  std::thread receiver([&] {
    constexpr size_t kMaxDatagrams = 64;
    std::vector<std::string> data(kMaxDatagrams, std::string(2048, '\0'));
    std::vector<iovec> buffers(kMaxDatagrams);
    std::vector<mmsghdr> datagrams(kMaxDatagrams);
    for (size_t i = 0; i < kMaxDatagrams; ++i) {
      buffers[i] = {data[i].data(), data[i].size()};
      datagrams[i].msg_hdr.msg_iov = &buffers[i];
      datagrams[i].msg_hdr.msg_iovlen = 1;
    }
    while (!stop) {
      if (!base::WaitUntilReadable(in.fd(), milliseconds(50))) continue;
      const int count = recvmmsg(in.fd(), datagrams.data(), datagramsAtOnce > 1 ? kMaxDatagrams : 1,
                                 MSG_DONTWAIT, nullptr);
      if (count > 0) bytes += count * kPayload;
    }
  });
  const double speed = MeasureSteadySpeed(bytes);
  stop = true;
  sender.join();
  receiver.join();
  return speed;
}

struct Counter : IRuxTcpSink {
  void OnStreamRead(IRuxTcp*, unsigned char*, int length) override { bytes += length; }
  std::atomic<uint64_t> bytes = 0;
};

IRivaRoz* OpenEndpoint(IRivaRoz* endpoint, Counter& counter) {
  char localhost[] = "127.0.0.1";
  endpoint->SetSink(&counter);
  endpoint->Create(localhost, 0);
  return endpoint;
}

double MeasureStreams(IRivaRoz* (*create)(), int count) {
  Counter counters[2];
  IRivaRoz* const server = OpenEndpoint(create(), counters[0]);
  IRivaRoz* const client = OpenEndpoint(create(), counters[1]);
  const uint16_t port = ntohs(reinterpret_cast<sockaddr_in*>(server->GetLocalAddr())->sin_port);
  std::vector<std::thread> senders;
  for (int i = 0; i < count; ++i) {
    senders.emplace_back([&] {
      char localhost[] = "127.0.0.1";
      IRuxTcp* const stream =
          client->Connect(localhost, port, 1, 0, 0, 50, nullptr, nullptr, nullptr);
      std::string message(65536, 'm');
      auto* const bytes = reinterpret_cast<unsigned char*>(message.data());
      while (stream->IsConnected()) {
        if (!stream->SendBuff(bytes, 65536)) stream->GetWaitEvent()->Wait(100);
      }
    });
  }
  const double speed = MeasureSteadySpeed(counters[0].bytes);
  client->Dettach();
  for (std::thread& sender : senders) sender.join();
  client->Destroy();
  server->Destroy();
  return speed;
}

}  // namespace

int main(int argc, char** argv) {
  // Keep one endpoint of each version open, because the settings are lost with the last endpoint.
  IRivaRoz* const openEndpoints[] = {CreateRivaRoz(), RUX2::CreateRivaRoz()};
  GetRuxGlobalCfg()->logSilent = RUX2::GetRuxGlobalCfg()->logSilent = 1;
  const int rounds = argc > 1 ? atoi(argv[1]) : 3;
  const std::string_view name = argc > 2 ? argv[2] : "";
  struct {
    const char* name;
    std::function<double()> measure;
    std::vector<double> speeds = {};
  } measurements[] = {
      {"sockets, UDP_SEGMENT", [] { return MeasureSockets(62); }},
      {"sockets, one by one", [] { return MeasureSockets(1); }},
      {"version 1, 1 stream", [] { return MeasureStreams(CreateRivaRoz, 1); }},
      {"version 1, 16 streams", [] { return MeasureStreams(CreateRivaRoz, 16); }},
      {"version 2, 1 stream", [] { return MeasureStreams(RUX2::CreateRivaRoz, 1); }},
      {"version 2, 16 streams", [] { return MeasureStreams(RUX2::CreateRivaRoz, 16); }},
  };
  for (int round = 0; round < rounds; ++round) {
    for (auto& measurement : measurements) {
      if (std::string_view(measurement.name).starts_with(name))
        measurement.speeds.push_back(measurement.measure());
    }
  }
  double referenceSpeed = 0;
  for (auto& measurement : measurements) {
    if (measurement.speeds.empty()) continue;
    std::ranges::sort(measurement.speeds);
    const double median = measurement.speeds[measurement.speeds.size() / 2];
    if (referenceSpeed == 0) referenceSpeed = median;
    printf("%-22s %5.0f MB/s  %.2f\n", measurement.name, median / 1e6, median / referenceSpeed);
  }
  for (IRivaRoz* const endpoint : openEndpoints) endpoint->Destroy();
}
