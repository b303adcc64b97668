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
using discovery::MakeCloudMessage;
using discovery::MakeXmlElement;

enum Command {
  kRelayRequest = 20011,
  kDeviceRequest = 20101,
  kRelayAddress = 21011,
  kRefused = 21100,
  kDeviceAddress = 21101,
  kDeviceIsReady = 21102,
  kPunchFromDevice = 30101,
  kPunchFromClient = 31101,
};

int GetNumber(const CloudAnswer& answer, const char* element) {
  return std::atoi(answer.GetElementText(element).c_str());
}

// Returns whether this is an answer to our request. The answer must repeat the random number "tick"
// from the request, so that other hosts can't forge an answer.
bool IsAnswerTo(const CloudAnswer& answer, const std::string& tick) {
  const int command = answer.ParseCmd();
  const bool isInBody = command == kDeviceIsReady || command == kPunchFromDevice;
  return command != 0 && answer.GetElementText(isInBody ? "random" : "tick") == tick;
}

// Returns the server's error code if the server has refused the request, and 0 otherwise.
int GetRefusalCode(const CloudAnswer& answer, Command request) {
  const bool refuses = answer.ParseCmd() == kRefused && GetNumber(answer, "errcmd") == request;
  return refuses ? GetNumber(answer, "ecode") : 0;
}

std::optional<TransferMethod> ReadTransferMethod(const CloudAnswer& answer) {
  const int method = GetNumber(answer, "transfer");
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

  int PunchHole(const sockaddr_in& server, const std::string& id);
  const std::string& tick() const { return tick_; }
  Peer device() const { return {*deviceAddress_, method_.value_or(Peer().method)}; }

 private:
  bool ReceiveAnswers(milliseconds timeout);
  void HandleAnswer(const CloudAnswer& answer, const sockaddr_in& from);

  base::UdpSocket& socket_;
  const std::atomic<bool>& stop_;
  const std::string tick_ = std::to_string(base::RandomNumber());

  std::optional<sockaddr_in> deviceAddress_;
  std::optional<TransferMethod> method_;
  bool isDeviceReady_ = false;
  bool hasPunchArrived_ = false;
  std::optional<int> result_;
};

int HolePunch::PunchHole(const sockaddr_in& server, const std::string& id) {
  constexpr int kMaxRequests = 5;
  constexpr int kPunchesPerRequest = 3;
  constexpr milliseconds kRequestInterval{600};
  constexpr milliseconds kPunchInterval{200};
  const std::string request = MakeCloudMessage(
      kDeviceRequest, tick_, MakeXmlElement("id", id) + MakeXmlElement("random", tick_));
  const std::string punch =
      MakeCloudMessage(kPunchFromClient, tick_, MakeXmlElement("random", tick_));
  for (int i = 1; i < kMaxRequests; ++i) {
    socket_.Send(request, server);
    if (!deviceAddress_ && ReceiveAnswers(kRequestInterval)) return *result_;
    for (int k = 0; deviceAddress_ && k < kPunchesPerRequest; ++k) {
      socket_.Send(punch, *deviceAddress_);
      if (ReceiveAnswers(kPunchInterval)) return *result_;
    }
  }
  if (hasPunchArrived_) return 0;
  deviceLog(kLogDetail, "HOLEPUNCH FAILED: %s",
            !deviceAddress_  ? "req timeout"
            : isDeviceReady_ ? "no punch comes"
                             : "no punch ready comes!");
  return !deviceAddress_ ? kNoServerAnswer : isDeviceReady_ ? kNoPunch : kDeviceNotReady;
}

// Waits for answers and handles them. Returns true if result_ is set. Returns false on timeout, or
// when an answer contains the device's address.
bool HolePunch::ReceiveAnswers(milliseconds timeout) {
  const auto deadline = Clock::now() + timeout;
  const bool wasKnown = deviceAddress_.has_value();
  while (!result_ && wasKnown == deviceAddress_.has_value()) {
    const auto datagram = socket_.Receive(deadline, &stop_);
    if (stop_) result_ = kStopped;
    if (!datagram) break;
    const CloudAnswer answer(datagram->data);
    if (IsAnswerTo(answer, tick_)) HandleAnswer(answer, datagram->from);
  }
  return result_.has_value();
}

