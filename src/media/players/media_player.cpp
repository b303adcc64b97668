#include "media/players/media_player.h"

#include <thread>
#include <utility>

#include "base/log.h"
#include "media/ffmpeg_handles.h"
#include "media/picture_convert.h"
#include "media/players/player_clock.h"

using media::FfmpegHandle;

namespace {

class UrlPlayer : public KEPlayer {
 public:
  UrlPlayer(int window, Show show) : window_(window), show_(std::move(show)) {}
  ~UrlPlayer() override;

  bool Start(const std::string& url, bool rtspOverTcp);
  void SeekFile(int seconds) override { clock_.Seek(seconds); }
  int GetIndex() const override { return window_; }

 private:
  bool OpenInput(const std::string& url, bool rtspOverTcp);
  bool OpenDecoder();
  void Run();
  void GoTo(int seconds);
  void Decode(const AVPacket* packet);
  void ShowPicture(const AVFrame& decoded);

  const int window_;
  const Show show_;
  media::PlayerClock clock_;

  // The thread's own, once it runs:
  bool isLive_ = false;
  FfmpegHandle<AVFormatContext> input_;
  AVStream* video_ = nullptr;
  FfmpegHandle<AVCodecContext> decoder_;
  const FfmpegHandle<AVFrame> frame_{av_frame_alloc()};
  media::PictureConverter converter_;
  media::PicturePool pictures_;

  std::thread thread_;
};

UrlPlayer::~UrlPlayer() {
  clock_.Stop();
  if (thread_.joinable()) thread_.join();
}

bool UrlPlayer::Start(const std::string& url, bool rtspOverTcp) {
  if (!OpenInput(url, rtspOverTcp) || !OpenDecoder()) {
    base::pluginLog(base::kLogResult, "[KEPlayer] there is no video to play");
    return false;
  }
  thread_ = std::thread([this] { Run(); });
  return true;
}

bool UrlPlayer::OpenInput(const std::string& url, bool rtspOverTcp) {
  isLive_ = url.starts_with("rtsp");
  AVFormatContext* input = avformat_alloc_context();
  // A stream that has stopped must not hold up the player's end.
  input->interrupt_callback = {
      [](void* clock) -> int { return static_cast<media::PlayerClock*>(clock)->IsStopped(); },
      &clock_};
  AVDictionary* options = nullptr;
  if (isLive_ && rtspOverTcp) av_dict_set(&options, "rtsp_transport", "tcp", 0);
  const int result = avformat_open_input(&input, url.c_str(), nullptr, &options);
  av_dict_free(&options);
  if (result < 0) return false;
  input_.reset(input);
  if (avformat_find_stream_info(input, nullptr) < 0) return false;
  for (unsigned i = 0; i < input->nb_streams; ++i)
    if (input->streams[i]->codecpar->codec_type == AVMEDIA_TYPE_VIDEO) video_ = input->streams[i];
  return video_ != nullptr;
}

// On the graphics card where there is one for it.
bool UrlPlayer::OpenDecoder() {
  const AVCodecParameters& parameters = *video_->codecpar;
  const char* const onCard = parameters.codec_id == AV_CODEC_ID_H264   ? "h264_cuvid"
                             : parameters.codec_id == AV_CODEC_ID_HEVC ? "hevc_cuvid"
                                                                       : "";
  for (const AVCodec* const codec :
       {avcodec_find_decoder_by_name(onCard), avcodec_find_decoder(parameters.codec_id)}) {
    if (!codec) continue;
    decoder_.reset(avcodec_alloc_context3(codec));
    decoder_->thread_count = 8;
    if (avcodec_parameters_to_context(decoder_.get(), &parameters) == 0 &&
        avcodec_open2(decoder_.get(), codec, nullptr) == 0)
      return true;
  }
  return false;
}

void UrlPlayer::Run() {
  base::NameThread("media_player");
  const FfmpegHandle<AVPacket> packet(av_packet_alloc());
  bool hasPictures = false;  // since the start or the last seek
  while (!clock_.IsStopped()) {
    if (const std::optional<int> seconds = clock_.TakeSeek()) GoTo(*seconds);
    if (av_read_frame(input_.get(), packet.get()) >= 0) {
      if (packet->stream_index == video_->index) {
        Decode(packet.get());
        hasPictures = true;
      }
      av_packet_unref(packet.get());
    } else {
      Decode(nullptr);
      if (!std::exchange(hasPictures, false)) clock_.WaitForOwner();
      GoTo(0);
    }
  }
}

void UrlPlayer::GoTo(int seconds) {
  av_seek_frame(input_.get(), -1, int64_t{seconds} * AV_TIME_BASE, AVSEEK_FLAG_BACKWARD);
  avcodec_flush_buffers(decoder_.get());
}

// Null: shows what the decoder still holds.
void UrlPlayer::Decode(const AVPacket* packet) {
  if (avcodec_send_packet(decoder_.get(), packet) < 0) return;
  while (avcodec_receive_frame(decoder_.get(), frame_.get()) == 0) ShowPicture(*frame_);
}

void UrlPlayer::ShowPicture(const AVFrame& decoded) {
  const std::shared_ptr<uint8_t> rgba = pictures_.Take(size_t(decoded.width) * decoded.height * 4);
  if (!converter_.ToRgba(decoded, rgba.get())) return;
  const int64_t ms = av_rescale_q(decoded.best_effort_timestamp, video_->time_base, {1, 1000});
  if (!isLive_ && !clock_.WaitForFrame(ms)) return;
  show_({.width = decoded.width, .height = decoded.height, .rgba = rgba}, window_);
}

}  // namespace

std::unique_ptr<KEPlayer> KEPlayer::Open(const std::string& url, bool rtspOverTcp, int window,
                                         Show show) {
  auto player = std::make_unique<UrlPlayer>(window, std::move(show));
  if (!player->Start(url, rtspOverTcp)) return nullptr;
  return player;
}
