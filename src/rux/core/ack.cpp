#include "rux/core/ack.h"

#include <algorithm>

#include "base/bytes.h"

namespace rux {
namespace {

constexpr size_t kMaxRunBytes = 1200;
constexpr size_t kMaxRunLengthOfVersionOne = 127;
constexpr size_t kMaxRunLengthOfVersionTwo = 63;
constexpr int kMaxExponent = 5;

void AppendRun(std::string& runBytes, const PacketRun& run, Version version) {
  size_t left = run.length;
  while (left > 0) {
    if (version == Version::kOne) {
      const size_t length = std::min(left, kMaxRunLengthOfVersionOne);
      runBytes += static_cast<char>(length << 1 | run.isReceived);
      left -= length;
    } else if (left < kMaxRunLengthOfVersionTwo) {
      runBytes += static_cast<char>(left << 2 | run.isReceived);
      left = 0;
    } else {
      const size_t count = std::min(left / kMaxRunLengthOfVersionTwo, kMaxRunLengthOfVersionTwo);
      runBytes += static_cast<char>(count << 2 | 2 | run.isReceived);
      left -= count * kMaxRunLengthOfVersionTwo;
    }
  }
}

PacketRun DecodeRun(uint8_t byte, Version version) {
  const bool isReceived = byte & 1;
  if (version == Version::kOne) return {isReceived, static_cast<size_t>(byte >> 1)};
  return {isReceived, (byte >> 2) * (byte & 2 ? kMaxRunLengthOfVersionTwo : 1)};
}

}  // namespace

std::string EncodeAckPayload(const AckPayload& ack, Version version) {
  std::string bytes;
  for (const PacketRun& run : ack.runs) AppendRun(bytes, run, version);
  bytes.resize(std::min(bytes.size(), kMaxRunBytes));
  const auto count = static_cast<uint16_t>(bytes.size());
  const auto append = bytes.empty() ? base::AppendLittleEndian16 : base::AppendBigEndian16;

  std::string payload;
  append(payload, ack.firstIndex);
  if (version == Version::kOne) {
    append(payload, count);
  } else {
    uint16_t exponent = 0;
    int64_t bytesPerSecond = ack.bytesPerSecond;
    for (; bytesPerSecond >= 65534; bytesPerSecond /= 10) ++exponent;
    base::AppendLittleEndian16(payload, static_cast<uint16_t>(count | exponent << 12));
    append(payload, static_cast<uint16_t>(bytesPerSecond));
  }
  return payload + bytes;
}

AckPayload DecodeAckPayload(const Packet& ack, Version version) {
  const size_t headSize = version == Version::kOne ? 4 : 6;
  if (ack.payload.size() < headSize) return {};
  const auto payload = base::AsBytes(ack.payload);
  AckPayload result;
  size_t count = 0;
  if (version == Version::kOne) {
    count = base::ReadBigEndian16(&payload[2]);
  } else {
    const uint16_t counts = base::ReadLittleEndian16(&payload[2]);
    count = counts & 0x0FFF;
    const auto read = ack.isShortAck ? base::ReadLittleEndian16 : base::ReadBigEndian16;
    result.bytesPerSecond = read(&payload[4]);
    for (int exponent = std::min(counts >> 12, kMaxExponent); exponent > 0; --exponent) {
      result.bytesPerSecond *= 10;
    }
  }
  if (ack.isShortAck) return result;
  result.firstIndex = base::ReadBigEndian16(&payload[0]);
  for (const uint8_t byte :
       payload.subspan(headSize).first(std::min(count, payload.size() - headSize))) {
    result.runs.push_back(DecodeRun(byte, version));
  }
  return result;
}

}  // namespace rux
