// Plays media files and RTSP streams.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "media/picture.h"

// Its end waits for a Show under way.
struct KEPlayer {
  // Takes each picture at its time. It is called on the player's thread and mustn't wait for the
  // thread that ends the player.
  using Show = std::function<void(const media::Picture&, int window)>;

  // Starts playing a file, again and again, or a stream, as it comes. Null when it can't be opened.
  static std::unique_ptr<KEPlayer> Open(const std::string& url, bool rtspOverTcp, int window,
                                        Show show);
  virtual ~KEPlayer() = default;

  virtual void SeekFile(int seconds) = 0;
  virtual int GetIndex() const = 0;  // the window
};
