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
//  40  frame
namespace test_devices {
namespace {

using base::Clock;
using namespace std::string_literals;

constexpr std::string_view kMagic = "LTCP";
constexpr size_t kHeadSize = 8;
constexpr size_t kMostLength = 0x100000;

// Returns the number after a name, for example 0 for the name "vin" and the text "vin0". Returns -1
// if the text has another name.
int NumberBehind(const std::string& name, const char* text) {
  const std::string format = name + "%d";
  int number = -1;
  std::sscanf(text, format.c_str(), &number);
  return number;
}

std::string Escaped(const std::string& text) {
  std::string escaped;
  TiXmlBase::EncodeString(text, &escaped);
  return escaped;
}

std::string ControlMessage(std::string_view xml, std::string_view payload = {}) {
  return std::string(xml) + '\0' + std::string(payload);
}

}  // namespace

std::string SoupMessage(std::string_view xml, std::string_view payload) {
  const std::string message = ControlMessage(xml, payload);
  return std::string(kMagic) + Big32(static_cast<uint32_t>(message.size())) + message;
}

// A data channel that is transmitted inside the session's control messages.
class SoupSession::VirtualLink : public Link {
 public:
  VirtualLink(SoupSession& owner, int id) : owner_(owner), id_(id), session_(owner.state_, *this) {}

