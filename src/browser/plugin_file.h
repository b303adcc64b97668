// Loads a plug-in's file and finds its three entry points by their names, as browsers do.
#pragma once

#include <string>

#include "browser/api.h"

namespace browser {

struct PluginFile {
  // Loads the plug-in for the rest of the process. A file name without a folder refers to the
  // folder of libbrowser.so, and an empty path to the running program itself. Throws
  // std::runtime_error if the plug-in can't be loaded.
  explicit PluginFile(const std::string& pathToLoad);

  decltype(&PPP_InitializeModule) initializeModule;
  decltype(&PPP_GetInterface) getInterface;
  decltype(&PPP_ShutdownModule) shutdownModule;
};

}  // namespace browser
