#include "test_devices/relay_session.h"

#include <algorithm>
#include <cstdlib>

#include "base/websocket_server.h"
#include "test_devices/wire.h"

// A client's WebSocket frame contains these fields:
//
//   0  0x82 for data, or 0x89 for a ping
//   1  0x80 + size of the payload, if this size is at most 125
//      0xFE for a larger payload, followed by its size in 2 bytes (big-endian)
//      0xFF for an even larger payload, followed by its size in 8 bytes (big-endian)
//      four zeros: the key that masks the payload, which therefore stays unchanged
//      payload
//
// The relay's frames have no key, and the highest bit (0x80) of their second byte is 0.
namespace test_devices {
namespace {

using base::Clock;
using namespace std::string_literals;

// Returns the channels in a text such as "0|3|5".
std::vector<int> ParseChannelList(const std::string& text) {
  std::vector<int> channels;
  for (size_t at = 0; at < text.size(); at = std::min(text.find('|', at), text.size() - 1) + 1)
    channels.push_back(std::atoi(&text[at]));
  return channels;
}

}  // namespace

Clock::time_point RelaySession::SendDueData(Clock::time_point now) {
  if (handshake_ == Handshake::kRequested && !state_.faults.delaysRelayAnswer) {
    link_.Send(handshakeAnswer_);
    handshake_ = Handshake::kAnswered;
  }
  const Clock::time_point next = SoupSession::SendDueData(now);
  if (!replay_) return next;
  return std::min(next, SendDueRecording(replay_, now, [&](const MediaFrame& frame) {
                    SendMediaMessage("Replay cmd=\"data\"", replay_->clip(), frame);
                  }));
}

size_t RelaySession::ConsumeMessage(std::string_view received) {
  if (handshake_ == Handshake::kAwaited) return OnHttpRequest(received);
  if (received.size() < 2) return 0;
  const int sizeCode = received[1] & 0x7F;
  const size_t sizeBytes = sizeCode == 126 ? 2 : sizeCode == 127 ? 8 : 0;
  const size_t headSize = 2 + sizeBytes + 4;
  if (received.size() < headSize) return 0;
  uint64_t size = sizeBytes == 0 ? sizeCode : 0;
  for (size_t i = 0; i < sizeBytes; ++i) size = size << 8 | static_cast<uint8_t>(received[2 + i]);
  if (received.size() - headSize < size) return 0;

  const bool isMasked =
      (received[1] & 0x80) != 0 && received.substr(headSize - 4, 4) == "\0\0\0\0"s;
  const std::string_view payload = received.substr(headSize, size);
  if (isMasked && received[0] == '\x82') {
    // If the camera simulates a fault and sends nothing, ignore its messages here. The relay must
    // still answer pings.
    if (!state_.faults.sendsNothing) OnSoupMessage(payload);
  } else if (isMasked && received[0] == '\x89' && size == 0) {
    state_.requests.Add("ping");
    link_.Send("\x8A\0"s);
  } else {
    state_.requests.Add("malformed frame");
    link_.Close();
  }
  return headSize + size;
}

size_t RelaySession::OnHttpRequest(std::string_view received) {
  constexpr std::string_view kEnd = "\r\n\r\n";
  const size_t end = received.find(kEnd);
  if (end == std::string_view::npos) return 0;
  state_.requests.Add(std::string(received.substr(0, end)));
  const auto request = base::wsParseHandshake(received.substr(0, end + kEnd.size()));
  handshakeAnswer_ = !request                             ? "HTTP/1.1 400 Bad Request\r\n\r\n"
                     : state_.options.relayAnswer.empty() ? base::wsGetHandshakeAnswer(*request)
                                                          : state_.options.relayAnswer;
  handshake_ = Handshake::kRequested;
  if (received.find("yoraid=" + state_.options.relayedId) == received.npos) link_.Close();
  return end + kEnd.size();
}

void RelaySession::SendMessage(std::string_view head, std::string_view payload) {
  const size_t size = head.size() + payload.size();
  std::string frame = "\x82";
  if (size <= 125) {
    frame += static_cast<char>(size);
  } else if (size <= 0xFFFF) {
    frame += '\x7E' + BigEndian32(static_cast<uint32_t>(size)).substr(2);
  } else {
    frame += '\x7F' + BigEndian32(0) + BigEndian32(static_cast<uint32_t>(size));
  }
  link_.Send(frame + std::string(head), payload);
}

void RelaySession::SendLiveFrame(const MediaFrame& frame) {
  if (!state_.options.liveAsMessages) return SoupSession::SendLiveFrame(frame);
  if (live_) SendMediaMessage("Live ticket=\"0\"", live_->clip(), frame);
}

// Sends a message such as
// <SOUP version="1.1"><Live ticket="0" frametype="1" framesize="N" timestamp_ms="T">
// <video enc="H264" width="320" height="240" framerate="25"/></Live></SOUP>
// followed by a NUL and the N bytes of the frame.
void RelaySession::SendMediaMessage(const char* element, const Clip& clip,
                                    const MediaFrame& frame) {
  const auto attribute = [](const char* name, auto value) {
    return " "s + name + "=\"" + std::to_string(value) + "\"";
  };
  const std::string media =
      frame.type == kSound
          ? "<audio enc=\"" + GetSoundCodecName(clip) + "\"" +
                attribute("samplerate", clip.tone.sampleRate) + attribute("samplewidth", 16) +
                attribute("channels", 1) + attribute("compress_ratio", 2.0) + "/>"
          : "<video enc=\"" + GetVideoCodecName(clip) + "\"" +
                attribute("width", clip.video.width) + attribute("height", clip.video.height) +
                attribute("framerate", clip.video.framesPerSecond) + "/>";
  const std::string name = std::string(element).substr(0, std::string_view(element).find(' '));
  SendMessage("<SOUP version=\"1.1\"><"s + element + attribute("frametype", frame.type) +
                  attribute("framesize", frame.data.size() + state_.faults.lengthError) +
                  attribute("timestamp_ms", frame.ms) + ">" + media + "</" + name + "></SOUP>\0"s,
              frame.data);
}

void RelaySession::OnReplayRequest(const TiXmlElement& request) {
  const auto readNumber = [&](const char* name) {
    return std::atoll(GetAttribute(request, name).c_str());
  };
  const std::string command = GetAttribute(request, "cmd");
  const auto type = static_cast<uint32_t>(readNumber("type"));
  if (command == "fetch") {
    const std::vector<Recording> found =
        state_.FindRecordings(ParseChannelList(GetAttribute(request, "chn")), type,
                              readNumber("starttime"), readNumber("endtime"));
    std::string list;
    for (size_t i = 0; i < found.size(); ++i) list += MakeRecordingElement(i, found[i]);
    SendMessage("<SOUP version=\"1.1\"><Replay cmd=\"onfetch\" total=\"" +
                    std::to_string(found.size()) + "\">" + list + "</Replay></SOUP>\0"s,
                {});
  } else if (command == "play" || command == "seek") {
    if (command == "play") channels_ = ParseChannelList(GetAttribute(request, "chn"));
    state_.PlayRecordings(replay_, channels_, type, readNumber("starttime"), readNumber("endtime"));
  } else if (command == "stop") {
    replay_.reset();
  } else if (replay_ && command == "pause") {
    replay_->Pause();
  } else if (replay_ && command == "continue") {
    replay_->Continue();
  }
}

}  // namespace test_devices
