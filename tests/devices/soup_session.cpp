#include "test_devices/soup_session.h"

#include <algorithm>
#include <cstdio>

#include "test_devices/bubble_session.h"
#include "test_devices/wire.h"

// Over TCP, each message follows a header with "LTCP" at offset 0 and the message's size at 4
// (big-endian). A control message consists of an XML text, a NUL, and the payload that the text
// announces. A media message contains these fields, whose numbers are little-endian:
//
//   0  FF 55 4F 53
//   4  zero
//   8  type of the frame
//  12  size of the frame
//  16  time: microseconds
//  20  time: seconds
//  24  number of extension words
//  28  width or sample rate
//  32  height or sample width
//  36  codec
//  40  extension words, which this camera doesn't send, then the frame
namespace test_devices {
namespace {

using base::Clock;
using namespace std::string_literals;

constexpr std::string_view kMagic = "LTCP";
constexpr size_t kHeaderSize = 8;
constexpr size_t kMaxLength = 0x100000;

// Returns the number after a name, for example 0 for the name "vin" and the text "vin0". Returns -1
// if the text has another name.
int ReadNumberAfter(const std::string& name, const char* text) {
  const std::string format = name + "%d";
  int number = -1;
  std::sscanf(text, format.c_str(), &number);
  return number;
}

std::string EscapeXml(const std::string& text) {
  std::string escaped;
  TiXmlBase::EncodeString(text, &escaped);
  return escaped;
}

std::string MakeControlMessage(std::string_view xml, std::string_view payload = {}) {
  return std::string(xml) + '\0' + std::string(payload);
}

}  // namespace

std::string MakeSoupMessage(std::string_view xml, std::string_view payload) {
  const std::string message = MakeControlMessage(xml, payload);
  return std::string(kMagic) + BigEndian32(static_cast<uint32_t>(message.size())) + message;
}

// A data channel that is transmitted inside the session's control messages.
class SoupSession::VirtualLink : public Link {
 public:
  VirtualLink(SoupSession& owner, int id) : owner_(owner), id_(id), session_(owner.state_, *this) {}

  void Send(std::string_view head, std::string_view payload) override {
    const std::string data = std::string(head) + std::string(payload);
    owner_.SendMessage(MakeControlMessage("<SOUP version=\"1.1\"><vcon cmd=\"data\" id=\"" +
                                              std::to_string(id_) + "\" length=\"" +
                                              std::to_string(data.size()) + "\"/></SOUP>",
                                          data));
  }
  size_t GetUnsentSize() const override { return owner_.link_.GetUnsentSize(); }
  void Close() override { closed_ = true; }

  bool closed() const { return closed_; }
  Session& session() { return session_; }

