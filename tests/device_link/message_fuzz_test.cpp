// Passes damaged messages to all functions that read messages of devices, relays and cloud servers,
// so that the sanitizers can find errors. The environment variables FUZZ_SECONDS and FUZZ_SEED set
// the duration and choose the messages.
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <random>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/log.h"
#include "device_link/bubble/bubble_packet.h"
#include "device_link/soup/soup.h"
#include "device_link/transfer/rudp_packet.h"
#include "device_link/transfer/websocket_client.h"
#include "discovery/cloud_message.h"

namespace device_link {
namespace {

volatile unsigned sum;

// Reads every byte, so that a sanitizer detects data that ends too late.
void Touch(std::span<const uint8_t> data) {
  for (const uint8_t byte : data) sum = sum + byte;
}
void Touch(const char* text) {
  if (text) sum = sum + std::strlen(text);
}

struct Reader final : SoupEvents {
  void OnStreamDes(const _tagStreamDes& streams) override {
    for (const auto& stream : streams.streams) Touch(stream.codec.c_str());
  }
  void OnVoP2PTalkRecv(const DeviceFrame& frame) override { Touch(frame.data); }
  void OnStreamReqOpen(const char* description, int) override { Touch(description); }
  void OnAlarmMsgData(const P2PAlarmMsgData& message) override {
    Touch({static_cast<const uint8_t*>(message.data), static_cast<size_t>(message.cur_length)});
    Touch(message.src);
    Touch(message.enc);
  }
  void OnLiveData(const DeviceFrame& frame) override { Touch(frame.data); }
  void OnFetchRecLists(std::string_view list, int) override { Touch(base::AsBytes(list)); }
  void OnReplayData(const DeviceFrame& frame) override { Touch(frame.data); }
  void OnVconRecv(int, std::span<const uint8_t> data) override { Touch(data); }
};

constexpr const char* kMessages[] = {
    R"(<SOUP version="1.0"><auth usr="a" error="0"/><devinfo camcnt="4"/></SOUP>)",
    R"(<SOUP version="1.0"><settings><vin0><stream0 name="main.264" size="1920x1080"/></vin0></settings></SOUP>)",
    R"(<SOUP version="1.1"><vcon cmd="data" id="7" length="5"/></SOUP>)",
    R"(<SOUP version="1.1"><VoP2P cmd="data" length="5" timestamp_ms="1" enc="G711A" samplerate="8000" samplewidth="16" channels="1" compress="1.0"/></SOUP>)",
    R"(<SOUP version="1.1"><AlarmMsg cmd="data" chn="0" ticket="1" type="img" length="5" cur_length="5"><img src="s" enc="jpg" width="1" height="1" framerate="0"/></AlarmMsg></SOUP>)",
    R"(<SOUP version="1.1"><Live frametype="1" framesize="5" timestamp_ms="1" ticket="0"><video enc="H264" width="3" height="2" framerate="25"/></Live></SOUP>)",
    R"(<SOUP version="1.1"><Replay cmd="onfetch" total="1"><s>1|2|3|4|5|6</s></Replay></SOUP>)",
    R"(<SOUP version="1.0"><streamreq cam_des="x" error="-1"/></SOUP>)",
};

class Fuzz {
 public:
  explicit Fuzz(unsigned seed) : random_(seed) {}

  void Round() {
    std::string text = Pick(kMessages);
    if (Below(2)) text += std::string("\0hello", 6);
    for (int cuts = Below(4); cuts > 0 && !text.empty(); --cuts) Damage(text);
    const std::vector<uint8_t> message = Exactly(text);
    Reader reader;
    if (const auto frame = SOUP::ReadMediaFrame(message)) Touch(frame->data);
    SOUP::DataProc(message, reader);
    const discovery::CloudAnswer answer("<yora ver=\"1.0\">" + text);
    Touch(answer.Text("tick").c_str());
    MediaFrame();
    ReliableUdp();
    Replay();
  }