void HolePunch::HandleAnswer(const CloudAnswer& answer, const sockaddr_in& from) {
  switch (answer.ParseCmd()) {
    case kRefused:
      if (const int error = GetRefusalCode(answer, kDeviceRequest)) {
        deviceLog(kLogDetail, "HOLEPUNCH FAILED: device err:%d", error);
        result_ = kDeviceOffline;
      }
      break;
    case kDeviceAddress:
      method_ = ReadTransferMethod(answer);
      if (!method_) {
        result_ = kUnknownMethod;
      } else if (hasPunchArrived_) {
        result_ = 0;
      } else if (const auto address = ReadAddress(answer.GetElementText("dvrip"),
                                                  answer.GetElementText("dvrport"))) {
        deviceAddress_ = address;
      }
      break;
    case kDeviceIsReady:
      isDeviceReady_ = true;
      break;
    case kPunchFromDevice:
      deviceAddress_ = from;
      hasPunchArrived_ = true;
      if (method_) result_ = 0;
      break;
  }
}

}  // namespace

int HoleReq(base::UdpSocket& socket, const sockaddr_in& server, const std::string& id,
            const std::atomic<bool>& stop, Peer& device) {
  HolePunch punch(socket, stop);
  const int result = punch.PunchHole(server, id);
  if (result != 0) return result;
  device = punch.device();
  deviceLog(kLogDetail, "YoraHoleReqGOT:<%s:%u> id:%s rnd:%s, ecode:0, method:%u",
            base::FormatIpAddress(device.address).c_str(), ntohs(device.address.sin_port),
            id.c_str(), punch.tick().c_str(), device.method);
  return 0;
}

int TurnReq(base::UdpSocket& socket, const sockaddr_in& server, const std::string& id,
            const std::string& channelName, const std::atomic<bool>& stop, Peer& relay) {
  constexpr int kMaxRequests = 15;
  constexpr milliseconds kRequestInterval{300};
  const std::string tick = std::to_string(base::RandomNumber());
  const std::string request = MakeCloudMessage(
      kRelayRequest, tick, MakeXmlElement("id", id) + MakeXmlElement("channelname", channelName));
  for (int i = 0; i < kMaxRequests && !stop; ++i) {
    socket.Send(request, server);
    const auto deadline = Clock::now() + kRequestInterval;
    while (const auto datagram = socket.Receive(deadline, &stop)) {
      const CloudAnswer answer(datagram->data);
      if (!IsAnswerTo(answer, tick)) continue;
      if (const int error = GetRefusalCode(answer, kRelayRequest)) {
        deviceLog(kLogDetail, "TURNREQ FAILED: device err:%d", error);
        return -3;
      }
      if (answer.ParseCmd() != kRelayAddress) continue;
      // The relay's address, for example "10.0.0.5:81".
      const std::string addressText = answer.GetElementText("turnserver");
      const size_t colon = addressText.find(':');
      if (colon == addressText.npos) continue;
      const auto address = ReadAddress(addressText.substr(0, colon), addressText.substr(colon + 1));
      if (!address) continue;
      const auto method = ReadTransferMethod(answer);
      if (!method) return -4;
      relay = {*address, *method};
      deviceLog(kLogDetail, "YoraTurnReqGot <%s> for id:%s tick:%s, ecode:0, method:%u",
                addressText.c_str(), id.c_str(), tick.c_str(), *method);
      return 0;
    }
  }
  if (stop) return -1;
  deviceLog(kLogDetail, "TURNREQ FAILED: req timeout");
  return -2;
}

}  // namespace device_link::cloud
