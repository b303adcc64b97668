#include "rux/services/file_commands.h"

#include <algorithm>
#include <cstring>

#include "base/bytes.h"

namespace rux {
namespace {

constexpr std::string_view kCommandPrefix{"\x00\x01\x77\x00\x01\x02\x03\x04", 8};
constexpr size_t kHeaderSize = 32;

}  // namespace

bool IsFileCommand(std::string_view message) {
  return message.starts_with(kCommandPrefix);
}

std::optional<FileCommand> ReadFileCommand(std::string_view message) {
  if (message.size() < kHeaderSize) return std::nullopt;
  return FileCommand{
      .type = static_cast<int>(base::ReadBigEndian32(base::AsBytes(message).data() + 12)),
      .payload = message.substr(kHeaderSize)};
}

void SendFileCommand(StreamOutput& stream, FileCommand::Type type, std::string_view payload) {
  if (!stream.IsConnected()) return;
  std::string message(kCommandPrefix);
  base::AppendBigEndian32(message, 1);
  base::AppendBigEndian32(message, type);
  message.append(12, '\0');
  base::AppendBigEndian32(message, static_cast<uint32_t>(payload.size()));
  message += payload.empty() ? std::string_view("\0", 1) : payload;
  stream.SendMessage(message);
}

std::optional<FileOffer> ReadFileOffer(std::string_view payload) {
  FileOffer offer;
  if (payload.size() < sizeof offer) return std::nullopt;
  std::memcpy(&offer, payload.data(), sizeof offer);
  offer.name[sizeof offer.name - 1] = '\0';
  return offer;
}

void CopySamplesToOffer(const RegularFile& file, FileOffer& offer) {
  constexpr size_t kSampleSize = sizeof offer.headsample;
  const auto copySample = [&](int64_t position, char* to) {
    const std::string data = file.Read(position, kSampleSize);
    std::copy(data.begin(), data.end(), to);
  };
  copySample(0, offer.headsample);
  copySample(offer.filelen / 2, offer.midsample);
  copySample(offer.filelen - static_cast<int64_t>(kSampleSize), offer.tailsample);
}

std::string GetFileNameFromPath(const std::string& path) {
  return path.substr(path.find_last_of("/\\") + 1);
}

std::string EncodeFilePosition(int64_t position) {
  std::string payload;
  base::AppendLittleEndian32(payload, static_cast<uint32_t>(position));
  base::AppendLittleEndian32(payload, static_cast<uint32_t>(position >> 32));
  return payload;
}

int64_t DecodeFilePosition(std::string_view payload) {
  constexpr int64_t kInvalid = -1;
  return payload.size() < 8
             ? kInvalid
             : static_cast<int64_t>(base::ReadLittleEndian64(base::AsBytes(payload).data()));
}

}  // namespace rux
