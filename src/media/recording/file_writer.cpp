#include "media/recording/file_writer.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <span>
#include <utility>

#include "base/log.h"
#include "media/output_file.h"
#include "media/picture_size.h"
#include "media/recording/merge_fragments.h"
#include "media/video_decoder.h"

using media::AdtsHeader;
using media::FfmpegHandle;
using media::GetFfmpegErrorText;

namespace {

constexpr int kSamplesPerAacFrame = 1024;

// QuickTime files are written in fragments. If this process crashes, everything except the newest
// fragment can still be played. Each track's first fragment states when the track begins.
constexpr char kFragmentFlags[] = "empty_moov+frag_keyframe+frag_discont";
// In microseconds. A fragment usually ends at the next key frame, but key frames may be far apart.
constexpr int kMaxFragmentDuration = 5'000'000;

void LogError(const char* failure, const std::string& path, int error) {
  base::pluginLog(base::kLogResult, "[VUDerev] %s %s: %s", failure, path.c_str(),
                  GetFfmpegErrorText(error).c_str());
}

bool IsAvi(const std::string& path) {
  const std::string extension = path.substr(path.rfind('.') + 1);
  return extension == "avi" || extension == "AVI";
}

bool SetExtradata(AVCodecParameters& parameters, std::span<const uint8_t> data) {
  parameters.extradata =
      static_cast<uint8_t*>(av_mallocz(data.size() + AV_INPUT_BUFFER_PADDING_SIZE));
  if (!parameters.extradata) return false;
  std::ranges::copy(data, parameters.extradata);
  parameters.extradata_size = static_cast<int>(data.size());
  return true;
}

void SetPacketData(AVPacket& packet, std::span<const uint8_t> data) {
  packet.data = const_cast<uint8_t*>(data.data());
  packet.size = static_cast<int>(data.size());
}

// Copies the key frame's parameter sets into the track's description.
bool CopyParameterSets(const MediaFrame& keyFrame, AVCodecParameters& parameters) {
  AVBSFContext* context = nullptr;
  if (av_bsf_alloc(av_bsf_get_by_name("extract_extradata"), &context) < 0) return false;
  const FfmpegHandle<AVBSFContext> filter(context);
  const FfmpegHandle<AVPacket> packet(av_packet_alloc());
  SetPacketData(*packet, keyFrame.data);
  if (avcodec_parameters_copy(filter->par_in, &parameters) < 0 || av_bsf_init(filter.get()) < 0 ||
      av_bsf_send_packet(filter.get(), packet.get()) < 0 ||
      av_bsf_receive_packet(filter.get(), packet.get()) < 0)
    return false;
  size_t size = 0;
  const uint8_t* const sets =
      av_packet_get_side_data(packet.get(), AV_PKT_DATA_NEW_EXTRADATA, &size);
  return sets && SetExtradata(parameters, {sets, size});
}

}  // namespace

bool MP4_FileWriter::CanStoreCodec(const std::string& path, media::Codec codec) {
  const media::CodecTraits& traits = media::GetCodecTraits(codec);
  return IsAvi(path) ? traits.fitsAvi : traits.fitsQuickTime;
}

std::unique_ptr<MP4_FileWriter> MP4_FileWriter::Create(const std::string& path,
                                                       const MediaFrame& keyFrame,
                                                       const std::optional<AdtsHeader>& aac,
                                                       std::string& error) {
  std::unique_ptr<MP4_FileWriter> writer(new MP4_FileWriter(path));
  error = writer->OpenOrGetError(keyFrame, aac);
  if (!writer->isOpen_) return nullptr;
  return writer;
}

MP4_FileWriter::MP4_FileWriter(const std::string& path) : path_(path), isAvi_(IsAvi(path)) {}

MP4_FileWriter::~MP4_FileWriter() {
  FinishFile();
}

void MP4_FileWriter::FinishFile() {
  if (!std::exchange(isOpen_, false)) return;
  if (encoder_) encoder_->FinishEncoding();
  const int result = av_write_trailer(file_.get());
  if (result < 0) LogError("can't finish the recording", path_, result);
  diskReservation_.reset();
  if (!isAvi_) media::MergeFragmentsInBackground(path_);
}

