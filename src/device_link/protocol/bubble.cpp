#include "device_link/protocol/bubble.h"

#include <arpa/inet.h>

#include "base/bytes.h"
#include "base/log.h"
#include "media/picture_size.h"

namespace device_link {
namespace {

using std::chrono::seconds;

// The kinds of command messages. The first byte of a message is its kind. Numbers are
// little-endian.
enum MessageKind : uint8_t {
  kCheckUser = 0,      // user name at offset 4 and password at offset 24, 20 bytes each
  kCountChannels = 1,  // asks for the number of channels
  kPtz = 2,            // channel at offset 4, then command, start flag and parameter, one byte each
  kUserChecked = 3,    // the device's answer: nonzero at offset 4 if the login was accepted
  kChannelCount = 4,   // the device's answer: number of channels at offset 4, 4 bytes
};

std::string MakeMessageHeader(MessageKind kind) {
  return {static_cast<char>(kind), 0, 0, 0};
}

// Returns a field of 20 bytes. Longer text is cut off, so that the field always ends with a NUL.
std::string MakeTextField(const std::string& text) {
  std::string field = text.substr(0, 19);
  field.resize(20);
  return field;
}

}  // namespace

ProtocolBubble::ProtocolBubble(ProtocolSink& sink)
    : sink_(sink),
      vcons_([&sink](int vcon, std::span<const uint8_t> data) { sink.OnVconRecv(vcon, data); }),
      motion_([&sink](bool motion) { sink.OnMotionDetectionSignal(motion); }),
      client_([this](const bubble::Packet& packet) { OnPacket(packet); },
              [this](bool lost) { OnConnectionEnd(lost); }) {}

int ProtocolBubble::ConnectToServer(const std::string& ip, uint16_t port, const std::string&) {
  sockaddr_in address{
      .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {}, .sin_zero = {}};
  if (inet_pton(AF_INET, ip.c_str(), &address.sin_addr) != 1) return -1;
  base::deviceLog(base::kLogDetail, "[%p] bubble Connect:%s:%d", static_cast<void*>(this),
                  ip.c_str(), port);
  return client_.ConnectToServer(address) ? 0 : -1;
}

void ProtocolBubble::Close() {
  vcons_.Close();
  motion_.stopMotionDetection();
  client_.CloseAll();
}

LoginResult ProtocolBubble::CheckUser(const std::string& user, const std::string& password) {
  const std::string message =
      MakeMessageHeader(kCheckUser) + MakeTextField(user) + MakeTextField(password);
  const std::optional<int> accepted = SendRequest(message, loginRequest_, seconds(10));
  if (!accepted) return client_.connected() ? LoginResult::kNoAnswer : LoginResult::kLost;
  if (!*accepted) return LoginResult::kRefused;
  const std::lock_guard lock(mutex_);
  login_ = {user, password};
  return LoginResult::kAccepted;
}

int ProtocolBubble::getChannelCount() {
  return SendRequest(MakeMessageHeader(kCountChannels), channelCountRequest_, seconds(5))
      .value_or(-1);
}

// Sends a message and waits for the answer. Returns nullopt if no answer arrives in time or if the
// connection ends.
std::optional<int> ProtocolBubble::SendRequest(const std::string& message,
                                               PendingRequest<int>& request, seconds timeout) {
  const std::lock_guard requestLock(request.requestMutex);
  {
    const std::lock_guard lock(mutex_);
    request.answer.reset();
  }
  if (!client_.Send(bubble::MakeMessagePacket(message))) return std::nullopt;
  std::unique_lock lock(mutex_);
  answered_.wait_for(lock, timeout, [&] { return request.answer || !client_.connected(); });
  return request.answer;
}

std::optional<_tagStreamDes> ProtocolBubble::getStreamDes() {
  return client_.GetStreamDes();
}

int ProtocolBubble::OpenChannel(int channel, int stream, bool open) {
  return client_.OpenStreamEx(channel, stream, open) ? 0 : -1;
}

int ProtocolBubble::PtzCtrl(int channel, REMOTE_PTZ_CMD command, bool start, int8_t speedOrPreset,
                            int8_t) {
  // The message has one byte for the channel. A larger number would move another camera.
  if (channel > UINT8_MAX) return -1;
  std::string message = MakeMessageHeader(kPtz);
  for (const int byte : {channel, int{command}, int{start}, int{speedOrPreset}}) {
    message += static_cast<char>(byte);
  }
  return client_.Send(bubble::MakeMessagePacket(message)) ? 0 : -1;
}

int ProtocolBubble::startMotionDetection() {
  base::Login login;
  {
    const std::lock_guard lock(mutex_);
    login = login_;
  }
  return motion_.startMotionDetection(client_.address(), login) ? 0 : -1;
}

int ProtocolBubble::stopMotionDetection() {
  motion_.stopMotionDetection();
  return 0;
}

// Connects to a program on the device. The program "velkorn" has its own TCP port. All other
// programs use the same port as the video streams.
int ProtocolBubble::VconCreate(int vcon, const std::string& program) {
  constexpr uint16_t kVelkornPort = 5900;
  sockaddr_in address = client_.address();
  if (program == "velkorn") address.sin_port = htons(kVelkornPort);
  return vcons_.VconCreate(vcon, program, address);
}

int ProtocolBubble::VconSend(int vcon, std::span<const uint8_t> data) {
  return vcons_.VconSend(vcon, data);
}

int ProtocolBubble::VconDestroy(int vcon) {
  return vcons_.VconDestroy(vcon);
}

void ProtocolBubble::OnPacket(const bubble::Packet& packet) {
  switch (packet.type) {
    case bubble::kMessage: {
      // The payload begins with the length of the message. Skip the length, because the message
      // always fills the rest of the packet.
      constexpr size_t kCountSize = 4;
      if (packet.payload.size() >= kCountSize) OnCommandMsg(packet.payload.subspan(kCountSize));
      break;
    }
    case bubble::kData:
      OnCommandData(packet);
      break;
    case bubble::kRefused:
      sink_.OnConnectRefuse();
      break;
  }
}

void ProtocolBubble::OnCommandMsg(std::span<const uint8_t> message) {
  if (message.size() < 5) return;
  const std::lock_guard lock(mutex_);
  if (message[0] == kUserChecked) {
    loginRequest_.answer = message[4] != 0;
  } else if (message[0] == kChannelCount && message.size() >= 8) {
    channelCountRequest_.answer = static_cast<int>(base::ReadLittleEndian32(&message[4]));
  }
  answered_.notify_all();
}

void ProtocolBubble::OnCommandData(const bubble::Packet& packet) {
  std::optional<DeviceFrame> frame = bubble::ReadLiveFrame(packet);
  if (!frame || frame->type > kVideo) return;
  if (frame->type != kSound) {
    const media::Codec codec = client_.codec();
    frame->codec = media::GetCodecTraits(codec).name;
    if (frame->type == kKeyFrame) {
      if (const auto size = media::GetWidthHeight(codec, frame->data)) {
        lastWidth_ = size->width;
        lastHeight_ = size->height;
      }
    }
    frame->width = lastWidth_;
    frame->height = lastHeight_;
  }
  sink_.OnStream(*frame);
}

void ProtocolBubble::OnConnectionEnd(bool wasLost) {
  {
    // Without this lock, a thread that is about to wait for an answer could miss the notification.
    const std::lock_guard lock(mutex_);
  }
  answered_.notify_all();
  if (!wasLost) return;
  vcons_.Close();
  motion_.stopMotionDetection();
  sink_.OnClose(this);
}

}  // namespace device_link
