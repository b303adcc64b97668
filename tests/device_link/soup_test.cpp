/*
 * Checks the messages that SOUP builds, the events that it reads from received messages, and its
 * reader for binary media frames. For events, EventRecorder acts as the sink: ReadXml wraps
 * elements in an envelope and appends a payload, ReadMessage passes the result to SOUP::DataProc,
 * and the callbacks turn it into texts. DataProc must make its callbacks before it returns,
 * because the texts are collected right afterwards. Media frames go through ReadMediaFrame without
 * a recorder. One test changes the locale of the whole process and has to restore it.
 */
#include "device_link/soup/soup.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <clocale>
#include <cstdlib>
#include <ctime>
#include <filesystem>

#include "base/bytes.h"
#include "base/xml.h"
#include "test_devices/plain_client.h"

namespace device_link {
namespace {

using base::AsBytes;
using test_devices::FromHex;
using testing::ElementsAre;
using testing::IsEmpty;

std::string ToText(std::span<const uint8_t> data) {
  return {data.begin(), data.end()};
}

// Records the events that a message causes, as texts.
class EventRecorder final : public SoupEvents {
 public:
  void OnLoginResult(int error) override { Add("auth", error); }
  void OnChannelCount(int count) override { Add("channels", count); }
  void OnStreamDescription(const _tagStreamDes& description) override {
    for (const auto& stream : description.streams) {
      Add(stream.codec, stream.width, stream.height);
    }
  }
  void OnVoiceCallAnswer(std::string_view status) override { Add("call", status); }
  void OnVoiceCallSound(const DeviceFrame& frame) override { Add("talk", frame); }
  void OnStreamReqOpen(const char* description, int error) override {
    // Writing a null char pointer to a stream is undefined, so a missing description is recorded
    // as "-".
    Add("stream", description ? description : "-", error);
  }
  void OnAlarmRequestAnswer(long ticket, std::string_view status) override {
    Add("pulled", ticket, status);
  }
  void OnAlarmMsgData(const P2PAlarmMsgData& alarm) override {
    Add("alarm", alarm.type, alarm.chn, alarm.ticket, alarm.src, alarm.enc, alarm.width,
        alarm.height, alarm.framerate, alarm.length,
        std::string_view(static_cast<const char*>(alarm.data), alarm.cur_length));
  }
  void OnLiveData(const DeviceFrame& frame) override {
    Add("live", frame);
    // Kept apart because the text of a frame leaves the ratio out.
    compressionRatio = frame.compressionRatio;
  }
  void OnFetchRecLists(std::string_view list, int total) override { Add("list", list, total); }
  void OnReplayData(const DeviceFrame& frame) override { Add("replay", frame); }
  void OnVconRecv(int vcon, std::span<const uint8_t> data) override {
    Add("vcon", vcon, ToText(data));
  }

  std::vector<std::string> ReadMessage(std::string_view message) {
    SOUP::DataProc(AsBytes(message), *this);
    // Takes the events and leaves the list empty, so one recorder can read many messages without
    // mixing their events.
    return std::exchange(events_, {});
  }
  std::vector<std::string> ReadXml(std::string_view xml, std::string_view payload = {}) {
    std::string message = "<SOUP version=\"1.1\">" + std::string(xml) + "</SOUP>";
    // The zero byte ends the XML; the payload starts right behind it. It's added even if there is
    // no payload.
    message += '\0';
    message += payload;
    return ReadMessage(message);
  }

  float compressionRatio = 0;  // compression ratio of the last live sound

 private:
  // Writes a space after each value, the last one too. That's why the expected texts end in a
  // space, and why an empty list with total 0 reads "list  0 " with two spaces.
  template <class... Values>
  void Add(const Values&... values) {
    std::ostringstream text;
    ((text << values << ' '), ...);
    events_.push_back(text.str());
  }
  // Frames select this overload, which passes their fields to the template one by one.
  void Add(const char* kind, const DeviceFrame& frame) {
    Add(kind, frame.type, frame.timeMs, frame.codec, frame.width, frame.height, frame.sampleRate,
        frame.sampleWidth, frame.channels, ToText(frame.data));
  }

