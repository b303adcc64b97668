#include "media/recording/recorder.h"

#include <filesystem>
#include <utility>

#include "base/log.h"
#include "media/picture_size.h"
#include "media/recording/file_writer.h"

namespace media {

Recorder::Recorder(MediaBuffer::Reader& frames) : frames_(frames) {}
Recorder::~Recorder() = default;

void Recorder::Write(const MediaFrame& frame) {
  if (file_) {
    file_->Write(frame);
  } else if (IsRecording()) {
    if (frame.type == FrameType::kKeyFrame) ++keyFrames_;
    if (base::Clock::now() >= nextTry_) Begin();
  }
}

// Waits a moment for sound: AAC can be copied if it is known from the start.
void Recorder::Begin() {
  constexpr int kEnoughFrames = 8;
  constexpr base::milliseconds kRetry{1000};  // the folder or its disk may come
  int frames = 0;
  bool canBegin = false;  // players need the picture's size
  bool hasSound = false;
  std::optional<AdtsHeader> aac;
  frames_.Repeat(keyFrames_, [&](const MediaFrame& frame) {
    if (frames++ == 0) canBegin = GetShownSize(frame.codec, frame.data).has_value();
    if (frame.IsVideo() || hasSound) return;
    hasSound = true;
    if (frame.codec == Codec::kAac) aac = DescribeAac(frame.data);
  });
  if (frames > 0 && !canBegin) {
    keyFrames_ = 0;  // the next one may be better
    Report("the key frame tells no picture size");
  }
  if (!canBegin || (!hasSound && frames < kEnoughFrames)) return;

  std::string whyNot;
  frames_.Repeat(keyFrames_, [&](const MediaFrame& frame) {
    if (!file_ && whyNot.empty()) file_ = MP4_FileWriter::Create(path_, frame, aac, whyNot);
    if (file_) file_->Write(frame);
  });
  if (whyNot.empty()) return;
  nextTry_ = base::Clock::now() + kRetry;
  Report(whyNot);
}

// Once a recording.
void Recorder::Report(const std::string& whyNot) {
  if (std::exchange(reported_, true)) return;
  base::pluginLog(base::kLogResult, "[VUDerev] can't record to %s: %s", path_.c_str(),
                  whyNot.c_str());
}

void Recorder::Start(const std::string& path) {
  Stop();
  path_ = path;
  keyFrames_ = 1;
  nextTry_ = {};
  reported_ = false;
}

std::optional<uint64_t> Recorder::Stop() {
  const std::string path = std::exchange(path_, {});
  if (!file_) return std::nullopt;
  file_.reset();
  std::error_code error;
  const uint64_t size = std::filesystem::file_size(path, error);
  if (error) return std::nullopt;
  return size;
}

}  // namespace media
