// SOUP, the command language of the devices. A control message is an XML text that ends with a NUL,
// and a payload can follow. Live video and sound are usually sent in binary media messages.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "device_link/device_types.h"
#include "device_link/transfer/transfer.h"

namespace device_link {

// Receives the contents of a device's messages. The data belongs to the received message and is
// valid only during the call.
class SoupEvents {
 public:
  virtual void OnLoginResult(int error) {}  // 0 if the login was accepted
  virtual void OnChannelCount(int count) {}
  virtual void OnStreamDescription(const _tagStreamDes& description) {}
  virtual void OnVoiceCallAnswer(std::string_view status) {}  // "ok", "failed" or "busy"
  virtual void OnVoiceCallSound(const DeviceFrame& sound) {}
  // If the device refuses to send the stream, the error is -1 and the description is null.
  virtual void OnStreamReqOpen(const char* description, int error) {}
  virtual void OnAlarmRequestAnswer(long ticket, std::string_view status) {}
  virtual void OnAlarmMsgData(const P2PAlarmMsgData& message) {}
  virtual void OnLiveData(const DeviceFrame& frame) {}
  virtual void OnFetchRecLists(std::string_view list, int total) {}
  virtual void OnReplayData(const DeviceFrame& frame) {}
  // Receives data from a program on the device. The vcon is the data channel to this program.
  virtual void OnVconRecv(int vcon, std::span<const uint8_t> data) {}

 protected:
  ~SoupEvents() = default;
};

namespace SOUP {

// --- Messages to the device, ready to be sent ---------------------------------------------------

std::string MakeLoginMessage(const std::string& user, const std::string& password,
                             const std::string& yoraId = {});
std::string MakeChannelCountRequest();
std::string MakeStreamListRequest();
std::string MakeOpenOrCloseStreamMessage(int channel, int stream, bool open);
// Returns a message that moves the camera, or an empty string if SOUP has no message for the
// command.
std::string MakePtzCommandMessage(int channel, RemotePtz::REMOTE_PTZ_CMD command, bool start,
                                  int8_t speedOrPreset, int8_t presetOption);

// A vcon is a data channel to a program on the device. The client chooses the number "vcon" that
// identifies it.
std::string MakeVconCreateMessage(int vcon, const std::string& program);
std::string MakeVconDataMessage(int vcon, std::span<const uint8_t> data);
std::string MakeVconDestroyMessage(int vcon);

std::string MakeVoiceCallMessage(int talkChannel);
std::string MakeHangUpMessage();
std::string MakeVoiceDataMessage(const DeviceFrame& sound);

std::string MakeAlarmPictureRequest(const std::string& type, int channel, long ticket);

std::string MakeRecordListRequest(const RecordRange& range);
// The command is "play", "pause", "continue", "seek" or "stop".
std::string MakeReplayMessage(const std::string& command, const RecordRange& range);

std::string MakeDataRateMessage(const FlowData& flow);

// --- Messages from the device -------------------------------------------------------------------

// Returns the frame in a media message. Returns nullopt if this is a control message, or if a part
// of the frame is missing.
std::optional<DeviceFrame> ReadMediaFrame(std::span<const uint8_t> message);

// Reads a control message and calls the functions of "events" for its contents. Ignores elements
// whose payload is incomplete.
void DataProc(std::span<const uint8_t> message, SoupEvents& events);

}  // namespace SOUP

}  // namespace device_link
