// The functions that a browser calls to start, use and end a plug-in.
#include "browser/module.h"

int32_t PPP_InitializeModule(PP_Module, PPB_GetInterface getBrowserInterface) {
  return browser::StartModule(getBrowserInterface, pp::CreateModule);
}

const void* PPP_GetInterface(const char* name) {
  return browser::FindExportedFunction(name);
}

void PPP_ShutdownModule() {
  browser::EndModule();
}
