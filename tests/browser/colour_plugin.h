// A plug-in that fills its embed with one colour: the least that can show what the browser does.
#pragma once

#include <memory>
#include <vector>

#include "browser/api.h"

// Paints after every swap, as the real plug-in does. Its commands:
//   "colour": "red", "green", "blue" from 0 to 255, of the top half; the bottom half is black
//   "echo": posts "text"
//   "print": writes "text" to standard output and to the console
//   "kinds": posts the kind and the value of every argument, as a JSON object
// Mouse and wheel events are posted as {"cmd":"OnInput",...}.
class ColourInstance : public pp::Instance, public pp::Graphics3DClient {
 public:
  explicit ColourInstance(PP_Instance instance);
  ~ColourInstance() override;

  bool Init(uint32_t argc, const char* argn[], const char* argv[]) override;
  void DidChangeView(const pp::Rect& position, const pp::Rect& clip) override;
  bool HandleInputEvent(const pp::InputEvent& event) override;
  void HandleMessage(const pp::Var& message) override;
  void Graphics3DContextLost() override;

  // All that there are, in the order of their making.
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
