#include "rux/library.h"

#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <string>

#include "base/log.h"
#include "base/socket.h"

namespace rux {
namespace {

struct Library {
  IRuxGlobalCfg settings{};
  // Locked while the settings are reset, and while the log reads its settings. A stream can outlive
  // its endpoint and still write to the log while a new endpoint resets the settings.
  std::mutex settingsMutex;

  std::atomic<bool> hasLoggedBanner = false;

  std::mutex mutex;
  int endpointCount = 0;  // guarded by mutex
};

Library& GetLibrary(Version version) {
  // Never destroyed, because threads can still use the library while static objects are destroyed.
  static Library* const libraries = new Library[2];
  return libraries[version == Version::kTwo];
}

void LogBanner(const IRuxGlobalCfg& settings) {
  constexpr int kWidth = 96;
  const std::string border(kWidth, '*');
  const auto logLine = [](std::string text) {
    text.resize(kWidth - 2, ' ');
    Log(Version::kTwo, "*%s*\n", text.c_str());
  };
  char version[80];
  std::snprintf(version, sizeof version, "    RUX, reliable streams over UDP    Ver: %d.%03d",
                settings.versionMajor, settings.versionMinor);
  Log(Version::kTwo, "%s\n", border.c_str());
  logLine("");
  logLine(version);
  logLine("");
  Log(Version::kTwo, "%s\n", border.c_str());
}

void LogFormatted(Version version, const char* format, va_list arguments) {
  Library& library = GetLibrary(version);
  std::unique_lock lock(library.settingsMutex);
  const bool isSilent = library.settings.logSilent;
  IRuxLogSink* const sink = library.settings.logSink;
  lock.unlock();
  if (isSilent) return;
  char line[2048];  // longer lines are truncated
  const int prefix = version == Version::kTwo ? std::snprintf(line, sizeof line, "rux** ") : 0;
  std::vsnprintf(line + prefix, sizeof line - prefix, format, arguments);
  base::WriteToConsole(base::kLogDetail, line);
  if (sink) sink->OnLog(line);
}

}  // namespace

IRuxGlobalCfg& GetGlobalSettings(Version version) {
  return GetLibrary(version).settings;
}

void ResetGlobalSettings(Version version) {
  IRuxGlobalCfg settings{};
  settings.versionMajor = version == Version::kOne ? 1 : 2;
  settings.versionMinor = version == Version::kOne ? 999 : 1;
  settings.timerTick = 5;
  settings.reservedA = 50;
  settings.reservedB = 150;
  settings.maxRttSample = 1500;
  settings.reservedD = 1;
  std::strcpy(settings.tempFileSuffix, ".TRUX");
  settings.initialised = 1;
  Library& library = GetLibrary(version);
  const std::lock_guard lock(library.settingsMutex);
  library.settings = settings;
}

void InitLibrary(Version version) {
  base::ReplaceClosedStandardStreams();
  ResetGlobalSettings(version);
  Library& library = GetLibrary(version);
  if (version == Version::kTwo && !library.hasLoggedBanner.exchange(true))
    LogBanner(library.settings);
}

void Log(Version version, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  LogFormatted(version, format, arguments);
  va_end(arguments);
}

void IncrementEndpointCount(Version version) {
  Library& library = GetLibrary(version);
  const std::lock_guard lock(library.mutex);
  if (++library.endpointCount == 1) InitLibrary(version);
}

void DecrementEndpointCount(Version version) {
  Library& library = GetLibrary(version);
  const std::lock_guard lock(library.mutex);
  if (--library.endpointCount == 0) library.settings.initialised = 0;
}

}  // namespace rux

using rux::Version;

IRuxGlobalCfg* GetRuxGlobalCfg() {
  return &rux::GetGlobalSettings(Version::kOne);
}

IRuxGlobalCfg* RuxGlobalInit() {
  rux::ResetGlobalSettings(Version::kOne);
  return GetRuxGlobalCfg();
}

void RuxInit() {
  rux::InitLibrary(Version::kOne);
}

void DebugStr(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  rux::LogFormatted(Version::kOne, format, arguments);
  va_end(arguments);
}

namespace RUX2 {

IRuxGlobalCfg* GetRuxGlobalCfg() {
  return &rux::GetGlobalSettings(Version::kTwo);
}

IRuxGlobalCfg* RuxGlobalInit() {
  rux::ResetGlobalSettings(Version::kTwo);
  return GetRuxGlobalCfg();
}

void RuxInit() {
  rux::InitLibrary(Version::kTwo);
}

void DebugStr(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  rux::LogFormatted(Version::kTwo, format, arguments);
  va_end(arguments);
}

int Revision() {
  return 5;
}

}  // namespace RUX2
