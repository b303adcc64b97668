/*
 * Reads, compares and prints colours, and saves a picture as a PNG file. SavePng sends the pixels
 * as a single frame through libavcodec's encoder and writes the packet it gets back to the file.
 */
#include "browser/picture.h"

extern "C" {
#include <libavcodec/avcodec.h>
}

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <memory>
#include <ostream>

namespace browser {

std::ostream& operator<<(std::ostream& out, Colour colour) {
  // Without the conversion to int, the stream would print each uint8_t as a character.
  return out << "(" << int{colour.red} << ", " << int{colour.green} << ", " << int{colour.blue}
             << ")";
}

int MaxChannelDifference(Colour a, Colour b) {
  // The operands are promoted to int before the subtraction, so 10 - 250 is -240 and doesn't wrap
  // around.
  return std::max(
      {std::abs(a.red - b.red), std::abs(a.green - b.green), std::abs(a.blue - b.blue)});
}

Colour Picture::At(int x, int y) const {
  if (x < 0 || y < 0 || x >= width || y >= height) return {};
  // Each pixel takes 4 bytes. With a width of 100, position (3, 2) starts at byte (2 * 100 + 3) *
  // 4 = 812.
  const uint8_t* pixel = &rgba[(size_t(y) * width + x) * 4];
  return {pixel[0], pixel[1], pixel[2]};
}

bool Picture::SavePng(const std::string& path) const {
  const AVCodec* codec = avcodec_find_encoder(AV_CODEC_ID_PNG);
  if (empty() || !codec) return false;

  const auto freeEncoder = [](AVCodecContext* encoder) { avcodec_free_context(&encoder); };
  const auto freeFrame = [](AVFrame* frame) { av_frame_free(&frame); };
  const auto freePacket = [](AVPacket* packet) { av_packet_free(&packet); };
  const std::unique_ptr<AVCodecContext, decltype(freeEncoder)> encoder(
      avcodec_alloc_context3(codec));
  const std::unique_ptr<AVFrame, decltype(freeFrame)> frame(av_frame_alloc());
  const std::unique_ptr<AVPacket, decltype(freePacket)> packet(av_packet_alloc());

  encoder->width = frame->width = width;
  encoder->height = frame->height = height;
  encoder->pix_fmt = AV_PIX_FMT_RGBA;
  encoder->time_base = {1, 1};
  frame->format = AV_PIX_FMT_RGBA;
  // The frame only borrows the pixels. It has no buffer reference to them, so av_frame_free
  // doesn't release them.
  frame->data[0] = const_cast<uint8_t*>(rgba.data());
  frame->linesize[0] = width * 4;
  if (avcodec_open2(encoder.get(), codec, nullptr) < 0 ||
      avcodec_send_frame(encoder.get(), frame.get()) < 0 ||
      avcodec_receive_packet(encoder.get(), packet.get()) < 0) {
    return false;
  }
  std::ofstream file(path, std::ios::binary);
  file.write(reinterpret_cast<const char*>(packet->data), packet->size);
  // Closing flushes the buffered data, so the check below also notices a failure of the last
  // write.
  file.close();
  return file.good();
}

}  // namespace browser
