#include "rux/core/packet.h"

#include <gmock/gmock.h>

#include <functional>

#include "rux/core/ack.h"
#include "rux/core/version_rules.h"
#include "test_rux/test_endpoint.h"

namespace rux {
namespace {

TEST(Packet, EncodesTheExpectedBytes) {
  const Packet keepAlive{.type = Packet::kKeepAlive, .streamId = 0x1234, .index = 1};
  const Packet ackRequest{
      .type = Packet::kAckRequest, .streamId = 0x1234, .transmissionNumber = 0x102};
  const Packet registration{.type = Packet::kRegisterAtRelay, .relayKey = 2083};
  Packet data{.type = Packet::kData,
              .streamId = 0x1234,
              .transmissionNumber = 0x102,
              .index = 9,
              .channel = 1};
  data.requestsAck = true;
  data.relayKey = 5;
  data.payload = "ab";
  const struct {
    const Packet& packet;
    const char* versionOne;
    const char* versionTwo;
  } kCases[] = {
      {keepAlive, "1234000000010100ecca", "1234000000010001edc9"},
      {ackRequest, "1234010200000608e6c1", "1234010200000006ecc3"},
      {registration, "00000000000008b0f74f00000823", "00000000000085087af700000823"},
      {data, "12340102000947b1a50f616200000005", "1234010200098f075db9616200000005"},
  };
  for (const auto& testCase : kCases) {
    EXPECT_EQ(ToHex(EncodePacket(testCase.packet, Version::kOne)), testCase.versionOne);
    EXPECT_EQ(ToHex(EncodePacket(testCase.packet, Version::kTwo)), testCase.versionTwo);
  }
}

TEST(Packet, EncodesAcksWithTheExpectedBytes) {
  Packet ack{.type = Packet::kAck, .streamId = 0x1234, .transmissionNumber = 11, .index = 3};
  const auto encode = [&](AckPayload ackPayload, int64_t bytesPerSecond, Version version) {
    ackPayload.bytesPerSecond = bytesPerSecond;
    const std::string payload = EncodeAckPayload(ackPayload, version);
    ack.payload = payload;
    return ToHex(EncodePacket(ack, version));
  };
  EXPECT_EQ(encode({4, 0, {{true, 6}}}, 0, Version::kOne), "1234000b00030400e9bd000400010d");
  ack.requestsAck = ack.isIdleAck = true;
  EXPECT_EQ(encode({4, 0, {{true, 65}}}, 333'300, Version::kTwo),
            "1234000b00030284eb390004021082320709");
  ack.requestsAck = ack.isIdleAck = false;
  ack.isShortAck = true;
  ack.channel = 1;
  EXPECT_EQ(encode({3}, 1000, Version::kOne), "1234000b00034402a9bb03000000");
  EXPECT_EQ(encode({3}, 1000, Version::kTwo), "1234000b00030844e57903000000e803");

  // All packets up to 9 have arrived except 3. Then 3 arrives, too.
  ack = {
      .type = Packet::kAck, .streamId = 0x0102, .transmissionNumber = 10, .index = 3, .channel = 1};
  EXPECT_EQ(encode({4, 0, {{true, 6}}}, 0, Version::kOne), "0102000a00034400baf0000400010d");
  EXPECT_EQ(encode({4, 0, {{true, 6}}}, 0, Version::kTwo), "0102000a00030804f6ec00040100000019");
  ack = {.type = Packet::kAck,
         .streamId = 0x0102,
         .transmissionNumber = 11,
         .index = 10,
         .channel = 1};
  ack.isShortAck = true;
  EXPECT_EQ(encode({10}, 0, Version::kOne), "0102000b000a4402bae60a000000");
  EXPECT_EQ(encode({10}, 0, Version::kTwo), "0102000b000a0844f6a40a0000000000");
}

// The packets of a stream that has the id 0x0102 at the client and 0x0304 at the server.
TEST(Packet, EncodesAllPacketsOfAStreamWithTheExpectedBytes) {
  const std::string payload("\0\0\0\x02hi", 6);
  Packet message{.type = Packet::kData,
                 .streamId = 0x0304,
                 .transmissionNumber = 1,
                 .channel = 1,
                 .payload = payload};
  message.requestsAck = true;
  const auto makeRelayedMessage = [&](Version version) {
    Packet packet = message;
    packet.relayKey = HashRelayChannelName("relay-channel-0001", version);
    return packet;
  };
  const auto makeRegistration = [](Version version) {
    return Packet{.type = Packet::kRegisterAtRelay,
                  .relayKey = HashRelayChannelName("relay-channel-0001", version)};
  };
  const struct {
    std::function<Packet(Version)> packet;
    const char* versionOne;
    const char* versionTwo;
  } kCases[] = {
      {[](Version) { return Packet{.type = Packet::kConnect, .index = 1}; }, "0000000000010300fcfe",
       "0000000000010003fffb"},
      {[](Version) { return Packet{.type = Packet::kConnect, .streamId = 0x0304, .index = 3}; },
       "0304000000030300f9f8", "0304000000030003fcf5"},
      {[](Version) { return Packet{.type = Packet::kClose, .streamId = 7}; },
       "0007000000000500faf8", "0007000000000005fff3"},
      {[](Version) { return Packet{.type = Packet::kP2pMessage}; }, "0000000000000004fffb",
       "0000000000002000dfff"},
      {[&](Version) { return message; }, "0304000100004701b5f9000000026869",
       "0304000100000a07f2f3000000026869"},
      {makeRelayedMessage, "03040001000047b1b5490000000268693cc16fef",
       "0304000100008f076df30000000268693cc2f3e8"},
      {makeRegistration, "00000000000008b0f74f3cc16fef", "00000000000085087af73cc2f3e8"},
  };
  for (const auto& testCase : kCases) {
    EXPECT_EQ(ToHex(EncodePacket(testCase.packet(Version::kOne), Version::kOne)),
              testCase.versionOne);
    EXPECT_EQ(ToHex(EncodePacket(testCase.packet(Version::kTwo), Version::kTwo)),
              testCase.versionTwo);
  }
}

TEST(Packet, EncodesHandshakeMessagesWithTheExpectedBytes) {
  sockaddr_in address{};
  address.sin_port = htons(8000);
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  EXPECT_EQ(
      ToHex(EncodeHandshakeMessage(
          {.address = address, .streamId = 0x1234, .state = 1, .attemptId = 0xA1B2C3D4}, 3, false)),
      "00021f407f000001000000000000000012340000000000000000000004a1b2c3d40000000000");
  EXPECT_EQ(ToHex(EncodeHandshakeMessage(
                {.address = address, .streamId = 0x1234, .responderClock = 0x01020304}, 2, true)),
            "10021f407f000001000000000000000034120000000000000102030401000000000000000000");
}

TEST(Packet, RejectsInvalidPackets) {
  const auto makeDatagram = [](int flags, size_t payload = 0) {
    std::string datagram(10 + payload, '\0');
    datagram[6] = static_cast<char>(flags);
    datagram[7] = static_cast<char>(flags >> 8);
    const uint16_t checksum = ~static_cast<uint16_t>(flags);
    datagram[8] = static_cast<char>(checksum);
    datagram[9] = static_cast<char>(checksum >> 8);
    return datagram;
  };
  EXPECT_TRUE(DecodePacket(makeDatagram(0x0007), Version::kOne));
  EXPECT_TRUE(DecodePacket(makeDatagram(0x0700), Version::kTwo));
  // The payload of a packet from a relay doesn't include the relay key.
  EXPECT_TRUE(DecodePacket(makeDatagram(0x5007, 4), Version::kOne)->payload.empty());
  const struct {
    const char* name;
    std::string versionOne, versionTwo;
  } kCases[] = {
      {"truncated", makeDatagram(7).substr(0, 9), makeDatagram(0x700).substr(0, 9)},
      {"damaged", makeDatagram(7).replace(0, 1, "x"), makeDatagram(0x700).replace(0, 1, "x")},
      {"on channel 2", makeDatagram(0x87), makeDatagram(0x710)},
      {"of unknown type", makeDatagram(0x9), makeDatagram(0x900)},
      {"without a relay key", makeDatagram(0x1007), makeDatagram(0x701)},
  };
  EXPECT_TRUE(DecodePacket(makeDatagram(0x3007, 4), Version::kOne)->isForRelay);
  EXPECT_TRUE(DecodePacket(makeDatagram(0x781, 4), Version::kTwo)->isForRelay);
  EXPECT_EQ(DecodePacket(makeDatagram(0x407), Version::kOne)->type, Packet::kP2pMessage);
  EXPECT_EQ(DecodePacket(makeDatagram(0x720), Version::kTwo)->type, Packet::kP2pMessage);
  for (const auto& testCase : kCases) {
    EXPECT_FALSE(DecodePacket(testCase.versionOne, Version::kOne)) << testCase.name;
    EXPECT_FALSE(DecodePacket(testCase.versionTwo, Version::kTwo)) << testCase.name;
  }
}

TEST(Ack, DecodesEncodedRunsOfAnyLength) {
  const struct {
    size_t length;
    const char* versionOne;
    const char* versionTwo;
  } kCases[] = {{1, "03", "05"}, {200, "ff93", "0f2d"}, {300, "ffff5d", "13c1"}};
  for (const auto& testCase : kCases) {
    for (const Version version : {Version::kOne, Version::kTwo}) {
      const AckPayload ackPayload{
          9, 0, {{true, testCase.length}, {false, 63}, {true, testCase.length}}};
      const std::string payload = EncodeAckPayload(ackPayload, version);
      const size_t headerSize = version == Version::kOne ? 4 : 6;
      const std::string expected =
          version == Version::kOne ? testCase.versionOne : testCase.versionTwo;
      EXPECT_EQ(ToHex(payload.substr(headerSize)).substr(0, expected.size()), expected);

      const AckPayload decoded =
          DecodeAckPayload({.type = Packet::kAck, .payload = payload}, version);
      size_t received = 0, missing = 0;
      for (const auto& run : decoded.runs) (run.isReceived ? received : missing) += run.length;
      EXPECT_EQ(received, 2 * testCase.length);
      EXPECT_EQ(missing, 63u);
    }
  }
}

}  // namespace
}  // namespace rux
