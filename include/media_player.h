// Plays media files and RTSP streams for applications in C++, also the files that
// GLES_V2_StartRecord has recorded. A callback receives each picture. Sound isn't played.
//
//   KEPlayer player(user, nullptr, 0);
//   player.onFrame = OnFrame;
//   if (!player.PlayFile("video.mp4", false, false, 0, nullptr)) return false;
//   ...
//   player.StopPlay();
#pragma once

#include <memory>
#include <mutex>

// Plays one file or stream at a time. The callback onFrame runs on the player's own thread. All
// functions may be called from any thread, also inside this callback.
class KEPlayer {
 public:
  // Receives each picture when it is time to show it. "rgba" contains width x height pixels of 4
  // bytes, which are "bytes" bytes in total, and is valid until the callback returns. "window" and
  // "user" are the values that were given to the constructor. The other parameters are always
  // false, 0 and null.
  using OnFrame = void (*)(int width, int height, unsigned char* rgba, int bytes, bool keyFrame,
                           int none, int window, void* null, void* user);
  // This callback is never called.
  using OnOpen = void (*)(int, int, bool);

  // Creates a player. "user" and "window" are passed to onFrame, and can have any value. "data"
  // isn't used.
  KEPlayer(void* user, void* data, int window);
  // Stops playing, as StopPlay does.
  ~KEPlayer();
  KEPlayer(const KEPlayer&) = delete;
  KEPlayer& operator=(const KEPlayer&) = delete;

  // The callback that receives the pictures. Must be set before PlayFile is called.
  OnFrame onFrame = nullptr;

  // Opens a file or an RTSP stream ("rtsp://...") and starts to play it. The player stops what it
  // has played before. At the end of a file, it starts again from the beginning. Returns false if
  // the file or stream can't be opened, or if the stream's server doesn't respond within 10
  // seconds.
  //   overTcp        whether to receive an RTSP stream over TCP instead of UDP
  //   bufferSeconds  how many seconds of an RTSP stream the receive buffer can store
  // The other parameters have no effect.
  bool PlayFile(const char* path, bool ownContext, bool unused, long long start, OnOpen onOpen);
  bool PlayFile(const char* path, bool ownContext, bool unused, bool overTcp, int bufferSeconds,
                long long start, OnOpen onOpen);

  // Stops playing. onFrame isn't called after this function has returned. Unless it is called
  // inside onFrame, the function waits until a running onFrame has returned.
  //
  // If onFrame shows its pictures with GLES_V2_UpdateTextureRGBA, it waits for the main thread. If
  // the main thread then calls StopPlay, both can wait for a second. To avoid this, call StopPlay on
  // another thread, and call GLES_V2_MessageHandle on the main thread until StopPlay has returned.
  void StopPlay();

  // Continues at the last key frame before this position. The position is counted in seconds from
  // the beginning of the file.
  void SeekFile(int seconds);

  // Sets whether the black border around the round image of a fisheye camera is cut off in the
  // following pictures.
  void EnableCrop(bool on);

  // These functions return the size of the pictures in pixels. It is known as soon as PlayFile has
  // returned. While cropping is enabled, they return the size of the last cropped picture, or 0 if
  // there is none yet.
  int VideoWidth() const;
  int VideoHeight() const;

  // Returns whether the pictures come from a fisheye camera on a wall. The player assumes this if
  // the cropped pictures are much wider than high. Returns false while cropping is disabled.
  bool WallMode() const;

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
