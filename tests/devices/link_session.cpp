#include "test_devices/link_session.h"

#include <algorithm>
#include <bit>
#include <span>
#include <utility>

#include "base/digest.h"
#include "test_devices/wire.h"

// The messages, with the offset of each field. Numbers are little-endian:
//
//   Request or reply:  0 "KNLV", 4 always 1, 8 id, 12 command, 16 status, 20 payload size,
//                      24 payload
//   Frame:             0 "MARF", 4 always 1, 8 kind, 12 size, 16 time (8 bytes), 24 type,
//                      28 channel, 32 format, 64 data
//   Numbered frame:    0 "NARF", 4 number, 40 a complete frame message
namespace test_devices {
namespace {

using base::Clock;

constexpr size_t kRequestHeaderSize = 24;
constexpr std::string_view kNonce = "nonce";
constexpr int32_t kRefused = 2;
constexpr int32_t kNoSuchChannel = -5;

std::string ReadText(std::string_view field) {
  return std::string(field.substr(0, field.find('\0')));
}

std::string PadText(std::string_view text, size_t size) {
  std::string field(text);
  field.resize(size);
  return field;
}

std::string Decrypt(std::string_view text) {
  constexpr std::string_view kKey = "#Qz7pL%rT2@mW9x?";
  base::AesKey key;
  std::ranges::copy(kKey, key.begin());
  std::string plain;
  for (size_t at = 0; at + 16 <= text.size(); at += 16) {
    base::AesBlock block;
    std::ranges::copy(text.substr(at, 16), block.begin());
    block = base::AesDecrypt(key, block);
    plain.append(block.begin(), block.end());
  }
  return plain;
}

// Returns the 32 bytes that describe the format of a live frame. The number before each field is
// its offset:
//
//   Sound:  0 codec, 8 sample rate, 12 bits per sample, 16 number of channels
//   Video:  0 codec, 12 width, 16 height
std::string MakeLiveFormat(const MediaFrame& frame, const Clip& clip) {
  if (frame.type == kSound) {
    return PadText(GetSoundCodecName(clip), 8) + LittleEndian(clip.tone.sampleRate) +
           LittleEndian(16) + LittleEndian(1) + std::string(12, '\0');
  }
  return PadText(GetVideoCodecName(clip), 12) + LittleEndian(clip.video.width) +
         LittleEndian(clip.video.height) + std::string(12, '\0');
}

// Returns the format of a recorded frame: the format of a live frame after eight unused bytes.
std::string MakeRecordedFormat(const MediaFrame& frame, const Clip& clip) {
  return std::string(8, '\x55') + MakeLiveFormat(frame, clip).substr(0, 24);
}

}  // namespace

std::string LinkSession::MakeFrame(uint32_t kind, const MediaFrame& frame, uint32_t channel,
                                   std::string_view format) {
  return "MARF" + LittleEndian(1) + LittleEndian(kind) +
         LittleEndian(static_cast<uint32_t>(frame.data.size())) + LittleEndian(frame.ms) +
         LittleEndian(frame.type) + LittleEndian(channel) + std::string(format) +
         std::string(frame.data);
}

std::string LinkSession::MakeNumberedFrame(uint32_t number, std::string_view frame) {
  return "NARF" + LittleEndian(number) + std::string(32, '\x55') + std::string(frame);
}

std::string LinkSession::MakeReply(uint32_t command, uint32_t id, int32_t status,
                                   std::string_view payload) {
  return "KNLV" + LittleEndian(1) + LittleEndian(id) + LittleEndian(command) +
         LittleEndian(status) + LittleEndian(static_cast<uint32_t>(payload.size())) +
         std::string(payload);
}

Clock::time_point LinkSession::SendDueData(Clock::time_point now) {
  Clock::time_point next = Clock::time_point::max();
  for (auto& [channel, player] : live_) {
    next = std::min(next, SendDueFrames(player, now, [&](const MediaFrame& frame) {
                      SendFrame(0, frame, channel, player.clip());
                    }));
  }
  if (!replay_) return next;
  const ClipPointer clip = state_.FindClip(static_cast<int>(replayChannel_), 0);
  return std::min(next, SendDueRecording(replay_, now, [&](const MediaFrame& frame) {
                    SendFrame(1, frame, replayChannel_, *clip);
                  }));
}

void LinkSession::SendFrame(uint32_t kind, const MediaFrame& frame, uint32_t channel,
                            const Clip& clip) {
  std::string message =
      MakeFrame(kind, frame, channel,
                kind == 0 ? MakeLiveFormat(frame, clip) : MakeRecordedFormat(frame, clip));
  if (numbersFrames_) {
    const uint32_t number = frame.type == kSound ? 0 : ++lastNumber_[channel];
    message = MakeNumberedFrame(number, message);
  }
  const size_t maxSize = state_.faults.chunks.size > 0 ? state_.faults.chunks.size : message.size();
  for (size_t at = 0; at < message.size(); at += maxSize) link_.Send(message.substr(at, maxSize));
}

size_t LinkSession::ConsumeMessage(std::string_view received) {
  if (state_.faults.sendsNothing) return received.size();
  if (received.starts_with("MARF")) {
    OnVoice(received);
    return received.size();
  }
  Request request{};
  bool isRequest = received.size() >= kRequestHeaderSize && received.starts_with("KNLV") &&
                   ReadLittle32(received, 4) == 1 && ReadLittle32(received, 16) == 0;
  if (isRequest) {
    const size_t size = ReadLittle32(received, 20);
    const std::string_view rest = received.substr(kRequestHeaderSize);
    request = {.command = ReadLittle32(received, 12),
               .id = ReadLittle32(received, 8),
               .payload = rest.substr(0, size),
               .data = rest.substr(std::min(size, rest.size()))};
    isRequest = request.payload.size() == size && OnRequest(request);
  }
  if (!isRequest) state_.requests.Add("malformed request " + std::to_string(request.command));
  return received.size();
}

bool LinkSession::OnRequest(const Request& request) {
  const std::string_view payload = request.payload;
  switch (request.command) {
    case 10: {  // login: user at offset 0, password at 32
      if (payload.size() != 64) return false;
      const std::string login = Decrypt(payload);
      OnLogin(request, ReadText(login.substr(0, 32)), ReadText(login.substr(32)));
      return true;
    }
    case 20: {  // PTZ: channel at offset 0, action at 4 (0 stops), parameters at 8 and 12
      if (payload.size() != 16) return false;
      const auto channel = static_cast<int>(ReadLittle32(payload, 0));
      state_.ptzCommands.erase(channel);
      const auto action = static_cast<int>(ReadLittle32(payload, 4));
      if (action != 0) state_.ptzCommands[channel] = action;
      state_.requests.Add("ptz channel=" + std::to_string(ReadLittle32(payload, 0)) +
                          " action=" + std::to_string(ReadLittle32(payload, 4)) + " " +
                          std::to_string(ReadLittle32(payload, 8)) + " " +
                          std::to_string(ReadLittle32(payload, 12)));
      SendAnswer(request, 0);
      return true;
    }
    case 50:  // data: channel at offset 0, size of the data at 36
      if (payload.size() != 40 || ReadLittle32(payload, 36) != request.data.size()) return false;
      state_.requests.Add("data " + std::string(request.data));
      // Real devices return this data even with a status that isn't 0.
      link_.Send(MakeReply(51, request.id, 3, payload), request.data);
      return true;
    case 60:  // call: 1 to call or 2 to hang up at offset 0, channel at 4
      if (payload.size() != 8) return false;
      state_.requests.Add(ReadLittle32(payload, 0) == 2
                              ? "hang up"
                              : "call channel=" + std::to_string(ReadLittle32(payload, 4)));
      SendAnswer(request, 0);
      return true;
    case 80: {  // setup, short form: size at offset 0, data at 4, filled up with NULs
      if (payload.size() != 2052 || ReadLittle32(payload, 0) > 2047) return false;
      OnSetupRequest(request, payload.substr(4, ReadLittle32(payload, 0)));
      return true;
    }
    case 150:  // setup, long form: size of the data at offset 32
      if (payload.size() != 36 || ReadLittle32(payload, 32) != request.data.size()) return false;
      OnSetupRequest(request, request.data);
      return true;
    case 90:  // search: the result is the request itself, and is returned only once
      if (payload.size() != 56) return false;
      foundRecord_ = payload;
      SendAnswer(request, 0);
      return true;
    case 100: {
      if (payload != LittleEndian(0)) return false;
      constexpr int32_t kNoMore = 1;
      const std::string record = std::exchange(foundRecord_, "");
      if (record.empty()) return SendAnswer(request, kNoMore), true;
      SendAnswer(request, 0,
                 LittleEndian(0) + record.substr(52) + record.substr(48, 4) + record.substr(0, 48));
      return true;
    }
    case 110:
      SendAnswer(request, 0);
      return payload == LittleEndian(0);
    case 120:
      if (payload != LittleEndian(0)) return false;
      SendAnswer(request, 0, PadText(kNonce, 64));
      return true;
    case 130: {  // login: user at offset 0, signature at 64, which is nonce + password here
      if (payload.size() != 128) return false;
      const std::string signature = ReadText(payload.substr(64));
      const bool isSigned = signature.starts_with(kNonce);
      OnLogin(request, ReadText(payload.substr(0, 64)),
              isSigned ? signature.substr(kNonce.size()) : "");
      return true;
    }
    case 140:  // login: user at offset 0, password at 1024
      if (payload.size() != 2048) return false;
      OnLogin(request, ReadText(payload.substr(0, 1024)), ReadText(payload.substr(1024)));
      return true;
    case 30:  // stream: channel at offset 0, stream at 4, then 1 to close or 2 to open it
      if (payload.size() != 12) return false;
      OnStreamRequest(request);
      return true;
    case 40:
      return payload.size() == 52 && OnRecordingRequest(request);
    case 160:  // bandwidth: bytes per second at offset 0
      if (payload.size() != 36) return false;
      state_.requests.Add("bandwidth " + std::to_string(ReadLittle32(payload, 0)));
      SendAnswer(request, 0);
      return true;
    default:
      return false;
  }
}

void LinkSession::OnLogin(const Request& request, const std::string& user,
                          const std::string& password) {
  state_.requests.Add("login user=" + user);
  if (state_.faults.ignoresLogin) return;
  loggedIn_ = state_.IsLoginValid(user, password);
  SendAnswer(request, loggedIn_ ? 0 : kRefused);
}

// If the answer to a request in the short form is too long, the client has to repeat the request in
// the long form.
void LinkSession::OnSetupRequest(const Request& request, std::string_view data) {
  constexpr int32_t kUseLongRequest = -70;
  state_.requests.Add("setup " + std::to_string(request.command) + " " + std::string(data));
  const std::string answer(state_.options.echoesData ? data : state_.options.dataAnswer);
  const auto size = static_cast<uint32_t>(answer.size());
  if (request.command == 150) {
    link_.Send(MakeReply(151, request.id, 0, std::string(32, '\0') + LittleEndian(size)), answer);
  } else if (size > 2047) {
    SendAnswer(request, kUseLongRequest);
  } else {
    SendAnswer(request, 0, LittleEndian(size) + PadText(answer, 2048));
  }
}

// A voice message contains these fields:
//
//   8  always 2
//  12  size
//  16  time
//  24  always 0
//  28  always 0
//  32  codec
//  40  sample rate
//  44  sample width
//  48  channels
//  52  compression ratio (float)
//  64  sound
void LinkSession::OnVoice(std::string_view frame) {
  const bool isVoice = frame.size() >= 64 && ReadLittle32(frame, 4) == 1 &&
                       ReadLittle32(frame, 8) == 2 && ReadLittle32(frame, 12) == frame.size() - 64;
  if (!isVoice) {
    state_.requests.Add("malformed voice");
    return;
  }
  std::string text = "voice codec=" + ReadText(frame.substr(32, 8));
  for (const size_t offset : {16, 24, 28, 40, 44, 48}) {
    text += " " + std::to_string(ReadLittle32(frame, offset));
  }
  const auto ratio = std::bit_cast<float>(ReadLittle32(frame, 52));
  state_.requests.Add(text + " " + std::to_string(ratio) + " " + std::string(frame.substr(64)));
}

void LinkSession::OnStreamRequest(const Request& request) {
  const uint32_t channel = ReadLittle32(request.payload, 0);
  const uint32_t stream = ReadLittle32(request.payload, 4);
  const bool opens = ReadLittle32(request.payload, 8) == 2;
  state_.requests.Add((opens ? "open channel=" : "close channel=") + std::to_string(channel) +
                      " stream=" + std::to_string(stream));
  live_.erase(channel);
  const ClipPointer clip = loggedIn_ ? state_.FindClip(channel, stream) : nullptr;
  const std::string text = clip ? "ok" : "no such channel";
  SendAnswer(request, clip ? 0 : kNoSuchChannel, std::string(request.payload) + text + '\0');
  if (opens && clip) live_.emplace(channel, state_.PlayLive(channel, clip));
}

// A request for recordings contains these fields:
//
//   0  operation
//   8  bit mask of 128 channels
//  24  type
//  32  start
//  36  end
//  40  always 1, only for a search
//  44  number of the first wanted recording, only for a search
//  48  maximum number of recordings, only for a search
bool LinkSession::OnRecordingRequest(const Request& request) {
  const std::string_view payload = request.payload;
  std::vector<int> channels;
  std::string channelList;
  for (int channel = 0; channel < 128; ++channel) {
    if ((payload[8 + channel / 8] >> channel % 8 & 1) == 0) continue;
    channelList += (channels.empty() ? "" : ",") + std::to_string(channel);
    channels.push_back(channel);
  }
  const uint32_t type = ReadLittle32(payload, 24);
  const uint32_t start = ReadLittle32(payload, 32);
  const uint32_t end = ReadLittle32(payload, 36);
  switch (ReadLittle32(payload, 0)) {
    case 1:
      state_.requests.Add("search channels=" + channelList +
                          " from=" + std::to_string(ReadLittle32(payload, 44)) +
                          " count=" + std::to_string(ReadLittle32(payload, 48)));
      if (ReadLittle32(payload, 40) != 1) return false;
      OnSearchRequest(request, channels);
      return true;
    case 2:
      state_.requests.Add("stop replay");
      replay_.reset();
      return true;
    case 3:
      state_.requests.Add("replay channels=" + channelList + " type=" + std::to_string(type) +
                          " start=" + std::to_string(start) + " end=" + std::to_string(end));
      if (channels.empty()) return false;
      replayChannel_ = channels[0];
      state_.PlayRecordings(replay_, channels, type, start, end);
      return true;
    case 4:
      state_.requests.Add("pause replay");
      if (replay_) replay_->Pause();
      return true;
    case 5:
      state_.requests.Add("continue replay");
      if (replay_) replay_->Continue();
      return true;
    default:
      return false;
  }
}

// The answer contains the number of the first recording at offset 40, the number of recordings in
// this answer at 44, and the total at 48. Then the recordings follow, each with its channel at 0,
// type at 4, start at 8, end at 12 and four unused bytes.
void LinkSession::OnSearchRequest(const Request& request, const std::vector<int>& channels) {
  const std::string_view payload = request.payload;
  const std::vector<Recording> found = state_.FindRecordings(
      channels, ReadLittle32(payload, 24), ReadLittle32(payload, 32), ReadLittle32(payload, 36));
  const auto total = static_cast<uint32_t>(found.size());
  const uint32_t first = std::min(ReadLittle32(payload, 44), total);
  const uint32_t count = std::min(ReadLittle32(payload, 48), total - first);
  std::string records;
  for (const Recording& recording : std::span(found).subspan(first, count)) {
    records += LittleEndian(recording.channel) + LittleEndian(recording.type) +
               LittleEndian(static_cast<uint32_t>(recording.start)) +
               LittleEndian(static_cast<uint32_t>(recording.end)) + LittleEndian(0x55555555);
  }
  link_.Send(MakeReply(41, request.id, 0,
                       std::string(40, '\0') + LittleEndian(first) + LittleEndian(count) +
                           LittleEndian(total)),
             records);
}

void LinkSession::SendAnswer(const Request& request, int32_t status, std::string_view payload) {
  link_.Send(MakeReply(request.command + 1, request.id, status, payload));
}

}  // namespace test_devices
