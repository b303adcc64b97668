/*
 * Records a device's pictures unchanged into one AVI or QuickTime file, with AAC sound copied and
 * other sound encoded. Create fixes the tracks from the first frames and writes the header, Write
 * then sends each frame to its track, and the destructor flushes the encoder and writes the
 * trailer. The pictures set the pace: videoTime_ grows by checked steps of the device's clock, and
 * sound is placed relative to the newest picture. Both tracks share packet_, which WritePacket
 * hands to FFmpeg and gets back blank. Nothing here locks, so calls on one writer must not
 * overlap.
 */
#include "media/file_writer.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <span>

#include "base/log.h"
#include "media/adts.h"
#include "media/g711.h"
#include "media/picture_size.h"

using media::FfmpegHandle;

namespace {

constexpr int kG711Rate = 8000;
constexpr int kAacFrame = 1024;  // samples

void Report(const char* what, const std::string& path, int error) {
  char text[AV_ERROR_MAX_STRING_SIZE] = "";
  av_strerror(error, text, sizeof text);
  base::pluginLog(base::kLogResult, "[VUDerev] %s %s: %s", what, path.c_str(), text);
}

bool IsAvi(const std::string& path) {
  // Without a dot, rfind gives npos, and npos + 1 is 0, so the whole path is compared.
  const std::string extension = path.substr(path.rfind('.') + 1);
  return extension == "avi" || extension == "AVI";
}

// The memory must come from FFmpeg's allocator, because FFmpeg frees it with the parameters. Its
// parsers may read past the end, hence the zeroed padding, which extradata_size leaves out.
bool SetExtradata(AVCodecParameters& parameters, std::span<const uint8_t> data) {
  parameters.extradata =
      static_cast<uint8_t*>(av_mallocz(data.size() + AV_INPUT_BUFFER_PADDING_SIZE));
  if (!parameters.extradata) return false;
  std::ranges::copy(data, parameters.extradata);
  parameters.extradata_size = static_cast<int>(data.size());
  return true;
}

// The packet only borrows the data and has no buffer of its own, so the data must stay valid until
// FFmpeg has taken the packet. FFmpeg then copies it, which is why casting away const does no
// harm.
void Point(AVPacket& packet, std::span<const uint8_t> data) {
  packet.data = const_cast<uint8_t*>(data.data());
  packet.size = static_cast<int>(data.size());
}

// Copies the key frame's parameter sets into the track's description.
bool TakeParameterSets(const MediaFrame& keyFrame, AVCodecParameters& parameters) {
  AVBSFContext* context = nullptr;
  if (av_bsf_alloc(av_bsf_get_by_name("extract_extradata"), &context) < 0) return false;
  const FfmpegHandle<AVBSFContext> filter(context);
  const FfmpegHandle<AVPacket> packet(av_packet_alloc());
  Point(*packet, keyFrame.data);
  if (avcodec_parameters_copy(filter->par_in, &parameters) < 0 || av_bsf_init(filter.get()) < 0 ||
      av_bsf_send_packet(filter.get(), packet.get()) < 0 ||
      av_bsf_receive_packet(filter.get(), packet.get()) < 0)
    return false;
  size_t size = 0;
  // The side data belongs to the packet, which is freed on return, so SetExtradata has to copy it.
  const uint8_t* const sets =
      av_packet_get_side_data(packet.get(), AV_PKT_DATA_NEW_EXTRADATA, &size);
  return sets && SetExtradata(parameters, {sets, size});
}

// A frame without a header is one channel at 8000 samples a second.
media::AdtsHeader AacHeader(std::span<const uint8_t> data) {
  // Size 0 and a frameSize of all the data make CopyAac write the data whole and end its loop.
  const media::AdtsHeader plain{
      .sampleRate = 8000, .channels = 1, .config = 0x1588, .size = 0, .frameSize = data.size()};
  return media::ReadAdtsHeader(data).value_or(plain);
}

}  // namespace

void MP4_FileWriter::CloseFile::operator()(AVFormatContext* file) const {
  avio_closep(&file->pb);
  avformat_free_context(file);
}

std::unique_ptr<MP4_FileWriter> MP4_FileWriter::Create(const std::string& path,
                                                       const MediaFrame& keyFrame,
                                                       const MediaFrame* sound) {
  std::unique_ptr<MP4_FileWriter> writer(new MP4_FileWriter(path));
  if (!writer->Open(keyFrame, sound)) return nullptr;
  return writer;
}

