#include "device_link/cloud/hole_and_relay.h"

#include <cstdlib>
#include <optional>

#include "base/log.h"
#include "discovery/cloud_message.h"

namespace device_link::cloud {
namespace {

using base::Clock;
using base::deviceLog;
using base::kLogDetail;
using base::milliseconds;
using discovery::CloudAnswer;
using discovery::CloudMessage;
using discovery::Element;

enum Command {
  kAskForRelay = 20011,
  kAskForDevice = 20101,
  kRelayIs = 21011,
  kRefused = 21100,
  kDeviceIs = 21101,
  kDeviceIsReady = 21102,
  kPunchOfDevice = 30101,
  kPunch = 31101,
};

int Number(const CloudAnswer& answer, const char* element) {
  return std::atoi(answer.Text(element).c_str());
}

// Returns whether this is an answer to the request with the given tick. Hosts that haven't received
// the request don't know the tick.
bool Answers(const CloudAnswer& answer, const std::string& tick) {
  const int command = answer.ParseCmd();
  const bool isInBody = command == kDeviceIsReady || command == kPunchOfDevice;
  return command != 0 && answer.Text(isInBody ? "random" : "tick") == tick;
}

// Returns the server's error code if the server has refused the request, and 0 otherwise.
int Refusal(const CloudAnswer& answer, Command question) {
  const bool refuses = answer.ParseCmd() == kRefused && Number(answer, "errcmd") == question;
  return refuses ? Number(answer, "ecode") : 0;
}

std::optional<TransferMethod> ReadMethod(const CloudAnswer& answer) {
  const int method = Number(answer, "transfer");
  if (method < kReliableUdp || method > kRux2) return std::nullopt;
  return static_cast<TransferMethod>(method);
}

std::optional<sockaddr_in> ReadAddress(const std::string& ip, const std::string& port) {
  return base::ParseIpv4(ip, std::atoi(port.c_str()));
}

// One attempt to reach a device by hole punching.
class HolePunch {
 public:
  HolePunch(base::UdpSocket& socket, const std::atomic<bool>& stop)
      : socket_(socket), stop_(stop) {}

  int Run(const sockaddr_in& server, const std::string& id);
  const std::string& tick() const { return tick_; }
  Peer device() const { return {*device_, method_.value_or(Peer().method)}; }

 private:
  bool Listen(milliseconds limit);
  void Read(const CloudAnswer& answer, const sockaddr_in& from);

  base::UdpSocket& socket_;
  const std::atomic<bool>& stop_;
  const std::string tick_ = std::to_string(base::RandomNumber());

  std::optional<sockaddr_in> device_;
  std::optional<TransferMethod> method_;
  bool ready_ = false;
  bool punched_ = false;
  std::optional<int> result_;
};

int HolePunch::Run(const sockaddr_in& server, const std::string& id) {
  constexpr int kRequests = 5;
  constexpr int kPunches = 3;
  constexpr milliseconds kRequestPause{600};
  constexpr milliseconds kPunchPause{200};
  const std::string request =
      CloudMessage(kAskForDevice, tick_, Element("id", id) + Element("random", tick_));
  const std::string punch = CloudMessage(kPunch, tick_, Element("random", tick_));
  for (int i = 1; i < kRequests; ++i) {
    socket_.Send(request, server);
    if (!device_ && Listen(kRequestPause)) return *result_;
    for (int k = 0; device_ && k < kPunches; ++k) {
      socket_.Send(punch, *device_);
      if (Listen(kPunchPause)) return *result_;
    }
  }
  if (punched_) return 0;
  deviceLog(kLogDetail, "HOLEPUNCH FAILED: %s",
            !device_ ? "req timeout"
            : ready_ ? "no punch comes"
                     : "no punch ready comes!");
  return !device_ ? kNoServerAnswer : ready_ ? kNoPunch : kDeviceNotReady;
}

// Handles answers until there is a result, the device's address arrives, or the time is over.
// Returns whether there is a result.
bool HolePunch::Listen(milliseconds limit) {
  const auto deadline = Clock::now() + limit;
  const bool wasKnown = device_.has_value();
  while (!result_ && wasKnown == device_.has_value()) {
    const auto datagram = socket_.Receive(deadline, &stop_);
    if (stop_) result_ = kStopped;
    if (!datagram) break;
    const CloudAnswer answer(datagram->data);
    if (Answers(answer, tick_)) Read(answer, datagram->from);
  }
  return result_.has_value();
}

void HolePunch::Read(const CloudAnswer& answer, const sockaddr_in& from) {
  switch (answer.ParseCmd()) {
    case kRefused:
      if (const int error = Refusal(answer, kAskForDevice)) {
        deviceLog(kLogDetail, "HOLEPUNCH FAILED: device err:%d", error);
        result_ = kDeviceOffline;
      }
      break;
    case kDeviceIs:
      method_ = ReadMethod(answer);
      if (!method_) {
        result_ = kUnknownMethod;
      } else if (punched_) {
        result_ = 0;
      } else if (const auto address = ReadAddress(answer.Text("dvrip"), answer.Text("dvrport"))) {
        device_ = address;
      }
      break;
    case kDeviceIsReady:
      ready_ = true;
      break;
    case kPunchOfDevice:
      device_ = from;
      punched_ = true;
      if (method_) result_ = 0;
      break;
  }
}

}  // namespace

int HoleReq(base::UdpSocket& socket, const sockaddr_in& server, const std::string& id,
            const std::atomic<bool>& stop, Peer& device) {
  HolePunch punch(socket, stop);
  const int result = punch.Run(server, id);
  if (result != 0) return result;
  device = punch.device();
  deviceLog(kLogDetail, "YoraHoleReqGOT:<%s:%u> id:%s rnd:%s, ecode:0, method:%u",
            base::AddressText(device.address).c_str(), ntohs(device.address.sin_port), id.c_str(),
            punch.tick().c_str(), device.method);
  return 0;
}

int TurnReq(base::UdpSocket& socket, const sockaddr_in& server, const std::string& id,
            const std::string& channelName, const std::atomic<bool>& stop, Peer& relay) {
  constexpr int kRequests = 15;
  constexpr milliseconds kPause{300};
  const std::string tick = std::to_string(base::RandomNumber());
  const std::string request =
      CloudMessage(kAskForRelay, tick, Element("id", id) + Element("channelname", channelName));
  for (int i = 0; i < kRequests && !stop; ++i) {
    socket.Send(request, server);
    const auto deadline = Clock::now() + kPause;
    while (const auto datagram = socket.Receive(deadline, &stop)) {
      const CloudAnswer answer(datagram->data);
      if (!Answers(answer, tick)) continue;
      if (const int error = Refusal(answer, kAskForRelay)) {
        deviceLog(kLogDetail, "TURNREQ FAILED: device err:%d", error);
        return -3;
      }
      if (answer.ParseCmd() != kRelayIs) continue;
      const std::string place = answer.Text("turnserver");  // for example "10.0.0.5:81"
      const size_t colon = place.find(':');
      if (colon == place.npos) continue;
      const auto address = ReadAddress(place.substr(0, colon), place.substr(colon + 1));
      if (!address) continue;
      const auto method = ReadMethod(answer);
      if (!method) return -4;
      relay = {*address, *method};
      deviceLog(kLogDetail, "YoraTurnReqGot <%s> for id:%s tick:%s, ecode:0, method:%u",
                place.c_str(), id.c_str(), tick.c_str(), *method);
      return 0;
    }
  }
  if (stop) return -1;
  deviceLog(kLogDetail, "TURNREQ FAILED: req timeout");
  return -2;
}

}  // namespace device_link::cloud
