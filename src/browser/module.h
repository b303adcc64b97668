// Every plug-in has the entry points PPP_InitializeModule, PPP_GetInterface and PPP_ShutdownModule.
// They only call these three functions, which do the work. Main thread only.
#pragma once

#include "browser/api.h"

namespace browser {

int32_t StartModule(PPB_GetInterface getBrowserInterface, pp::Module* (*createModule)());
const pp::ExportedFunction* FindExportedFunction(const char* name);
void EndModule();

}  // namespace browser