MP4_FileWriter::MP4_FileWriter(const std::string& path) : path_(path), isAvi_(IsAvi(path)) {}

MP4_FileWriter::~MP4_FileWriter() {
  // A trailer may only follow a header that was written. The encoder's last packets must be in the
  // file before the trailer closes it.
  if (!begun_) return;
  if (encoder_) FinishSound();
  const int result = av_write_trailer(file_.get());
  if (result < 0) Report("can't finish the recording", path_, result);
}

bool MP4_FileWriter::Open(const MediaFrame& keyFrame, const MediaFrame* sound) {
  if (isAvi_ && keyFrame.codec == media::Codec::kHevc) {
    base::pluginLog(base::kLogResult, "[VUDerev] HEVC video can't be recorded to the AVI file %s",
                    path_.c_str());
    return false;
  }
  AVFormatContext* file = nullptr;
  avformat_alloc_output_context2(&file, nullptr, isAvi_ ? "avi" : "mov", nullptr);
  file_.reset(file);
  if (!file || !AddVideoTrack(keyFrame)) return false;
  if (sound && !AddSoundTrack(*sound))
    base::pluginLog(base::kLogResult, "[VUDerev] the recording %s has no sound", path_.c_str());

  // With its scheme, or a name such as "gate 12:30.mov" would be taken for an address.
  int result = avio_open(&file->pb, ("file:" + path_).c_str(), AVIO_FLAG_WRITE);
  if (result >= 0) {
    // The tracks must be complete by now, as the header describes them. FFmpeg may also change
    // their time bases here.
    result = avformat_write_header(file, nullptr);
    begun_ = result >= 0;
    if (!begun_) std::filesystem::remove(path_);
  }
  if (!begun_) Report("can't record to", path_, result);
  return begun_;
}

bool MP4_FileWriter::AddVideoTrack(const MediaFrame& keyFrame) {
  const std::optional<media::PictureSize> size = media::GetShownSize(keyFrame.codec, keyFrame.data);
  video_.stream = avformat_new_stream(file_.get(), nullptr);
  if (!size || !video_.stream) return false;
  // An AVI file has a place for a picture at every tick, so its ticks are longer.
  video_.stream->time_base = {1, isAvi_ ? 100 : 1000};
  videoCodec_ = keyFrame.codec;
  AVCodecParameters& parameters = *video_.stream->codecpar;
  parameters.codec_type = AVMEDIA_TYPE_VIDEO;
  parameters.width = size->width;
  parameters.height = size->height;
  if (keyFrame.codec == media::Codec::kHevc) {
    parameters.codec_id = AV_CODEC_ID_HEVC;
    parameters.codec_tag = MKTAG('h', 'v', 'c', '1');  // the only form that QuickTime plays
  } else {
    parameters.codec_id = AV_CODEC_ID_H264;
  }
  // The filter picks its parser by codec_id, so this has to come after the codec is set.
  return TakeParameterSets(keyFrame, parameters);
}

bool MP4_FileWriter::AddSoundTrack(const MediaFrame& sound) {
  copiesSound_ = sound.codec == media::Codec::kAac;
  // The encoder is opened before the track is made, so that a failure leaves no empty track in the
  // file.
  if (!copiesSound_ && !OpenEncoder()) return false;

  AVStream* const track = avformat_new_stream(file_.get(), nullptr);
  if (!track) return false;
  AVCodecParameters& parameters = *track->codecpar;
  if (copiesSound_) {
    const media::AdtsHeader header = AacHeader(sound.data);
    parameters.codec_type = AVMEDIA_TYPE_AUDIO;
    parameters.codec_id = AV_CODEC_ID_AAC;
    parameters.sample_rate = header.sampleRate;
    parameters.frame_size = kAacFrame;
    av_channel_layout_default(&parameters.ch_layout, header.channels);
    const uint8_t config[] = {static_cast<uint8_t>(header.config >> 8),
                              static_cast<uint8_t>(header.config)};
    SetExtradata(parameters, config);
  } else {
    avcodec_parameters_from_context(&parameters, encoder_.get());
  }
  sampleRate_ = parameters.sample_rate;
  track->time_base = {1, sampleRate_};
  sound_.stream = track;
  return true;
}

