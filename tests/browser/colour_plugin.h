// A minimal plug-in for tests of the browser. It fills the top half of its embed with one colour.
#pragma once

#include <memory>
#include <vector>

#include "browser/api.h"

// Draws a new picture after every swap, as the real plug-in does. It understands these commands:
//   "colour": sets the colour of the top half to "red", "green" and "blue", each from 0 to 255
//   "echo": posts the argument "text" to the page
//   "print": writes the argument "text" to standard output and to the browser's console
//   "kinds": posts a JSON object with the type and the value of each argument
// It reports mouse and wheel events to the page as {"cmd":"OnInput",...}.
class ColourInstance : public pp::Instance, public pp::Graphics3DClient {
 public:
  explicit ColourInstance(PP_Instance instance);
  ~ColourInstance() override;

  bool Init(uint32_t argc, const char* argn[], const char* argv[]) override;
  void DidChangeView(const pp::Rect& position, const pp::Rect& clip) override;
  bool HandleInputEvent(const pp::InputEvent& event) override;
  void HandleMessage(const pp::Var& message) override;
  void Graphics3DContextLost() override;

  // All existing instances, in the order in which they were created.
  static std::vector<ColourInstance*> all;

  std::unique_ptr<pp::Graphics3D> graphics;
  std::vector<int32_t> swapResults;

 private:
  void SetUp(int32_t result);
  void Paint(int32_t result);

  pp::Size size_;
  pp::VarDictionary colour_;
  pp::CompletionCallbackFactory<ColourInstance> callbacks_;
};
