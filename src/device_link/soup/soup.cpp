#include "device_link/soup/soup.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <initializer_list>
#include <optional>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/log.h"
#include "base/text_format.h"
#include "base/xml.h"
#include "device_link/client_info.h"

namespace device_link::SOUP {
namespace {

using base::deviceLog;
using base::EscapeXml;
using base::Format;
using base::GetAttribute;
using base::kLogResult;

// --- Messages to the device ----------------------------------------------------------------------

// Returns a complete message. The version is "1.0" for older requests and "1.1" for newer requests.
std::string MakeMessage(const char* version, const std::string& request,
                        std::span<const uint8_t> payload = {}) {
  std::string message = Format("<SOUP version=\"%s\">", version) + request + "</SOUP>";
  message += '\0';
  message.append(payload.begin(), payload.end());
  return message;
}

// These functions return the current time, which requests contain as their ticket. Some requests
// use milliseconds, others use seconds.
unsigned long long NowInMilliseconds() {
  return base::WallClockMs();
}
unsigned long long NowInSeconds() {
  return base::WallClockMs() / 1000;
}

std::string MakePtzMessage(int channel, const char* act, int param1, int param2) {
  return MakeMessage(
      "1.0", Format(R"(<ptz chl="%d" act="%s" param1="%d" param2="%d" ticket="%llu"/>)", channel,
                    act, param1, param2, NowInMilliseconds()));
}

// Returns the channels in the form "0|3|5".
std::string JoinChannels(const std::vector<uint8_t>& channels) {
  std::string list;
  for (const uint8_t channel : channels) {
    if (!list.empty()) list += '|';
    list += std::to_string(channel);
  }
  return list;
}

}  // namespace

std::string MakeLoginMessage(const std::string& user, const std::string& password,
                             const std::string& yoraId) {
  const auto info = [](ClientInfo::Index index) {
    return EscapeXml(ClientInfo::GetClientInfo(index));
  };
  return MakeMessage(
      "1.0",
      Format(R"(<auth usr="%s" psw="%s" yoraid="%s" nat="%s" client="%s" imei="%s" isp="%s" )"
             R"(buddleid="%s"/>)",
             EscapeXml(user).c_str(), EscapeXml(password).c_str(), EscapeXml(yoraId).c_str(),
             info(ClientInfo::kNatType).c_str(), info(ClientInfo::kClientType).c_str(),
             info(ClientInfo::kImei).c_str(), info(ClientInfo::kIsp).c_str(),
             info(ClientInfo::kBundleId).c_str()));
}

std::string MakeChannelCountRequest() {
  return MakeMessage("1.0", R"(<devinfo camcnt=""/>)");
}

std::string MakeStreamListRequest() {
  return MakeMessage("1.0", Format(R"(<settings method="read" ticket="%llu"><vin0/></settings>)",
                                   NowInMilliseconds()));
}

std::string MakeOpenOrCloseStreamMessage(int channel, int stream, bool open) {
  return MakeMessage("1.0", Format(R"(<streamreq ch="vin%d" stream="stream%d" opt="%s"/>)", channel,
                                   stream, open ? "start" : "stop"));
}

std::string MakePtzCommandMessage(int channel, RemotePtz::REMOTE_PTZ_CMD command, bool start,
                                  int8_t speedOrPreset, int8_t presetOption) {
  const int aux = command == RemotePtz::kAux1 ? 1 : command == RemotePtz::kAux2 ? 2 : 0;
  if (!start) {
    if (command == RemotePtz::kAuto) return MakePtzMessage(channel, "auto", 0, 0);
    return MakePtzMessage(channel, aux ? "aux" : "stop", aux, 0);
  }
  constexpr const char* kActs[] = {
      "up",     "down",   "left",   "right", "auto", "focus_f",  "focus_n",  "zoom_i",
      "zoom_o", "iris_o", "iris_c", "aux1",  "aux2", "preset_s", "preset_c", "preset_g"};
  if (command >= RemotePtz::kNone) return {};
  if (command == RemotePtz::kAuto) return MakePtzMessage(channel, "auto", 1, 0);
  if (aux) return MakePtzMessage(channel, kActs[command], aux, 1);
  return MakePtzMessage(channel, kActs[command], speedOrPreset,
                        command >= RemotePtz::kPresetSet ? presetOption : 0);
}

std::string MakeVconCreateMessage(int vcon, const std::string& program) {
  return MakeMessage(
      "1.1", Format(R"(<vcon cmd="create" id="%d" app="%s" />)", vcon, EscapeXml(program).c_str()));
}

std::string MakeVconDataMessage(int vcon, std::span<const uint8_t> data) {
  return MakeMessage("1.1", Format(R"(<vcon cmd="data" id="%d" length="%zu"/>)", vcon, data.size()),
                     data);
}

std::string MakeVconDestroyMessage(int vcon) {
  return MakeMessage("1.1", Format(R"(<vcon cmd="destroy" id="%d" />)", vcon));
}

std::string MakeVoiceCallMessage(int talkChannel) {
  return MakeMessage("1.1", Format(R"(<VoP2P cmd="call" talkChn="%d" ticket="%llu"/>)", talkChannel,
                                   NowInMilliseconds()));
}

std::string MakeHangUpMessage() {
  return MakeMessage("1.1", Format(R"(<VoP2P cmd="hangup" ticket="%llu"/>)", NowInMilliseconds()));
}

std::string MakeVoiceDataMessage(const DeviceFrame& sound) {
  return MakeMessage(
      "1.1",
      Format(R"(<VoP2P cmd="data"  length="%zu" source="client" timestamp_ms="%llu" enc="%s" )"
             R"(samplerate="%u" samplewidth="%u" channels="%u" compress="%.1f" ticket="%llu" />)",
             sound.data.size(), static_cast<unsigned long long>(sound.timeMs),
             EscapeXml(sound.codec).c_str(), sound.sampleRate, sound.sampleWidth, sound.channels,
             sound.compressionRatio, NowInMilliseconds()),
      sound.data);
}

std::string MakeAlarmPictureRequest(const std::string& type, int channel, long ticket) {
  return MakeMessage("1.1", Format(R"(<AlarmMsg cmd="pull" chn="%d" ticket="%ld" type="%s" />)",
                                   channel, ticket, EscapeXml(type).c_str()));
}

std::string MakeRecordListRequest(const RecordRange& range) {
  return MakeMessage("1.1", Format(R"(<Replay ticket="%llu" cmd="fetch" chn="%s" starttime="%d" )"
                                   R"(endtime="%d" type="%d"/>)",
                                   NowInSeconds(), JoinChannels(range.channels).c_str(),
                                   range.start, range.end, range.type));
}

std::string MakeReplayMessage(const std::string& command, const RecordRange& range) {
  std::string details;
  if (command == "play") details = "chn=\"" + JoinChannels(range.channels) + "\"  ";
  if (command == "play" || command == "seek") {
    details +=
        Format(R"(starttime="%d" endtime="%d" type="%d")", range.start, range.end, range.type);
  }
  return MakeMessage("1.1", Format(R"(<Replay ticket="%llu" cmd="%s" %s/>)", NowInSeconds(),
                                   command.c_str(), details.c_str()));
}

std::string MakeDataRateMessage(const FlowData& flow) {
  return MakeMessage("1.0", Format(R"(<bandwidth send="%d" recv="%d" ticket="%llu" />)",
                                   static_cast<int>(flow.send * 100),
                                   static_cast<int>(flow.recv * 100), NowInSeconds()));
}

// --- Messages from the device --------------------------------------------------------------------

namespace {

// A control message from the device, and the object that receives its contents.
struct ReceivedMessage {
  std::string_view text;
  std::span<const uint8_t> payload;
  SoupEvents& events;
  // The text after the list of recordings that was read last. A message can contain several lists.
  mutable std::string_view unreadRecordLists = text;
};

bool HasAttributes(const TiXmlElement& element, std::initializer_list<const char*> attributes) {
  return std::ranges::all_of(attributes, [&](const char* name) { return element.Attribute(name); });
}

// Returns the beginning of a message for the log, because a message can be long and contain many
// errors.
std::string GetBeginning(const ReceivedMessage& message) {
  return std::string(message.text.substr(0, 1000));
}

// These functions return the value of a numeric attribute, or 0 if the attribute is missing.
long long GetNumber(const TiXmlElement& element, const char* name) {
  return std::strtoll(GetAttribute(&element, name).c_str(), nullptr, 10);
}
int GetInt(const TiXmlElement& element, const char* name) {
  return static_cast<int>(GetNumber(element, name));
}

// Returns the payload, whose length is in the given attribute. Returns nullopt if the message has
// fewer bytes.
std::optional<std::span<const uint8_t>> GetPayload(const ReceivedMessage& message,
                                                   const TiXmlElement& element,
                                                   const char* lengthAttribute) {
  const long long length = GetNumber(element, lengthAttribute);
  if (length >= 0 && static_cast<size_t>(length) <= message.payload.size()) {
    return message.payload.first(length);
  }
  deviceLog(kLogResult, "%s Data Size bad!! DataLen:%lld nSize:%zu", element.Value(), length,
            message.payload.size());
  return std::nullopt;
}

// Returns the codec's name, cut off after 7 characters, because applications store it in 8 bytes.
std::string GetCodec(const TiXmlElement& element) {
  return GetAttribute(&element, "enc").substr(0, 7);
}

void ReadSoundAttributes(const TiXmlElement& element, DeviceFrame& frame) {
  frame.sampleRate = GetInt(element, "samplerate");
  frame.sampleWidth = GetInt(element, "samplewidth");
  frame.channels = GetInt(element, "channels");
}

void AuthProc(const ReceivedMessage& message, const TiXmlElement& auth) {
  const int error = GetInt(auth, "error");
  deviceLog(base::kLogDetail, "Login Resp:error=\"%d\"", error);
  message.events.OnLoginResult(error);
}

void GetChannelCountProc(const ReceivedMessage& message, const TiXmlElement& info) {
  message.events.OnChannelCount(GetInt(info, "camcnt"));
}

// Reads settings such as <vin0><stream0 name="main.264" size="1920x1080"/>...</vin0>.
void GetSettings(const ReceivedMessage& message, const TiXmlElement& settings) {
  _tagStreamDes description;
  auto& streams = description.streams;
  base::CXmlTraversal inputs(&settings, "vin0");
  while (const TiXmlElement* input = inputs.FindNextElement()) {
    for (const TiXmlElement* stream = input->FirstChildElement();
         stream && streams.size() < _tagStreamDes::kMaxStreams;
         stream = stream->NextSiblingElement()) {
      if (!stream->ValueStr().starts_with("stream")) continue;
      const std::string name = GetAttribute(stream, "name");
      const std::string size = GetAttribute(stream, "size");
      // Without a "." or an "x", find returns npos. Then npos + 1 is 0, and the whole text is used.
      streams.push_back({.codec = name.substr(name.find('.') + 1, 8),
                         .width = static_cast<uint32_t>(std::atoi(size.c_str())),
                         .height = static_cast<uint32_t>(std::atoi(&size[size.find('x') + 1]))});
    }
    message.events.OnStreamDescription(description);
  }
}

void VconProc(const ReceivedMessage& message, const TiXmlElement& vcon) {
  if (!GetAttribute(&vcon, "cmd").starts_with("data") || !HasAttributes(vcon, {"length", "id"}))
    return;
  const auto data = GetPayload(message, vcon, "length");
  if (data && !data->empty()) message.events.OnVconRecv(GetInt(vcon, "id"), *data);
}

void VoP2PProc(const ReceivedMessage& message, const TiXmlElement& call) {
  const std::string command = GetAttribute(&call, "cmd");
  if (command == "answer" && HasAttributes(call, {"status"})) {
    message.events.OnVoiceCallAnswer(GetAttribute(&call, "status"));
  } else if (command == "data" &&
             HasAttributes(call, {"length", "timestamp_ms", "enc", "samplerate", "samplewidth",
                                  "channels", "compress"})) {
    const auto data = GetPayload(message, call, "length");
    if (!data) return;
    DeviceFrame sound{.data = *data,
                      .timeMs = static_cast<uint64_t>(GetNumber(call, "timestamp_ms")),
                      .codec = GetCodec(call)};
    ReadSoundAttributes(call, sound);
    message.events.OnVoiceCallSound(sound);
  }
}

void StreamReqProc(const ReceivedMessage& message, const TiXmlElement& answer) {
  const int error = GetInt(answer, "error");
  deviceLog(base::kLogDetail, "OnStreamReq :%d", error);
  if (error == -1) message.events.OnStreamReqOpen(nullptr, error);
  if (const char* description = answer.Attribute("cam_des")) {
    deviceLog(base::kLogDetail, "OnOpenChannel: %s", description);
    message.events.OnStreamReqOpen(description, error);
  }
}

int AlarmMsgTypeStr2Type(const std::string& type) {
  const auto* found = std::ranges::find(kAlarmTypes, type);
  if (found != std::end(kAlarmTypes)) return static_cast<int>(found - kAlarmTypes);
  deviceLog(kLogResult, "Not Support AlarmMsgType:%s", type.c_str());
  return -1;
}

void AlarmMsgProc(const ReceivedMessage& message, const TiXmlElement& alarm) {
  const std::string command = GetAttribute(&alarm, "cmd");
  if (command == "pull" && HasAttributes(alarm, {"status", "ticket"})) {
    message.events.OnAlarmRequestAnswer(GetNumber(alarm, "ticket"), GetAttribute(&alarm, "status"));
  }
  const TiXmlElement* image = alarm.FirstChildElement();
  if (command != "data" || !image ||
      !HasAttributes(alarm, {"chn", "ticket", "type", "length", "cur_length"}) ||
      (image->ValueStr() != "img" && image->ValueStr() != "video") ||
      !HasAttributes(*image, {"src", "enc", "width", "height", "framerate"})) {
    return;
  }
  const auto data = GetPayload(message, alarm, "cur_length");
  if (!data || GetNumber(alarm, "length") < 0) return;
  P2PAlarmMsgData picture{};
  picture.type = AlarmMsgTypeStr2Type(GetAttribute(&alarm, "type"));
  picture.chn = GetInt(alarm, "chn");
  picture.ticket = GetNumber(alarm, "ticket");
  GetAttribute(image, "src").copy(picture.src, sizeof picture.src - 1);
  GetAttribute(image, "enc").copy(picture.enc, sizeof picture.enc - 1);
  picture.framerate = GetInt(*image, "framerate");
  picture.width = GetInt(*image, "width");
  picture.height = GetInt(*image, "height");
  picture.length = GetInt(alarm, "length");
  picture.cur_length = GetInt(alarm, "cur_length");
  picture.data = const_cast<uint8_t*>(data->data());
  message.events.OnAlarmMsgData(picture);
}

// Reads the frame of an element such as
// <Live frametype="1" framesize="N" timestamp_ms="T" ...><video enc="H264" .../></Live>
std::optional<DeviceFrame> ReadMediaData(const ReceivedMessage& message,
                                         const TiXmlElement& element) {
  const TiXmlElement* media = element.FirstChildElement();
  if (!media || !HasAttributes(element, {"frametype", "framesize", "timestamp_ms"}))
    return std::nullopt;
  const bool isVideo = media->ValueStr() == "video" &&
                       HasAttributes(*media, {"enc", "width", "height", "framerate"});
  const bool isAudio =
      media->ValueStr() == "audio" &&
      HasAttributes(*media, {"enc", "samplerate", "samplewidth", "channels", "compress_ratio"});
  if (!isVideo && !isAudio) {
    deviceLog(base::kLogTrace, "%s Data Error:\n%s", element.Value(),
              GetBeginning(message).c_str());
    return std::nullopt;
  }
  const auto data = GetPayload(message, element, "framesize");
  if (!data) return std::nullopt;

  DeviceFrame frame{.data = *data,
                    .type = static_cast<unsigned int>(GetInt(element, "frametype")),
                    .timeMs = static_cast<uint64_t>(GetNumber(element, "timestamp_ms")),
                    .codec = GetCodec(*media)};
  if (isVideo) {
    frame.width = GetInt(*media, "width");
    frame.height = GetInt(*media, "height");
    frame.frameRate = GetInt(*media, "framerate");
  } else {
    ReadSoundAttributes(*media, frame);
    const std::string ratio = GetAttribute(media, "compress_ratio");
    std::from_chars(ratio.data(), ratio.data() + ratio.size(), frame.compressionRatio);
  }
  return frame;
}

void LiveProc(const ReceivedMessage& message, const TiXmlElement& live) {
  if (!HasAttributes(live, {"ticket"})) return;
  if (const auto frame = ReadMediaData(message, live)) message.events.OnLiveData(*frame);
}

void ReplayProc(const ReceivedMessage& message, const TiXmlElement& replay) {
  if (GetAttribute(&replay, "cmd") != "onfetch") {
    if (const auto frame = ReadMediaData(message, replay)) message.events.OnReplayData(*frame);
    return;
  }
  const int total = GetInt(replay, "total");
  if (!HasAttributes(replay, {"total"}) || total < 0) {
    deviceLog(kLogResult, "OnFetch Result error:\n%s", GetBeginning(message).c_str());
    return;
  }
  // Applications read the list themselves, so they receive the device's text without changes.
  std::string_view& unreadLists = message.unreadRecordLists;
  unreadLists.remove_prefix(std::min(unreadLists.find("<s>"), unreadLists.size()));
  const std::string_view list = unreadLists.substr(0, unreadLists.find("</Replay>"));
  unreadLists.remove_prefix(list.size());
  message.events.OnFetchRecLists(list, total);
}

constexpr struct {
  std::string_view element;
  void (*read)(const ReceivedMessage&, const TiXmlElement&);
} kReaders[] = {
    {"auth", AuthProc},         {"devinfo", GetChannelCountProc},
    {"settings", GetSettings},  {"vcon", VconProc},
    {"VoP2P", VoP2PProc},       {"streamreq", StreamReqProc},
    {"AlarmMsg", AlarmMsgProc}, {"Live", LiveProc},
    {"Replay", ReplayProc},
};

}  // namespace

// A media message. Numbers are little-endian:
//
//   0  u32  magic
//   4  u32  unused
//   8  u32  type of the frame
//  12  u32  length of the frame's data
//  16  i32  time: microseconds
//  20  u32  time: seconds
//  24  u32  number of extension words
//  28  u32  width, or sample rate
//  32  u32  height, or bits per sample
//  36       name of the codec, 4 bytes
//  40       extension words of 4 bytes, which this client ignores, then the frame's data
std::optional<DeviceFrame> ReadMediaFrame(std::span<const uint8_t> message) {
  constexpr uint32_t kMagic = 0x534F55FF;
  constexpr size_t kHeaderSize = 40;
  const auto number = [&](size_t at) { return base::ReadLittleEndian32(&message[at]); };
  if (message.size() < kHeaderSize || number(0) != kMagic) return std::nullopt;
  const uint64_t dataStart = kHeaderSize + uint64_t{4} * number(24);
  const size_t length = number(12);
  if (dataStart + length != message.size()) {
    deviceLog(base::kLogTrace, "BadFrame FrameSize != RcvDataSize!! %llu != %zu",
              static_cast<unsigned long long>(dataStart + length), message.size());
    if (dataStart + length > message.size()) return std::nullopt;
  }

  const int microseconds = static_cast<int32_t>(number(16));
  DeviceFrame frame{.data = message.subspan(dataStart, length),
                    .type = number(8),
                    .timeMs = uint64_t{number(20)} * 1000 + microseconds / 1000};
  if (frame.type > kVideo) return frame;
  const std::string_view name(reinterpret_cast<const char*>(&message[36]), 4);
  frame.codec = name.substr(0, name.find('\0'));
  if (frame.type == kSound) {
    // The header has only 4 bytes for the name, so the last letter of "G711A" is missing.
    if (frame.codec.size() == name.size()) frame.codec += 'A';
    frame.sampleRate = number(28);
    frame.sampleWidth = number(32);
    frame.channels = 1;
  } else {
    frame.width = number(28);
    frame.height = number(32);
  }
  return frame;
}

void DataProc(std::span<const uint8_t> message, SoupEvents& events) {
  constexpr std::string_view kEnd = "</SOUP>";
  std::string_view text(reinterpret_cast<const char*>(message.data()), message.size());
  const size_t end = text.find(kEnd);
  const auto document =
      end == text.npos ? nullptr : base::ParseXml(text.substr(0, end + kEnd.size()));
  if (!document) {
    deviceLog(kLogResult, "invalid soup packet!");
    return;
  }
  text = text.substr(0, end + kEnd.size());
  // The payload begins after the NUL that ends the text.
  const size_t payloadStart = std::min(text.size() + 1, message.size());
  const ReceivedMessage received{text, message.subspan(payloadStart), events};
  base::CXmlTraversal elements(document->RootElement());
  while (const TiXmlElement* element = elements.FindNextElement()) {
    for (const auto& reader : kReaders) {
      if (reader.element == element->ValueStr()) reader.read(received, *element);
    }
  }
}

}  // namespace device_link::SOUP
