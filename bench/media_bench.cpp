// Measures how fast the media library decodes pictures, compared with FFmpeg alone.
#include <benchmark/benchmark.h>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libswscale/swscale.h>
}

#include <atomic>
#include <cstdlib>
#include <new>
#include <random>

#include "media/decoder.h"
#include "media/frame_buffer.h"
#include "media/recording/recorder.h"
#include "test_support/ffmpeg_handles.h"
#include "test_support/test_video.h"

// Three benchmarks send the same encoded stream through different parts of the media path.
// FfmpegAlone decodes it and converts it to RGBA with FFmpeg's own functions, as the baseline for
// Pipeline, which writes each unit to a MediaBuffer, reads it back and decodes it. FrameBuffer
// replaces the decoder with a recorder that isn't started, and also reports memory allocations,
// which the replaced operator new counts for the whole process. Each benchmark thread has its own
// buffer and decoder, and shares only the constant stream and this counter.
static std::atomic<int64_t> allocations = 0;

// The standard library's default operator new[] and std::allocator end up here too, so strings and
// vectors are counted. Memory that FFmpeg allocates for itself in C isn't.
[[gnu::noinline]] void* operator new(size_t size) {
  ++allocations;
  if (void* memory = std::malloc(size)) return memory;
  throw std::bad_alloc();
}
// Both forms of delete must call free, because the memory comes from malloc.
[[gnu::noinline]] void operator delete(void* memory) noexcept {
  std::free(memory);
}
[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept {
  std::free(memory);
}

namespace {

using media::Codec;
using media::FrameType;
using test_support::AccessUnit;

// Returns a video of two seconds with 1920 x 1080 pixels. It has as much detail and noise as a
// street scene.
const std::vector<AccessUnit>& GetTestStream() {
  // Encoded only once, by the first caller. Other benchmark threads that call at the same time
  // wait for it.
  static const std::vector<AccessUnit> units = [] {
    // The fixed seed gives the same noise in every run, which keeps results comparable.
    std::mt19937 random(1);
    const auto paint = [&](test_support::Picture& picture, int frame, int64_t ms) {
      test_support::PaintTestPicture(picture, frame, ms);
      // The squares cover at most 3000 * 36 = 108,000 pixels, about 5% of the picture, and change
      // with each frame.
      for (int i = 0; i < 3000; ++i) {
        const auto grey = static_cast<uint8_t>(random());
        picture.Fill(random() % 1920, random() % 1000, 6, 6, {grey, grey, grey});
      }
    };
    return test_support::EncodeVideo(paint, {.width = 1920, .height = 1080});
  }();
  return units;
}

MediaFrame MakeFrame(const AccessUnit& unit) {
  return {.type = unit.key ? FrameType::kKeyFrame : FrameType::kVideo,
          .codec = Codec::kH264,
          .ms = static_cast<uint64_t>(unit.ms),
          .data = unit.data};
}

void FfmpegAlone(benchmark::State& state) {
  const std::vector<AccessUnit>& units = GetTestStream();
  const auto decoder = test_support::NewCodecContext(avcodec_find_decoder(AV_CODEC_ID_H264));
  avcodec_open2(decoder.get(), nullptr, nullptr);
  const test_support::FfmpegHandle<AVPacket> packet(av_packet_alloc());
  const test_support::FfmpegHandle<AVFrame> frame(av_frame_alloc());
  // The size stays the same, so this only converts the pixel format.
  SwsContext* const scaler =
      sws_getContext(1920, 1080, AV_PIX_FMT_YUV420P, 1920, 1080, AV_PIX_FMT_RGBA, SWS_BICUBIC,
                     nullptr, nullptr, nullptr);
  std::vector<uint8_t> rgba(1920 * 1080 * 4);
  uint8_t* const planes[] = {rgba.data()};
  const int strides[] = {1920 * 4};

  int64_t pictures = 0;
  for (auto _ : state) {
    for (const AccessUnit& unit : units) {
      // The packet only borrows the unit's memory. The cast is needed because AVPacket has no
      // constant data pointer, although the decoder doesn't write to its input.
      packet->data = const_cast<uint8_t*>(unit.data.data());
      packet->size = static_cast<int>(unit.data.size());
      avcodec_send_packet(decoder.get(), packet.get());
      // A packet can yield no picture or several, because a decoder may hold pictures back.
      // Therefore pictures are counted here, not packets.
      while (avcodec_receive_frame(decoder.get(), frame.get()) == 0) {
        sws_scale(scaler, frame->data, frame->linesize, 0, 1080, planes, strides);
        ++pictures;
      }
    }
  }
  sws_freeContext(scaler);
  state.SetItemsProcessed(pictures);
}
BENCHMARK(FfmpegAlone)->Unit(benchmark::kMillisecond)->UseRealTime()->Threads(1)->Threads(8);

// Measures the complete path of a frame: from the device's thread through the buffer and the
// decoder to the picture for the display.
void Pipeline(benchmark::State& state) {
  const std::vector<AccessUnit>& units = GetTestStream();
  MediaBuffer buffer(10'240'000);
  MediaBuffer::Reader reader(buffer);
  VUDerev decoder;
  int64_t pictures = 0;
  for (auto _ : state) {
    for (const AccessUnit& unit : units) {
      buffer.Write(MakeFrame(unit));
      const auto frame = reader.Read(base::Clock::now());
      // Only units that yield a picture count, as in FfmpegAlone, so the two rates can be
      // compared.
      if (frame && decoder.DecodeVideo(*frame)) ++pictures;
    }
  }
  state.SetItemsProcessed(pictures);
}
BENCHMARK(Pipeline)->Unit(benchmark::kMillisecond)->UseRealTime()->Threads(1)->Threads(8);

// Measures how long it takes to buffer a frame and pass it to the recorder, without decoding or
// recording it.
void FrameBuffer(benchmark::State& state) {
  const std::vector<AccessUnit>& units = GetTestStream();
  MediaBuffer buffer(10'240'000);
  MediaBuffer::Reader reader(buffer);
  media::Recorder recorder(reader);
  int64_t bytes = 0;
  // Read after the setup, so that encoding the stream and creating the buffer and recorder don't
  // count. The reported number is the total of all iterations, not a number per frame.
  const int64_t before = allocations;
  for (auto _ : state) {
    for (const AccessUnit& unit : units) {
      buffer.Write(MakeFrame(unit));
      const MediaFrame frame = *reader.Read(base::Clock::now());
      recorder.WriteIfRecording(frame);
      bytes += frame.data.size();
    }
  }
  state.counters["allocations"] = allocations - before;
  state.SetItemsProcessed(state.iterations() * units.size());
  state.SetBytesProcessed(bytes);
}
BENCHMARK(FrameBuffer);

}  // namespace
