#include "test_devices/bubble_session.h"

#include <tinyxml.h>

#include <algorithm>
#include <cstdio>
#include <ctime>

#include "test_devices/wire.h"

// A packet of the bubble protocol:
//
//   0       magic: AA for live packets, AB for replay packets
//   1  u32  length of the rest, big-endian
//   5       type
//   6  u32  clock in milliseconds, big-endian
//  10       payload
namespace test_devices {
namespace {

using base::Clock;

constexpr char kLive = '\xAA';
constexpr char kReplay = '\xAB';
constexpr size_t kHeaderSize = 10;
constexpr size_t kMaxLength = 0x7FFFF;

void PutBytes(std::string& head, size_t offset, std::string_view bytes) {
  head.replace(offset, bytes.size(), bytes);
}

// Returns the text before the first NUL.
std::string ReadText(std::string_view field) {
  return std::string(field.substr(0, field.find('\0')));
}

// Returns the channels in a bit mask: bit c % 32 of word c / 32 stands for channel c.
std::vector<int> GetChannelsInMask(const std::vector<uint32_t>& mask) {
  std::vector<int> channels;
  for (int channel = 0; channel < static_cast<int>(32 * mask.size()); ++channel) {
    if (mask[channel / 32] >> channel % 32 & 1) channels.push_back(channel);
  }
  return channels;
}

}  // namespace

Clock::time_point BubbleSession::SendDueData(Clock::time_point now) {
  if (state_.faults.sendsNothing || state_.faults.hasNoSignal) return Clock::time_point::max();
  if (live_)
    return SendDueFrames(*live_, now, [&](const MediaFrame& frame) { SendLiveFrame(frame); });
  if (!replay_) return Clock::time_point::max();
  return SendDueRecording(replay_, now, [&](const MediaFrame& frame) { SendReplayFrame(frame); });
}

size_t BubbleSession::ConsumeMessage(std::string_view received) {
  if (state_.faults.sendsNothing) return received.size();
  if (received[0] == kLive || received[0] == kReplay) return OnPacket(received);
  if (received.size() < 4) return 0;
  if (received.starts_with("GET ") || received.starts_with("POST")) return OnHttpRequest(received);

  state_.requests.Add((speaksBubble_ ? "garbage " : "data ") + std::string(received));
  const std::string_view answer =
      state_.options.echoesData ? received : std::string_view(state_.options.dataAnswer);
  if (!speaksBubble_ && !answer.empty()) link_.Send(answer);
  if (!speaksBubble_ && state_.faults.closesDataChannel) link_.Close();
  return received.size();
}

size_t BubbleSession::OnHttpRequest(std::string_view received) {
  constexpr std::string_view kEnd = "\r\n\r\n";
  const size_t headEnd = received.find(kEnd);
  if (headEnd == std::string_view::npos) return 0;
  const std::string head(received.substr(0, headEnd));
  size_t size = headEnd + kEnd.size();
  if (const size_t field = head.find("Content-Length:"); field != std::string::npos)
    size += std::strtoul(&head[field + 15], nullptr, 10);
  if (received.size() < size) return 0;

  speaksBubble_ = true;
  state_.requests.Add(std::string(received.substr(0, size)));
  int channel = 0;
  int stream = 0;
  if (std::sscanf(head.c_str(), "GET /bubble/live?ch=%d&stream=%d", &channel, &stream) == 2) {
    SendStreamList(channel);
  } else if (head.starts_with("POST /cgi-bin/gw.cgi ")) {
    SendFoundRecordings(received.substr(headEnd + kEnd.size(), size - headEnd - kEnd.size()));
    link_.Close();
  } else {
    link_.Send("HTTP/1.1 404 Not Found\r\nContent-Length: 0\r\n\r\n");
  }
  return size;
}

void BubbleSession::SendStreamList(int channel) {
  if (!state_.options.streamReply.empty()) {
    link_.Send(state_.options.streamReply);
    return;
  }
  if (!state_.FindClip(channel, 0)) {
    link_.Send("HTTP/1.1 404 Not Found\r\n\r\n");
    link_.Close();
    return;
  }
  std::string text = "HTTP/1.1 200 OK\r\nContent-Type: text/xml\r\n\r\n<bubble version=\"" +
                     state_.options.bubbleVersion + "\">" +
                     MakeStreamList(channel, state_.GetStreams(channel)) + "</bubble>";
  // Some clients parse the list only after they have received this many bytes.
  constexpr size_t kMinReplySize = 1024;
  text.resize(std::max(text.size(), kMinReplySize), ' ');
  link_.Send(text);
}

void BubbleSession::SendFoundRecordings(std::string_view request) {
  TiXmlDocument document;
  document.Parse(std::string(request).c_str(), nullptr, TIXML_ENCODING_LEGACY);
  const TiXmlElement* search = TiXmlHandle(&document).FirstChild("kemu").FirstChild().ToElement();
  link_.Send("HTTP/1.1 200 OK\r\n\r\n");
  if (!search || !state_.IsLoginValid(GetAttribute(*search, "usr"), GetAttribute(*search, "pwd"))) {
    link_.Send("<kemu error=\"refused\"></kemu>");
    return;
  }

  const auto readNumber = [&](const char* name) {
    return static_cast<uint32_t>(std::strtoul(GetAttribute(*search, name).c_str(), nullptr, 10));
  };
  const std::vector<uint32_t> channelMask = {readNumber("channels"), readNumber("channelsext1"),
                                             readNumber("channelsext2"),
                                             readNumber("channelsext3")};
  const auto readTime = [&](const char* clock) {
    tm time{};
    strptime(GetAttribute(*search, "date").c_str(), "%Y-%m-%d", &time);
    strptime(GetAttribute(*search, clock).c_str(), "%H:%M:%S", &time);
    return static_cast<int64_t>(timegm(&time));
  };
  const std::vector<Recording> found = state_.FindRecordings(
      GetChannelsInMask(channelMask), readNumber("types"), readTime("begin"), readTime("end"));

  const auto total = static_cast<uint32_t>(found.size());
  const uint32_t first = std::min(readNumber("session_index"), total);
  const uint32_t count = std::min(readNumber("session_count"), total - first);
  std::string reply = "<kemu><recsearch session_index=\"" + std::to_string(first) +
                      "\" session_count=\"" + std::to_string(count) + "\" session_total=\"" +
                      std::to_string(total) + "\">";
  for (uint32_t i = first; i < first + count; ++i) reply += MakeRecordingElement(i, found[i]);
  link_.Send(reply, "</recsearch></kemu>");
}

size_t BubbleSession::OnPacket(std::string_view received) {
  if (received.size() < kHeaderSize) return 0;
  const size_t length = ReadBig32(received, 1);
  const size_t size = 5 + length;
  if (length < kHeaderSize - 5 || length > kMaxLength) {
    state_.requests.Add("malformed length " + std::to_string(length));
    link_.Close();
    return received.size();
  }
  if (received.size() < size) return 0;

  speaksBubble_ = true;
  const int type = received[5];
  const std::string_view payload = received.substr(kHeaderSize, size - kHeaderSize);
  const bool isValid =
      received[0] == kLive ? OnLivePacket(type, payload) : OnReplayPacket(type, payload);
  if (!isValid) {
    state_.requests.Add("malformed packet of type " + std::to_string(type));
    link_.Close();
  }
  return size;
}

bool BubbleSession::OnLivePacket(int type, std::string_view payload) {
  switch (type) {
    case 0: {  // command message: length at offset 0 (big-endian), message at 4
      if (payload.size() < 8 || ReadBig32(payload, 0) != payload.size() - 4) return false;
      return OnCommand(payload.substr(4));
    }
    case 2:
      if (payload != "\2") return false;
      state_.requests.Add("heartbeat");
      SendAnswer(2, "\2");
      return true;
    case 4:  // open or close a channel: channel at offset 0, open flag at 1
      if (payload.size() != 2) return false;
      OpenStream(payload[0], 0, payload[1] != 0);
      return true;
    case 10:  // open or close a stream: channel at offset 0, stream at 4, open flag at 8
      if (payload.size() != 16 || ReadLittle32(payload, 12) != 0) return false;
      OpenStream(static_cast<int>(ReadLittle32(payload, 0)),
                 static_cast<int>(ReadLittle32(payload, 4)), ReadLittle32(payload, 8) != 0);
      return true;
    default:
      return false;
  }
}

bool BubbleSession::OnCommand(std::string_view message) {
  if (message.substr(1, 3) != std::string_view("\0\0\0", 3)) return false;
  switch (message[0]) {
    case 0: {  // login: user at offset 4 and password at 24, each with a NUL at the end
      if (message.size() != 44 || message[23] != 0 || message[43] != 0) return false;
      const std::string user = ReadText(message.substr(4, 20));
      state_.requests.Add("login user=" + user);
      if (state_.faults.ignoresLogin) return true;
      loggedIn_ = state_.IsLoginValid(user, ReadText(message.substr(24)));
      SendCommandAnswer(3, loggedIn_);
      return true;
    }
    case 1:
      if (message.size() != 4) return false;
      state_.requests.Add("count channels");
      SendCommandAnswer(4, static_cast<uint32_t>(state_.options.channels.size()));
      return true;
    case 2: {  // PTZ: channel at offset 4, command at 5, start flag at 6, parameter at 7
      if (message.size() != 8) return false;
      char text[80];
      std::snprintf(text, sizeof text, "ptz channel=%d command=%d start=%d speed=%d", message[4],
                    message[5], message[6], message[7]);
      state_.requests.Add(text);
      state_.ptzCommands.erase(message[4]);
      if (message[6] != 0) state_.ptzCommands[message[4]] = message[5];
      return true;
    }
    default:
      return false;
  }
}

void BubbleSession::OpenStream(int channel, int stream, bool opens) {
  state_.requests.Add((opens ? "open channel=" : "close channel=") + std::to_string(channel) +
                      " stream=" + std::to_string(stream));
  live_.reset();
  if (!opens) return;
  const ClipPointer clip = state_.FindClip(channel, stream);
  if (loggedIn_ && clip) {
    live_.emplace(state_.PlayLive(channel, clip));
  } else {
    constexpr int kRefused = 8;
    SendAnswer(kRefused, "\1");
  }
}

bool BubbleSession::OnReplayPacket(int type, std::string_view payload) {
  // Each version of the protocol has its own replay request. It contains a channel mask (one word
  // in version 1.0, otherwise four), then the type, start and end of the recordings. The newer
  // request ends with a zero.
  const bool isOldVersion = state_.options.bubbleVersion == "1.0";
  const int requestType = isOldVersion ? 5 : 8;
  const size_t maskWords = isOldVersion ? 1 : 4;
  if (type == requestType) {
    if (payload.size() != (isOldVersion ? 16 : 32)) return false;
    std::vector<uint32_t> mask;
    for (size_t i = 0; i < maskWords; ++i) mask.push_back(ReadLittle32(payload, 4 * i));
    const std::string_view rest = payload.substr(4 * maskWords);
    StartReplay(mask, ReadLittle32(rest, 0), ReadLittle32(rest, 4), ReadLittle32(rest, 8));
    return true;
  }
  if (type == 7) {
    if (payload != "\2") return false;
    state_.requests.Add("heartbeat");
    return true;
  }
  if (!payload.empty()) return false;
  switch (type) {
    case 2:
      state_.requests.Add("pause replay");
      if (replay_) replay_->Pause();
      return true;
    case 3:
      state_.requests.Add("continue replay");
      if (replay_) replay_->Continue();
      return true;
    case 4:
      state_.requests.Add("stop replay");
      replay_.reset();
      return true;
    default:
      return false;
  }
}

void BubbleSession::StartReplay(const std::vector<uint32_t>& channelMask, uint32_t type,
                                int64_t start, int64_t end) {
  const std::vector<int> channels = GetChannelsInMask(channelMask);
  std::string channelList;
  for (const int channel : channels)
    channelList += (channelList.empty() ? "" : ",") + std::to_string(channel);
  state_.requests.Add("replay channels=" + channelList + " type=" + std::to_string(type) +
                      " start=" + std::to_string(start) + " end=" + std::to_string(end));
  state_.PlayRecordings(replay_, channels, type, start, end);
}

// A live packet contains the frame's size at offset 0 (big-endian), its type at 4 and the frame at
// 6. A sound frame begins with a header of its own, whose first two numbers are factors: their
// product is the size of the samples.
void BubbleSession::SendLiveFrame(const MediaFrame& frame) {
  if (!live_) return;
  const auto size = static_cast<uint32_t>(frame.data.size());
  const uint32_t error = state_.faults.lengthError;
  std::string head(1, static_cast<char>(frame.type));
  head += '\0';
  if (frame.type == kSound) {
    const Clip& clip = live_->clip();
    std::string soundHead(36, '\0');
    const uint32_t parts = size % 2 == 0 ? 2 : 1;
    PutBytes(soundHead, 0, LittleEndian(parts));
    PutBytes(soundHead, 4, LittleEndian(size / parts + error));
    PutBytes(soundHead, 20, GetSoundCodecName(clip));
    PutBytes(soundHead, 28, LittleEndian(clip.tone.sampleRate));
    PutBytes(soundHead, 32, LittleEndian(16));
    head = BigEndian32(size + 36) + head + soundHead;
  } else {
    head = BigEndian32(size + error) + head;
  }
  SendPacket(kLive, 1, frame.ms, head, frame.data);
}

// The content of a replay packet. Numbers are little-endian, except for the size:
//
//   0  u32  size of everything from offset 6 on, big-endian
//   4       type of the frame
//  14  u32  width
//  18  u32  height
//  26  u32  sample rate
//  30       sound codec
//  38  u32  bits per sample
//  70  u64  time in microseconds
//  78  u32  time in seconds
//  82       video codec, valid only with "BRS " at 126
// 134       video data
// 138       sound data
void BubbleSession::SendReplayFrame(const MediaFrame& frame) {
  const Clip& clip = replay_->clip();
  const bool isSound = frame.type == kSound;
  std::string head(isSound ? 138 : 134, '\0');
  PutBytes(head, 0,
           BigEndian32(static_cast<uint32_t>(head.size() - 6 + frame.data.size()) +
                       state_.faults.lengthError));
  head[4] = static_cast<char>(frame.type);
  if (isSound) {
    PutBytes(head, 26, LittleEndian(clip.tone.sampleRate));
    PutBytes(head, 30, GetSoundCodecName(clip));
    PutBytes(head, 38, LittleEndian(16));
  } else {
    PutBytes(head, 14, LittleEndian(clip.video.width));
    PutBytes(head, 18, LittleEndian(clip.video.height));
    PutBytes(head, 82, GetVideoCodecName(clip));
    PutBytes(head, 126, "BRS ");
  }
  PutBytes(head, 70, LittleEndian(frame.ms * 1000));
  PutBytes(head, 78, LittleEndian(static_cast<uint32_t>(frame.ms / 1000)));
  SendPacket(kReplay, 1, frame.ms, head, frame.data);
}

void BubbleSession::SendPacket(char magic, int type, int64_t ms, std::string_view payload,
                               std::string_view data) {
  std::string packet(1, magic);
  packet += BigEndian32(static_cast<uint32_t>(kHeaderSize - 5 + payload.size() + data.size()));
  packet += static_cast<char>(type);
  packet += BigEndian32(static_cast<uint32_t>(ms));
  packet += payload;
  link_.Send(packet, data);
}

void BubbleSession::SendAnswer(int type, std::string_view payload) {
  SendPacket(kLive, type, static_cast<int64_t>(base::WallClockMs()), payload);
}

// An answer contains its kind at offset 0 and a value at offset 4. Both are little-endian.
void BubbleSession::SendCommandAnswer(int kind, uint32_t value) {
  SendAnswer(0, BigEndian32(8) + LittleEndian(kind) + LittleEndian(value));
}

}  // namespace test_devices