 private:
  SoupSession& owner_;
  const int id_;
  bool closed_ = false;
  BubbleSession session_;
};

SoupSession::SoupSession(CameraState& state, Link& link) : Session(link), state_(state) {}

SoupSession::~SoupSession() = default;

Clock::time_point SoupSession::SendDueData(Clock::time_point now) {
  if (state_.faults.sendsNothing || state_.faults.hasNoSignal) return Clock::time_point::max();
  Clock::time_point next = Clock::time_point::max();
  if (live_)
    next = SendDueFrames(*live_, now, [&](const MediaFrame& frame) { SendLiveFrame(frame); });
  std::erase_if(virtualLinks_, [](const auto& entry) { return entry.second->closed(); });
  for (const auto& [id, link] : virtualLinks_)
    next = std::min(next, link->session().SendDueData(now));
  return next;
}

size_t SoupSession::ConsumeMessage(std::string_view received) {
  if (state_.faults.sendsNothing) return received.size();
  if (!kMagic.starts_with(received.substr(0, kMagic.size()))) {
    link_.Close();
    return received.size();
  }
  if (received.size() < kHeaderSize) return 0;
  const size_t length = ReadBig32(received, 4);
  if (length > kMaxLength) {
    state_.requests.Add("malformed length " + std::to_string(length));
    link_.Close();
    return received.size();
  }
  if (received.size() < kHeaderSize + length) return 0;

  OnSoupMessage(received.substr(kHeaderSize, length));
  return kHeaderSize + length;
}

void SoupSession::SendMessage(std::string_view head, std::string_view payload) {
  const auto size = static_cast<uint32_t>(head.size() + payload.size());
  link_.Send(std::string(kMagic) + BigEndian32(size) + std::string(head), payload);
}

void SoupSession::OnSoupMessage(std::string_view message) {
  const size_t end = message.find('\0');
  if (end == std::string_view::npos) {
    state_.requests.Add("malformed message without a NUL");
    link_.Close();
  } else {
    OnControlMessage(message.substr(0, end), message.substr(end + 1));
  }
}

void SoupSession::OnControlMessage(std::string_view text, std::string_view payload) {
  const std::string xml(text);
  state_.requests.Add(xml);
  TiXmlDocument document;
  document.Parse(xml.c_str(), nullptr, TIXML_ENCODING_LEGACY);
  const TiXmlElement* message = TiXmlHandle(&document).FirstChild("SOUP").FirstChild().ToElement();
  if (!message) return;

  const std::string& name = message->ValueStr();
  if (name == "auth") return OnLogin(*message);
  if (!loggedIn_) return;

  if (name == "streamreq") {
    OnStreamRequest(*message);
  } else if (name == "vcon") {
    OnVirtualConnection(*message, payload);
  } else if (name == "Replay") {
    OnReplayRequest(*message);
  } else if (name == "devinfo") {
    SendAnswer("<devinfo camcnt=\"" + std::to_string(state_.options.channels.size()) + "\"/>");
  } else if (name == "settings") {
    SendAnswer("<settings method=\"read\">" + MakeStreamList(0, state_.GetStreams(0)) +
               "</settings>");
  } else if (name == "ptz") {
    OnPtzRequest(*message);
  } else if (name == "VoP2P" && GetAttribute(*message, "cmd") == "call") {
    SendAnswer("<VoP2P cmd=\"answer\" status=\"ok\"/>");
  } else if (name == "AlarmMsg" && GetAttribute(*message, "cmd") == "pull") {
    SendAnswer("<AlarmMsg cmd=\"pull\" ticket=\"" + EscapeXml(GetAttribute(*message, "ticket")) +
               "\" status=\"success\"/>");
  }
}

void SoupSession::OnLogin(const TiXmlElement& login) {
  if (state_.faults.ignoresLogin) return;
  const std::string user = GetAttribute(login, "usr");
  loggedIn_ = state_.IsLoginValid(user, GetAttribute(login, "psw"));
  SendAnswer("<auth usr=\"" + EscapeXml(user) + "\" error=\"" + (loggedIn_ ? "0" : "1") + "\"/>");
}

// Starts the requested movement. Any action that isn't in the list ends the current movement, for
// example "stop" and "aux", and so does "auto" with the parameter 0.
void SoupSession::OnPtzRequest(const TiXmlElement& message) {
  constexpr std::string_view kActs[] = {
      "up",     "down",   "left",   "right", "auto", "focus_f",  "focus_n",  "zoom_i",
      "zoom_o", "iris_o", "iris_c", "aux1",  "aux2", "preset_s", "preset_c", "preset_g"};
  int channel = 0;
  message.QueryIntAttribute("chl", &channel);
  state_.ptzCommands.erase(channel);
  const auto act = std::ranges::find(kActs, GetAttribute(message, "act"));
  if (act == std::end(kActs) || (*act == "auto" && GetAttribute(message, "param1") == "0")) return;
  state_.ptzCommands[channel] = static_cast<int>(act - kActs);
}

void SoupSession::OnStreamRequest(const TiXmlElement& request) {
  live_.reset();
  if (GetAttribute(request, "opt") != "start") return;
  const int channel = ReadNumberAfter("vin", GetAttribute(request, "ch").c_str());
  const ClipPointer clip =
      state_.FindClip(channel, ReadNumberAfter("stream", GetAttribute(request, "stream").c_str()));
  if (!clip) return SendAnswer("<streamreq error=\"-1\"/>");
  SendAnswer("<streamreq error=\"0\" cam_des=\"sim\"/>");
  live_.emplace(state_.PlayLive(channel, clip));
}

void SoupSession::OnVirtualConnection(const TiXmlElement& message, std::string_view payload) {
  int id = 0;
  message.QueryIntAttribute("id", &id);
  const std::string command = GetAttribute(message, "cmd");
  if (command == "create") {
    virtualLinks_[id] = std::make_unique<VirtualLink>(*this, id);
  } else if (command == "destroy") {
    virtualLinks_.erase(id);
  } else if (const auto found = virtualLinks_.find(id); found != virtualLinks_.end()) {
    if (GetAttribute(message, "length") != std::to_string(payload.size()))
      state_.requests.Add("malformed length of data on a virtual connection");
    found->second->session().Receive(payload);
  }
}

void SoupSession::SendLiveFrame(const MediaFrame& frame) {
  if (!live_) return;
  const Clip& clip = live_->clip();
  const bool isSound = frame.type == kSound;
  const int announcedSize = static_cast<int>(frame.data.size()) + state_.faults.lengthError;
  std::string codec = isSound ? GetSoundCodecName(clip) : GetVideoCodecName(clip);
  codec.resize(4);
  const std::string head = "\xFF\x55\x4F\x53"s + LittleEndian(0) + LittleEndian(frame.type) +
                           LittleEndian(announcedSize) +
                           LittleEndian(static_cast<int32_t>(frame.ms % 1000 * 1000)) +
                           LittleEndian(static_cast<int32_t>(frame.ms / 1000)) + LittleEndian(0) +
                           LittleEndian(isSound ? clip.tone.sampleRate : clip.video.width) +
                           LittleEndian(isSound ? 16 : clip.video.height) + codec;
  SendMessage(head, frame.data);
}

void SoupSession::SendAnswer(const std::string& xml) {
  SendMessage(MakeControlMessage("<SOUP version=\"1.0\">" + xml + "</SOUP>"));
}

}  // namespace test_devices
