// The browser's side of one pp::Instance. Only the main thread uses what is declared here.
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
  PP_Resource graphics = 0;  // the context that BindGraphics chose

  base::Clock::duration swapInterval{};
  MainLoop::TimePoint lastSwap;
  int64_t pictureCount = 0;          // shown so far
  Picture* wantedPicture = nullptr;  // gets a copy of the next one
};

// Null once the embed has ended.
Embed* FindEmbed(PP_Instance instance);

// Takes the instance's contexts away with all that is in them; their swaps end with an error. False
// when there was none.
bool LoseContexts(PP_Instance instance);

}  // namespace browser
