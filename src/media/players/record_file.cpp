#include "media/players/record_file.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <filesystem>

#include "base/bytes.h"
#include "base/log.h"

namespace media {
namespace {

// Each frame consists of a 48-byte header, in which all numbers are little-endian, and its data:
//    0  i64  codec               24  u32  size of the data
//    8  i64  not used            28  u32  not 0 for a key frame (video)
//   16  u64  ms since 1970       32  u32  pictures per second (video)
constexpr size_t kHeaderSize = 48;

// The file ends with an index of 2048 bytes:
//     0  text  type of recording          40  i32  positions of the key frames, at most 400
//    32  i32   number of frames         1640  i32  start time in seconds
//    36  u32   number of key frames     1644  i32  end time in seconds
constexpr size_t kIndexSize = 2048;
constexpr size_t kMaxKeyFrames = 400;

std::optional<Codec> FindCodec(const uint8_t* header) {
  constexpr struct {
    uint64_t number;
    Codec codec;
  } kNumbers[] = {{96, Codec::kH264}, {97, Codec::kHevc}, {8, Codec::kAlaw}, {0, Codec::kMulaw}};
  for (const auto& known : kNumbers)
    if (known.number == base::ReadLittleEndian64(header)) return known.codec;
  return std::nullopt;
}

Codec GetCodecOrMulaw(const uint8_t* header) {
  return FindCodec(header).value_or(Codec::kMulaw);
}

}  // namespace

std::optional<RecordFile> RecordFile::Open(const std::string& path) {
  std::error_code error;
  // Refuse pipes, because opening a pipe would block until another program writes to it.
  if (!std::filesystem::is_regular_file(path, error)) return std::nullopt;
  RecordFile file{std::ifstream(path, std::ios::binary)};
  if (!file.ReadKeyFrameIndex()) return std::nullopt;
  return file;
}

bool RecordFile::ReadKeyFrameIndex() {
  const auto size = static_cast<int64_t>(file_.seekg(0, std::ios::end).tellg());
  if (size < static_cast<int64_t>(kHeaderSize + kIndexSize)) {
    base::pluginLog(base::kLogResult, "Fail to located file tail");
    return false;
  }
  framesEnd_ = size - kIndexSize;
  std::array<uint8_t, kIndexSize> index;
  std::array<uint8_t, kHeaderSize> header;
  if (!ReadBytes(framesEnd_, index.data(), index.size()) ||
      !ReadBytes(0, header.data(), header.size())) {
    base::pluginLog(base::kLogResult, "Fail to read file tail");
    return false;
  }

  const size_t count = std::min<size_t>(base::ReadLittleEndian32(&index[36]), kMaxKeyFrames);
  for (size_t i = 0; i < count; ++i) {
    const uint64_t offset = base::ReadLittleEndian32(&index[40 + 4 * i]);
    const bool isInOrder = keyFramePositions_.empty() || offset > keyFramePositions_.back();
    if (offset >= framesEnd_ || !isInOrder) break;
    keyFramePositions_.push_back(offset);
  }
  const auto start = static_cast<int32_t>(base::ReadLittleEndian32(&index[1640]));
  const auto end = static_cast<int32_t>(base::ReadLittleEndian32(&index[1644]));
  duration_ = static_cast<int>(std::clamp<int64_t>(int64_t{end} - start, 0, INT32_MAX));
  startUnixMs_ = base::ReadLittleEndian64(&header[16]);
  const bool isFrame = FindCodec(&header[0]).has_value() && ReadFrameAtPosition(framesEnd_);
  position_ = 0;
  // A file has no index if the device lost its power while it was recording. Such a file can still
  // be played, so accept it if it begins with a frame.
  const bool hasIndex = !keyFramePositions_.empty() &&
                        ReadBytes(keyFramePositions_[0], header.data(), header.size()) &&
                        GetCodecTraits(GetCodecOrMulaw(&header[0])).isVideo;
  if (!hasIndex) {
    keyFramePositions_.clear();
    duration_ = 0;
  }
  if (!hasIndex && !isFrame) {
    base::pluginLog(base::kLogResult, "The file has no frames");
    return false;
  }
  LogKeyFrameIndex(index.data());
  return true;
}

void RecordFile::LogKeyFrameIndex(const uint8_t* index) const {
  const auto isText = [](uint8_t byte) { return std::isprint(byte) != 0; };
  const std::string type(index, std::find_if_not(index, index + 32, isText));
  base::pluginLog(base::kLogDetail, "record type : %s", type.c_str());
  base::pluginLog(base::kLogDetail, "frame count : %d", base::ReadLittleEndian32(index + 32));
  base::pluginLog(base::kLogDetail, "i frame count : %zu", keyFramePositions_.size());
  base::pluginLog(base::kLogDetail, "duration count : %d", duration_);
}

bool RecordFile::ReadBytes(uint64_t position, uint8_t* bytes, size_t size) {
  file_.clear();
  file_.seekg(static_cast<std::streamoff>(position));
  return static_cast<bool>(file_.read(reinterpret_cast<char*>(bytes), size));
}

std::optional<MediaFrame> RecordFile::ReadNextFrame() {
  // Stop after the last key frame in the index, because the frames after it may be incomplete.
  while (!lastKeyFrameRead_ && position_ < framesEnd_) {
    lastKeyFrameRead_ = !keyFramePositions_.empty() && position_ == keyFramePositions_.back();
    const auto next = std::ranges::upper_bound(keyFramePositions_, position_);
    const uint64_t limit = next == keyFramePositions_.end() ? framesEnd_ : *next;
    if (const std::optional<MediaFrame> frame = ReadFrameAtPosition(limit)) return frame;
    base::pluginLog(base::kLogResult, "Invalid head. Try jumping to next I frame position. %llu",
                    static_cast<unsigned long long>(limit));
    position_ = limit;
  }
  return std::nullopt;
}

// Reads the frame at position_. Returns nullopt if the frame extends beyond the position "maxEnd".
std::optional<MediaFrame> RecordFile::ReadFrameAtPosition(uint64_t maxEnd) {
  std::array<uint8_t, kHeaderSize> header;
  if (!ReadBytes(position_, header.data(), header.size())) return std::nullopt;
  const size_t size = base::ReadLittleEndian32(&header[24]);
  const uint64_t dataPosition = position_ + kHeaderSize;
  if (size == 0 || dataPosition + size > maxEnd) return std::nullopt;
  data_.assign(size + MediaFrame::kPadding, 0);
  if (!ReadBytes(dataPosition, data_.data(), size)) return std::nullopt;
  position_ = dataPosition + size;

  const Codec codec = GetCodecOrMulaw(&header[0]);
  const bool isKeyFrame = base::ReadLittleEndian32(&header[28]) != 0;
  const uint32_t frameRate = base::ReadLittleEndian32(&header[32]);
  if (GetCodecTraits(codec).isVideo && frameRate >= 1 && frameRate <= 1000)
    pictureDuration_ = std::chrono::milliseconds(1000 / frameRate);
  return MediaFrame{.type = !GetCodecTraits(codec).isVideo ? FrameType::kSound
                            : isKeyFrame                   ? FrameType::kKeyFrame
                                                           : FrameType::kVideo,
                    .codec = codec,
                    .ms = base::ReadLittleEndian64(&header[16]),
                    .data = {data_.data(), size}};
}

bool RecordFile::Seek(int seconds) {
  if (seconds < 0 || seconds > duration_ || keyFramePositions_.empty()) return false;
  const size_t count = keyFramePositions_.size();
  const size_t wanted = duration_ == 0 ? 0 : count * static_cast<size_t>(seconds) / duration_;
  const size_t index = std::min(wanted, count - 1);
  position_ = keyFramePositions_[index];
  lastKeyFrameRead_ = false;
  base::pluginLog(base::kLogDetail, "Seek sec complete, iframe index : %zu.", index);
  return true;
}

}  // namespace media
