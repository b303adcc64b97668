#include "media_player.h"

#include <strings.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <filesystem>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/gate.h"
#include "base/log.h"
#include "base/thread.h"
#include "media/ffmpeg_handles.h"
#include "media/picture_convert.h"
#include "media/players/picture_crop.h"
#include "media/players/player_clock.h"

using base::Clock;
using media::FfmpegHandle;
using media::PixelBox;
using namespace std::chrono_literals;

// The player shares this data with its playback threads: the size of the pictures, and whether to
// crop them.
struct KEPlayer::Shape {
  // Waits until no playback thread is running the owner's function onFrame. If onFrame itself calls
  // WaitForOwnersCallback, its own thread isn't waited for.
  void WaitForOwnersCallback() {
    gate.CloseAndWaitForCallbacks();
    // Open the gate for the next playback. Stopped playbacks don't call onFrame any more.
    gate.Open();
  }

  base::Gate gate;  // all calls of onFrame pass through this gate
  std::atomic<bool> crop = false;
  std::atomic<int> width = 0;
  std::atomic<int> height = 0;
  std::atomic<int> discWidth = 0;
  std::atomic<int> discHeight = 0;
};

namespace {

bool Refuse(const char* why) {
  base::pluginLog(base::kLogResult, "[KEPlayer] %s", why);
  return false;
}

// Reads the beginning of the input to find out the codecs and picture sizes of its streams. For
// this, FFmpeg opens its own decoders. They get the same limit for the picture size as the player's
// decoder.
bool FindStreamInfo(AVFormatContext& input) {
  std::vector<AVDictionary*> decoderOptions(input.nb_streams);
  for (AVDictionary*& options : decoderOptions)
    av_dict_set_int(&options, "max_pixels", media::kMaxPicturePixels, 0);
  const int result = avformat_find_stream_info(&input, decoderOptions.data());
  for (AVDictionary*& options : decoderOptions) av_dict_free(&options);
  return result >= 0;
}

// Returns the part of a picture that contains the round image of a fisheye lens. Returns nullopt if
// the picture is too dark.
std::optional<PixelBox> FindLensDisc(const AVFrame& picture) {
  constexpr int kThreshold = 80;
  media::GreyPicture luma = media::GetLumaPlane(picture);
  const FfmpegHandle<AVFrame> grey(av_frame_alloc());
  if (!luma.pixels) {
    grey->width = picture.width;
    grey->height = picture.height;
    grey->format = AV_PIX_FMT_GRAY8;
    if (av_frame_get_buffer(grey.get(), 0) < 0 ||
        !media::PictureConverter().Convert(picture, *grey))
      return std::nullopt;
    luma = media::GetLumaPlane(*grey);
  }
  return media::RoundUpToEvenSize(
      picture, media::FindBoxAroundBrightPixels(luma, kThreshold, picture.width / 2));
}

}  // namespace

// Plays one file or stream, from PlayFile until it is stopped. The playback thread keeps this
// object alive, even after the player has been destroyed.
class KEPlayer::Playback : public std::enable_shared_from_this<Playback> {
 public:
  explicit Playback(const KEPlayer& player)
      : onFrame_(player.onFrame),
        user_(player.user_),
        window_(player.window_),
        shape_(player.shape_) {}

  bool Start(const std::string& url, bool overTcp, int bufferSeconds);
  void Stop() { clock_.StopPlayback(); }
  void Seek(int seconds) { clock_.Seek(seconds); }

 private:
  bool OpenInput(const std::string& url, bool overTcp, int bufferSeconds);
  bool MustGiveUpOpening() const { return clock_.IsStopped() || Clock::now() > openUntil_; }
  bool OpenDecoder();
  void PlayUntilStopped();
  bool HasTimestamps() const { return input_->start_time != AV_NOPTS_VALUE; }
  int64_t GetStartTime() const { return HasTimestamps() ? input_->start_time : 0; }
  void SeekInput(int64_t position);
  bool IsBeforeKeyFrame(const AVPacket& packet);
  void DecodeAndShow(const AVPacket* packet);
  void ShowPicture(const AVFrame& decoded);
  FfmpegHandle<AVFrame> CutToDisc(const AVFrame& decoded);

