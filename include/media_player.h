// Plays media files and RTSP streams; for applications in C++. The sound isn't played.
#pragma once

#include <memory>
#include <mutex>

// Any thread may call it, also its own, on which the callback comes.
class KEPlayer {
 public:
  // Takes each picture at its time: RGBA in rows without gaps, which are good until the function
  // returns, and their size in bytes. "keyFrame" is false, "none" 0 and "null" null.
  using OnFrame = void (*)(int width, int height, unsigned char* rgba, int bytes, bool keyFrame,
                           int none, int window, void* null, void* user);
  // Never called.
  using OnOpen = void (*)(int, int, bool);

  // "user" is for the callback, "data" for nothing.
  KEPlayer(void* user, void* data, int window);
  ~KEPlayer();  // ends as StopPlay does
  KEPlayer(const KEPlayer&) = delete;
  KEPlayer& operator=(const KEPlayer&) = delete;

  // Set it before playing.
  OnFrame onFrame = nullptr;

  // Plays a file, again and again, or a stream, as it comes, instead of what played before. False when
  // it can't be opened, for which a server has 10 seconds. An RTSP stream comes over UDP unless
  // "overTcp" says otherwise, with a buffer for so many seconds. The other values have no effect.
  bool PlayFile(const char* path, bool ownContext, bool, long long start, OnOpen);
  bool PlayFile(const char* path, bool ownContext, bool, bool overTcp, int bufferSeconds,
                long long start, OnOpen);
  // Once it has returned, the callback isn't called any more. It waits for a call under way, unless
  // that is where it comes from, and for nothing else.
  void StopPlay();
  void SeekFile(int seconds);  // from the beginning; it goes on at a key frame before

  // Cuts the pictures to the disc that a fisheye lens leaves in them, from the next one on.
  void EnableCrop(bool on);

  // The size of the pictures, known once PlayFile has returned. While they are cut it is that of the
  // disc, 0 before the first one.
  int VideoWidth() const;
  int VideoHeight() const;
  bool WallMode() const;  // the disc is much wider than high: a camera on a wall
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
