/*
 * Loads a library and looks up its entry points, and throws at the first step that fails. The
 * library is never closed, so the function pointers stay valid.
 */
#include "browser/plugin_file.h"

#include <dlfcn.h>

#include <stdexcept>

namespace browser {
namespace {

std::string FolderOfThisLibrary() {
  static constexpr char kHere = 0;
  Dl_info library{};
  // Finds the library that contains the address of kHere, which is this one. "/a/b.so" gives
  // "/a/"; without a slash, npos + 1 wraps to 0 and the result is empty.
  dladdr(&kHere, &library);
  const std::string path = library.dli_fname ? library.dli_fname : "";
  return path.substr(0, path.rfind('/') + 1);
}

void* Open(const std::string& file) {
  const std::string path = file.find('/') == file.npos ? FolderOfThisLibrary() + file : file;
  // A null path stands for the running program. RTLD_NOW reports unresolved functions here and not
  // at their first call.
  void* library = dlopen(file.empty() ? nullptr : path.c_str(), RTLD_NOW | RTLD_LOCAL);
  if (!library) throw std::runtime_error("The plug-in can't be loaded: " + std::string(dlerror()));
  return library;
}

template <typename Function>
void Find(void* library, const std::string& file, const char* name, Function& function) {
  function = reinterpret_cast<Function>(dlsym(library, name));
  if (function) return;
  throw std::runtime_error((file.empty() ? "This program" : file) + " is no plug-in: it has no " +
                           name + ".");
}

}  // namespace

PluginFile::PluginFile(const std::string& pathToLoad) {
  void* library = Open(pathToLoad);
  Find(library, pathToLoad, "PPP_InitializeModule", initializeModule);
  Find(library, pathToLoad, "PPP_GetInterface", getInterface);
  Find(library, pathToLoad, "PPP_ShutdownModule", shutdownModule);
}

}  // namespace browser
