// Implements the functions with which an instance calls the browser.
#include "browser/api.h"
#include "browser/embed.h"

namespace pp {

bool Instance::Init(uint32_t, const char*[], const char*[]) {
  return true;
}
void Instance::DidChangeView(const Rect&, const Rect&) {}
bool Instance::HandleInputEvent(const InputEvent&) {
  return false;
}
void Instance::HandleMessage(const Var&) {}

int32_t Instance::RequestInputEvents(uint32_t classes) {
  browser::Embed* embed = browser::FindEmbed(instance_);
  if (!embed) return PP_ERROR_FAILED;
  // Classes add up: requesting the mouse (1) and later the wheel (2) gives 3.
  embed->inputClasses |= classes;
  return PP_OK;
}

// The task holds a copy of the text and only the number of the instance. If the embed is gone when
// the task runs, the message is dropped. The page's handler doesn't run inside the plug-in's call.
void Instance::PostMessage(const Var& text) {
  browser::mainLoop().Post([instance = instance_, text = text.AsString()] {
    if (const browser::Embed* embed = browser::FindEmbed(instance)) embed->onMessage(text);
  });
}

void Instance::LogToConsole(PP_LogLevel level, const Var& text) {
  browser::mainLoop().Post([instance = instance_, level, text = text.AsString()] {
    if (const browser::Embed* embed = browser::FindEmbed(instance)) embed->onConsole(level, text);
  });
}

// An embed keeps one client, the one created last.
Graphics3DClient::Graphics3DClient(Instance* instance) : instance_(instance->pp_instance()) {
  if (browser::Embed* embed = browser::FindEmbed(instance_)) embed->graphicsClient = this;
}

Graphics3DClient::~Graphics3DClient() {
  // Otherwise SimulateContextLoss would call a client that no longer exists.
  if (browser::Embed* embed = browser::FindEmbed(instance_)) embed->graphicsClient = nullptr;
}

}  // namespace pp