bool MP4_FileWriter::OpenEncoder() {
  const AVCodec* const codec = avcodec_find_encoder(isAvi_ ? AV_CODEC_ID_MP3 : AV_CODEC_ID_AAC);
  encoder_.reset(avcodec_alloc_context3(codec));
  if (!encoder_) return false;
  encoder_->sample_rate = kG711Rate;
  encoder_->sample_fmt = AV_SAMPLE_FMT_FLTP;
  encoder_->time_base = {1, kG711Rate};
  encoder_->bit_rate = 32'000;
  av_channel_layout_default(&encoder_->ch_layout, 1);
  if (avcodec_open2(encoder_.get(), codec, nullptr) == 0) return true;
  // The destructor takes a non-null encoder_ for one that is open and would flush it.
  encoder_.reset();
  return false;
}

void MP4_FileWriter::Write(const MediaFrame& frame) {
  if (!frame.IsVideo()) {
    // The track holds either copied AAC or encoder output. If the device switches between the two,
    // its sound is left out until it switches back.
    const bool isAac = frame.codec == media::Codec::kAac;
    if (sound_.stream && isAac == copiesSound_) WriteSound(frame);
  } else if (frame.codec == videoCodec_) {
    WriteVideo(frame);
  } else if (!codecChanged_) {
    codecChanged_ = true;
    base::pluginLog(base::kLogResult,
                    "[VUDerev] the stream has another codec now, so its pictures can't go into %s",
                    path_.c_str());
  }
}

void MP4_FileWriter::WriteVideo(const MediaFrame& frame) {
  // The subtraction is unsigned, but the cast makes a clock that goes back negative: 1000 after
  // 1040 gives -40.
  const int64_t deviceStep = video_.written ? static_cast<int64_t>(frame.ms - videoMs_) : 0;
  const int64_t step = VideoStep(deviceStep);
  if (video_.written) videoTime_ += step;
  videoMs_ = frame.ms;
  // Keeps the device's own step, not the corrected one. So when a stream slows to a picture a
  // second, the first step of 1000 may become 66, but the next is below 2 * 1000 and is kept.
  videoStep_ = deviceStep;
  soundSincePicture_ = 0;

  Point(*packet_, frame.data);
  packet_->pts = videoTime_;
  packet_->duration = step;
  if (frame.type == media::FrameType::kKeyFrame) packet_->flags |= AV_PKT_FLAG_KEY;
  WritePacket(video_, {1, 1000});
}

// The milliseconds between two pictures in the file. A device's clock may stand still, go back or
// jump: then they are those of 15 pictures a second.
int64_t MP4_FileWriter::VideoStep(int64_t deviceStep) const {
  constexpr int64_t kUsualStep = 66;
  constexpr int64_t kJump = 500;
  if (deviceStep <= 0) return kUsualStep;
  // Sound that arrived since the last picture shows that time really passed. With 16,000 samples
  // at 8000 Hz, soundMs is 2000, so a step of 3000 is kept; without sound, after a step of 40, it
  // becomes 66.
  const int64_t soundMs = sound_.stream ? soundSincePicture_ * 1000 / sampleRate_ : 0;
  const bool isSlowStream = deviceStep < 2 * videoStep_;
  const bool soundWentOn = deviceStep < 2 * soundMs;
  return deviceStep < kJump || isSlowStream || soundWentOn ? deviceStep : kUsualStep;
}

void MP4_FileWriter::WriteSound(const MediaFrame& frame) {
  if (!PlaceSound(frame.ms)) return;
  if (copiesSound_) {
    CopyAac(frame);
    return;
  }
  media::ExpandG711(frame, expanded_);
  samples_.insert(samples_.end(), expanded_.begin(), expanded_.end());
  soundSincePicture_ += expanded_.size();
  EncodeSound();
}

// Sound follows sound, except where it has left the pictures: after a pause it goes on at its own
// time. False if it is too early for them, which leaves the frame out.
bool MP4_FileWriter::PlaceSound(uint64_t ms) {
  const auto sincePicture = static_cast<int64_t>(ms - videoMs_);
  const bool sameClock = std::abs(sincePicture) < 10'000;
  // If the clocks differ by 10 seconds or more, the frame's time says nothing, and the sound is
  // due at the newest picture. Otherwise, sound 100 ms after a picture at 2000 ms is due at 2100
  // ms, which is sample 16,800 at 8000 Hz.
  const int64_t due = (videoTime_ + (sameClock ? sincePicture : 0)) * sampleRate_ / 1000;
  if (soundTime_ < 0) soundTime_ = std::max<int64_t>(due, 0);

  const int64_t slack = sampleRate_ / 2;
  // soundTime_ is the time of the first sample still waiting in samples_, so the waiting ones
  // count as already placed.
  const int64_t late = due - soundTime_ - static_cast<int64_t>(samples_.size());
  // Within half a second either way, sound simply follows on, so jitter in the timestamps makes no
  // gaps. At 8000 Hz, being 6800 samples late moves soundTime_ forward, while being 4200 early
  // drops the frame.
  if (late > slack) soundTime_ += late;
  return late > -slack;
}

