// The system's log: plain text on standard error, one line a call.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>

namespace base {

// A line is written when its level is at most its log's threshold.
enum LogLevel {
  kLogError = 0,   // for logs that tell errors from other outcomes
  kLogStart = 1,   // start-up
  kLogResult = 2,  // errors and the outcomes of operations
  kLogDetail = 3,  // progress
  kLogTrace = 4,   // what comes with every frame, draw or packet: off unless asked for
};

// One library's log: its lines share a threshold and what stands in front of them.
// Any thread may write; lines of different threads don't mix. Never hand it a password, a token or
// a key.
class Log {
 public:
  using Prefix = std::string (*)(int level);

  constexpr explicit Log(Prefix prefix) : prefix_(prefix) {}

  void SetThreshold(int level) { threshold_.store(level, std::memory_order_relaxed); }
  bool Writes(int level) const { return threshold_.load(std::memory_order_relaxed) >= level; }

  // From here on lines go to that file, which begins anew now and whenever it has so many bytes. An
  // empty path: to standard error. False when the file can't be opened.
  bool SetFile(const std::string& path, size_t limit);

  // Writes one line; a line feed at the end of the format is optional.
  void operator()(int level, const char* format, ...) __attribute__((format(printf, 3, 4)));

 private:
  const Prefix prefix_;
  std::atomic<int> threshold_{kLogDetail};

  struct File;
  bool WriteToFile(const std::string& line);  // false if there is none
  std::atomic<File*> file_{nullptr};
};

// To standard error. A line for which there is no room, since nobody reads there, is left out.
void WriteToConsole(int level, std::string_view line);
// The least important lines that any library writes there; 0: none.
void LimitConsole(int level);

// For what stands in front of lines.
std::string LogTime();    // "2026-03-07 14:05:09.042"
std::string LogThread();  // "1200:1201", process and thread

// For a line that anybody can cause: true once a second, as the line's own "last" tells.
bool IsFirstOfSecond(std::atomic<uint32_t>& last);

extern Log pluginLog;  // the plug-in itself: time, process and thread
extern Log deviceLog;  // the device-protocol library: time, "RUV2OV", process and thread

}  // namespace base
