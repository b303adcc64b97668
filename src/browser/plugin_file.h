// Finds a plug-in as browsers do: a file with three functions of known names.
#pragma once

#include <string>

#include "browser/api.h"

namespace browser {

struct PluginFile {
  // Loads the file, for as long as the process lives. A name without a folder stands for a file
  // beside the browser's library, an empty one for the program itself. Throws std::runtime_error
  // when there is no such file or it lacks a function.
  explicit PluginFile(const std::string& file);

  decltype(&PPP_InitializeModule) initializeModule;
  decltype(&PPP_GetInterface) getInterface;
  decltype(&PPP_ShutdownModule) shutdownModule;
};

}  // namespace browser
