/*
 * Keeps the process's plug-in module, the functions it exports and the browser's interface getter
 * in one static record. The entry-point functions fill and clear this record, and the pp methods
 * read it when the plug-in calls them.
 */
#include "browser/module.h"

#include <map>
#include <memory>
#include <string>

#include "browser/main_loop.h"

namespace browser {
namespace {

struct LoadedModule {
  PPB_GetInterface getBrowserInterface = nullptr;
  std::map<std::string, pp::ExportedFunction> functions;
  std::unique_ptr<pp::Module> module;
};

LoadedModule loaded;

}  // namespace

int32_t StartModule(PPB_GetInterface getBrowserInterface, pp::Module* (*createModule)()) {
  // This comes first, since code that runs inside createModule can already ask for the getter.
  // Module::Get still returns null there.
  loaded.getBrowserInterface = getBrowserInterface;
  loaded.module.reset(createModule());
  return loaded.module ? PP_OK : PP_ERROR_FAILED;
}

// The pointer is valid until EndModule clears the map. Exporting the same name again replaces the
// function behind it.
const pp::ExportedFunction* FindExportedFunction(const char* name) {
  const auto found = loaded.functions.find(name);
  return found == loaded.functions.end() ? nullptr : &found->second;
}

void EndModule() {
  loaded.module.reset();
  loaded.functions.clear();
}

}  // namespace browser

using browser::loaded;

namespace pp {

void Core::CallOnMainThread(int32_t delayMs, const CompletionCallback& callback, int32_t result) {
  browser::mainLoop().Post([callback, result] { callback(result); },
                           base::Clock::now() + base::milliseconds(delayMs));
}

Module* Module::Get() {
  return loaded.module.get();
}

PPB_GetInterface Module::get_browser_interface() const {
  return loaded.getBrowserInterface;
}

void Module::Export(const std::string& name, ExportedFunction function) {
  loaded.functions.insert_or_assign(name, std::move(function));
}

}  // namespace pp
