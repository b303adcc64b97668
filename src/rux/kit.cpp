/*
 * Keeps separate settings, a log and a count of endpoints for each of the two versions of the
 * library. The first endpoint of a version starts its kit, which resets the settings, and removing
 * the last one marks them as not initialised. The public functions at the end are thin wrappers:
 * those in the global namespace use version one, those in RUX2 version two.
 */
#include "rux/kit.h"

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

// The two mutexes can't be merged: AddEndpoint holds "mutex" while StartKit resets the settings
// and writes to the log, and both of these lock "renewal". Code that needs both must lock them in
// this order.
struct Kit {
  IRuxGlobalCfg settings{};
  // Locked while the settings are reset, and while the log reads its settings. A stream can outlive
  // its endpoint and still write to the log while a new endpoint resets the settings.
  std::mutex renewal;

  std::atomic<bool> hasIntroducedItself = false;

  std::mutex mutex;
  int endpoints = 0;  // guarded by mutex
};

Kit& KitOf(Version version) {
  // Never destroyed, because threads can still use the library while static objects are destroyed.
  static Kit* const kits = new Kit[2];
  return kits[version == Version::kTwo];
}

void Introduce(const IRuxGlobalCfg& settings) {
  constexpr int kWidth = 96;
  const std::string edge(kWidth, '*');
  const auto line = [](std::string text) {
    // Pads the text to 94 characters, so that with the two asterisks it is as wide as the edge.
    text.resize(kWidth - 2, ' ');
    Log(Version::kTwo, "*%s*\n", text.c_str());
  };
  char version[80];
  std::snprintf(version, sizeof version, "    RUX, reliable streams over UDP    Ver: %d.%03d",
                settings.versionMajor, settings.versionMinor);
  Log(Version::kTwo, "%s\n", edge.c_str());
  line("");
  line(version);
  line("");
  Log(Version::kTwo, "%s\n", edge.c_str());
}

void LogArguments(Version version, const char* format, va_list arguments) {
  Kit& kit = KitOf(version);
  std::unique_lock lock(kit.renewal);
  const bool isSilent = kit.settings.logSilent;
  IRuxLogSink* const sink = kit.settings.logSink;
  // Unlocked before the output, so that a sink can itself write to the log or reset the settings
  // without a deadlock. A sink can therefore still be called shortly after it was replaced.
  lock.unlock();
  if (isSilent) return;
  char line[2048];  // longer lines are truncated
  const int prefix = version == Version::kTwo ? std::snprintf(line, sizeof line, "rux** ") : 0;
  // The prefix takes 6 of the 2048 bytes, which leaves 2041 characters and the final zero for the
  // message.
  std::vsnprintf(line + prefix, sizeof line - prefix, format, arguments);
  base::WriteToConsole(base::kLogDetail, line);
  if (sink) sink->OnLog(line);
}

}  // namespace

IRuxGlobalCfg& Settings(Version version) {
  return KitOf(version).settings;
}

// Overwrites what the application has set, including the log sink. The values are prepared in a
// local object and copied under the lock, so the log never sees half of them.
void ResetSettings(Version version) {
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
  Kit& kit = KitOf(version);
  const std::lock_guard lock(kit.renewal);
  kit.settings = settings;
}

void StartKit(Version version) {
  base::ReplaceClosedStandardStreams();
  ResetSettings(version);
  Kit& kit = KitOf(version);
  // Comes after the reset, because the introduction shows the version from the settings. The flag
  // outlasts the endpoints, so a restarted kit doesn't introduce itself again.
  if (version == Version::kTwo && !kit.hasIntroducedItself.exchange(true)) Introduce(kit.settings);
}

void Log(Version version, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  LogArguments(version, format, arguments);
  va_end(arguments);
}

void AddEndpoint(Version version) {
  Kit& kit = KitOf(version);
  const std::lock_guard lock(kit.mutex);
  // The lock is held during the start, so a second endpoint can't continue before the settings are
  // ready.
  if (++kit.endpoints == 1) StartKit(version);
}

void RemoveEndpoint(Version version) {
  Kit& kit = KitOf(version);
  const std::lock_guard lock(kit.mutex);
  // Needs exactly one earlier AddEndpoint per call. The other settings stay, because remaining
  // streams can still write to the log.
  if (--kit.endpoints == 0) kit.settings.initialised = 0;
}

}  // namespace rux

using rux::Version;

IRuxGlobalCfg* GetRuxGlobalCfg() {
  return &rux::Settings(Version::kOne);
}

// Resets the settings without starting the kit, so it neither counts an endpoint nor writes an
// introduction.
IRuxGlobalCfg* RuxGlobalInit() {
  rux::ResetSettings(Version::kOne);
  return GetRuxGlobalCfg();
}

void RuxInit() {
  rux::StartKit(Version::kOne);
}

// Variable arguments can't be forwarded to Log, so this passes a va_list to the function that Log
// uses too.
void DebugStr(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  rux::LogArguments(Version::kOne, format, arguments);
  va_end(arguments);
}

namespace RUX2 {

IRuxGlobalCfg* GetRuxGlobalCfg() {
  return &rux::Settings(Version::kTwo);
}

IRuxGlobalCfg* RuxGlobalInit() {
  rux::ResetSettings(Version::kTwo);
  return GetRuxGlobalCfg();
}

void RuxInit() {
  rux::StartKit(Version::kTwo);
}

void DebugStr(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  rux::LogArguments(Version::kTwo, format, arguments);
  va_end(arguments);
}

int Revision() {
  return 5;
}

}  // namespace RUX2