  const OnFrame onFrame_;
  void* const user_;
  const int window_;
  const std::shared_ptr<Shape> shape_;
  media::PlayerClock clock_;

  // Used only by Start, and then by the playback thread that it creates:
  Clock::time_point openUntil_;
  bool isLive_ = false;
  FfmpegHandle<AVFormatContext> input_;
  AVStream* video_ = nullptr;
  base::milliseconds pictureTime_{40};
  // Whether to play the input again at its end. True if pictures were found, or if a seek may have
  // skipped them.
  bool mayHavePictures_ = false;
  // A search for a key frame after a seek. It reads from "distanceBack" before the time
  // "searchEnd", and doubles this distance until it finds a key frame. Both are in units of
  // AV_TIME_BASE.
  struct KeyFrameSearch {
    int64_t searchEnd;
    int64_t distanceBack = 0;
  };
  std::optional<KeyFrameSearch> search_;  // set from a seek until a key frame has been found
  FfmpegHandle<AVCodecContext> decoder_;
  const FfmpegHandle<AVFrame> frame_{av_frame_alloc()};
  // The part of the picture that the lens fills. Nullopt if the pictures aren't cropped, or if this
  // part hasn't been found yet. It is searched for again when the picture size changes.
  std::optional<PixelBox> disc_;
  media::PictureConverter converter_;
  std::vector<uint8_t> rgba_;
};

bool KEPlayer::Playback::Start(const std::string& url, bool overTcp, int bufferSeconds) {
  if (!OpenInput(url, overTcp, bufferSeconds) || !OpenDecoder()) return false;
  shape_->width = decoder_->width;
  shape_->height = decoder_->height;
  shape_->discWidth = shape_->discHeight = 0;  // not known until a picture is cropped
  return base::StartDetachedThread("media_player",
                                   [self = shared_from_this()] { self->PlayUntilStopped(); });
}

bool KEPlayer::Playback::OpenInput(const std::string& url, bool overTcp, int bufferSeconds) {
  constexpr auto kOpenTimeout = 10s;
  av_log_set_level(AV_LOG_PANIC);  // otherwise FFmpeg logs a line for every damaged frame
  isLive_ = strncasecmp(url.c_str(), "rtsp", 4) == 0;
  openUntil_ = Clock::now() + kOpenTimeout;
  AVFormatContext* input = avformat_alloc_context();
  // FFmpeg calls this function while it waits for a server, and gives up when the result is true.
  input->interrupt_callback = {
      [](void* playback) -> int { return static_cast<Playback*>(playback)->MustGiveUpOpening(); },
      this};
  AVDictionary* options = nullptr;
  if (isLive_) {
    // Live pictures are shown as soon as they arrive, so FFmpeg needn't measure the frame rate
    // before playing.
    av_dict_set(&options, "fpsprobesize", "0", 0);
    if (overTcp) av_dict_set(&options, "rtsp_transport", "tcp", 0);
    if (bufferSeconds > 0)
      av_dict_set_int(&options, "buffer_size", std::min(bufferSeconds, 2000) * 1'000'000, 0);
  }
  // Put "file:" before the name of a file. Otherwise FFmpeg would treat "12:30.mov" as an address.
  std::error_code error;
  const char* const scheme = std::filesystem::exists(url, error) ? "file:" : "";
  const int result = avformat_open_input(&input, (scheme + url).c_str(), nullptr, &options);
  av_dict_free(&options);
  if (result < 0) return Refuse("Couldn't open input stream.");
  input_.reset(input);
  if (!FindStreamInfo(*input)) return Refuse("Couldn't find stream information.");
  for (unsigned i = 0; i < input->nb_streams; ++i) {
    AVStream* const stream = input->streams[i];
    const bool isCover = stream->disposition & AV_DISPOSITION_ATTACHED_PIC;
    if (stream->codecpar->codec_type == AVMEDIA_TYPE_VIDEO && (!isCover || !video_))
      video_ = stream;
  }
  if (!video_) return Refuse("Didn't find a video stream.");
  for (unsigned i = 0; i < input->nb_streams; ++i)
    if (input->streams[i] != video_) input->streams[i]->discard = AVDISCARD_ALL;
  const double frameRate = av_q2d(av_guess_frame_rate(input, video_, nullptr));
  if (frameRate >= 0.01 && frameRate <= 1000)
    pictureTime_ = base::milliseconds(std::lround(1000 / frameRate));
  openUntil_ = Clock::time_point::max();
  return true;
}

