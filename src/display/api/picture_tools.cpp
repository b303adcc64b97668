// The exported functions that convert pictures, find the bright part of a picture, show pictures in
// windows, and copy pixels from the screen.
#include <GLES2/gl2.h>

#include <algorithm>
#include <vector>

#include "display/api/window_lookup.h"
#include "media/lens_circle.h"
#include "media/picture_convert.h"

void GLES_V2_DetectCrop(const unsigned char* grey, int width, int height, int* left, int* top,
                        int* right, int* bottom, int threshold) {
  const media::PixelBox box =
      media::FindBoxAroundBrightPixels({grey, width, width, height}, threshold, 2 * width / 3);
  *left = box.left;
  *top = box.top;
  *right = box.right;
  *bottom = box.bottom;
}

void GLES_V2_DetectCropRGBA(const unsigned char* rgba, int width, int height,
                            const int* rectangleIn, int* rectangleOut, int threshold) {
  const int left = rectangleIn[0], top = rectangleIn[1];
  const int right = rectangleIn[2], bottom = rectangleIn[3];
  if (left < 0 || top < 0 || right <= left || bottom <= top || right > width || bottom > height) {
    return;
  }
  std::vector<unsigned char> grey;
  grey.reserve(static_cast<size_t>(right - left) * (bottom - top));
  for (int y = top; y < bottom; ++y) {
    for (int x = left; x < right; ++x) {
      const unsigned char* pixel = rgba + 4 * (static_cast<size_t>(y) * width + x);
      grey.push_back(
          static_cast<unsigned char>(pixel[0] * 0.299 + pixel[1] * 0.587 + pixel[2] * 0.114));
    }
  }
  int box[4];
  GLES_V2_DetectCrop(grey.data(), right - left, bottom - top, &box[0], &box[1], &box[2], &box[3],
                     threshold);
  rectangleOut[0] = box[0] + left;
  rectangleOut[1] = box[1] + top;
  rectangleOut[2] = box[2] + left;
  rectangleOut[3] = box[3] + top;
}

int GLES_V2_YV12ToRGBA(const void* y, const void* u, const void* v, void* rgba, int yStride,
                       int uvStride, int width, int height) {
  if (width <= 0 || height <= 0) return 0;
  media::ConvertYv12ToRgba(static_cast<const uint8_t*>(y), static_cast<const uint8_t*>(u),
                           static_cast<const uint8_t*>(v), yStride, uvStride, width, height,
                           static_cast<uint8_t*>(rgba));
  return 0;
}

void GLES_V2_UpdateTextureRGBA(GLES_STRUCT* state, const void* rgba, int width, int height,
                               int window) {
  if (!FindWindow(state, window) || width <= 0 || height <= 0) return;
  state->queue.RunOnMainThreadAndWait(
      [=] { state->GetWindow(window).LoadTexture(width, height, rgba); });
}

void GLES_V2_UpdateTextureYUV(GLES_STRUCT* state, const void* y, const void* u, const void* v,
                              int width, int height, int window) {
  if (width <= 0 || height <= 0) return;
  std::vector<uint8_t> rgba(4 * static_cast<size_t>(width) * height);
  GLES_V2_YV12ToRGBA(y, u, v, rgba.data(), width, (width + 1) / 2, width, height);
  GLES_V2_UpdateTextureRGBA(state, rgba.data(), width, height, window);
}

void GLES_V2_SetTexture(GLES_STRUCT* state, unsigned texture, int width, int height, int window) {
  const auto view = FindWindow(state, window);
  if (!view) return;
  view->SetTexture(texture, width, height);
}

unsigned GLES_V2_GetTexture(GLES_STRUCT* state, int* width, int* height, int window) {
  const auto* view = FindWindowForReading(state, window);
  int unwanted;
  return view ? view->GetTexture(width ? width : &unwanted, height ? height : &unwanted) : 0;
}

void GLES_V2_GetScreenRawData(GLES_STRUCT* state, void* buffer, int size, int x, int y, int width,
                              int height) {
  if (!state || !buffer) return;
  const auto read = [=] {
    if (x > state->Width() || y > state->Height()) return;
    const int left = std::max(x, 0);
    const int bottom = std::max(y, 0);
    const int columns = std::min(width, state->Width() - left);
    const int rows = std::min(height, state->Height() - bottom);
    if (columns <= 0 || rows <= 0 || size / 4 / columns < rows) return;
    // After a buffer swap, the content of the surface is undefined. So draw the windows again
    // before reading their pixels.
    state->Draw();
    glReadPixels(left, bottom, columns, rows, GL_RGBA, GL_UNSIGNED_BYTE, buffer);
    if (state->initParam.onCaptureDone) {
      state->initParam.onCaptureDone(buffer, left, bottom, columns, rows, state->initParam.user);
    }
  };
  state->queue.RunOnMainThreadAndWait(read);
}
