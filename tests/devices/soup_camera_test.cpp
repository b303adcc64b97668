#include <gtest/gtest.h>

#include "test_devices/camera.h"
#include "test_devices/plain_client.h"

namespace test_devices {
namespace {

using namespace std::string_literals;

std::string ReadMessage(PlainClient& client) {
  const std::string head = client.ReadBytes(8);
  if (head.size() < 8) return "";
  EXPECT_EQ(head.substr(0, 4), "LTCP");
  return client.ReadBytes(ReadNumber(head, 4, 4, true));
}

// Returns a complete control message. Its length includes the NUL after the text.
std::string MakeControlMessage(const std::string& xml, const std::string& payload = "") {
  const size_t length = xml.size() + 1 + payload.size();
  return "LTCP\0\0"s + static_cast<char>(length >> 8) + static_cast<char>(length) + xml + '\0' +
         payload;
}

PlainClient LogIn(const SoupCamera& camera) {
  PlainClient client(camera.port());
  client.Send(MakeControlMessage(
      "<SOUP version=\"1.0\"><auth usr=\"admin\" psw=\"pw\" yoraid=\"\" nat=\"\" "
      "client=\"\" imei=\"\" isp=\"\" buddleid=\"\"/></SOUP>"));
  EXPECT_EQ(ReadMessage(client),
            "<SOUP version=\"1.0\"><auth usr=\"admin\" error=\"0\"/></SOUP>\0"s);
  return client;
}

TEST(SoupCamera, ClosesAConnectionThatUsesAnotherProtocol) {
  const SoupCamera camera;
  PlainClient client(camera.port());
  client.Send("GET /bubble/live?ch=0&stream=0 HTTP/1.1\r\n\r\n");
  EXPECT_EQ(client.ReadToEnd(), "");
}

TEST(SoupCamera, LiveStreamDecodesToTheTestPicture) {
  const SoupCamera camera({.liveSpeed = 10});
  PlainClient client = LogIn(camera);
  client.Send(
      MakeControlMessage("<SOUP version=\"1.0\"><streamreq ch=\"vin0\" stream=\"stream0\" "
                         "opt=\"start\"/></SOUP>"));
  EXPECT_EQ(ReadMessage(client),
            "<SOUP version=\"1.0\"><streamreq error=\"0\" cam_des=\"sim\"/></SOUP>\0"s);

  std::vector<test_support::AccessUnit> units;
  uint64_t lastMs = 0;
  while (units.size() < 30) {
    const std::string frame = ReadMessage(client);
    ASSERT_GE(frame.size(), 40u);
    EXPECT_EQ(frame.substr(0, 8), FromHex("FF554F53 00000000"));
    EXPECT_EQ(ReadNumber(frame, 12, 4), frame.size() - 40);
    EXPECT_EQ(ReadNumber(frame, 24, 4), 0u);
    const uint64_t ms = ReadNumber(frame, 20, 4) * 1000 + ReadNumber(frame, 16, 4) / 1000;
    EXPECT_GE(ms, lastMs);
    lastMs = ms;
    const bool isSound = ReadNumber(frame, 8, 4) == 0;
    EXPECT_EQ(ReadNumber(frame, 28, 4), isSound ? 8000u : 320u);
    EXPECT_EQ(ReadNumber(frame, 32, 4), isSound ? 16u : 240u);
    EXPECT_EQ(frame.substr(36, 4), isSound ? "G711" : "H264");
    if (isSound) continue;
    EXPECT_EQ(ReadNumber(frame, 8, 4), units.size() % 25 == 0 ? 1u : 2u);
    units.push_back(ToAccessUnit(std::string_view(frame).substr(40)));
  }
  const std::vector<test_support::Picture> pictures = test_support::DecodeVideo(units);
  ASSERT_EQ(pictures.size(), 30u);
  for (int i = 0; i < 30; ++i) EXPECT_EQ(test_support::ReadFrameNumber(pictures[i]), i);
}

TEST(SoupCamera, AnswersAndLogsControlMessages) {
  SoupCamera camera({.password = "p&q<\">", .channels = {GetTestStreams(), GetTestStreams()}});
  PlainClient client(camera.port());
  client.Send(MakeControlMessage("<SOUP version=\"1.0\"><devinfo camcnt=\"\"/></SOUP>"));
  client.Send(MakeControlMessage("<SOUP version=\"1.0\"><auth usr=\"admin\" psw=\"pq\"/></SOUP>"));
  EXPECT_EQ(ReadMessage(client),
            "<SOUP version=\"1.0\"><auth usr=\"admin\" error=\"1\"/></SOUP>\0"s);
  client.Send(MakeControlMessage(
      "<SOUP version=\"1.0\"><auth usr=\"admin\" psw=\"p&amp;q&lt;&quot;&gt;\"/></SOUP>"));
  EXPECT_EQ(ReadMessage(client),
            "<SOUP version=\"1.0\"><auth usr=\"admin\" error=\"0\"/></SOUP>\0"s);

  client.Send(MakeControlMessage("<SOUP version=\"1.0\"><devinfo camcnt=\"\"/></SOUP>"));
  EXPECT_EQ(ReadMessage(client), "<SOUP version=\"1.0\"><devinfo camcnt=\"2\"/></SOUP>\0"s);
  client.Send(MakeControlMessage(
      "<SOUP version=\"1.0\"><settings method=\"read\" ticket=\"1\"><vin0/></settings></SOUP>"));
  EXPECT_EQ(ReadMessage(client),
            "<SOUP version=\"1.0\"><settings method=\"read\"><vin0 stream=\"2\">"
            "<stream0 name=\"main.264\" size=\"320x240\"/><stream1 name=\"sub.264\" "
            "size=\"160x120\"/></vin0></settings></SOUP>\0"s);
  client.Send(MakeControlMessage(
      "<SOUP version=\"1.1\"><VoP2P cmd=\"call\" talkChn=\"0\" ticket=\"1\"/></SOUP>"));
  EXPECT_EQ(ReadMessage(client),
            "<SOUP version=\"1.0\"><VoP2P cmd=\"answer\" status=\"ok\"/></SOUP>\0"s);
  const std::string ptz =
      "<SOUP version=\"1.0\"><ptz chl=\"1\" act=\"left\" param1=\"5\" param2=\"0\" "
      "ticket=\"1\"/></SOUP>";
  client.Send(MakeControlMessage(ptz));
  EXPECT_TRUE(camera.WaitForRequest(ptz));

  camera.SendBytes(MakeSoupMessage("<SOUP version=\"1.1\"><any/></SOUP>", "data"));
  EXPECT_EQ(ReadMessage(client), "<SOUP version=\"1.1\"><any/></SOUP>\0data"s);
}

TEST(SoupCamera, SendsReplayAndDataOverVirtualConnections) {
  SoupCamera camera({.recordings = {{.start = 1000, .end = 1001}}, .dataAnswer = "fine"});
  PlainClient client = LogIn(camera);
  const auto sendVconCommand = [&](const std::string& command, int id,
                                   const std::string& data = "") {
    client.Send(MakeControlMessage("<SOUP version=\"1.1\"><vcon cmd=\"" + command + "\" id=\"" +
                                       std::to_string(id) + "\" length=\"" +
                                       std::to_string(data.size()) + "\"/></SOUP>",
                                   data));
  };
  const auto readVconData = [&](int id) {
    const std::string message = ReadMessage(client);
    const size_t end = message.find('\0');
    const std::string data = message.substr(std::min(end, message.size() - 1) + 1);
    EXPECT_EQ(message.substr(0, end), "<SOUP version=\"1.1\"><vcon cmd=\"data\" id=\"" +
                                          std::to_string(id) + "\" length=\"" +
                                          std::to_string(data.size()) + "\"/></SOUP>");
    return data;
  };

  sendVconCommand("create", 7);
  sendVconCommand("data", 7, "hello");
  EXPECT_EQ(readVconData(7), "fine");
  sendVconCommand("destroy", 7);

  sendVconCommand("create", 8);
  sendVconCommand("data", 8, "GET /bubble/live?ch=0&stream=0&download=0 HTTP/1.1\r\n\r\n");
  EXPECT_EQ(readVconData(8).size(), 1024u);
  sendVconCommand("data", 8,
                  FromHex("AB 00000025 08 00000000 01000000 00000000 00000000 00000000"
                          "0F000000 E8030000 E9030000 00000000"));
  size_t pictures = 0;
  for (;;) {
    const std::string packet = readVconData(8);
    ASSERT_GE(packet.size(), 144u);
    EXPECT_EQ(packet.substr(0, 1), "\xAB");
    if (packet.substr(144) == FromHex("00000001 00000000")) break;
    if (packet[14] != 0) ++pictures;
  }
  EXPECT_EQ(pictures, 25u);
}

}  // namespace
}  // namespace test_devices
