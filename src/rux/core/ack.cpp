#include "rux/core/ack.h"

#include <algorithm>

#include "base/bytes.h"

namespace rux {
namespace {

constexpr size_t kMostRunBytes = 1200;
constexpr size_t kLongestRunOne = 127;
constexpr size_t kLongestRunTwo = 63;
constexpr int kLargestExponent = 5;

void AppendRun(std::string& to, const Run& run, Version version) {
  size_t left = run.length;
  while (left > 0) {
    if (version == Version::kOne) {
      const size_t length = std::min(left, kLongestRunOne);
      to += static_cast<char>(length << 1 | run.hasCome);
      left -= length;
    } else if (left < kLongestRunTwo) {
      to += static_cast<char>(left << 2 | run.hasCome);
      left = 0;
    } else {
      const size_t count = std::min(left / kLongestRunTwo, kLongestRunTwo);
      to += static_cast<char>(count << 2 | 2 | run.hasCome);
      left -= count * kLongestRunTwo;
    }
  }
}

Run ReadRun(uint8_t byte, Version version) {
  const bool hasCome = byte & 1;
  if (version == Version::kOne) return {hasCome, static_cast<size_t>(byte >> 1)};
  return {hasCome, (byte >> 2) * (byte & 2 ? kLongestRunTwo : 1)};
}

}  // namespace

std::string WriteRuns(const Runs& runs, Version version) {
  std::string bytes;
  for (const Run& run : runs.list) AppendRun(bytes, run, version);
  bytes.resize(std::min(bytes.size(), kMostRunBytes));
  const auto count = static_cast<uint16_t>(bytes.size());
  const auto append = bytes.empty() ? base::AppendLittle16 : base::AppendBig16;

  std::string payload;
  append(payload, runs.first);
  if (version == Version::kOne) {
    append(payload, count);
  } else {
    uint16_t exponent = 0;
    int64_t bytesPerSecond = runs.bytesPerSecond;
    for (; bytesPerSecond >= 65534; bytesPerSecond /= 10) ++exponent;
    base::AppendLittle16(payload, static_cast<uint16_t>(count | exponent << 12));
    append(payload, static_cast<uint16_t>(bytesPerSecond));
  }
  return payload + bytes;
}

Runs ReadRuns(const Packet& ack, Version version) {
  const size_t headSize = version == Version::kOne ? 4 : 6;
  if (ack.payload.size() < headSize) return {};
  const auto payload = base::AsBytes(ack.payload);
  Runs runs;
  size_t count = 0;
  if (version == Version::kOne) {
    count = base::ReadBig16(&payload[2]);
  } else {
    const uint16_t counts = base::ReadLittle16(&payload[2]);
    count = counts & 0x0FFF;
    const auto read = ack.isShort ? base::ReadLittle16 : base::ReadBig16;
    runs.bytesPerSecond = read(&payload[4]);
    for (int exponent = std::min(counts >> 12, kLargestExponent); exponent > 0; --exponent) {
      runs.bytesPerSecond *= 10;
    }
  }
  if (ack.isShort) return runs;
  runs.first = base::ReadBig16(&payload[0]);
  for (const uint8_t byte :
       payload.subspan(headSize).first(std::min(count, payload.size() - headSize))) {
    runs.list.push_back(ReadRun(byte, version));
  }
  return runs;
}

}  // namespace rux
