// Loads a plug-in's file and finds its three entry points by their names, as browsers do.
#pragma once

#include <string>

#include "browser/api.h"

namespace browser {

struct PluginFile {
  // Loads the plug-in, which then stays loaded until the process ends. If the path contains no
  // folder, the file must be in the same folder as the library that contains this class. If the
  // path is empty, the plug-in must be linked into the running program. Throws std::runtime_error
  // if the file can't be loaded or an entry point is missing.
  explicit PluginFile(const std::string& pathToLoad);

  decltype(&PPP_InitializeModule) initializeModule;
  decltype(&PPP_GetInterface) getInterface;
  decltype(&PPP_ShutdownModule) shutdownModule;
};

}  // namespace browser
