// What each version of the kit has once for the process: its settings and its log.
#pragma once

#include "rux.h"
#include "rux/core/packet.h"

namespace rux {

IRuxGlobalCfg& Settings(Version version);
// Writes the defaults.
void ResetSettings(Version version);
// The same. The first time, version 2 says in the log which kit this is.
void StartKit(Version version);

// One line to standard error and to the sink of the settings; the format ends with its line feed.
void Log(Version version, const char* format, ...) __attribute__((format(printf, 2, 3)));

// An endpoint counts from its making to its end. The first one starts the kit.
void AddEndpoint(Version version);
void RemoveEndpoint(Version version);

}  // namespace rux
