/*
 * Implements a small plug-in whose picture and messages the browser tests can predict. The first
 * view change creates a graphics context and starts a loop in which each finished swap calls Paint
 * again. Messages change the colour that the next Paint reads, or send text back to the page. When
 * the context is lost, the loop ends and a task on the main thread starts a new one.
 */
#include "colour_plugin.h"

#include <GLES2/gl2.h>

#include <cstdio>
#include <string>

namespace {

// Kinds that aren't tested here, such as arrays, are described as "undefined".
std::string DescribeValue(const pp::Var& value) {
  if (value.is_bool()) return value.AsBool() ? "true" : "false";
  if (value.is_int()) return "int " + std::to_string(value.AsInt());
  if (value.is_double()) return "double " + std::to_string(value.AsDouble());
  if (value.is_string()) return "string " + value.AsString();
  return value.is_dictionary() ? "dictionary" : "undefined";
}

}  // namespace

std::vector<ColourInstance*> ColourInstance::all;

ColourInstance::ColourInstance(PP_Instance instance)
    : pp::Instance(instance), pp::Graphics3DClient(this), callbacks_(this) {
  all.push_back(this);
}

ColourInstance::~ColourInstance() {
  std::erase(all, this);
  glTerminatePPAPI();
}

bool ColourInstance::Init(uint32_t, const char*[], const char*[]) {
  RequestInputEvents(PP_INPUTEVENT_CLASS_MOUSE);
  RequestInputEvents(PP_INPUTEVENT_CLASS_WHEEL);
  return glInitializePPAPI(pp::Module::Get()->get_browser_interface());
}

void ColourInstance::DidChangeView(const pp::Rect& position, const pp::Rect&) {
  size_ = position.size();
  // The first view change finds no context and creates one with the right size. Later ones only
  // resize its buffers, and the running loop draws the new size.
  if (graphics) {
    graphics->ResizeBuffers(size_.width(), size_.height());
  } else {
    SetUp(PP_OK);
  }
}

// The unused parameter is there so that the method can serve as a completion callback. The direct
// call of Paint adds a PP_OK to swapResults that belongs to no swap.
void ColourInstance::SetUp(int32_t) {
  const int32_t attributes[] = {PP_GRAPHICS3DATTRIB_ALPHA_SIZE, 8,
                                PP_GRAPHICS3DATTRIB_WIDTH,      size_.width(),
                                PP_GRAPHICS3DATTRIB_HEIGHT,     size_.height(),
                                PP_GRAPHICS3DATTRIB_NONE};
  graphics = std::make_unique<pp::Graphics3D>(this, attributes);
  BindGraphics(*graphics);
  Paint(PP_OK);
}

// Runs once for each finished swap and requests the next one. Any other result than PP_OK is
// recorded but ends the loop, so that a failed swap can't keep a second loop alive beside the one
// that SetUp starts.
void ColourInstance::Paint(int32_t result) {
  swapResults.push_back(result);
  if (result != PP_OK || !graphics) return;
  glSetCurrentContextPPAPI(graphics->pp_resource());
  // The scissor test is still on from the previous picture. If it stayed on, this clear would miss
  // the bottom half.
  glDisable(GL_SCISSOR_TEST);
  glClearColor(0, 0, 0, 0);
  glClear(GL_COLOR_BUFFER_BIT);
  glEnable(GL_SCISSOR_TEST);
  // GL counts rows from the bottom. With a height of 60 the box starts at row 30, which leaves the
  // upper 30 rows. The part of the box above the picture has no effect.
  glScissor(0, size_.height() / 2, size_.width(), size_.height());
  const auto getChannel = [this](const char* name) { return colour_.Get(name).AsInt() / 255.f; };
  glClearColor(getChannel("red"), getChannel("green"), getChannel("blue"), 0);
  glClear(GL_COLOR_BUFFER_BIT);
  graphics->SwapBuffers(callbacks_.NewCallback(&ColourInstance::Paint));
}

void ColourInstance::Graphics3DContextLost() {
  graphics.reset();
  // The new context is created in a later task, not inside this notification.
  pp::Module::Get()->core()->CallOnMainThread(0, callbacks_.NewCallback(&ColourInstance::SetUp));
}

bool ColourInstance::HandleInputEvent(const pp::InputEvent& event) {
  const pp::MouseInputEvent mouse(event);
  char text[200];
  std::snprintf(text, sizeof(text),
                R"({"cmd":"OnInput","type":%d,"button":%d,"x":%d,"y":%d,"delta":%g})",
                event.GetType(), mouse.GetButton(), mouse.GetPosition().x(),
                mouse.GetPosition().y(), pp::WheelInputEvent(event).GetDelta().y());
  PostMessage(text);
  return true;
}

void ColourInstance::HandleMessage(const pp::Var& message) {
  const pp::VarDictionary arguments(message);
  const std::string command = arguments.Get("command").AsString();
  const std::string text = arguments.Get("text").AsString();
  if (command == "colour") {
    // Replaces the whole dictionary, so channels from an earlier command don't linger.
    colour_ = arguments;
  } else if (command == "echo") {
    PostMessage(text);
  } else if (command == "print") {
    std::printf("%s\n", text.c_str());
    LogToConsole(PP_LOGLEVEL_LOG, text);
  } else if (command == "kinds") {
    // An argument "n" with the integer 5 gives {"cmd":"OnKinds","n":"int 5"}.
    std::string description = R"({"cmd":"OnKinds")";
    for (const auto& [key, value] : arguments.entries()) {
      if (key != "command") description += ",\"" + key + "\":\"" + DescribeValue(value) + "\"";
    }
    PostMessage(description + "}");
  } else {
    LogToConsole(PP_LOGLEVEL_ERROR, "There is no such command.");
  }
}

namespace {

class ColourModule : public pp::Module {
 public:
  ColourModule() {
    // Answers in two ways, so that both can be tested: 1, 2 and 3 post the text "6" and return 1.5
    // and -1.
    Export("post_sum", [](pp::Instance& instance, const std::vector<pp::Var>& arguments) {
      int sum = 0;
      for (const pp::Var& argument : arguments) sum += argument.AsInt();
      instance.PostMessage(std::to_string(sum));
      return std::vector<double>{sum / 4.0, -1};
    });
  }

  pp::Instance* CreateInstance(PP_Instance instance) override {
    return new ColourInstance(instance);
  }
};

}  // namespace

pp::Module* pp::CreateModule() {
  return new ColourModule;
}
