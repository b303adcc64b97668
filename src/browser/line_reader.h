// Lines from a descriptor, for the main loop.
#pragma once

#include <deque>
#include <mutex>
#include <string>
#include <thread>

namespace browser {

// A thread of its own reads them and wakes the main loop for each.
class LineReader {
 public:
  explicit LineReader(int descriptor);
  ~LineReader();

  LineReader(const LineReader&) = delete;
  LineReader& operator=(const LineReader&) = delete;

  bool HasLine();
  std::string TakeLine();  // only when there is one
  bool AtEnd();            // all lines have been taken and no more will come

 private:
  void Read(int descriptor);

  std::mutex mutex_;
  // Guarded by mutex_:
  std::deque<std::string> lines_;
  bool ended_ = false;

  const int stop_;  // readable once the thread should end
  std::thread thread_;
};

}  // namespace browser
