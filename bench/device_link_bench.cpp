// Measures how fast live frames of 64 KB reach an application's callback, compared with a simple
// loop that only receives the same data from the socket. The application should get at least half
// as many bytes per second as the loop.
#include <benchmark/benchmark.h>
#include <sys/socket.h>

#include <atomic>
#include <list>
#include <string>
#include <thread>
#include <vector>

#include "base/bytes.h"
#include "base/socket.h"
#include "device_link/bubble/bubble_packet.h"
#include "ke_p2p.h"

namespace {

using device_link::bubble::MakePacket;
using device_link::bubble::PacketReader;

// Two benchmarks each start a FloodingCamera on a loopback port and measure throughput in rounds
// of kBytesPerRound. BareReceiveLoop performs the handshake by hand and then only calls recv,
// while BubbleClientToCallback leaves both to the library and adds up the frame lengths in a
// callback, through the shared counter "received". The camera expects a request, answers with a
// stream list of 1024 bytes, accepts each message packet and sends frames once a stream is opened.
// A client must disconnect before its camera is destroyed, because the destructor waits for the
// serving threads.
constexpr size_t kFrameSize = 64 * 1024;
// This is 67,108,864 bytes, the content of 1024 frames.
constexpr uint64_t kBytesPerRound = 64 << 20;
constexpr std::chrono::seconds kTimeout{10};

void Send(int fd, const std::string& bytes) {
  base::SendAll(fd, bytes.data(), bytes.size(), kTimeout);
}

// A simulated camera that sends the same frame repeatedly, as fast as the client receives it.
class FloodingCamera {
 public:
  FloodingCamera() : listener_(socket(AF_INET, SOCK_STREAM, 0)) {
    address_.sin_family = AF_INET;
    address_.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address_;
    // The port in address_ is still 0 here, so the system picks a free one. The call to
    // getsockname then stores the real port, which clients get from address().
    bind(listener_.fd(), reinterpret_cast<sockaddr*>(&address_), size);
    listen(listener_.fd(), 5);
    getsockname(listener_.fd(), reinterpret_cast<sockaddr*>(&address_), &size);
    acceptor_ = std::thread(&FloodingCamera::Accept, this);
  }
  ~FloodingCamera() {
    listener_.Shutdown();
    // Join the acceptor first: it is the only thread that adds to servers_, so the list needs no
    // lock and no longer changes in the loop below.
    acceptor_.join();
    for (std::thread& server : servers_) server.join();
  }

  const sockaddr_in& address() const { return address_; }

 private:
  void Accept() {
    for (int fd; (fd = accept(listener_.fd(), nullptr, nullptr)) >= 0;) {
      servers_.emplace_back([fd] { Serve(base::Socket(fd)); });
    }
  }

  static void Serve(const base::Socket& peer) {
    char request[256];
    if (recv(peer.fd(), request, sizeof request, 0) <= 0) return;
    std::string list =
        "HTTP/1.1 200 OK\r\n\r\n<bubble version=\"1.1\"><vin0 stream=\"1\">"
        "<stream0 name=\"main.264\" size=\"1920x1080\"/></vin0></bubble>";
    // BareReceiveLoop reads exactly 1024 bytes before it goes on, so the list is padded to that
    // length.
    list.resize(1024, ' ');
    Send(peer.fd(), list);

    PacketReader reader;
    for (;;) {
      const auto buffer = reader.GetReceiveBuffer();
      const ssize_t count = recv(peer.fd(), buffer.data(), buffer.size(), 0);
      if (count <= 0) return;
      const auto packet = reader.AddReceivedBytes(count);
      if (!packet) continue;
      if (packet->type == device_link::bubble::kMessage) {
        // The explicit length is necessary because the text begins with a zero byte, which would
        // otherwise end it.
        const std::string accepted("\0\0\0\x08\x03\0\0\0\x01\0\0\0", 12);
        Send(peer.fd(),
             MakePacket(device_link::bubble::kLive, device_link::bubble::kMessage, accepted));
      }
      if (packet->type == device_link::bubble::kOpenStream) break;
    }
    std::string payload;
    base::AppendBigEndian32(payload, kFrameSize);
    // The length field counts only the frame's 65,536 bytes, not the two bytes in front of them.
    // The packet is built once and sent again and again, so that the camera does little work of
    // its own.
    payload += std::string("\x02\0", 2) + std::string(kFrameSize, 'f');
    const std::string frame =
        MakePacket(device_link::bubble::kLive, device_link::bubble::kData, payload);
    while (base::SendAll(peer.fd(), frame.data(), frame.size(), kTimeout)) {
    }
  }

  base::Socket listener_;
  sockaddr_in address_{};
  std::list<std::thread> servers_;
  std::thread acceptor_;
};

void BareReceiveLoop(benchmark::State& state) {
  const FloodingCamera camera;
  const base::Socket socket = base::ConnectTcp(camera.address(), kTimeout);
  std::vector<char> buffer(kFrameSize);
  Send(socket.fd(), "GET");
  for (size_t receivedBytes = 0; receivedBytes < 1024;)
    receivedBytes += recv(socket.fd(), buffer.data(), 1024 - receivedBytes, 0);
  // Serve doesn't insist on a message packet before this one, so the loop can leave out the login.
  Send(socket.fd(), MakePacket(device_link::bubble::kLive, device_link::bubble::kOpenStream));

  for (auto _ : state) {
    for (uint64_t receivedBytes = 0; receivedBytes < kBytesPerRound;) {
      const ssize_t count = recv(socket.fd(), buffer.data(), buffer.size(), 0);
      if (count <= 0) return state.SkipWithError("the camera has closed the connection");
      receivedBytes += count;
    }
  }
  state.SetBytesProcessed(state.iterations() * kBytesPerRound);
}
BENCHMARK(BareReceiveLoop)->UseRealTime();

std::atomic<uint64_t> received;

void BubbleClientToCallback(benchmark::State& state) {
  ke_p2p_set_debug_level(0);
  P2PCallBack callbacks{};
  callbacks.OnRecvFrameEx = [](P2PHandle, unsigned short, void*, int length, unsigned long long,
                               unsigned int, unsigned int, unsigned int, unsigned int, unsigned int,
                               char*) {
    constexpr uint64_t kStep = 1 << 20;
    const uint64_t before = received.fetch_add(length);
    // Wakes the benchmark only when the total passes a multiple of 1 MB, which is once in 16
    // frames of 64 KB. A goal between two multiples is noticed a little later, because the camera
    // keeps sending.
    if (before / kStep != (before + length) / kStep) received.notify_all();
  };
  ke_p2p_init(&callbacks);
  const FloodingCamera camera;
  const P2PHandle device = ke_p2p_create_p2phandle(nullptr, nullptr);
  if (ke_p2p_connect3(device, "", "127.0.0.1", ntohs(camera.address().sin_port)) != 0 ||
      ke_p2p_login(device, "", "") != 0 || ke_p2p_open_channel(device, 0, 0, 1) != 0) {
    state.SkipWithError("the camera can't be reached");
  }

  // The counter is never reset, and frames may already have arrived, so the goal starts from the
  // present total.
  uint64_t goal = received;
  for (auto _ : state) {
    goal += kBytesPerRound;
    // If a frame arrives between the comparison and the wait, the value differs from "now" and the
    // wait returns at once.
    for (uint64_t now; (now = received) < goal;) received.wait(now);
  }
  state.SetBytesProcessed(state.iterations() * kBytesPerRound);
  ke_p2p_exit();
}
BENCHMARK(BubbleClientToCallback)->UseRealTime();

}  // namespace
