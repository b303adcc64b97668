// The settings and the log of the library. Each of the two protocol versions has its own.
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

// These functions count the endpoints that exist. The first endpoint initialises the library.
void CountCreatedEndpoint(Version version);
void CountDestroyedEndpoint(Version version);

}  // namespace rux
