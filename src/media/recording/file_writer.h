// Writes a device's frames to a video file. Pictures stay as they are, and so does AAC where it can;
// other sound is encoded.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "media/adts.h"
#include "media/ffmpeg_handles.h"
#include "media/frame.h"
#include "media/recording/disk_reservation.h"
#include "media/recording/picture_clock.h"
#include "media/recording/sound_clock.h"
#include "media/recording/sound_encoder.h"
#include "media/sound_decoder.h"

class MP4_FileWriter {
 public:
  // Whether the file can hold such video or sound. It is AVI if the path ends in ".avi" or ".AVI",
  // QuickTime otherwise.
  static bool CanStoreCodec(const std::string& path, media::Codec codec);

  // "aac" is the format of the sound if it is known to be AAC. Null when the file can't be made:
  // "whyNot" tells the reason then.
  static std::unique_ptr<MP4_FileWriter> Create(const std::string& path, const MediaFrame& keyFrame,
                                                const std::optional<media::AdtsHeader>& aac,
                                                std::string& error);
  ~MP4_FileWriter();  // finishes the file

  // The first frame is a key frame, and all pictures have its codec. The file is finished before its
  // disk is full, and takes no more frames then.
  void Write(const MediaFrame& frame);
  bool AcceptsFrames() const { return isOpen_ && file_->pb->error == 0; }
  media::Codec videoCodec() const { return videoCodec_; }

 private:
  struct Track {
    AVStream* stream = nullptr;
    bool written = false;
    int64_t lastTime = 0;  // of a packet, in the stream's time base
  };

  explicit MP4_FileWriter(const std::string& path);
  // The reason when that fails.
  std::string Open(const MediaFrame& keyFrame, const std::optional<media::AdtsHeader>& aac);
  void Finish();
  bool EnsureDiskSpace();
  bool AddVideoTrack(const MediaFrame& keyFrame);
  bool AddSoundTrack(const std::optional<media::AdtsHeader>& aac);
  bool OpenEncoder(int sampleRate, int channels);

  void WriteVideo(const MediaFrame& frame);
  void FillVideoGap(int64_t fromMs, int64_t toMs);
  void WriteSound(const MediaFrame& frame);
  void FillSoundGap();
  bool CanCopySound(const MediaFrame& frame) const;
  void CopyAac(const MediaFrame& frame);
  void EncodeSound(const MediaFrame& frame, int64_t silentSamples);
  void WriteEncodedSound(AVPacket& packet);
  void WritePacket(Track& track, AVPacket& packet, AVRational timeBase);

  const std::string path_;
  const bool isAvi_;
  media::OutputFileHandle file_;
  const media::FfmpegHandle<AVPacket> packet_{av_packet_alloc()};
  bool isOpen_ = false;           // its header is written, and it isn't finished
  bool lastWriteFailed_ = false;  // the newest packet wasn't written
  uint64_t totalPacketSize_ = 0;  // that it was given
  std::optional<media::DiskReservation> diskReservation_;  // while it is written

  Track video_;
  media::Codec videoCodec_ = media::Codec::kH264;
  media::PictureClock pictureClock_;

  Track sound_;
  int sampleRate_ = 0;
  media::SoundClock soundClock_;
  // Until there is an encoder, AAC of this format is copied.
  std::optional<media::AdtsHeader> copiedFormat_;
  std::unique_ptr<media::SoundEncoder> encoder_;
  int64_t encoderStart_ = 0;  // samples
  std::unique_ptr<media::SoundDecoder> decoder_;
};
