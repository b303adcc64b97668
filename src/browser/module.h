// Implements a plug-in's entry points, which do the same in every plug-in. All functions must be
// called on the main thread.
#pragma once

#include "browser/api.h"

namespace browser {

int32_t StartModule(PPB_GetInterface getBrowserInterface, pp::Module* (*create)());
const pp::ExportedFunction* FindExportedFunction(const char* name);
void EndModule();

}  // namespace browser