// Opens a decoder on the graphics card if possible, otherwise one on the processor.
bool KEPlayer::Playback::OpenDecoder() {
  const AVCodecParameters& parameters = *video_->codecpar;
  const char* const onCard = parameters.codec_id == AV_CODEC_ID_H264   ? "h264_cuvid"
                             : parameters.codec_id == AV_CODEC_ID_HEVC ? "hevc_cuvid"
                                                                       : "";
  for (const AVCodec* const codec :
       {avcodec_find_decoder_by_name(onCard), avcodec_find_decoder(parameters.codec_id)}) {
    if (!codec) continue;
    decoder_.reset(avcodec_alloc_context3(codec));
    decoder_->thread_count = 8;
    decoder_->max_pixels = media::kMaxPicturePixels;
    // Decode live video with threads that share the work on each picture. Threads that work on
    // different pictures would delay the video by several frames.
    if (isLive_) decoder_->thread_type = FF_THREAD_SLICE;
    // Don't log an error if there is no suitable graphics card.
    decoder_->log_level_offset = AV_LOG_TRACE;
    if (avcodec_parameters_to_context(decoder_.get(), &parameters) == 0 &&
        avcodec_open2(decoder_.get(), codec, nullptr) == 0)
      return true;
  }
  return Refuse(decoder_ ? "Could not open codec." : "Codec not found.");
}

void KEPlayer::Playback::PlayUntilStopped() {
  const FfmpegHandle<AVPacket> packet(av_packet_alloc());
  while (!clock_.IsStopped()) {
    if (const std::optional<int> seconds = clock_.TakeSeekRequest()) {
      search_ = {std::max(*seconds, 0) * int64_t{AV_TIME_BASE}};
      SeekInput(search_->searchEnd);
      mayHavePictures_ = true;
    }
    if (av_read_frame(input_.get(), packet.get()) >= 0) {
      if (packet->stream_index == video_->index && !IsBeforeKeyFrame(*packet))
        DecodeAndShow(packet.get());
      av_packet_unref(packet.get());
    } else {
      DecodeAndShow(nullptr);
      if (!std::exchange(mayHavePictures_, false)) {
        base::pluginLog(base::kLogResult, "[KEPlayer] there are no more pictures to play");
        clock_.WaitForSeekOrStop();
      }
      SeekInput(0);
    }
  }
  decoder_.reset();
  input_.reset();
}

// Continues reading at "position", which is the time since the beginning of the input in units of
// AV_TIME_BASE.
void KEPlayer::Playback::SeekInput(int64_t position) {
  position += GetStartTime();
  // In a file, continue after the requested position if there is no suitable position before it.
  const int64_t latest = isLive_ ? position : INT64_MAX;
  const int result = avformat_seek_file(input_.get(), -1, INT64_MIN, position, latest, 0);
  // FFmpeg can't seek by time in a file without timestamps. Go to its beginning instead.
  if (result < 0 && !HasTimestamps()) av_seek_frame(input_.get(), -1, 0, AVSEEK_FLAG_BYTE);
  avcodec_flush_buffers(decoder_.get());
}

// Returns whether to skip this packet after a seek, because no key frame has been found yet. If
// necessary, seeks further back, since pictures can't be decoded without the key frame before them.
bool KEPlayer::Playback::IsBeforeKeyFrame(const AVPacket& packet) {
  const bool isGood = packet.flags & AV_PKT_FLAG_KEY || packet.dts == AV_NOPTS_VALUE;
  if (isLive_ || isGood) search_.reset();
  if (!search_) return false;
  auto& [end, back] = *search_;
  const int64_t time = av_rescale_q(packet.dts, video_->time_base, AV_TIME_BASE_Q) - GetStartTime();
  if (back > 0 && time < end) return true;
  if (back == 0) end = std::min(end, time);  // the requested time may be after the end of the file
  back = std::max(2 * back, int64_t{AV_TIME_BASE});
  const int64_t begin = end - back;
  SeekInput(begin);
  if (begin < 0) search_.reset();
  return true;
}

