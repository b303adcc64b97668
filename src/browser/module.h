// What a plug-in's entry points do: the same for every plug-in, so it stands here. Main thread only.
#pragma once

#include "browser/api.h"

namespace browser {

int32_t StartModule(PPB_GetInterface getBrowserInterface, pp::Module* (*create)());
const pp::ExportedFunction* FindExportedFunction(const char* name);
void EndModule();

}  // namespace browser
