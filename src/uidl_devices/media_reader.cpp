#include "uidl_devices/media_reader.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "av.h"
#include "base/gate.h"
#include "base/log.h"
#include "base/thread.h"

namespace uidl {
namespace {

constexpr size_t kLargestFrame = 1 << 20;
constexpr size_t kSoundBufferSize = 1024;
// Sound is read only while at least this many frames are queued. This delay leaves time to request
// lost frames again.
constexpr int kMinQueuedSounds = 30;
constexpr milliseconds kVideoPause{10};
constexpr milliseconds kSoundPause{25};

struct Codec {
  uint16_t number;
  const char* name;
};
constexpr Codec kVideoCodecs[] = {{76, "MPEG4"}, {77, "H263"}, {78, "H264"}, {79, "MJPEG"}};
constexpr Codec kSoundCodecs[] = {{136, "AAC"}, {137, "G711U"}, {138, "G711A"}, {139, "ADPCM"},
                                  {140, "PCM"}, {141, "SPEEX"}, {142, "MP3"},   {143, "G726"}};

const char* FindCodecName(std::span<const Codec> codecs, uint16_t number) {
  const auto found = std::ranges::find(codecs, number, &Codec::number);
  return found == codecs.end() ? nullptr : found->name;
}

// Returns the codec's name, or null if the codec is unknown. In recordings, H.265 can have an
// unknown number, and is recognised by the first bytes of "data".
const char* FindVideoCodecName(uint16_t number, std::span<const uint8_t> data, MediaSource source) {
  constexpr uint8_t kH265[] = {0, 0, 0, 1, 9, 0x10, 0, 0};
  if (const char* codec = FindCodecName(kVideoCodecs, number)) return codec;
  const bool isH265 = source == MediaSource::kRecording && data.size() >= sizeof kH265 &&
                      std::equal(std::begin(kH265), std::end(kH265), data.begin());
  return isH265 ? "H265" : nullptr;
}

// Returns whether a frame marks the end of a recording. Such a frame consists of a start code and
// zeros.
bool IsEndOfRecording(std::span<const uint8_t> data) {
  return (data.size() == 8 || data.size() == 16) && data[3] == 1 &&
         std::ranges::count(data, 0) == std::ssize(data) - 1;
}

uint32_t SampleRate(uint8_t flags) {
  constexpr uint32_t kRates[] = {8000, 11000, 12000, 16000, 22000, 24000, 32000, 44000, 48000};
  const size_t index = flags >> 2;
  return index < std::size(kRates) ? kRates[index] : static_cast<uint32_t>(index);
}

}  // namespace

struct MediaReader::Shared {
  const std::shared_ptr<AvClient> client;
  const MediaSource source;
  const OnFrame onFrame;
  base::Gate gate{};  // lets the destructor wait for calls of onFrame

  std::mutex mutex;
  std::condition_variable stopped;
  std::atomic<bool> stop = false;
  bool unknownCodecReported = false;  // used only on the video thread

  void ReadVideo();
  void ReadSound();
  bool DeliverVideo(const AV_FrameInfo& info, std::span<uint8_t> data);
  void CallOnFrame(const MediaFrame& frame) {
    gate.RunIfOpen([&] { onFrame(frame); });
  }
  void ReportUnknownCodec(const AV_FrameInfo& info);
  // Waits for this time before the next attempt to read a frame. Returns false if the reader has to
  // stop or the session has ended.
  bool WaitForMore(milliseconds time) {
    std::unique_lock lock(mutex);
    stopped.wait_for(lock, time, [this] { return stop.load(); });
    return !stop && client->status() == 0;
  }
};

MediaReader::MediaReader(std::shared_ptr<AvClient> client, MediaSource source, OnFrame onFrame)
    : shared_(new Shared{std::move(client), source, std::move(onFrame)}) {
  base::StartThread(video_, "uidl_video", [shared = shared_] { shared->ReadVideo(); });
  base::StartThread(sound_, "uidl_sound", [shared = shared_] { shared->ReadSound(); });
}

MediaReader::~MediaReader() {
  {
    const std::lock_guard lock(shared_->mutex);
    shared_->stop = true;
  }
  shared_->stopped.notify_all();
  const bool areCallsFinished = shared_->gate.CloseAndWaitForCallbacks();
  for (std::thread* thread : {&video_, &sound_}) {
    if (!thread->joinable()) continue;
    if (areCallsFinished) {
      thread->join();
    } else {
      // This thread is inside onFrame, which has called this destructor or waits for it. Joining
      // the thread would be a deadlock.
      thread->detach();
    }
  }
}

void MediaReader::Shared::ReadVideo() {
  std::vector<uint8_t> buffer(kLargestFrame);
  while (!stop) {
    AV_FrameInfo info{};
    FrameBuffers buffers{buffer, {reinterpret_cast<uint8_t*>(&info), sizeof info}};
    const int length = client->ReadVideo(buffers);
    if (length == AV_ER_BUFFER_TOO_SMALL) client->DropNextVideoFrame();
    if (length < 0) {
      if (!WaitForMore(kVideoPause)) return;
      continue;
    }
    if (!DeliverVideo(info, std::span(buffer).first(length))) return;
  }
}

// Passes a frame to onFrame. Returns false at the end of a recording.
bool MediaReader::Shared::DeliverVideo(const AV_FrameInfo& info, std::span<uint8_t> data) {
  if (source == MediaSource::kRecording && IsEndOfRecording(data)) {
    CallOnFrame(
        {{.data = data.first(8), .type = base::kSound, .timeMs = info.time, .codec = "H264"},
         info.value,
         true});
    return false;
  }
  const char* codec = FindVideoCodecName(info.codec, data, source);
  if (!codec) {
    ReportUnknownCodec(info);
    return true;
  }
  CallOnFrame({{.data = data,
                .type = info.flags != 0 ? base::kKeyFrame : base::kVideo,
                .timeMs = info.time,
                .codec = codec,
                .width = info.size >> 16,
                .height = info.size & 0xFFFF},
               info.value});
  return true;
}

// Logs the first frame with an unknown codec. Such frames can't be shown.
void MediaReader::Shared::ReportUnknownCodec(const AV_FrameInfo& info) {
  if (std::exchange(unknownCodecReported, true)) return;
  base::pluginLog(base::kLogResult,
                  "Unknow videocode, uiWidth:%u, uiHeight:%u, flags:%d, reserve2:%d, codec:%d",
                  info.size >> 16, info.size & 0xFFFF, info.flags, info.reserved2[0], info.codec);
}

void MediaReader::Shared::ReadSound() {
  std::vector<uint8_t> buffer(kSoundBufferSize);
  while (!stop) {
    AV_FrameInfo info{};
    FrameBuffers buffers{buffer, {reinterpret_cast<uint8_t*>(&info), sizeof info}};
    const int length =
        client->CountUnreadSoundFrames() < kMinQueuedSounds ? 0 : client->ReadSound(buffers);
    if (length <= 0) {
      if (!WaitForMore(kSoundPause)) return;
      continue;
    }
    const char* codec = FindCodecName(kSoundCodecs, info.codec);
    if (!codec) continue;
    CallOnFrame({{.data = std::span(buffer).first(length),
                  .type = base::kSound,
                  .timeMs = info.time,
                  .codec = codec,
                  .width = info.size >> 16,
                  .height = info.size & 0xFFFF,
                  .sampleRate = SampleRate(info.flags),
                  .sampleWidth = info.flags & 2 ? 16u : 8u,
                  .channels = info.flags & 1 ? 2u : 1u}});
  }
}

}  // namespace uidl