// Decodes a packet and shows the pictures that it completes. If the packet is null, shows the
// pictures that are still in the decoder at the end of the input.
void KEPlayer::Playback::DecodeAndShow(const AVPacket* packet) {
  if (avcodec_send_packet(decoder_.get(), packet) < 0) return;
  while (avcodec_receive_frame(decoder_.get(), frame_.get()) == 0) ShowPicture(*frame_);
}

void KEPlayer::Playback::ShowPicture(const AVFrame& decoded) {
  if (clock_.IsStopped()) return;  // another playback may be using shape_ by now
  const FfmpegHandle<AVFrame> picture = CutToDisc(decoded);
  rgba_.resize(size_t(picture->width) * picture->height * 4);
  if (!converter_.ConvertToRgba(*picture, rgba_.data())) return;
  const int64_t ms = av_rescale_q(decoded.best_effort_timestamp, video_->time_base, {1, 1000});
  mayHavePictures_ = true;
  if (isLive_ ? clock_.IsStopped() : !clock_.WaitUntilFrameIsDue(ms, pictureTime_)) return;
  shape_->gate.RunIfOpen([&] {
    if (!onFrame_ || clock_.IsStopped()) return;
    onFrame_(picture->width, picture->height, rgba_.data(), static_cast<int>(rgba_.size()), false,
             0, window_, nullptr, user_);
  });
}

FfmpegHandle<AVFrame> KEPlayer::Playback::CutToDisc(const AVFrame& decoded) {
  const bool isOtherSize = shape_->width != decoded.width || shape_->height != decoded.height;
  shape_->width = decoded.width;
  shape_->height = decoded.height;
  if (!shape_->crop || isOtherSize) disc_.reset();
  if (shape_->crop && !disc_) disc_ = FindLensDisc(decoded);

  const PixelBox part = disc_.value_or(PixelBox{0, 0, decoded.width, decoded.height});
  shape_->discWidth = part.Width();
  shape_->discHeight = part.Height();
  return media::CropPicture(decoded, part);
}

// --- KEPlayer ------------------------------------------------------------------------------------

KEPlayer::KEPlayer(void* user, void*, int window)
    : user_(user), window_(window), shape_(std::make_shared<Shape>()) {}

KEPlayer::~KEPlayer() {
  StopPlay();
}

bool KEPlayer::PlayFile(const char* path, bool, bool, long long, OnOpen) {
  return Play(path, false, 0);
}

bool KEPlayer::PlayFile(const char* path, bool, bool, bool overTcp, int bufferSeconds, long long,
                        OnOpen) {
  return Play(path, overTcp, bufferSeconds);
}

bool KEPlayer::Play(const char* path, bool overTcp, int bufferSeconds) {
  const auto playback = path ? std::make_shared<Playback>(*this) : nullptr;
  std::unique_lock lock(mutex_);
  const std::shared_ptr<Playback> before = playback_.lock();
  playback_ = playback;  // set before Start is called, so that StopPlay can cancel the start
  lock.unlock();
  if (before) before->Stop();
  shape_->WaitForOwnersCallback();
  return playback && playback->Start(path, overTcp, bufferSeconds);
}

void KEPlayer::StopPlay() {
  std::unique_lock lock(mutex_);
  const std::shared_ptr<Playback> playback = playback_.lock();
  lock.unlock();
  if (playback) playback->Stop();
  shape_->WaitForOwnersCallback();
}

void KEPlayer::SeekFile(int seconds) {
  const std::lock_guard lock(mutex_);
  if (const auto playback = playback_.lock()) playback->Seek(seconds);
}

void KEPlayer::EnableCrop(bool on) {
  shape_->crop = on;
}

int KEPlayer::VideoWidth() const {
  return shape_->crop ? shape_->discWidth : shape_->width;
}

int KEPlayer::VideoHeight() const {
  return shape_->crop ? shape_->discHeight : shape_->height;
}

bool KEPlayer::WallMode() const {
  return shape_->crop && shape_->discWidth > 1.28f * shape_->discHeight;
}
