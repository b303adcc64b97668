// Writes a device's frames to a video file, as they are; only G.711 sound is encoded.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "media/ffmpeg_handles.h"
#include "media/frame.h"

class MP4_FileWriter {
 public:
  // AVI if the path ends in ".avi" or ".AVI", QuickTime otherwise. The tracks are made for the
  // first key frame and, unless null, a sound frame. Null when the file can't be made.
  static std::unique_ptr<MP4_FileWriter> Create(const std::string& path, const MediaFrame& keyFrame,
                                                const MediaFrame* sound);
  ~MP4_FileWriter();  // finishes the file

  // The first frame is a key frame.
  void Write(const MediaFrame& frame);

 private:
  struct CloseFile {
    void operator()(AVFormatContext* file) const;
  };
  struct Track {
    AVStream* stream = nullptr;
    bool written = false;
    int64_t lastTime = 0;  // of a packet, in the stream's time base
  };

  explicit MP4_FileWriter(const std::string& path);
  bool Open(const MediaFrame& keyFrame, const MediaFrame* sound);
  bool AddVideoTrack(const MediaFrame& keyFrame);
  bool AddSoundTrack(const MediaFrame& sound);
  bool OpenEncoder();

  void WriteVideo(const MediaFrame& frame);
  int64_t VideoStep(int64_t deviceStep) const;
  void WriteSound(const MediaFrame& frame);
  bool PlaceSound(uint64_t ms);
  void CopyAac(const MediaFrame& frame);
  void EncodeSound();
  void FinishSound();
  void EncodeFrame(std::span<const int16_t> samples);
  void WriteEncoded();
  void WritePacket(Track& track, AVRational timeBase);

  const std::string path_;
  const bool isAvi_;
  std::unique_ptr<AVFormatContext, CloseFile> file_;
  const media::FfmpegHandle<AVPacket> packet_{av_packet_alloc()};
  bool begun_ = false;   // its header is written
  bool failed_ = false;  // the newest packet wasn't written

  Track video_;
  media::Codec videoCodec_ = media::Codec::kH264;
  bool codecChanged_ = false;
  uint64_t videoMs_ = 0;   // the device's time of the newest picture
  int64_t videoTime_ = 0;  // its time in the file, in milliseconds
  int64_t videoStep_ = 0;  // the device's time since the picture before

  Track sound_;
  bool copiesSound_ = false;  // AAC; other sound is encoded
  int sampleRate_ = 0;
  int64_t soundTime_ = -1;         // where the sound goes on in the file, in samples
  int64_t soundSincePicture_ = 0;  // samples
  media::FfmpegHandle<AVCodecContext> encoder_;
  std::vector<int16_t> samples_;  // for the encoder's next frame
  std::vector<int16_t> expanded_;
};
