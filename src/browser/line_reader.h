// Reads lines of text from a file descriptor, for the main loop.
#pragma once

#include <deque>
#include <mutex>
#include <string>
#include <thread>

namespace browser {

// Reads on its own thread, and wakes the main loop when there are new lines or the input has ended.
class LineReader {
 public:
  explicit LineReader(int descriptor);
  ~LineReader();

  LineReader(const LineReader&) = delete;
  LineReader& operator=(const LineReader&) = delete;

  bool HasLine();
  std::string TakeLine();  // may be called only if HasLine() returns true
  bool IsAtEnd();          // returns true once the input has ended and all lines have been taken

 private:
  void ReadLines(int descriptor);

  std::mutex mutex_;
  // Guarded by mutex_:
  std::deque<std::string> lines_;
  bool ended_ = false;

  const int stopEvent_;  // an event descriptor that becomes readable when the thread should end
  std::thread thread_;
};

}  // namespace browser
