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

// Reads every byte, so that a sanitizer reports an error if the data reaches beyond the end of its
// buffer.
void ReadEveryByte(std::span<const uint8_t> data) {
  for (const uint8_t byte : data) sum = sum + byte;
}
void ReadEveryByte(const char* text) {
  if (text) sum = sum + std::strlen(text);
}

struct Reader final : SoupEvents {
  void OnStreamDescription(const _tagStreamDes& streams) override {
    for (const auto& stream : streams.streams) ReadEveryByte(stream.codec.c_str());
  }
  void OnVoiceCallSound(const DeviceFrame& frame) override { ReadEveryByte(frame.data); }
  void OnStreamReqOpen(const char* description, int) override { ReadEveryByte(description); }
  void OnAlarmMsgData(const P2PAlarmMsgData& message) override {
    ReadEveryByte(
        {static_cast<const uint8_t*>(message.data), static_cast<size_t>(message.cur_length)});
    ReadEveryByte(message.src);
    ReadEveryByte(message.enc);
  }
  void OnLiveData(const DeviceFrame& frame) override { ReadEveryByte(frame.data); }
  void OnFetchRecLists(std::string_view list, int) override { ReadEveryByte(base::AsBytes(list)); }
  void OnReplayData(const DeviceFrame& frame) override { ReadEveryByte(frame.data); }
  void OnVconRecv(int, std::span<const uint8_t> data) override { ReadEveryByte(data); }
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

  void ReadDamagedMessages() {
    std::string text = PickRandom(kMessages);
    if (GetRandomBelow(2)) text += std::string("\0hello", 6);
    for (int damageCount = GetRandomBelow(4); damageCount > 0 && !text.empty(); --damageCount)
      Damage(text);
    const std::vector<uint8_t> message = CopyWithoutSlack(text);
    Reader reader;
    if (const auto frame = SOUP::ReadMediaFrame(message)) ReadEveryByte(frame->data);
    SOUP::DataProc(message, reader);
    const discovery::CloudAnswer answer("<yora ver=\"1.0\">" + text);
    ReadEveryByte(answer.GetElementText("tick").c_str());
    ReadRandomMediaFrame();
    ReadRandomRudpPacket();
    ReadRandomReplayPackets();
  }

