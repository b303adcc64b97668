#include <gtest/gtest.h>

#include "test_devices/camera.h"
#include "test_devices/plain_client.h"

namespace test_devices {
namespace {

constexpr char kStreamRequest[] = "GET /bubble/live?ch=0&stream=0 HTTP/1.1\r\n\r\n";
constexpr char kReplayRequest[] = "GET /bubble/live?ch=0&stream=0&download=0 HTTP/1.1\r\n\r\n";
constexpr size_t kStreamReplySize = 1024;

std::string PadWithZeros(std::string text, size_t size) {
  text.resize(size);
  return text;
}

std::string MakeLoginPacket(const std::string& user, const std::string& password) {
  return FromHex("AA 00000035 00 00000000 0000002C 00000000") + PadWithZeros(user, 20) +
         PadWithZeros(password, 20);
}

// Returns the next packet without its clock, which has a different value each time.
std::string ReadPacket(PlainClient& client) {
  std::string packet = client.ReadBytes(5);
  if (packet.size() < 5) return "";
  packet += client.ReadBytes(ReadNumber(packet, 1, 4, true));
  return packet.erase(6, 4);
}

struct LiveFrame {
  int type;
  uint32_t clock;
  std::string data;
};

LiveFrame ReadLiveFrame(PlainClient& client) {
  const std::string head = client.ReadBytes(16);
  if (head.size() < 16) return {-1, 0, ""};
  EXPECT_EQ(head.substr(0, 1), "\xAA");
  EXPECT_EQ(head[5], 1);
  const size_t size = ReadNumber(head, 10, 4, true);
  EXPECT_EQ(ReadNumber(head, 1, 4, true), size + 11);
  return {head[14], static_cast<uint32_t>(ReadNumber(head, 6, 4, true)), client.ReadBytes(size)};
}

PlainClient OpenStream(const BubbleCamera& camera, std::string_view openRequest) {
  PlainClient client(camera.port());
  client.Send(kStreamRequest);
  EXPECT_EQ(client.ReadBytes(kStreamReplySize).size(), kStreamReplySize);
  client.Send(MakeLoginPacket("admin", "pw"));
  EXPECT_EQ(ReadPacket(client), FromHex("AA 00000011 00 00000008 03000000 01000000"));
  client.Send(openRequest);
  return client;
}

const std::string kOpenMain =
    FromHex("AA 00000015 0A 00000000 00000000 00000000 01000000 00000000");

TEST(BubbleCamera, AnswersLoginAndCommands) {
  BubbleCamera camera({.channels = {GetTestStreams(), GetTestStreams(), GetTestStreams()}});
  PlainClient client(camera.port());
  client.Send(kStreamRequest);
  EXPECT_EQ(
      client.ReadBytes(kStreamReplySize),
      "HTTP/1.1 200 OK\r\nContent-Type: text/xml\r\n\r\n"
      "<bubble version=\"1.1\"><vin0 stream=\"2\"><stream0 name=\"main.264\" size=\"320x240\"/>"
      "<stream1 name=\"sub.264\" size=\"160x120\"/></vin0></bubble>" +
          std::string(845, ' '));

  client.Send(MakeLoginPacket("admin", "wrong"));
  EXPECT_EQ(ReadPacket(client), FromHex("AA 00000011 00 00000008 03000000 00000000"));
  client.Send(MakeLoginPacket("admin", "pw"));
  EXPECT_EQ(ReadPacket(client), FromHex("AA 00000011 00 00000008 03000000 01000000"));
  client.Send(FromHex("AA 0000000D 00 00000000 00000004 01000000"));
  EXPECT_EQ(ReadPacket(client), FromHex("AA 00000011 00 00000008 04000000 03000000"));
  client.Send(FromHex("AA 00000011 00 00000000 00000008 02000000 01030105"));
  EXPECT_TRUE(camera.WaitForRequest("ptz channel=1 command=3 start=1 speed=5"));
  client.Send(FromHex("AA 00000006 02 00000000 02"));
  EXPECT_TRUE(camera.WaitForRequest("heartbeat"));
}

TEST(BubbleCamera, LiveStreamDecodesToTheTestPicture) {
  const BubbleCamera camera({.liveSpeed = 10});
  PlainClient client = OpenStream(camera, kOpenMain);
  const Clip& clip = *camera.options().channels[0][0];

  std::vector<test_support::AccessUnit> units;
  std::string sound;
  uint32_t lastClock = 0;
  constexpr size_t kCount = 60;  // more than the clip has, so that it repeats
  while (units.size() < kCount) {
    const LiveFrame frame = ReadLiveFrame(client);
    ASSERT_GE(frame.type, 0);
    EXPECT_GE(frame.clock, lastClock);
    lastClock = frame.clock;
    if (frame.type == 0) {
      ASSERT_EQ(frame.data.size(), 36u + 320);
      EXPECT_EQ(ReadNumber(frame.data, 0, 4) * ReadNumber(frame.data, 4, 4), 320u);
      EXPECT_STREQ(&frame.data[20], "G711A");
      EXPECT_EQ(ReadNumber(frame.data, 28, 4), 8000u);
      EXPECT_EQ(ReadNumber(frame.data, 32, 4), 16u);
      sound += frame.data.substr(36);
      continue;
    }
    const test_support::AccessUnit& sent = clip.frames[units.size() % clip.frames.size()];
    EXPECT_EQ(frame.type, sent.key ? 1 : 2);
    units.push_back(ToAccessUnit(frame.data));
    EXPECT_EQ(units.back().data, sent.data);
  }
  EXPECT_GE(sound.size(), (kCount - 2) * 320);

  const std::vector<test_support::Picture> pictures = test_support::DecodeVideo(units);
  ASSERT_EQ(pictures.size(), kCount);
  test_support::Picture painted(320, 240);
  test_support::PaintTestPicture(painted, 30, 1200);
  EXPECT_LT(test_support::MeanColourDifference(pictures[30], painted), 6);
  for (size_t i = 0; i < kCount; ++i)
    EXPECT_EQ(test_support::ReadFrameNumber(pictures[i]), static_cast<int>(i % clip.frames.size()));
}

TEST(BubbleCamera, OpensAndClosesTheRequestedStream) {
  const BubbleCamera camera({.liveSpeed = 0});
  // The older form of the request contains only a channel.
  PlainClient client = OpenStream(camera, FromHex("AA 00000007 04 00000000 00 01"));
  ReadLiveFrame(client);
  client.Send(FromHex("AA 00000015 0A 00000000 00000000 01000000 01000000 00000000"));
  const std::vector<uint8_t>& subKeyFrame = camera.options().channels[0][1]->frames[0].data;
  const std::string expected(subKeyFrame.begin(), subKeyFrame.end());
  for (LiveFrame frame; frame.data != expected;) {
    frame = ReadLiveFrame(client);
    ASSERT_GE(frame.type, 0);
  }
  client.Send(FromHex("AA 00000015 0A 00000000 00000000 01000000 00000000 00000000"));
  EXPECT_TRUE(camera.WaitForRequest("close channel=0 stream=1"));
  EXPECT_TRUE(client.StopsReceiving());
}

TEST(BubbleCamera, RefusesAStreamBeforeTheLogin) {
  const BubbleCamera camera;
  PlainClient client(camera.port());
  client.Send(kOpenMain);
  EXPECT_EQ(ReadPacket(client), FromHex("AA 00000006 08 01"));
  EXPECT_TRUE(client.ReceivesNothing());
}

TEST(BubbleCamera, SimulatesFaults) {
  BubbleCamera camera;
  {
    camera.SetFaults({.ignoresLogin = true});
    PlainClient client(camera.port());
    client.Send(MakeLoginPacket("admin", "pw"));
    EXPECT_TRUE(camera.WaitForRequest("login user=admin"));
    EXPECT_TRUE(client.ReceivesNothing());
    camera.DropLinks();
    EXPECT_EQ(client.ReadToEnd(), "");
  }
  {
    camera.SetFaults({.sendsNothing = true});
    PlainClient client(camera.port());
    client.Send(kStreamRequest);
    EXPECT_TRUE(client.ReceivesNothing());
  }
  {
    camera.SetFaults({.refusesLogin = true, .chunks = {.size = 3}});
    PlainClient client(camera.port());
    client.Send(MakeLoginPacket("admin", "pw"));
    EXPECT_EQ(ReadPacket(client), FromHex("AA 00000011 00 00000008 03000000 00000000"));
  }
  {
    camera.SetFaults({});
    PlainClient client = OpenStream(camera, kOpenMain);
    ReadLiveFrame(client);
    camera.SetFaults({.lengthError = 1000});
    // Frames that were already on their way still have the right length.
    for (int frames = 0; frames < 100; ++frames) {
      const std::string head = client.ReadBytes(16);
      ASSERT_EQ(head.size(), 16u);
      const size_t rest = ReadNumber(head, 1, 4, true) - 11;
      const bool isWrong = ReadNumber(head, 10, 4, true) == rest + 1000;
      client.ReadBytes(rest);
      if (isWrong) return;
    }
    FAIL() << "no frame had the wrong length";
  }
}

TEST(BubbleCamera, ServesSeveralViewersAtOnce) {
  BubbleCamera camera({.channels = {GetTestStreams(), GetTestStreams()}});
  std::vector<PlainClient> clients;
  for (char channel = 0; channel < 2; ++channel) {
    for (int i = 0; i < 8; ++i) {
      std::string request = kOpenMain;
      request[10] = channel;
      clients.push_back(OpenStream(camera, request));
    }
  }
  EXPECT_TRUE(camera.WaitForLinks(16));
  for (int frame = 0; frame < 10; ++frame) {
    for (PlainClient& client : clients) EXPECT_GE(ReadLiveFrame(client).type, 0);
  }
  clients.clear();
  EXPECT_TRUE(camera.WaitForLinks(0));
}

TEST(BubbleCamera, ReturnsFoundRecordingsPageByPage) {
  CameraOptions options;
  for (int i = 0; i < 5; ++i)
    options.recordings.push_back({.start = 1700000000 + i * 600, .end = 1700000600 + i * 600});
  options.recordings.push_back({.channel = 1, .start = 1700000000, .end = 1700000600});
  const BubbleCamera camera(options);
  const auto searchRecordings = [&](const std::string& login, const char* paging) {
    // Search from 22:13:20 to 22:43:20, which only the first three recordings overlap.
    const std::string body =
        "<kemu ver=\"\" squ=\"0\" dir=\"\"><recsearch " + login +
        " channels=\"1\"  types=\"15\" date=\"2023-11-14\" begin=\"22:13:20\" end=\"22:43:20\" " +
        paging + " /></kemu>";
    PlainClient client(camera.port());
    client.Send("POST /cgi-bin/gw.cgi HTTP/1.1\r\nConnection: close\r\nContent-Length: " +
                std::to_string(body.size()) + "\r\nHost:127.0.0.1:8088\r\n\r\n");
    client.Send(body);
    return client.ReadToEnd();
  };
  const std::string login = "usr=\"admin\" pwd=\"pw\"";
  EXPECT_EQ(searchRecordings(login, "session_index=\"0\" session_count=\"2\""),
            "HTTP/1.1 200 OK\r\n\r\n"
            "<kemu><recsearch session_index=\"0\" session_count=\"2\" session_total=\"3\">"
            "<s>0|0|0|1|1700000000|1700000600</s><s>1|0|0|1|1700000600|1700001200</s>"
            "</recsearch></kemu>");
  EXPECT_EQ(searchRecordings(login, "session_index=\"2\" session_count=\"2\""),
            "HTTP/1.1 200 OK\r\n\r\n"
            "<kemu><recsearch session_index=\"2\" session_count=\"1\" session_total=\"3\">"
            "<s>2|0|0|1|1700001200|1700001800</s></recsearch></kemu>");
  EXPECT_EQ(searchRecordings("usr=\"admin\" pwd=\"\"", "session_index=\"0\" session_count=\"2\"")
                .find("session_index"),
            std::string::npos);
}

struct ReplayFrame {
  int type;
  uint64_t ms;
  std::string data;
};

ReplayFrame ReadReplayFrame(PlainClient& client) {
  const std::string packet = ReadPacket(client);
  if (packet.size() < 140) return {-1, 0, ""};
  EXPECT_EQ(packet.substr(0, 1), "\xAB");
  EXPECT_EQ(packet[5], 1);
  const std::string record = packet.substr(6);
  const size_t size = ReadNumber(record, 0, 4, true);
  const int type = record[4];
  const size_t headSize = type == 0 ? 138 : 134;
  EXPECT_EQ(size + 6, record.size());
  if (type == 0) {
    EXPECT_EQ(ReadNumber(record, 26, 4), 8000u);
    EXPECT_STREQ(&record[30], "G711A");
    EXPECT_EQ(ReadNumber(record, 38, 4), 16u);
  } else {
    EXPECT_EQ(ReadNumber(record, 14, 4), 320u);
    EXPECT_EQ(ReadNumber(record, 18, 4), 240u);
    EXPECT_STREQ(&record[82], "H264");
    EXPECT_EQ(record.substr(126, 4), "BRS ");
  }
  const uint64_t ms = ReadNumber(record, 70, 8) / 1000;
  EXPECT_EQ(ReadNumber(record, 78, 4), ms / 1000);
  return {type, ms, record.substr(headSize)};
}

// Reads up to the end marker, and returns the times of the video frames before it.
std::vector<uint64_t> ReadReplay(PlainClient& client) {
  std::vector<uint64_t> times;
  for (;;) {
    const ReplayFrame frame = ReadReplayFrame(client);
    if (frame.type < 0) ADD_FAILURE() << "the connection ended before the replay";
    if (frame.type < 0 || frame.data == FromHex("00000001 00000000")) return times;
    if (frame.type != 0) times.push_back(frame.ms);
  }
}

TEST(BubbleCamera, ReplayCrossesGapsAndCanBePaused) {
  BubbleCamera camera({.recordings = {{.start = 1000, .end = 1004}, {.start = 1600, .end = 100000}},
                       .replaySpeed = 0});
  PlainClient client(camera.port());
  client.Send(kReplayRequest);
  EXPECT_EQ(client.ReadBytes(kStreamReplySize).size(), kStreamReplySize);
  // Request channel 0, all types (15), from second 1002 to second 1602.
  client.Send(
      FromHex("AB 00000025 08 00000000 01000000 00000000 00000000 00000000"
              "0F000000 EA030000 42060000 00000000"));
  const std::vector<uint64_t> times = ReadReplay(client);
  ASSERT_EQ(times.size(), 100u);
  EXPECT_EQ(times[0], 1002'000u);
  EXPECT_EQ(times[49], 1003'960u);
  EXPECT_EQ(times[50], 1600'000u);
  EXPECT_EQ(times[99], 1601'960u);

  // Send a second request over the same connection, as a client does to seek. Then pause, continue
  // and stop.
  client.Send(
      FromHex("AB 00000025 08 00000000 01000000 00000000 00000000 00000000"
              "0F000000 40060000 A0860100 00000000"));
  EXPECT_EQ(ReadReplayFrame(client).ms, 1600'000u);
  client.Send(FromHex("AB 00000005 02 00000000"));
  EXPECT_TRUE(camera.WaitForRequest("pause replay"));
  EXPECT_TRUE(client.StopsReceiving());
  client.Send(FromHex("AB 00000005 03 00000000"));
  EXPECT_GE(ReadReplayFrame(client).type, 0);
  client.Send(FromHex("AB 00000005 04 00000000"));
  EXPECT_TRUE(camera.WaitForRequest("stop replay"));
  EXPECT_TRUE(camera.WaitForRequest("replay channels=0 type=15 start=1600 end=100000"));
}

TEST(BubbleCamera, AnswersRequestsOnADataChannel) {
  BubbleCamera camera({.dataAnswer = "{\"ok\":1}"});
  PlainClient client(camera.port());
  client.Send("{\"get\":\"name\"}");
  EXPECT_EQ(client.ReadBytes(8), "{\"ok\":1}");
  EXPECT_TRUE(camera.WaitForRequest("data {\"get\":\"name\"}"));
}

}  // namespace
}  // namespace test_devices