  void WebSocket() {
    int ends[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    std::string frames;
    for (int i = 0; i < 5; ++i) {
      const std::string data(Below(120), 'd');
      frames += Below(2) ? wsMakeFrame2(kWsBinary, base::AsBytes(data))
                         : std::string("\x82") + static_cast<char>(data.size()) + data;
    }
    for (int i = 0; i < 2; ++i) frames[Below(frames.size())] = static_cast<char>(random_());
    EXPECT_EQ(write(ends[1], frames.data(), frames.size()), static_cast<ssize_t>(frames.size()));
    close(ends[1]);
    std::vector<uint8_t> buffer;
    const auto receiveAll = [&](std::span<uint8_t> room) {
      return base::ReceiveAll(ends[0], room);
    };
    while (const auto message = WebSocketRecv(receiveAll, buffer)) Touch(*message);
    close(ends[0]);
  }

 private:
  unsigned Below(size_t limit) { return limit ? random_() % limit : 0; }
  template <size_t Size>
  const char* Pick(const char* const (&all)[Size]) {
    return all[Below(Size)];
  }
  // Returns a buffer without spare capacity, so that a sanitizer detects reads beyond the message.
  static std::vector<uint8_t> Exactly(const std::string& text) {
    return {text.begin(), text.end()};
  }

  void Damage(std::string& text) {
    constexpr const char* kNumbers[] = {"-1", "4294967295", "99999999999999999999", "2147483648",
                                        "0"};
    constexpr const char* kMarks[] = {"\"", "<", ">", "&", "&#x", "</SOUP>", "<!--", "<![CDATA["};
    const size_t at = Below(text.size());
    switch (Below(6)) {
      case 0:
        text[at] = static_cast<char>(random_());
        break;
      case 1:
        text.erase(at, Below(20));
        break;
      case 2:
        text.insert(at, text.substr(Below(text.size()), Below(40)));
        break;
      case 3:
        text.resize(at);
        break;
      case 4:
        if (const size_t digit = text.find_first_of("0123456789", at); digit != text.npos) {
          text.replace(digit, 1, Pick(kNumbers));
        }
        break;
      case 5:
        text.insert(at, Pick(kMarks));
        break;
    }
  }

  void MediaFrame() {
    std::string frame;
    base::AppendLittle32(frame, 0x534F55FF);
    for (int i = 1; i < 10; ++i) base::AppendLittle32(frame, Below(4) ? Below(8) : random_());
    frame += std::string(Below(40), 'x');
    const auto bytes = Exactly(frame);
    if (const auto read = SOUP::ReadMediaFrame(bytes)) Touch(read->data);
  }

  void ReliableUdp() {
    std::string packet =
        rudp::MakePacket(1, 2, rudp::kSubPack, {Below(3), Below(5), Below(5), Below(30)},
                         std::string(Below(30), 'x'));
    if (!Below(3)) packet.resize(1 + Below(packet.size()));
    if (!Below(3)) packet[Below(packet.size())] = static_cast<char>(random_());
    const auto read = rudp::ReadPacket(packet);
    const auto piece = read ? rudp::ReadPiece(*read) : std::nullopt;
    if (!piece) return;
    if (!frames_ || frames_->packId() != piece->packId)
      frames_.emplace(piece->packId, piece->count);
    frames_->InsertSubPack(*piece);
    if (const auto frame = frames_->TakeFrame()) Touch(base::AsBytes(*frame));
  }

  void Replay() {
    std::string packet = "\xAB";
    base::AppendBig32(packet, Below(5) ? Below(300) : random_());
    packet += std::string(Below(300), static_cast<char>(Below(3)));
    const auto bytes = Exactly(packet);
    std::span<const uint8_t> left = bytes;
    while (!left.empty()) {
      const auto read = replay_.Take(left);
      if (!read) continue;
      if (const auto frame = bubble::ReadReplayFrame(*read)) Touch(frame->data);
    }
  }

  std::mt19937 random_;
  std::optional<rudp::CFrameContainer> frames_;
  bubble::PacketReader replay_;
};

int Option(const char* name, int otherwise) {
  const char* value = std::getenv(name);
  return value ? std::atoi(value) : otherwise;
}

}  // namespace

TEST(MessageFuzz, MessagesAreNeverReadBeyondTheirEnd) {
  base::deviceLog.SetThreshold(0);
  Fuzz fuzz(Option("FUZZ_SEED", 1));
  const auto end = base::Clock::now() + std::chrono::seconds(Option("FUZZ_SECONDS", 3));
  while (base::Clock::now() < end) {
    for (int i = 0; i < 200; ++i) fuzz.Round();
    fuzz.WebSocket();
  }
  base::deviceLog.SetThreshold(base::kLogDetail);
}

}  // namespace device_link
