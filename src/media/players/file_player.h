// Plays the files in which devices keep their own recordings.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "media/picture.h"

// Its end waits for a Show under way.
class FilePlayer {
 public:
  // Takes each picture at its time, with its position and the file's duration in seconds. It is
  // called on the player's thread and mustn't wait for the thread that ends the player.
  using Show = std::function<void(const media::Picture&, int progress, int duration)>;

  // Starts playing. Null when the file can't be read.
  static std::unique_ptr<FilePlayer> Open(const std::string& path, Show show);
  virtual ~FilePlayer() = default;

  virtual int GetDuration() const = 0;
  virtual void SeekToTime(int seconds) = 0;  // outside the file: it plays on
};
