/*
 * Sets up off-screen drawing through EGL, reads back what was drawn, and provides pictures and
 * colour names to check it against. The constructor of GlContext makes its context current, which
 * ReadPixels and CreateTexture rely on. CompassPicture paints with the same two brightness levels
 * that ColourLetter recognizes, so a test can draw the picture and compare letters instead of
 * exact pixels. SavePng needs no context, since it encodes with FFmpeg.
 */
#include "test_gl/gl_context.h"

#include <EGL/egl.h>
#include <EGL/eglext.h>
#include <GLES2/gl2.h>

#include <algorithm>
#include <cctype>
#include <cmath>
#include <cstdlib>
#include <fstream>

#include "test_support/ffmpeg_handles.h"

namespace test_support {

// The fields start as "none", so the destructor can also clean up after a constructor of GlContext
// that threw halfway.
struct GlContext::Egl {
  EGLDisplay display = EGL_NO_DISPLAY;
  EGLSurface surface = EGL_NO_SURFACE;
  EGLContext context = EGL_NO_CONTEXT;

  ~Egl() {
    // Released first, because EGL puts off destroying a context or surface while it is current.
    eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
    if (context != EGL_NO_CONTEXT) eglDestroyContext(display, context);
    if (surface != EGL_NO_SURFACE) eglDestroySurface(display, surface);
  }
};

GlContext::GlContext(int width, int height)
    : egl_(std::make_unique<Egl>()), width_(width), height_(height) {
  const auto check = [](bool succeeded, const char* action) {
    if (!succeeded) throw std::runtime_error(std::string("EGL can't ") + action);
  };
  // Must be set before EGL loads its driver. The last argument, 0, keeps a value that the
  // environment already has.
  setenv("LIBGL_ALWAYS_SOFTWARE", "1", 0);
  setenv("LP_NUM_THREADS", "0", 0);  // draw without extra threads, since many tests run in parallel

  // This function belongs to an extension, so it is looked up at run time.
  const auto getDisplay = reinterpret_cast<PFNEGLGETPLATFORMDISPLAYEXTPROC>(
      eglGetProcAddress("eglGetPlatformDisplayEXT"));
  check(getDisplay, "open a display without a screen");
  egl_->display = getDisplay(EGL_PLATFORM_SURFACELESS_MESA, EGL_DEFAULT_DISPLAY, nullptr);
  check(eglInitialize(egl_->display, nullptr, nullptr), "start");
  check(eglBindAPI(EGL_OPENGL_ES_API), "serve OpenGL ES");

  const EGLint wanted[] = {EGL_SURFACE_TYPE,
                           EGL_PBUFFER_BIT,
                           EGL_RENDERABLE_TYPE,
                           EGL_OPENGL_ES2_BIT,
                           EGL_RED_SIZE,
                           8,
                           EGL_GREEN_SIZE,
                           8,
                           EGL_BLUE_SIZE,
                           8,
                           EGL_ALPHA_SIZE,
                           8,
                           EGL_NONE};
  EGLConfig config;
  EGLint count = 0;
  // eglChooseConfig also succeeds when nothing matches, so the count must be checked too.
  check(eglChooseConfig(egl_->display, wanted, &config, 1, &count) && count == 1,
        "draw off screen with 8-bit colours");
  const EGLint size[] = {EGL_WIDTH, width, EGL_HEIGHT, height, EGL_NONE};
  egl_->surface = eglCreatePbufferSurface(egl_->display, config, size);
  const EGLint version[] = {EGL_CONTEXT_CLIENT_VERSION, 2, EGL_NONE};
  egl_->context = eglCreateContext(egl_->display, config, EGL_NO_CONTEXT, version);
  check(eglMakeCurrent(egl_->display, egl_->surface, egl_->surface, egl_->context),
        "make a context current");
}

// Defined here because std::unique_ptr needs the complete type Egl to delete it.
GlContext::~GlContext() = default;

Picture GlContext::ReadPixels() const {
  Picture picture(width_, height_);
  for (int row = 0; row < height_; row++) {
    // OpenGL counts rows from the bottom, but Picture starts at the top. With a height of 4, row 0
    // is read from y = 3. The pixels come from the framebuffer that is bound at the time.
    glReadPixels(0, height_ - 1 - row, width_, 1, GL_RGBA, GL_UNSIGNED_BYTE,
                 &picture.rgba[size_t{4} * width_ * row]);
  }
  return picture;
}

Picture CompassPicture(int width, int height) {
  Picture picture(width, height);
  // With a height of 256, the radius is 120 and the bright part ends at 60.
  const float radius = height * 120 / 256.0f;
  for (int y = 0; y < height; y++) {
    for (int x = 0; x < width; x++) {
      // Measured from the pixel's centre: with a width of 4, the columns lie at -1.5, -0.5, 0.5
      // and 1.5, evenly around the middle.
      const float right = x + 0.5f - width / 2.0f;
      const float down = y + 0.5f - height / 2.0f;
      const float distance = std::hypot(right, down);
      const uint8_t level = distance < radius / 2 ? 255 : 127;
      const Colour quarter = down < 0 ? (right < 0 ? Colour{level, 0, 0} : Colour{0, level, 0})
                                      : (right < 0 ? Colour{0, 0, level} : Colour{level, level, 0});
      picture.Fill(x, y, 1, 1, distance < radius ? quarter : Colour{127, 0, 127});
    }
  }
  return picture;
}

char ColourLetter(Colour colour) {
  struct NamedColour {
    char letter;
    int red, green, blue;
  };
  constexpr NamedColour kColours[] = {{'k', 0, 0, 0}, {'r', 1, 0, 0}, {'g', 0, 1, 0},
                                      {'b', 0, 0, 1}, {'y', 1, 1, 0}, {'m', 1, 0, 1},
                                      {'w', 1, 1, 1}};
  for (const auto& [letter, red, green, blue] : kColours) {
    for (const int level : {127, 255}) {
      // The tolerance absorbs rounding and blending. A dark channel may be 115 to 139 and a bright
      // one 243 or more, so {120, 5, 130} gives 'm', {250, 0, 0} gives 'R' and {180, 0, 0} gives
      // '?'.
      const auto isNear = [](int a, int b) { return std::abs(a - b) <= 12; };
      if (isNear(colour.red, red * level) && isNear(colour.green, green * level) &&
          isNear(colour.blue, blue * level)) {
        return level == 255 && letter != 'k' ? std::toupper(letter) : letter;
      }
    }
  }
  return '?';
}

unsigned CreateTexture(const Picture& picture) {
  unsigned texture;
  glGenTextures(1, &texture);
  glBindTexture(GL_TEXTURE_2D, texture);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
  // The default filter needs mipmaps, which this texture lacks. Without this line it would be
  // incomplete and sampled as black. OpenGL ES 2 also requires clamping for sizes that aren't
  // powers of two.
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
  // The picture's top row comes first, so it lies at texture coordinate t = 0.
  glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, picture.width, picture.height, 0, GL_RGBA,
               GL_UNSIGNED_BYTE, picture.rgba.data());
  glBindTexture(GL_TEXTURE_2D, 0);
  return texture;
}

