// The settings and the log of the library. Each of the two protocol versions has its own settings,
// which also control its log.
#pragma once

#include "rux.h"
#include "rux/core/packet.h"

namespace rux {

IRuxGlobalCfg& GetGlobalSettings(Version version);
void ResetGlobalSettings(Version version);
// Resets the settings. The first call for version 2 also writes the library's version number to the
// log.
void InitLibrary(Version version);

// Writes a line to standard error and to the application's IRuxLogSink. "format" must end with a
// line feed.
void Log(Version version, const char* format, ...) __attribute__((format(printf, 2, 3)));

// Every endpoint calls these functions when it is created and destroyed. Whenever the number of
// endpoints rises from 0 to 1, the library is initialised.
void IncrementEndpointCount(Version version);
void DecrementEndpointCount(Version version);

}  // namespace rux
