// Stores the events of connections, for tests that wait for them.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "connection/events.h"

class EventLog : public connection::Events {
 public:
  // Returns all events except pictures and sound, as texts: "status 3 code 0 window 1", "recording
  // 100 to 200 type 1", "recordings end", "time MS SECONDS", "progress MS NUMBER", "data TEXT",
  // "file data TEXT", "picture 1 PATH", "recorded 1 PATH" (0 instead of 1 if the file wasn't
  // written) and "alarm TICKET DATA".
  std::vector<std::string> Texts() const;
  std::vector<int> Statuses() const;
  // Waits until this many events contain the text. Returns false after a timeout.
  bool WaitFor(std::string_view text, size_t count = 1) const;

  struct ShownPicture {
    long conn;
    int window;
    bool isFirstOfStream;
    int width;
    int height;
    // The number painted into a test picture, or -1 if the picture has none.
    int frameNumber;
    base::Clock::time_point time;
  };
  std::vector<ShownPicture> ShownPictures() const;
  bool WaitForPictures(size_t count) const;
  // Waits until the window shows a picture of this width. The cameras of a test have different
  // widths.
  bool WaitForPicture(int window, int width) const;
  connection::Picture LastPicture() const;

  std::vector<int16_t> ReceivedSound() const;
  bool WaitForSound(size_t samples) const;

  void OnPicture(long conn, int window, const connection::Picture& picture) override;
  void OnStatus(long conn, int window, connection::Status status, int code) override;
  void OnSearchRecData(long conn, const connection::Recording& recording, bool last) override;
  void OnPlaybackTimeUpdate(long conn, uint64_t ms, long seconds) override;
  void OnLoadDownProgressUpdate(long conn, uint64_t ms, long progress) override;
  void OnVconData(long conn, std::string_view data) override;
  void OnVconFileData(long conn, std::string_view data) override;
  void OnImageCapture(long conn, bool written, const std::string& path) override;
  void OnVideoRecord(long conn, bool written, const std::string& path) override;
  void OnAudioData(long conn, std::span<const int16_t> pcm) override;
  void OnPullAlarmmsg(long conn, const connection::AlarmPicture& alarm) override;

 private:
  void AddText(std::string text);
  template <class Condition>
  bool WaitUntil(Condition condition) const;

  mutable std::mutex mutex_;
  mutable std::condition_variable eventAdded_;
  // Guarded by mutex_:
  std::vector<std::string> texts_;
  std::vector<int> statuses_;
  std::vector<ShownPicture> pictures_;
  connection::Picture lastPicture_;
  std::vector<int16_t> sound_;
};
