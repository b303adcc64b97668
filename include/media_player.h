// Plays media files and RTSP streams for applications in C++. Each decoded picture is passed to a
// callback; sound isn't played.
//
//   KEPlayer player(user, nullptr, 0);
//   player.onFrame = OnFrame;
//   if (!player.PlayFile("video.mp4", false, false, 0, nullptr)) return false;
//   ...
//   player.StopPlay();
#pragma once

#include <memory>
#include <mutex>

// Plays one file or stream at a time. All functions may be called from any thread, also inside the
// onFrame callback, which runs on the player's own thread.
class KEPlayer {
 public:
  // Receives each picture when it is time to show it. "rgba" holds width x height pixels of 4
  // bytes, "bytes" in total, and is valid until the callback returns. "window" and "user" are the
  // values given to the constructor. "keyFrame" is always false, "none" always 0 and "null" always
  // null.
  using OnFrame = void (*)(int width, int height, unsigned char* rgba, int bytes, bool keyFrame,
                           int none, int window, void* null, void* user);
  // This callback is never called.
  using OnOpen = void (*)(int, int, bool);

  // Creates a player that passes "user" and "window" to the onFrame callback. "data" isn't used.
  KEPlayer(void* user, void* data, int window);
  // Stops playing, as StopPlay does.
  ~KEPlayer();
  KEPlayer(const KEPlayer&) = delete;
  KEPlayer& operator=(const KEPlayer&) = delete;

  // The callback that receives the pictures. Must be set before PlayFile is called.
  OnFrame onFrame = nullptr;

  // Opens and plays a file or an RTSP stream ("rtsp://..."), and stops what played before. A file
  // is repeated until StopPlay is called. Returns false if the file or stream can't be opened; a
  // server has 10 seconds to respond.
  // "overTcp" receives an RTSP stream over TCP instead of UDP, and "bufferSeconds" sets how much of
  // the stream the receive buffer can hold. The other parameters have no effect.
  bool PlayFile(const char* path, bool ownContext, bool unused, long long start, OnOpen onOpen);
  bool PlayFile(const char* path, bool ownContext, bool unused, bool overTcp, int bufferSeconds,
                long long start, OnOpen onOpen);

  // Stops playing. Waits until a running onFrame callback has returned, unless it is called inside
  // that callback. The callback isn't called again after this returns.
  void StopPlay();

  // Continues at this position, counted in seconds from the beginning. Playback starts at the last
  // key frame before the position.
  void SeekFile(int seconds);

  // Crops the following pictures to the round image that a fisheye lens produces.
  void EnableCrop(bool on);

  // These functions return the size of the pictures, which is known once PlayFile has returned.
  // While cropping is enabled, it is the size of the cropped picture, and 0 until the first picture
  // has been cropped.
  int VideoWidth() const;
  int VideoHeight() const;

  // Returns whether the pictures come from a fisheye camera on a wall, which is assumed when the
  // cropped picture is much wider than high. Always false while cropping is disabled.
  bool WallMode() const;

  // Returns the window number given to the constructor.
  int GetIndex() const { return window_; }

 private:
  class Playback;
  struct Shape;

  bool Play(const char* path, bool overTcp, int bufferSeconds);

  void* const user_;
  const int window_;
  const std::shared_ptr<Shape> shape_;

  mutable std::mutex mutex_;
  std::weak_ptr<Playback> playback_;  // guarded by mutex_
};