void MP4_FileWriter::CopyAac(const MediaFrame& frame) {
  std::span<const uint8_t> rest = frame.data;
  while (!rest.empty()) {
    // One device frame may hold several AAC frames. Each becomes a packet without its ADTS header,
    // since the track's extradata already carries the configuration.
    const media::AdtsHeader header = AacHeader(rest);
    Point(*packet_, rest.subspan(header.size, header.frameSize - header.size));
    rest = rest.subspan(header.frameSize);
    packet_->pts = soundTime_;
    packet_->duration = kAacFrame;
    packet_->flags |= AV_PKT_FLAG_KEY;
    soundTime_ += kAacFrame;
    soundSincePicture_ += kAacFrame;
    WritePacket(sound_, {1, sampleRate_});
  }
}

// Encodes what fills the encoder's frames.
void MP4_FileWriter::EncodeSound() {
  const size_t frameSize = encoder_->frame_size;
  size_t done = 0;
  // The frame size is the encoder's, as AAC and MP3 differ. With 1024, 1280 waiting samples give
  // one frame, and 256 stay for the next call.
  for (; samples_.size() - done >= frameSize; done += frameSize)
    EncodeFrame({samples_.data() + done, frameSize});
  samples_.erase(samples_.begin(), samples_.begin() + done);
}

void MP4_FileWriter::FinishSound() {
  // Only the last frame may be shorter than the encoder's frame size. The null frame then makes
  // the encoder give out what it still holds.
  if (!samples_.empty()) EncodeFrame(samples_);
  avcodec_send_frame(encoder_.get(), nullptr);
  WriteEncoded();
}

void MP4_FileWriter::EncodeFrame(std::span<const int16_t> samples) {
  const FfmpegHandle<AVFrame> frame(av_frame_alloc());
  frame->format = encoder_->sample_fmt;
  frame->sample_rate = encoder_->sample_rate;
  frame->nb_samples = static_cast<int>(samples.size());
  frame->pts = soundTime_;
  // Advances even if the frame is lost below, so that later sound keeps its place.
  soundTime_ += samples.size();
  if (av_channel_layout_copy(&frame->ch_layout, &encoder_->ch_layout) < 0 ||
      av_frame_get_buffer(frame.get(), 0) < 0)
    return;
  // Maps 16-bit samples to the range from -1 to just below 1, so 16384 becomes 0.5. The single
  // channel fills the first plane.
  std::ranges::transform(samples, reinterpret_cast<float*>(frame->data[0]),
                         [](int16_t sample) { return sample / 32768.f; });
  if (avcodec_send_frame(encoder_.get(), frame.get()) == 0) WriteEncoded();
}

void MP4_FileWriter::WriteEncoded() {
  while (avcodec_receive_packet(encoder_.get(), packet_.get()) == 0)
    WritePacket(sound_, encoder_->time_base);
}

// Writes packet_, whose times are in timeBase.
void MP4_FileWriter::WritePacket(Track& track, AVRational timeBase) {
  av_packet_rescale_ts(packet_.get(), timeBase, track.stream->time_base);
  // Times within a track must rise, but rounding can make them equal. With ticks of 10 ms,
  // pictures at 1000 and 1003 ms both fall on tick 100, and the second moves to 101.
  if (track.written) packet_->pts = std::max(packet_->pts, track.lastTime + 1);
  packet_->dts = packet_->pts;
  packet_->stream_index = track.stream->index;
  track.lastTime = packet_->pts;
  track.written = true;

  const int result = av_interleaved_write_frame(file_.get(), packet_.get());
  // Reports only the first of several failures in a row. A successful write arms the report again.
  if (result < 0 && !failed_) Report("can't write to the recording", path_, result);
  failed_ = result < 0;
}