std::string MP4_FileWriter::OpenOrGetError(const MediaFrame& keyFrame,
                                           const std::optional<AdtsHeader>& aac) {
  if (!CanStoreCodec(path_, keyFrame.codec)) {
    return std::string(isAvi_ ? "AVI" : "QuickTime") + " files can't hold " +
           media::GetCodecTraits(keyFrame.codec).name + " video";
  }
  if (!media::IsRegularFileOrMissing(path_)) return "it is no file";
  AVFormatContext* file = nullptr;
  int result = avformat_alloc_output_context2(&file, nullptr, isAvi_ ? "avi" : "mov", nullptr);
  if (!file) return GetFfmpegErrorText(result);
  file_.reset(file);
  if (!AddVideoTrack(keyFrame)) return "the key frame doesn't describe its video";
  // Write each fragment of an MP4 file as soon as it is complete.
  if (!isAvi_) file->flags |= AVFMT_FLAG_FLUSH_PACKETS;
  // FFmpeg keeps the packets of one track in memory until the other track has reached the same
  // time. Limit this to one second, because the device may send no sound.
  file->max_interleave_delta = AV_TIME_BASE;
  const bool hasSound = AddSoundTrack(aac);

  // Without "file:", FFmpeg would treat a name such as "gate 12:30.mov" as an address.
  result = avio_open(&file->pb, ("file:" + path_).c_str(), AVIO_FLAG_WRITE);
  if (result < 0) return GetFfmpegErrorText(result);
  AVDictionary* options = nullptr;
  av_dict_set(&options, "movflags", kFragmentFlags, 0);
  av_dict_set(&options, "use_editlist", "1", 0);  // allows the sound to begin later than the video
  av_dict_set_int(&options, "frag_duration", kMaxFragmentDuration, 0);
  result = avformat_write_header(file, isAvi_ ? nullptr : &options);
  av_dict_free(&options);
  if (result < 0) {
    std::filesystem::remove(path_);
    return GetFfmpegErrorText(result);
  }
  isOpen_ = true;
  diskReservation_.emplace(path_);
  if (!hasSound)
    base::pluginLog(base::kLogResult, "[VUDerev] the recording %s has no sound", path_.c_str());
  return {};
}

bool MP4_FileWriter::AddVideoTrack(const MediaFrame& keyFrame) {
  const std::optional<media::PictureSize> size = media::GetShownSize(keyFrame.codec, keyFrame.data);
  video_.stream = avformat_new_stream(file_.get(), nullptr);
  if (!size || !video_.stream) return false;
  // The length of a tick, the unit of all times in the file. AVI files get longer ticks, because
  // their index has an entry for every tick.
  video_.stream->time_base = {1, isAvi_ ? 100 : 1000};
  videoCodec_ = keyFrame.codec;
  AVCodecParameters& parameters = *video_.stream->codecpar;
  parameters.codec_type = AVMEDIA_TYPE_VIDEO;
  parameters.width = size->width;
  parameters.height = size->height;
  parameters.codec_id = static_cast<AVCodecID>(media::GetCodecTraits(keyFrame.codec).ffmpegId);
  // QuickTime plays HEVC only with this tag.
  if (keyFrame.codec == media::Codec::kHevc) parameters.codec_tag = MKTAG('h', 'v', 'c', '1');
  media::VideoDecoder decoder;
  decoder.Decode(keyFrame);
  pictureClock_ = media::PictureClock(decoder.GetReorderDepth(), !isAvi_);
  return CopyParameterSets(keyFrame, parameters);
}

