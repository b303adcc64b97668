// The browser's data about an embed, which is a place in the page where the plug-in is shown.
// Everything declared here may be used only on the main thread.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "browser/api.h"
#include "browser/main_loop.h"
#include "browser/picture.h"
#include "browser/surface.h"

namespace browser {

struct Embed {
  pp::Size size;
  std::unique_ptr<Surface> surface;
  std::function<void(const std::string&)> onMessage;
  std::function<void(PP_LogLevel, const std::string&)> onConsole;

  std::unique_ptr<pp::Instance> instance;
  uint32_t inputClasses = 0;
  bool leftButtonHeld = false;
  pp::Graphics3DClient* graphicsClient = nullptr;
  PP_Resource boundContext = 0;  // the context that BindGraphics has selected

  base::Clock::duration swapInterval{};
  MainLoop::TimePoint lastSwap;
  int64_t shownPictureCount = 0;
  Picture* requestedPicture = nullptr;  // if set, receives a copy of the next picture
};

// Returns the embed of this instance, or null if the embed has been removed.
Embed* FindEmbed(PP_Instance instance);

// Destroys the instance's graphics contexts with all their textures, buffers and shader programs.
// Swaps that haven't finished yet end with an error. Returns false if the instance has no context.
bool DestroyGraphicsContexts(PP_Instance instance);

}  // namespace browser