  void Send(std::string_view head, std::string_view payload) override {
    const std::string data = std::string(head) + std::string(payload);
    owner_.SendMessage(ControlMessage("<SOUP version=\"1.1\"><vcon cmd=\"data\" id=\"" +
                                          std::to_string(id_) + "\" length=\"" +
                                          std::to_string(data.size()) + "\"/></SOUP>",
                                      data));
  }
  size_t Waiting() const override { return owner_.link_.Waiting(); }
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

Clock::time_point SoupSession::OnTime(Clock::time_point now) {
  if (state_.faults.silent || state_.faults.noSignal) return Clock::time_point::max();
  Clock::time_point next = Clock::time_point::max();
  if (live_) next = Play(*live_, now, [&](const MediaFrame& frame) { SendLiveFrame(frame); });
  std::erase_if(virtualLinks_, [](const auto& entry) { return entry.second->closed(); });
  for (const auto& [id, link] : virtualLinks_) next = std::min(next, link->session().OnTime(now));
  return next;
}

size_t SoupSession::OnMessage(std::string_view received) {
  if (state_.faults.silent) return received.size();
  if (!kMagic.starts_with(received.substr(0, kMagic.size()))) {
    link_.Close();
    return received.size();
  }
  if (received.size() < kHeadSize) return 0;
  const size_t length = ReadBig32(received, 4);
  if (length > kMostLength) {
    state_.requests.Add("malformed length " + std::to_string(length));
    link_.Close();
    return received.size();
  }
  if (received.size() < kHeadSize + length) return 0;

  OnSoup(received.substr(kHeadSize, length));
  return kHeadSize + length;
}

void SoupSession::SendMessage(std::string_view head, std::string_view payload) {
  const auto size = static_cast<uint32_t>(head.size() + payload.size());
  link_.Send(std::string(kMagic) + Big32(size) + std::string(head), payload);
}

void SoupSession::OnSoup(std::string_view message) {
  const size_t end = message.find('\0');
  if (end == std::string_view::npos) {
    state_.requests.Add("malformed message without a NUL");
    link_.Close();
  } else {
    OnControl(message.substr(0, end), message.substr(end + 1));
  }
}

void SoupSession::OnControl(std::string_view text, std::string_view payload) {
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
    Answer("<devinfo camcnt=\"" + std::to_string(state_.options.channels.size()) + "\"/>");
  } else if (name == "settings") {
    Answer("<settings method=\"read\">" + StreamList(0, state_.StreamsOf(0)) + "</settings>");
  } else if (name == "ptz") {
    OnPtz(*message);
  } else if (name == "VoP2P" && Attribute(*message, "cmd") == "call") {
    Answer("<VoP2P cmd=\"answer\" status=\"ok\"/>");
  } else if (name == "AlarmMsg" && Attribute(*message, "cmd") == "pull") {
    Answer("<AlarmMsg cmd=\"pull\" ticket=\"" + Escaped(Attribute(*message, "ticket")) +
           "\" status=\"success\"/>");
  }
}

void SoupSession::OnLogin(const TiXmlElement& login) {
  if (state_.faults.silentLogin) return;
  const std::string user = Attribute(login, "usr");
  loggedIn_ = state_.Accepts(user, Attribute(login, "psw"));
  Answer("<auth usr=\"" + Escaped(user) + "\" error=\"" + (loggedIn_ ? "0" : "1") + "\"/>");
}

// Starts the requested movement. Any action that isn't in the list ends the current movement, for
// example "stop" and "aux", and so does "auto" with the parameter 0.
void SoupSession::OnPtz(const TiXmlElement& message) {
  constexpr std::string_view kActs[] = {
      "up",     "down",   "left",   "right", "auto", "focus_f",  "focus_n",  "zoom_i",
      "zoom_o", "iris_o", "iris_c", "aux1",  "aux2", "preset_s", "preset_c", "preset_g"};
  int channel = 0;
  message.QueryIntAttribute("chl", &channel);
  state_.ptzCommands.erase(channel);
  const auto act = std::ranges::find(kActs, Attribute(message, "act"));
  if (act == std::end(kActs) || (*act == "auto" && Attribute(message, "param1") == "0")) return;
  state_.ptzCommands[channel] = static_cast<int>(act - kActs);
}

void SoupSession::OnStreamRequest(const TiXmlElement& request) {
  live_.reset();
  if (Attribute(request, "opt") != "start") return;
  const int channel = NumberBehind("vin", Attribute(request, "ch").c_str());
  const ClipPointer clip =
      state_.FindClip(channel, NumberBehind("stream", Attribute(request, "stream").c_str()));
  if (!clip) return Answer("<streamreq error=\"-1\"/>");
  Answer("<streamreq error=\"0\" cam_des=\"sim\"/>");
  live_.emplace(state_.PlayLive(channel, clip));
}

void SoupSession::OnVirtualConnection(const TiXmlElement& message, std::string_view payload) {
  int id = 0;
  message.QueryIntAttribute("id", &id);
  const std::string command = Attribute(message, "cmd");
  if (command == "create") {
    virtualLinks_[id] = std::make_unique<VirtualLink>(*this, id);
  } else if (command == "destroy") {
    virtualLinks_.erase(id);
  } else if (const auto found = virtualLinks_.find(id); found != virtualLinks_.end()) {
    if (Attribute(message, "length") != std::to_string(payload.size()))
      state_.requests.Add("malformed length of data on a virtual connection");
    found->second->session().Receive(payload);
  }
}

void SoupSession::SendLiveFrame(const MediaFrame& frame) {
  if (!live_) return;
  const Clip& clip = live_->clip();
  const bool sound = frame.type == kSound;
  const int announced = static_cast<int>(frame.data.size()) + state_.faults.lengthError;
  std::string codec = sound ? SoundCodecName(clip) : VideoCodecName(clip);
  codec.resize(4);
  const std::string head = "\xFF\x55\x4F\x53"s + Little(0) + Little(frame.type) +
                           Little(announced) +
                           Little(static_cast<int32_t>(frame.ms % 1000 * 1000)) +
                           Little(static_cast<int32_t>(frame.ms / 1000)) + Little(0) +
                           Little(sound ? clip.tone.sampleRate : clip.video.width) +
                           Little(sound ? 16 : clip.video.height) + codec;
  SendMessage(head, frame.data);
}

void SoupSession::Answer(const std::string& xml) {
  SendMessage(ControlMessage("<SOUP version=\"1.0\">" + xml + "</SOUP>"));
}

}  // namespace test_devices