// Adds a sound track. A file gets this track even if no sound has arrived yet, because the sound
// may begin later.
bool MP4_FileWriter::AddSoundTrack(const std::optional<AdtsHeader>& aac) {
  if (aac && CanStoreCodec(path_, media::Codec::kAac)) {
    copiedFormat_ = aac;
  } else if (!OpenSoundEncoder(media::SoundDecoder::kSampleRate, 1)) {
    return false;
  }
  AVStream* const track = avformat_new_stream(file_.get(), nullptr);
  if (!track) return false;
  AVCodecParameters& parameters = *track->codecpar;
  if (copiedFormat_) {
    parameters.codec_type = AVMEDIA_TYPE_AUDIO;
    parameters.codec_id = AV_CODEC_ID_AAC;
    parameters.sample_rate = copiedFormat_->sampleRate;
    parameters.frame_size = kSamplesPerAacFrame;
    av_channel_layout_default(&parameters.ch_layout, copiedFormat_->channels);
    const uint8_t config[] = {static_cast<uint8_t>(copiedFormat_->audioSpecificConfig >> 8),
                              static_cast<uint8_t>(copiedFormat_->audioSpecificConfig)};
    SetExtradata(parameters, config);
  } else {
    avcodec_parameters_from_context(&parameters, &encoder_->context());
  }
  sampleRate_ = parameters.sample_rate;
  soundClock_ = media::SoundClock(sampleRate_);
  track->time_base = {1, sampleRate_};
  sound_.stream = track;
  return true;
}

bool MP4_FileWriter::OpenSoundEncoder(int sampleRate, int channels) {
  encoder_ = media::SoundEncoder::Open(isAvi_ ? AV_CODEC_ID_MP3 : AV_CODEC_ID_AAC, sampleRate,
                                       channels, soundClock_.nextSoundTimeInSamples(),
                                       [this](AVPacket& packet) { WriteEncodedSound(packet); });
  encoderStart_ = soundClock_.nextSoundTimeInSamples();
  decoder_ = std::make_unique<media::SoundDecoder>(sampleRate);
  return encoder_ != nullptr;
}

void MP4_FileWriter::Write(const MediaFrame& frame) {
  if (!isOpen_) return;
  if (frame.IsVideo()) {
    WriteVideo(frame);
  } else if (sound_.stream) {
    WriteSound(frame);
  }
  if (EnsureDiskSpace()) return;
  base::pluginLog(base::kLogResult, "[VUDerev] the recording %s ends: its disk is nearly full",
                  path_.c_str());
  FinishFile();
}

// Reserves disk space for the packets that are still in memory and for the index, without which an
// AVI file can't be played. Returns false if the disk is nearly full.
bool MP4_FileWriter::EnsureDiskSpace() {
  // How many bytes to reserve for the packets that FFmpeg keeps in memory until the other track has
  // reached the same time.
  constexpr uint64_t kQueuedPackets = 4 << 20;
  constexpr uint64_t kIndexEntry = 32;
  // The index of an AVI file has an entry for every tick (10 ms) of the video, not only for every
  // picture.
  uint64_t entries = isAvi_ ? video_.lastTime : video_.stream->nb_frames;
  if (sound_.stream) entries += sound_.stream->nb_frames;
  const uint64_t written = avio_tell(file_->pb);
  const uint64_t fragment = totalPacketSize_ - std::min(totalPacketSize_, written);
  return diskReservation_->EnsureSpaceToFinishFile(
      written, fragment + kQueuedPackets + entries * kIndexEntry);
}

void MP4_FileWriter::WriteVideo(const MediaFrame& frame) {
  const auto times =
      pictureClock_.ScheduleNextPicture(frame.ms, soundClock_.GetMsOfSoundSinceNewestPicture());
  soundClock_.OnNewPicture(times, frame.ms);
  if (isAvi_) FillVideoGap(times.showTime - times.step, times.showTime);

  SetPacketData(*packet_, frame.data);
  packet_->pts = times.showTime;
  packet_->dts = times.decodeTime;
  packet_->duration = std::abs(times.step);
  if (frame.type == media::FrameType::kKeyFrame) packet_->flags |= AV_PKT_FLAG_KEY;
  WritePacket(video_, *packet_, {1, 1000});
  FillSoundGapWithSilence();
}

// If there is a long gap between two pictures of an AVI file, writes empty pictures into it. FFmpeg
// can't write gaps of more than 60,000 ticks (10 minutes).
void MP4_FileWriter::FillVideoGap(int64_t fromMs, int64_t toMs) {
  constexpr int64_t kMaxGap = 500'000;  // milliseconds
  while (toMs - fromMs > kMaxGap) {
    fromMs += kMaxGap;
    av_packet_unref(packet_.get());
    packet_->pts = fromMs;
    WritePacket(video_, *packet_, {1, 1000});
  }
}

