// SOUP, the language of the devices. Its control messages are XML texts, each ended by a NUL, some
// with a payload behind it; live pictures and sound come in messages of another form.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "device_link/device_types.h"
#include "device_link/transfer/transfer.h"

namespace device_link {

// What a message of the device says. Data lies in the received message: it is good during the call
// only.
class SoupEvents {
 public:
  virtual void OnAuth(int /*error*/) {}  // 0: the user is accepted
  virtual void OnChannelCount(int) {}
  virtual void OnStreamDes(const _tagStreamDes&) {}
  virtual void OnVoP2PAnswer(std::string_view /*status*/) {}  // "ok", "failed", "busy"
  virtual void OnVoP2PTalkRecv(const DeviceFrame&) {}
  // A refusal has the error -1, and comes without a description (null).
  virtual void OnStreamReqOpen(const char* /*description*/, int /*error*/) {}
  virtual void OnAlarmMsgPulled(long /*ticket*/, std::string_view /*status*/) {}
  virtual void OnAlarmMsgData(const P2PAlarmMsgData&) {}
  virtual void OnLiveData(const DeviceFrame&) {}
  virtual void OnFetchRecLists(std::string_view /*list*/, int /*total*/) {}
  virtual void OnReplayData(const DeviceFrame&) {}
  virtual void OnVconRecv(int /*vcon*/, std::span<const uint8_t>) {}

 protected:
  ~SoupEvents() = default;
};

namespace SOUP {

// --- Messages to the device, ready to be sent ---------------------------------------------------

std::string CheckUserMsg(const std::string& user, const std::string& password,
                         const std::string& yoraId = {});
std::string GetChannelCountMsg();
std::string GetStreamDes();
std::string OpenChannel(int channel, int stream, bool open);
// Empty for a command that has no message.
std::string PtzCtlEx(int channel, RemotePtz::REMOTE_PTZ_CMD command, bool start, int8_t param1,
                     int8_t param2);

// Byte channels to applications on the device; the id is the client's choice.
std::string VconCreate(int vcon, const std::string& app);
std::string VconSend(int vcon, std::span<const uint8_t> data);
std::string VconDestroy(int vcon);

std::string VoP2PCall(int talkChannel);
std::string VoP2PHangup();
std::string VoP2PTalkSend(const DeviceFrame& sound);

std::string PullAlarmMsg(const std::string& type, int channel, long ticket);

std::string FetchRecLists(const RecordRange& range);
// "play", "pause", "continue", "seek" or "stop".
std::string Replay(const std::string& command, const RecordRange& range);

std::string ExchangeBandwidth(const FlowData& flow);

// --- Messages of the device ---------------------------------------------------------------------

// The frame in a media message; nothing for a control message, and for a frame of which a part is
// missing.
std::optional<DeviceFrame> ReadMediaFrame(std::span<const uint8_t> message);

// Reads one control message and raises its events. What announces more payload than there is
// raises none.
void DataProc(std::span<const uint8_t> message, SoupEvents& events);

}  // namespace SOUP

}  // namespace device_link
