// Writes a device's frames to a video file. Video is copied without re-encoding, and so is AAC
// sound if possible. All other sound is re-encoded.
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
  // Returns whether the file format can store this codec. The format is AVI if the path ends in
  // ".avi" or ".AVI", otherwise QuickTime.
  static bool CanStoreCodec(const std::string& path, media::Codec codec);

  // Creates a file for the video that begins with "keyFrame", but doesn't write this frame yet.
  // "aac" is the format of the sound if the device sends AAC. If the file can't be created, returns
  // null and puts the reason into "error".
  static std::unique_ptr<MP4_FileWriter> Create(const std::string& path, const MediaFrame& keyFrame,
                                                const std::optional<media::AdtsHeader>& aac,
                                                std::string& error);
  ~MP4_FileWriter();  // finishes the file

  // Writes a frame. The first frame must be a key frame, and all video must have the same codec.
  // When the disk is nearly full, finishes the file and ignores all further frames.
  void Write(const MediaFrame& frame);
  bool AcceptsFrames() const { return isOpen_ && file_->pb->error == 0; }
  media::Codec videoCodec() const { return videoCodec_; }

 private:
  struct Track {
    AVStream* stream = nullptr;
    bool written = false;
    int64_t lastTime = 0;  // the decoding time of the newest packet, in the stream's time base
  };

  explicit MP4_FileWriter(const std::string& path);
  // Creates the file with its tracks. If this fails, returns the reason, otherwise an empty string.
  std::string OpenOrGetError(const MediaFrame& keyFrame,
                             const std::optional<media::AdtsHeader>& aac);
  void FinishFile();
  bool EnsureDiskSpace();
  bool AddVideoTrack(const MediaFrame& keyFrame);
  bool AddSoundTrack(const std::optional<media::AdtsHeader>& aac);
  bool OpenSoundEncoder(int sampleRate, int channels);

  void WriteVideo(const MediaFrame& frame);
  void FillVideoGap(int64_t fromMs, int64_t toMs);
  void WriteSound(const MediaFrame& frame);
  void FillSoundGapWithSilence();
  bool CanCopySound(const MediaFrame& frame) const;
  void WriteAacUnchanged(const MediaFrame& frame);
  void EncodeSound(const MediaFrame& frame, int64_t silentSamplesBefore);
  void WriteEncodedSound(AVPacket& packet);
  void WritePacket(Track& track, AVPacket& packet, AVRational timeBase);

  const std::string path_;
  const bool isAvi_;  // false for a QuickTime file
  media::OutputFileHandle file_;
  const media::FfmpegHandle<AVPacket> packet_{av_packet_alloc()};
  bool isOpen_ = false;           // the header has been written, and the file isn't finished yet
  bool lastWriteFailed_ = false;  // so that only the first of several failures is logged
  uint64_t totalPacketSize_ = 0;  // the total size of all packets that were passed to FFmpeg
  std::optional<media::DiskReservation> diskReservation_;

  Track video_;
  media::Codec videoCodec_ = media::Codec::kH264;
  media::PictureClock pictureClock_;

  Track sound_;
  int sampleRate_ = 0;
  media::SoundClock soundClock_;
  // AAC sound in this format is copied without re-encoding. When sound in another format arrives,
  // encoder_ is created and encodes all further sound.
  std::optional<media::AdtsHeader> copiedFormat_;
  std::unique_ptr<media::SoundEncoder> encoder_;
  int64_t encoderStart_ = 0;  // the time of encoder_'s first sample, counted in samples
  std::unique_ptr<media::SoundDecoder> decoder_;
};