  std::vector<std::string> events_;
};

TEST(Soup, TextsAreEscaped) {
  const std::string password = "p&<w>\"'";
  const std::string message = SOUP::MakeLoginMessage("admin", password);
  EXPECT_EQ(message.back(), '\0');
  // Parsing the message again checks the escaping by its effect: the special characters have to
  // come back unchanged.
  const auto document = base::ParseXml(message);
  ASSERT_TRUE(document);
  const TiXmlElement* auth = document->RootElement()->FirstChildElement("auth");
  EXPECT_EQ(base::GetAttribute(auth, "psw"), password);
}

TEST(Soup, AnswersAreRead) {
  EventRecorder listener;
  EXPECT_THAT(listener.ReadXml(R"(<auth error="5"/><devinfo camcnt="16"/>)"),
              ElementsAre("auth 5 ", "channels 16 "));
  // The codec is the part of the name after the dot, so "main.264" gives "264"; a name without a
  // dot is used whole. A size without an "x" counts for both width and height, so "5" gives 5 and
  // 5. Elements that aren't streams are skipped.
  EXPECT_THAT(
      listener.ReadXml(R"(<settings><vin0><stream0 name="main.264" size="1280x720"/><other/>)"
                       R"(<stream1 name="whole" size="5"/></vin0></settings>)"),
      ElementsAre("264 1280 720 ", "whole 5 5 "));
  EXPECT_THAT(listener.ReadXml(R"(<VoP2P cmd="answer" status="busy"/>)"),
              ElementsAre("call busy "));
  // A failed request causes two events, the first without a description and the second with it.
  EXPECT_THAT(listener.ReadXml(R"(<streamreq error="-1" cam_des="sim"/>)"),
              ElementsAre("stream - -1 ", "stream sim -1 "));
  EXPECT_THAT(listener.ReadXml(R"(<AlarmMsg cmd="pull" ticket="7" status="not found"/>)"),
              ElementsAre("pulled 7 not found "));
  EXPECT_THAT(listener.ReadXml(R"(<Replay cmd="onfetch" total="2"><s>1</s><s>2</s></Replay>)"),
              ElementsAre("list <s>1</s><s>2</s> 2 "));
  // The list is a piece of the raw text, from the first s element to the end of the Replay
  // element. It therefore keeps the newline and the closing day tag, but not the opening one.
  EXPECT_THAT(
      listener.ReadXml("<Replay cmd='onfetch' total='2'><day><s>1</s>\n<s>2</s></day></Replay>"),
      ElementsAre("list <s>1</s>\n<s>2</s></day> 2 "));
  EXPECT_THAT(listener.ReadXml(R"(<Replay cmd="onfetch" total="0"></Replay>)"),
              ElementsAre("list  0 "));
  // A total of 0 is a valid empty list, but a negative total is no answer.
  EXPECT_THAT(listener.ReadXml(R"(<Replay cmd="onfetch" total="-1"></Replay>)"), IsEmpty());
  EXPECT_THAT(listener.ReadXml("<vcon cmd=\"create\" id=\"1\"/>"), IsEmpty());
}

TEST(Soup, ReadsManyRecordListsQuickly) {
  std::string lists;
  for (int i = 0; i < 100'000; ++i) lists += R"(<Replay cmd="onfetch" total="0"/>)";
  const std::clock_t start = std::clock();
  EXPECT_EQ(EventRecorder().ReadXml(lists).size(), 100'000u);
  // std::clock counts processor time, so waiting for other processes doesn't use up the limit.
  // Work that rescanned the whole message for each of the 100,000 lists would grow with the square
  // of their number.
  EXPECT_LT((std::clock() - start) / CLOCKS_PER_SEC, 40);
}

TEST(Soup, IgnoresAPayloadThatIsIncomplete) {
  // Each "@" is replaced by the length of the payload.
  const std::pair<const char*, const char*> kMessages[] = {
      {R"(<vcon cmd="data" id="9" length="@"/>)", "vcon 9 data "},
      {R"(<VoP2P cmd="data" length="@" timestamp_ms="12" enc="G711A" samplerate="8000" )"
       R"(samplewidth="16" channels="1" compress="2.0"/>)",
       "talk 0 12 G711A 0 0 8000 16 1 data "},
      {R"(<AlarmMsg cmd="data" chn="1" ticket="2" type="img" length="9" cur_length="@">)"
       R"(<img src="door" enc="JPEG" width="3" height="4" framerate="5"/></AlarmMsg>)",
       "alarm 3 1 2 door JPEG 3 4 5 9 data "},
      {R"(<Live frametype="1" framesize="@" timestamp_ms="12" ticket="0">)"
       R"(<video enc="H264" width="320" height="240" framerate="25"/></Live>)",
       "live 1 12 H264 320 240 0 0 0 data "},
      {R"(<Replay frametype="0" framesize="@" timestamp_ms="12">)"
       R"(<audio enc="G711A" samplerate="8000" samplewidth="16" channels="1" )"
       R"(compress_ratio="2"/></Replay>)",
       "replay 0 12 G711A 0 0 8000 16 1 data "},
  };
  EventRecorder listener;
  for (const auto& [message, event] : kMessages) {
    // The payload has 4 bytes, so only "4" fits: "5" asks for one byte too many and "-1" is
    // negative. 4294967300 is 2^32 + 4, which would pass as 4 if it were cut to 32 bits.
    for (const char* length : {"4", "5", "-1", "4294967300"}) {
      std::string xml = message;
      xml.replace(xml.find('@'), 1, length);
      const auto events = listener.ReadXml(xml, "data");
      if (length == std::string_view("4")) {
        EXPECT_THAT(events, ElementsAre(event));
      } else {
        EXPECT_THAT(events, IsEmpty()) << xml;
      }
    }
  }
}

TEST(Soup, MalformedMessagesCauseNoEvents) {
  EventRecorder listener;
  std::string nested;
  // The elements are never closed, and so many levels would strain a parser that recurses without
  // a limit. The next check shows that the recorder still works, and that a missing error
  // attribute reads as 0.
  for (int i = 0; i < 1500; ++i) nested += "<a>";
  EXPECT_THAT(listener.ReadXml(nested + "<auth/>"), IsEmpty());
  EXPECT_THAT(listener.ReadXml("<auth/>"), ElementsAre("auth 0 "));
  // These go through ReadMessage, because ReadXml would add the envelope and the zero byte that
  // they're meant to lack.
  for (const char* message : {"", "<SOUP><auth/>", "</SOUP>", "<auth/></SOUP",
                              "<SOUP><vcon cmd=\"data\" id=\"1\" length=\"0\"/></SOUP>"}) {
    EXPECT_THAT(listener.ReadMessage(message), IsEmpty()) << message;
  }
}

TEST(Soup, NumbersUseADecimalPointInEveryLocale) {
  char folder[] = "/tmp/locale.XXXXXX";
  ASSERT_TRUE(mkdtemp(folder));
  const std::string locale = std::string(folder) + "/comma";
  // Builds a locale with a decimal comma in a temporary folder, so the test doesn't depend on the
  // locales installed. It does need the localedef program.
  ASSERT_EQ(system(("localedef -i de_DE -f UTF-8 " + locale).c_str()), 0);
  // setlocale looks for the locale in the folder that LOCPATH names, so this has to come first.
  setenv("LOCPATH", folder, 1);
  const char* selectedLocale = setlocale(LC_ALL, "comma");
  unsetenv("LOCPATH");
  std::filesystem::remove_all(folder);
  // Checked only after the variable and the folder are gone, so a failure leaves nothing behind.
  ASSERT_TRUE(selectedLocale);

  const std::string sent = SOUP::MakeVoiceDataMessage({.compressionRatio = 2.5});
  EventRecorder listener;
  listener.ReadXml(
      R"(<Live frametype="0" framesize="1" timestamp_ms="12" ticket="0"><audio enc="AAC" )"
      R"(samplerate="8000" samplewidth="16" channels="1" compress_ratio="2.5"/></Live>)",
      "x");
  // The locale applies to the whole process, so it's reset before the checks and can't affect
  // later tests.
  setlocale(LC_ALL, "C");
  EXPECT_THAT(sent, testing::HasSubstr(R"(compress="2.5")"));
  // A reader that followed the locale would stop at the point and get 2. The value 2.5 is exact in
  // binary, so comparing with == is fine.
  EXPECT_EQ(listener.compressionRatio, 2.5);
}

TEST(SoupMediaFrame, IsReadOnlyIfItIsComplete) {
  // The fields after the magic: type, length, microseconds, seconds, number of extension words,
  // width, height and codec. The data follows.
  const std::string kMagic = "FF554F53 00000000";
  const struct {
    const char* name;
    std::string bytes;
    DeviceFrame frame;
  } kCases[] = {
      {"key frame after extension words",
       "01000000 02000000 E8030000 05000000 03000000 40010000 F0000000 48323634"
       "AAAAAAAA BBBBBBBB CCCCCCCC 6869",
       {.type = 1, .timeMs = 5001, .codec = "H264", .width = 320, .height = 240}},
      {"time before the second",
       "02000000 02000000 18FCFFFF 05000000 00000000 40010000 F0000000 48323634 6869",
       {.type = 2, .timeMs = 4999, .codec = "H264", .width = 320, .height = 240}},
      {"sound whose codec is too long for the header, with more data than announced",
       "00000000 02000000 00000000 05000000 00000000 401F0000 10000000 47373131 686970",
       {.type = 0,
        .timeMs = 5000,
        .codec = "G711A",
        .sampleRate = 8000,
        .sampleWidth = 16,
        .channels = 1}},
      {"sound with a short codec",
       "00000000 02000000 00000000 05000000 00000000 401F0000 10000000 41414300 6869",
       {.type = 0,
        .timeMs = 5000,
        .codec = "AAC",
        .sampleRate = 8000,
        .sampleWidth = 16,
        .channels = 1}},
      {"unknown type",
       "07000000 02000000 00000000 05000000 00000000 40010000 F0000000 48323634 6869",
       {.type = 7, .timeMs = 5000}},
  };
  // The expected times of 5001 and 4999 ms show that the microseconds are signed and added to the
  // seconds. For sound, the width and height fields hold the sample rate and the sample width. A
  // frame of unknown type still yields its time and data, but no format.
  for (const auto& [name, bytes, expected] : kCases) {
    SCOPED_TRACE(name);
    const std::string message = FromHex(kMagic + bytes);
    const auto frame = SOUP::ReadMediaFrame(AsBytes(message));
    ASSERT_TRUE(frame);
    // The expected frames leave data unset, since all cases carry the same two bytes. In the case
    // with more data than announced, the surplus must be cut off.
    EXPECT_EQ(ToText(frame->data), "hi");
    EXPECT_EQ(frame->type, expected.type);
    EXPECT_EQ(frame->timeMs, expected.timeMs);
    EXPECT_EQ(frame->codec, expected.codec);
    EXPECT_EQ(frame->width, expected.width);
    EXPECT_EQ(frame->height, expected.height);
    EXPECT_EQ(frame->sampleRate, expected.sampleRate);
    EXPECT_EQ(frame->sampleWidth, expected.sampleWidth);
    EXPECT_EQ(frame->channels, expected.channels);
  }
  for (const char* bytes : {
           "",
           "01000000 03000000 00000000 05000000 00000000 40010000 F0000000 48323634 6869",
           "01000000 FFFFFFFF 00000000 05000000 00000000 40010000 F0000000 48323634 6869",
           "01000000 02000000 00000000 05000000 FFFFFFFF 40010000 F0000000 48323634 6869",
       }) {
    // In turn: nothing after the magic, a length one larger than the data, and a huge length and a
    // huge number of extension words, either of which could wrap a 32-bit sum and seem to fit.
    const std::string message = FromHex(kMagic + bytes);
    EXPECT_FALSE(SOUP::ReadMediaFrame(AsBytes(message))) << bytes;
  }
}

}  // namespace
}  // namespace device_link