  void ReadDamagedWebSocketFrames() {
    int sockets[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, sockets), 0);
    std::string frames;
    for (int i = 0; i < 5; ++i) {
      const std::string data(GetRandomBelow(120), 'd');
      frames += GetRandomBelow(2) ? wsMakeFrame2(kWsBinary, base::AsBytes(data))
                                  : std::string("\x82") + static_cast<char>(data.size()) + data;
    }
    for (int i = 0; i < 2; ++i)
      frames[GetRandomBelow(frames.size())] = static_cast<char>(random_());
    EXPECT_EQ(write(sockets[1], frames.data(), frames.size()), static_cast<ssize_t>(frames.size()));
    close(sockets[1]);
    std::vector<uint8_t> buffer;
    const auto receiveAll = [&](std::span<uint8_t> target) {
      return base::ReceiveAll(sockets[0], target);
    };
    while (const auto message = WebSocketRecv(receiveAll, buffer)) ReadEveryByte(*message);
    close(sockets[0]);
  }

 private:
  unsigned GetRandomBelow(size_t limit) { return limit ? random_() % limit : 0; }
  template <size_t Size>
  const char* PickRandom(const char* const (&texts)[Size]) {
    return texts[GetRandomBelow(Size)];
  }
  // Returns a buffer without spare capacity, so that a sanitizer detects reads beyond the message.
  static std::vector<uint8_t> CopyWithoutSlack(const std::string& text) {
    return {text.begin(), text.end()};
  }

  void Damage(std::string& text) {
    constexpr const char* kNumbers[] = {"-1", "4294967295", "99999999999999999999", "2147483648",
                                        "0"};
    constexpr const char* kXmlParts[] = {"\"",  "<",       ">",    "&",
                                         "&#x", "</SOUP>", "<!--", "<![CDATA["};
    const size_t at = GetRandomBelow(text.size());
    switch (GetRandomBelow(6)) {
      case 0:
        text[at] = static_cast<char>(random_());
        break;
      case 1:
        text.erase(at, GetRandomBelow(20));
        break;
      case 2:
        text.insert(at, text.substr(GetRandomBelow(text.size()), GetRandomBelow(40)));
        break;
      case 3:
        text.resize(at);
        break;
      case 4:
        if (const size_t digit = text.find_first_of("0123456789", at); digit != text.npos) {
          text.replace(digit, 1, PickRandom(kNumbers));
        }
        break;
      case 5:
        text.insert(at, PickRandom(kXmlParts));
        break;
    }
  }

  void ReadRandomMediaFrame() {
    std::string frame;
    base::AppendLittleEndian32(frame, 0x534F55FF);
    for (int i = 1; i < 10; ++i)
      base::AppendLittleEndian32(frame, GetRandomBelow(4) ? GetRandomBelow(8) : random_());
    frame += std::string(GetRandomBelow(40), 'x');
    const auto bytes = CopyWithoutSlack(frame);
    if (const auto read = SOUP::ReadMediaFrame(bytes)) ReadEveryByte(read->data);
  }

  void ReadRandomRudpPacket() {
    std::string packet = rudp::MakePacket(
        1, 2, rudp::kFragment,
        {GetRandomBelow(3), GetRandomBelow(5), GetRandomBelow(5), GetRandomBelow(30)},
        std::string(GetRandomBelow(30), 'x'));
    if (!GetRandomBelow(3)) packet.resize(1 + GetRandomBelow(packet.size()));
    if (!GetRandomBelow(3)) packet[GetRandomBelow(packet.size())] = static_cast<char>(random_());
    const auto read = rudp::ReadPacket(packet);
    const auto fragment = read ? rudp::ReadFragment(*read) : std::nullopt;
    if (!fragment) return;
    if (!frames_ || frames_->packId() != fragment->packId)
      frames_.emplace(fragment->packId, fragment->count);
    frames_->InsertSubPack(*fragment);
    if (const auto frame = frames_->TakeCompleteMessage()) ReadEveryByte(base::AsBytes(*frame));
  }

  void ReadRandomReplayPackets() {
    std::string packet = "\xAB";
    base::AppendBigEndian32(packet, GetRandomBelow(5) ? GetRandomBelow(300) : random_());
    packet += std::string(GetRandomBelow(300), static_cast<char>(GetRandomBelow(3)));
    const auto bytes = CopyWithoutSlack(packet);
    std::span<const uint8_t> remainingData = bytes;
    while (!remainingData.empty()) {
      const auto read = replay_.ReadPacket(remainingData);
      if (!read) continue;
      if (const auto frame = bubble::ReadReplayFrame(*read)) ReadEveryByte(frame->data);
    }
  }

  std::mt19937 random_;
  std::optional<rudp::CFrameContainer> frames_;
  bubble::PacketReader replay_;
};

int GetOption(const char* name, int defaultValue) {
  const char* value = std::getenv(name);
  return value ? std::atoi(value) : defaultValue;
}

}  // namespace

TEST(MessageFuzz, MessagesAreNeverReadBeyondTheirEnd) {
  base::deviceLog.SetLogLevel(0);
  Fuzz fuzz(GetOption("FUZZ_SEED", 1));
  const auto end = base::Clock::now() + std::chrono::seconds(GetOption("FUZZ_SECONDS", 3));
  while (base::Clock::now() < end) {
    for (int i = 0; i < 200; ++i) fuzz.ReadDamagedMessages();
    fuzz.ReadDamagedWebSocketFrames();
  }
  base::deviceLog.SetLogLevel(base::kLogDetail);
}

}  // namespace device_link