void MP4_FileWriter::WriteSound(const MediaFrame& frame) {
  const std::optional<int64_t> pause =
      soundClock_.AddSilentSamplesBeforeSound(pictureClock_, frame.ms);
  if (!pause) return;
  if (CanCopySound(frame)) {
    WriteAacUnchanged(frame);
  } else {
    EncodeSound(frame, *pause);
  }
}

// Writes silence during a long pause in the sound. Encoding all of it at the end of the pause would
// delay the live pictures.
void MP4_FileWriter::FillSoundGapWithSilence() {
  if (!encoder_ || (!isAvi_ && soundClock_.nextSoundTimeInSamples() == 0)) return;
  encoder_->EncodeSilence(soundClock_.AddSilentSamplesDuringPause(pictureClock_));
}

bool MP4_FileWriter::CanCopySound(const MediaFrame& frame) const {
  return !encoder_ && frame.codec == media::Codec::kAac &&
         media::ReadAdtsHeaderOrDefault(frame.data).audioSpecificConfig ==
             copiedFormat_->audioSpecificConfig;
}

void MP4_FileWriter::WriteAacUnchanged(const MediaFrame& frame) {
  std::span<const uint8_t> rest = frame.data;
  while (!rest.empty()) {
    const AdtsHeader header = media::ReadAdtsHeaderOrDefault(rest);
    SetPacketData(*packet_, rest.subspan(header.headerSize, header.frameSize - header.headerSize));
    rest = rest.subspan(header.frameSize);
    packet_->pts = soundClock_.nextSoundTimeInSamples();
    packet_->duration = kSamplesPerAacFrame;
    packet_->flags |= AV_PKT_FLAG_KEY;
    soundClock_.AdvanceBySamples(kSamplesPerAacFrame);
    WritePacket(sound_, *packet_, {1, sampleRate_});
  }
}

void MP4_FileWriter::EncodeSound(const MediaFrame& frame, int64_t silentSamplesBefore) {
  // Don't encode silence at the beginning of a QuickTime file. Its sound can begin later than the
  // video.
  const bool beginsHere =
      !encoder_ || (!isAvi_ && soundClock_.nextSoundTimeInSamples() == silentSamplesBefore);
  if (beginsHere && !OpenSoundEncoder(sampleRate_, copiedFormat_ ? copiedFormat_->channels : 1))
    return;
  if (!beginsHere) encoder_->EncodeSilence(silentSamplesBefore);
  const std::span<const int16_t> samples = decoder_->Decode(frame);
  encoder_->Encode(samples);
  soundClock_.AdvanceBySamples(static_cast<int64_t>(samples.size()));
}

// Writes a packet of encoded sound. Leaves out packets of the silence that encoders put before the
// first sample.
void MP4_FileWriter::WriteEncodedSound(AVPacket& packet) {
  const bool isBefore = packet.pts + packet.duration / 2 < encoderStart_;
  if (!isBefore) WritePacket(sound_, packet, {1, sampleRate_});
}

// Writes a packet, whose times are in units of "timeBase", to a track. Corrects the decoding time
// if it isn't later than that of the previous packet.
void MP4_FileWriter::WritePacket(Track& track, AVPacket& packet, AVRational timeBase) {
  av_packet_rescale_ts(&packet, timeBase, track.stream->time_base);
  if (packet.dts == AV_NOPTS_VALUE) packet.dts = packet.pts;
  if (track.written) packet.dts = std::max(packet.dts, track.lastTime + 1);
  packet.pts = std::max(packet.pts, packet.dts);
  packet.stream_index = track.stream->index;
  track.lastTime = packet.dts;
  track.written = true;
  totalPacketSize_ += packet.size;

  const int result = av_interleaved_write_frame(file_.get(), &packet);
  if (result < 0 && !lastWriteFailed_) LogError("can't write to the recording", path_, result);
  lastWriteFailed_ = result < 0;
}
