// These functions do the work of a plug-in's entry points (PPP_InitializeModule, PPP_GetInterface
// and PPP_ShutdownModule), which is the same in every plug-in. They must be called on the main
// thread.
#pragma once

#include "browser/api.h"

namespace browser {

int32_t StartModule(PPB_GetInterface getBrowserInterface, pp::Module* (*createModule)());
const pp::ExportedFunction* FindExportedFunction(const char* name);
void EndModule();

}  // namespace browser
