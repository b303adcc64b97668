// Writes log lines to standard error or to a file.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>

namespace base {

// The level of a log line. A log writes only lines whose level is at most the log's threshold.
enum LogLevel {
  kLogError = 0,   // errors of the library p2p_link. All other errors have the level kLogResult
  kLogStart = 1,   // start-up
  kLogResult = 2,  // results of operations, such as "connected" or "timed out"
  kLogDetail = 3,  // progress of operations
  kLogTrace = 4,   // lines for every frame, draw or packet; off by default
};

// The log of one library. Each line begins with a prefix, such as the time. Thread-safe: lines from
// different threads don't get mixed up. Never log a password, a token or a key.
class Log {
 public:
  using Prefix = std::string (*)(int level);

  constexpr explicit Log(Prefix prefix) : prefix_(prefix) {}

  void SetLogLevel(int level) { threshold_.store(level, std::memory_order_relaxed); }
  bool IsLevelEnabled(int level) const {
    return threshold_.load(std::memory_order_relaxed) >= level;
  }

  // From now on, writes all lines to this file instead of standard error. Deletes the content of
  // the file now, and whenever the file has more than maxSize bytes. An empty path switches back to
  // standard error. Returns false if the file can't be opened.
  bool SetLogFile(const std::string& path, size_t maxSize);

  // Writes one line. Adds a line feed if the text doesn't end with one.
  void operator()(int level, const char* format, ...) __attribute__((format(printf, 3, 4)));

 private:
  const Prefix prefix_;
  std::atomic<int> threshold_{kLogDetail};

  struct File;
  bool WriteToFile(const std::string& line);  // returns false if no file is open
  std::atomic<File*> file_{nullptr};
};

// Writes a line to standard error. If standard error is a pipe that is full, drops the text instead
// of waiting.
void WriteToConsole(int level, std::string_view line);
// Sets the highest level that any library may write to standard error. 0 turns this output off,
// even for errors.
void SetConsoleLogLevel(int level);

// These functions return text for the prefix of a log line.
std::string GetTimeForLog();      // local time, such as "2026-03-07 14:05:09.042"
std::string GetThreadIdForLog();  // process id and thread id, such as "1200:1201"

// Returns true for the first call in each second, and false for all other calls. Use this for log
// lines that unknown hosts can trigger, so that these hosts can't flood the log. Each log line
// needs its own variable "lastLogSecond".
bool IsFirstLogThisSecond(std::atomic<uint32_t>& lastLogSecond);

extern Log pluginLog;  // the log of the plug-in itself
extern Log deviceLog;  // the log of the device libraries; its lines contain "RUV2OV"

}  // namespace base
