#include "uidl_devices/device_channel.h"

#include <iterator>
#include <string>
#include <thread>
#include <utility>

#include "base/bytes.h"
#include "base/log.h"

namespace uidl {
namespace {

using base::pluginLog;
using std::chrono::seconds;

enum : uint32_t {
  IOTYPE_USER_IPCAM_PRESTART = 0x00FF,
  IOTYPE_USER_IPCAM_VIDEO_START = 0x01FF,
  IOTYPE_USER_IPCAM_VIDEO_STOP = 0x02FF,
  IOTYPE_USER_IPCAM_AUDIO_START = 0x0300,
  IOTYPE_USER_IPCAM_AUDIO_STOP = 0x0301,
  IOTYPE_USER_IPCAM_STREAM_SELECT = 0x05B6,
  IOTYPE_USER_IPCAM_PTZ_COMMAND = 0x1001,
};

// Makes a message of 8 bytes that begins with the channel's number.
std::string MakeChannelMessage(int channel) {
  std::string message;
  base::AppendLittleEndian32(message, channel);
  message.resize(8);
  return message;
}

}  // namespace

// --- Messages

int DeviceChannel::SendMessage(uint32_t type, std::string_view data, milliseconds timeout) {
  const std::lock_guard lock(sendMutex_);
  return client_->SendIOCtrl(type, base::AsBytes(data), Clock::now() + timeout);
}

DeviceChannel::Answer DeviceChannel::SendRequest(uint32_t type, std::string_view data,
                                                 milliseconds timeout, int maxAttempts) {
  constexpr milliseconds kPause{100};
  const std::lock_guard lock(requestMutex_);
  while (ReceiveMessage(Clock::now())) {  // drop late answers to earlier requests
  }
  Answer answer{.error = SendMessage(type, data, timeout)};
  while (answer.error != 0 && --maxAttempts > 0) {
    std::this_thread::sleep_for(kPause);
    answer.error = SendMessage(type, data, timeout);
  }
  if (answer.error == 0) answer.message = ReceiveMessage(Clock::now() + timeout);
  return answer;
}

std::optional<IOCtrl> DeviceChannel::ReceiveMessage(Clock::time_point deadline) {
  IOCtrl message;
  if (client_->RecvIOCtrl(message, deadline) != 0) return std::nullopt;
  return message;
}

// --- Live video

int DeviceChannel::OpenStream(int stream, const void* viewer, MediaReader::OnFrame onFrame,
                              bool sendsPrestart) {
  constexpr seconds kAnswerLimit{25};
  if (sendsPrestart) {
    const int error = SendMessage(IOTYPE_USER_IPCAM_PRESTART, std::string(2, '\0'));
    if (error != 0) {
      pluginLog(base::kLogResult, "start_ipcam_stream failed[%d]", error);
      return error;
    }
  }
  // Some devices don't answer this request, so the answer is ignored. Fail only if the request
  // can't be sent.
  const std::string select{static_cast<char>(number_), static_cast<char>(stream), 0, 0};
  const int error = SendRequest(IOTYPE_USER_IPCAM_STREAM_SELECT, select, kAnswerLimit).error;
  if (error != 0) return error;

  // Set the viewer first, so that it gets the key frame with which the stream begins.
  SetViewer(viewer, std::move(onFrame));
  for (const uint32_t type : {IOTYPE_USER_IPCAM_VIDEO_START, IOTYPE_USER_IPCAM_AUDIO_START}) {
    if (const int failure = SendMessage(type, MakeChannelMessage(number_)); failure != 0) {
      RemoveViewer(viewer);
      return failure;
    }
  }
  return 0;
}

int DeviceChannel::CloseStream(const void* viewer) {
  for (const uint32_t type : {IOTYPE_USER_IPCAM_AUDIO_STOP, IOTYPE_USER_IPCAM_VIDEO_STOP}) {
    if (const int error = SendMessage(type, MakeChannelMessage(number_)); error != 0) return error;
  }
  RemoveViewer(viewer);
  return 0;
}

void DeviceChannel::SetViewer(const void* viewer, MediaReader::OnFrame onFrame) {
  // Declared before the lock, so that its destructor runs after unlocking. The destructor waits for
  // callbacks, which may lock the same mutex.
  std::shared_ptr<MediaReader> earlier;
  const std::lock_guard lock(mutex_);
  if (viewer_ == viewer && reader_) return;
  earlier = std::move(reader_);
  viewer_ = viewer;
  client_->ClearLocalVideoBuffer();
  reader_ = std::make_shared<MediaReader>(client_, MediaSource::kLive, std::move(onFrame));
}

void DeviceChannel::RemoveViewer(const void* viewer) {
  // Declared before the lock, so that its destructor runs after unlocking. The destructor waits for
  // callbacks, which may lock the same mutex.
  std::shared_ptr<MediaReader> earlier;
  const std::lock_guard lock(mutex_);
  if (viewer && viewer != viewer_) return;
  earlier = std::move(reader_);
  viewer_ = nullptr;
}

void DeviceChannel::CloseChannel() {
  RemoveViewer(nullptr);
  client_->Close();
}

// --- Motors

// The message has the control code at offset 0, the speed at offset 1 and the channel at offset 5.
int DeviceChannel::MoveCamera(int command, int speed) {
  constexpr char kCodes[] = {9, 1, 6, 2, 3, 26, 25, 23, 24, 21, 22, 0};
  const bool isKnown = command >= 0 && static_cast<size_t>(command) < std::size(kCodes);
  std::string request(8, '\0');
  request[0] = isKnown ? kCodes[command] : '\0';
  request[1] = static_cast<char>(speed);
  request[5] = static_cast<char>(number_);
  return SendMessage(IOTYPE_USER_IPCAM_PTZ_COMMAND, request);
}

}  // namespace uidl