void SavePng(const Picture& picture, const std::string& path) {
  const FfmpegHandle<AVCodecContext> encoder =
      NewCodecContext(avcodec_find_encoder(AV_CODEC_ID_PNG));
  encoder->width = picture.width;
  encoder->height = picture.height;
  // This format has no alpha, so transparency isn't saved.
  encoder->pix_fmt = AV_PIX_FMT_RGB24;
  encoder->time_base = {1, 1};
  ThrowIfFailed(avcodec_open2(encoder.get(), nullptr, nullptr), "write PNG files");

  const FfmpegHandle<AVFrame> frame(av_frame_alloc());
  frame->width = picture.width;
  frame->height = picture.height;
  frame->format = encoder->pix_fmt;
  // FFmpeg takes the size and format from the frame, so they must be set before this call.
  ThrowIfFailed(av_frame_get_buffer(frame.get(), 0), "hold a picture");
  for (int y = 0; y < picture.height; y++) {
    for (int x = 0; x < picture.width; x++) {
      const uint8_t* pixel = &picture.rgba[4 * (size_t{1} * y * picture.width + x)];
      // Copies red, green and blue and skips alpha. Rows in the frame can be padded, so they start
      // at multiples of linesize, not of three times the width.
      std::copy_n(pixel, 3, frame->data[0] + y * frame->linesize[0] + 3 * x);
    }
  }
  std::ofstream file(path, std::ios::binary);
  const auto write = [&file](const AVPacket& packet) {
    file.write(reinterpret_cast<const char*>(packet.data), packet.size);
  };
  EncodeFrame(encoder.get(), frame.get(), write);
  // The null frame makes the encoder hand over packets that it still holds.
  EncodeFrame(encoder.get(), nullptr, write);
  // A failed opening or write leaves the stream in an error state, so this one check catches those
  // too.
  if (!file.flush()) throw std::runtime_error("Can't write " + path);
}

}  // namespace test_support
