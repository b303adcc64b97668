// nearby_devices PROGRAM: simulates two devices on the local network while it runs the program. One
// is a recorder with a 20-character id. The program gets its search port and the start time of its
// recording as arguments. The other device is a camera, which the program must connect to the Wi-Fi
// network "home".
#include <cstdio>
#include <string>

#include "../uidl_devices/simulated_recorder.h"
#include "base/udp.h"
#include "run_program.h"
#include "test_devices/udp_peer.h"

namespace {

// Returns the value that follows a key in the message. For example, "name" is the value of
// "Client-ID:" in the line "Client-ID:name".
std::string FindValue(const std::string& message, const std::string& key) {
  const size_t at = message.find(key);
  if (at == message.npos) return {};
  const size_t begin = at + key.size();
  return message.substr(begin, message.find("\r\n", begin) - begin);
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 2) {
    std::fprintf(stderr, "usage: nearby_devices PROGRAM\n");
    return 2;
  }
  constexpr char kGroup[] = "239.255.255.250";
  constexpr uint16_t kPort = 8002;
  std::atomic<bool> hasWifiRequest = false;
  const test_devices::UdpPeer camera(
      [&](const std::string& message) {
        if (message.starts_with("SEARCH * HDS/1.0\r\n")) {
          base::UdpSocket().Send("HDS/1.0 200 OK\r\nClient-ID:" + FindValue(message, "Client-ID:") +
                                     "\r\nDevice-Model=X1\r\nYora-ID=4711\r\nDevice-ID=CAM7\r\n"
                                     "IP=10.9.8.7\r\nHttp-Port=80\r\nChannel-Cnt=1\r\n",
                                 *base::ParseIpv4(kGroup, kPort));
        }
        if (message.starts_with("CMD * HDS/1.0\r\n") &&
            FindValue(message, "Device-ID:") == "CAM7") {
          hasWifiRequest = message.find("-wirelessApEssId home ") != message.npos;
        }
        return std::string();
      },
      kPort, kGroup);
  const SimulatedRecorder recorder;
  std::string port = std::to_string(recorder.searchPort());
  std::string startTime = std::to_string(SimulatedRecorder::kRecordingStart);
  char* command[] = {argv[1], port.data(), startTime.data(), nullptr};
  if (const int result = RunProgram(command); result != 0) return result;
  const auto deadline = base::Clock::now() + std::chrono::seconds(10);
  while (!hasWifiRequest && base::Clock::now() < deadline) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  std::printf("the camera %s\n", hasWifiRequest ? "joins the network" : "got no request");
  return hasWifiRequest ? 0 : 1;
}
