#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/bytes.h"
#include "device_link/bubble/bubble_packet.h"
#include "device_link/bubble/stream_list.h"

namespace device_link::bubble {
namespace {

using testing::ElementsAre;

std::string MakeBytes(std::initializer_list<int> bytes) {
  return {bytes.begin(), bytes.end()};
}

std::string MakePacketWithLength(uint32_t length, std::string_view rest) {
  std::string packet = "\xAA";
  base::AppendBigEndian32(packet, length);
  return packet.append(rest);
}

// Passes the stream to a reader in chunks. Returns "type:payload" for each packet that the reader
// finds, and "broken" if the reader can't read any further.
std::vector<std::string> ReadInChunks(std::string_view stream, size_t firstSize, size_t otherSize) {
  std::vector<std::string> packets;
  PacketReader reader;
  size_t chunkSize = firstSize;
  while (!stream.empty()) {
    const std::span<uint8_t> buffer = reader.GetReceiveBuffer();
    if (buffer.empty()) {
      packets.push_back("broken");
      break;
    }
    const size_t count = std::min({chunkSize, buffer.size(), stream.size()});
    std::copy_n(stream.begin(), count, buffer.begin());
    stream.remove_prefix(count);
    chunkSize = chunkSize > count ? chunkSize - count : otherSize;
    if (const auto packet = reader.AddReceivedBytes(count)) {
      packets.push_back(std::to_string(packet->type) + ":" +
                        std::string(packet->payload.begin(), packet->payload.end()));
    }
  }
  return packets;
}

TEST(BubblePacketReader, FindsPacketsInChunksOfAnySize) {
  const std::string stream =
      "garbage" + MakePacket(kLive, kHeartbeat, "\xAA\xAB") +
      MakeBytes({0, 0xAA, 0, 0, 0, 2, 9, 9}) +  // too short to contain a clock
      MakePacket(kReplay, kStopReplay) + "  " + MakePacket(kLive, kRefused, "x");
  for (size_t firstSize = 1; firstSize <= stream.size(); ++firstSize) {
    for (const size_t otherSize : {size_t{1}, size_t{3}, stream.size()}) {
      EXPECT_THAT(ReadInChunks(stream, firstSize, otherSize),
                  ElementsAre("2:\xAA\xAB", "4:", "8:x"))
          << firstSize << " bytes, then " << otherSize;
    }
  }
}

constexpr size_t kMaxLength = 4 << 20;

TEST(BubblePacketReader, AcceptsPacketsUpToTheMaximumLength) {
  const std::string longestPacket = MakePacketWithLength(kMaxLength, std::string(kMaxLength, 'p'));
  EXPECT_THAT(ReadInChunks(longestPacket, 1000, 100000),
              ElementsAre(testing::SizeIs(kMaxLength - 5 + 4)));
  EXPECT_THAT(ReadInChunks(MakePacketWithLength(kMaxLength + 1, "pp") + longestPacket, 1, 1),
              ElementsAre("broken"));
}

TEST(BubblePacketReader, SkipsOnlyATooLongPacketInDataFromTheCaller) {
  const std::string stream =
      MakePacketWithLength(kMaxLength + 1, "") + MakePacket(kReplay, kData, "frame");
  PacketReader reader;
  std::span bytes(reinterpret_cast<const uint8_t*>(stream.data()), stream.size());
  std::vector<int> types;
  while (!bytes.empty()) {
    if (const auto packet = reader.ReadPacket(bytes)) types.push_back(packet->type);
  }
  EXPECT_THAT(types, ElementsAre(kData));
}

Packet MakeLivePacket(const std::string& payload) {
  return {.type = kData,
          .clock = 7,
          .payload = {reinterpret_cast<const uint8_t*>(payload.data()), payload.size()}};
}

// Returns the payload of a sound packet whose header announces factorA x factorB bytes of samples.
std::string MakeSoundPayload(uint32_t factorA, uint32_t factorB, const std::string& samples) {
  std::string payload;
  base::AppendBigEndian32(payload, 36 + samples.size());
  payload += std::string(2, '\0');
  base::AppendLittleEndian32(payload, factorA);
  base::AppendLittleEndian32(payload, factorB);
  payload += std::string(12, '?') + "G711A" + std::string(3, '\0');
  base::AppendLittleEndian32(payload, 8000);
  base::AppendLittleEndian32(payload, 16);
  return payload + samples;
}

TEST(BubbleLiveFrame, DataEndsWithThePacket) {
  const std::string sound = MakeSoundPayload(2, 3, "samples");
  const auto frame = ReadLiveFrame(MakeLivePacket(sound));
  ASSERT_TRUE(frame);
  EXPECT_EQ(std::string(frame->data.begin(), frame->data.end()), "sample");
  EXPECT_EQ(frame->codec, "G711A");
  EXPECT_EQ(frame->sampleRate, 8000u);
  EXPECT_EQ(frame->sampleWidth, 16u);
  EXPECT_EQ(frame->timeMs, 7u);

  const std::string oversizedSound = MakeSoundPayload(0xFFFFFFFF, 0xFFFFFFFF, "samples");
  EXPECT_EQ(ReadLiveFrame(MakeLivePacket(oversizedSound))->data.size(), 7u);
  for (size_t size = 0; size < 4 + 2 + 36; ++size) {
    const std::string truncatedSound = sound.substr(0, size);
    EXPECT_FALSE(ReadLiveFrame(MakeLivePacket(truncatedSound))) << size;
  }
  const std::string video = MakeBytes({0, 1, 0, 0, 1, 0, 'v'});
  EXPECT_EQ(ReadLiveFrame(MakeLivePacket(video))->data.size(), 1u);
}

TEST(BubbleReplayFrame, RejectsWrongLengths) {
  std::string payload(134, '\0');
  payload[4] = kKeyFrame;
  payload[14] = 64;
  payload[18] = 48;
  payload.replace(82, 4, "H265");
  payload.replace(126, 4, "BRS ");
  payload += "frame";
  const auto readWithLength = [&](uint8_t length) {
    payload[3] = static_cast<char>(length);
    return ReadReplayFrame(MakeLivePacket(payload));
  };
  const auto frame = readWithLength(128 + 5);
  ASSERT_TRUE(frame);
  EXPECT_EQ(std::string(frame->data.begin(), frame->data.end()), "frame");
  EXPECT_EQ(frame->codec, "H265");
  EXPECT_EQ(frame->width, 64u);
  EXPECT_EQ(frame->height, 48u);
  EXPECT_FALSE(readWithLength(128 + 6));
  EXPECT_FALSE(readWithLength(128));
  EXPECT_FALSE(readWithLength(0));
  payload[126] = '?';
  EXPECT_EQ(readWithLength(128 + 5)->codec, "H264");
}

// Removes the field that contains the current time, so that a test can compare the other bytes.
std::string RemoveClock(std::string packet) {
  return packet.erase(std::min<size_t>(packet.size(), 6), 4);
}

TEST(BubbleReplayRequest, HasTheFormatOfTheDevicesVersion) {
  const RecordRange range{.channels = {0, 33}, .start = 1000, .end = 2000, .type = 15};
  EXPECT_EQ(RemoveClock(MakePlaybackRequest("1.1", range)),
            MakeBytes({0xAB, 0, 0, 0,  0x25, 8, 1, 0,    0, 0, 2, 0,    0, 0, 0, 0, 0, 0, 0,
                       0,    0, 0, 15, 0,    0, 0, 0xE8, 3, 0, 0, 0xD0, 7, 0, 0, 0, 0, 0, 0}));
  EXPECT_EQ(
      RemoveClock(MakePlaybackRequest("1.0", range)),
      MakeBytes({0xAB, 0, 0, 0, 0x15, 5, 1, 0, 0, 0, 15, 0, 0, 0, 0xE8, 3, 0, 0, 0xD0, 7, 0, 0}));
  EXPECT_EQ(MakePlaybackRequest("2.0", range), "");
}

constexpr char kList[] =
    "HTTP/1.1 200 OK\r\nContent-Type: text/xml\r\n\r\n"
    "<?xml version=\"1.0\"?><bubble version=\"1.1\"><vin0 stream=\"3\">"
    "<stream0 name=\"main.265\" size=\"2560x1440\"/><other/><stream1 name=\"265\" size=\"64\"/>"
    "<stream2 name=\"sub.h265\" size=\"320x240\"/></vin0></bubble>";

TEST(BubbleStreamReply, ListIsReadWhenItIsComplete) {
  const std::string reply = kList;
  for (const size_t missingBytes : {1, 10, 200}) {
    const std::string incompleteReply = reply.substr(0, reply.size() - missingBytes);
    EXPECT_EQ(ReadStreamReply(incompleteReply).kind, StreamReply::kIncomplete);
  }
  const StreamReply parsedReply = ReadStreamReply(reply + "\xAA");
  ASSERT_EQ(parsedReply.kind, StreamReply::kStreamList);
  EXPECT_EQ(parsedReply.version, "1.1");
  EXPECT_EQ(parsedReply.streamCount, 3);
  EXPECT_EQ(parsedReply.remainingData, "\xAA");
  ASSERT_EQ(parsedReply.description.streams.size(), 3u);
  EXPECT_EQ(parsedReply.description.streams[0].codec, "H265");
  EXPECT_EQ(parsedReply.description.streams[0].height, 1440u);
  EXPECT_EQ(parsedReply.description.streams[1].codec, "H265");
  EXPECT_EQ(parsedReply.description.streams[1].height, 64u);
  EXPECT_EQ(parsedReply.description.streams[2].codec, "H264");

  // If at least 1,024 bytes have arrived, the device may have cut off the list.
  std::string longReply = kList;
  longReply.insert(longReply.find("<stream1"), std::string(1024, ' '));
  const StreamReply truncatedReply =
      ReadStreamReply(longReply.substr(0, longReply.find("<stream2")));
  EXPECT_EQ(truncatedReply.kind, StreamReply::kStreamList);
  EXPECT_FALSE(truncatedReply.isComplete);
  EXPECT_EQ(truncatedReply.version, "1.1");
  EXPECT_EQ(truncatedReply.description.streams.size(), 2u);
  EXPECT_TRUE(ReadStreamReply(longReply).isComplete);
  EXPECT_EQ(ReadStreamReply(longReply).description.streams.size(), 3u);
}

TEST(BubbleStreamReply, RecognisesAnswersWithoutAList) {
  std::string nested = "HTTP/1.1 200 OK\n\n<a>";
  for (int i = 0; i < 1500; ++i) nested += "<b>";
  nested += "</a>";
  const std::pair<std::string, StreamReply::Kind> kReplies[] = {
      {"HTTP/1.1 200 OK\r\nContent-Type: text/xml\r\n", StreamReply::kIncomplete},
      {"HTTP 1.1 200 OK\r\n\r\n<bubble/>", StreamReply::kStreamList},
      {"200 OK\r\n\r\n<bubble/>", StreamReply::kStreamList},
      {"HTTP/1.1 200 OK\r\n\r\n<?xml version=\"1.0\"?>" + std::string(1024, ' '),
       StreamReply::kIncomplete},
      {"HTTP/1.1 404 Not Found\r\nContent-Length: 200\r\n\r\n", StreamReply::kRefused},
      {"HTTP/1.1 302\ncontent-TYPE: FLV-Application/octet-stream\n\n", StreamReply::kPacketsOnly},
      {"bubble\r\nContent-Length: 0\r\n\r\n", StreamReply::kRefused},
      {"HTTP/1.1 200 OK\r\n\r\n<other/>" + std::string(1024, ' '), StreamReply::kRefused},
      {nested, StreamReply::kRefused},
  };
  for (const auto& [text, kind] : kReplies) {
    EXPECT_EQ(ReadStreamReply(text).kind, kind) << text.substr(0, 80);
  }
}

}  // namespace
}  // namespace device_link::bubble
