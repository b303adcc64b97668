// Loads the plug-in and plays the parts of both the browser and the page. Tests and the viewer use
// it.
#pragma once

#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/clock.h"
#include "browser/api.h"
#include "browser/picture.h"
#include "browser/plugin_file.h"

namespace browser {

struct Embed;
class Surface;

// A message that an instance of the plug-in has posted to the page.
struct Event {
  int embed = 0;
  std::string text;
  pp::VarDictionary values;  // the parsed text; empty if the text isn't a JSON object

  std::string Name() const { return values.Get("cmd").AsString(); }
};

struct ConsoleLine {
  int embed = 0;
  PP_LogLevel level = PP_LOGLEVEL_LOG;
  std::string text;
};

// Returns whether an embed can have this size. Mesa accepts larger sizes, but then crashes when it
// draws.
inline bool IsValidEmbedSize(pp::Size size) {
  constexpr int kLongestSide = 16384;
  return !size.IsEmpty() && size.width() <= kLongestSide && size.height() <= kLongestSide;
}

struct HostOptions {
  // The plug-in's file. A name without a folder means a file in the folder of libbrowser.so. An
  // empty name means that the plug-in is linked into the program.
  std::string plugin;
  pp::Size size{1280, 720};  // the size of each new embed
  bool window = false;       // if true, each embed gets a window; otherwise it is drawn off screen
  int picturesPerSecond = 60;

  // Called for each event as soon as it arrives. If onEvent isn't set, the events are queued for
  // TakeEvents.
  std::function<void(const Event&)> onEvent = {};
  // Called for each new line on the console. If onConsole isn't set, the lines are queued for
  // TakeConsoleLines.
  std::function<void(const ConsoleLine&)> onConsole = {};
};

// Loads a plug-in and creates embed 0. A process can have only one Host at a time.
//
// All functions must be called on the thread that has created the Host. The browser calls the
// plug-in only while one of them is running. They throw std::out_of_range if the given embed
// doesn't exist.
class Host {
 public:
  static constexpr base::milliseconds kDefaultTimeout = std::chrono::seconds(30);

  // Throws std::runtime_error if the plug-in can't be loaded or refuses to start, if there is no
  // OpenGL ES 2, or if windows are wanted but there is no display.
  explicit Host(HostOptions options = {});
  ~Host();

  Host(const Host&) = delete;
  Host& operator=(const Host&) = delete;

  // Adds an embed and returns its number. The first embed has number 0, the next one 1, and so on.
  // Throws std::runtime_error if this fails.
  int CreateEmbed();
  void DestroyEmbed(int embed);
  bool HasEmbed(int embed) const;
  // Returns whether the user has closed the last window.
  bool AreAllWindowsClosed() const { return allWindowsClosed_; }

  // These functions return after the plug-in has handled the message, the input or the new size.
  // The plug-in's answers arrive as events.
  void SendMessageToPlugin(const pp::Var& message, int embed = 0);
  void SendCommand(const std::string& name, std::map<std::string, pp::Var> arguments = {},
                   int embed = 0);
  void SendInputEvent(const pp::InputEvent& event, int embed = 0);
  void ResizeEmbed(pp::Size size, int embed = 0);
  // Destroys the embed's graphics context, as real browsers sometimes do, and notifies the plug-in.
  // Does nothing if there is no context.
  void SimulateContextLoss(int embed = 0);
  // Calls a function that the plug-in exports. Returns the function's result, or nullopt if there
  // is no function with this name.
  std::optional<std::vector<double>> CallFunction(const std::string& function,
                                                  const std::vector<pp::Var>& arguments,
                                                  int embed = 0);

  // Runs all tasks that are due now, for example to deliver the plug-in's events.
  void RunDueTasks();

  // Runs the browser until the condition is true. Checks the condition after each task.
  void RunWithoutTimeoutUntil(const std::function<bool()>& condition);
  // Runs the browser until the condition is true. Returns false if this takes longer than the
  // timeout.
  bool RunUntil(const std::function<bool()>& condition,
                base::milliseconds timeout = kDefaultTimeout);

  // Waits until the embed has drawn `count` more pictures. Returns false if this takes longer than
  // the default timeout.
  bool WaitForPictures(int count, int embed = 0);

  // Waits for the embed's next picture and returns it. Returns an empty picture if the embed
  // doesn't draw within the default timeout.
  Picture WaitForNextPicture(int embed = 0);

  // Removes the first event with this name from the queue and returns it. Waits if there is none
  // yet. Returns an event without text if none arrives before the timeout.
  Event WaitForEvent(const std::string& name, int embed = 0,
                     base::milliseconds timeout = kDefaultTimeout);

  // TakeEvents removes all events from the queue and returns them, oldest first. TakeConsoleLines
  // does the same with the lines on the console.
  std::vector<Event> TakeEvents();
  std::vector<ConsoleLine> TakeConsoleLines();

 private:
  Embed& EmbedAt(int embed) const;
  void SetEmbedSize(pp::Size size, int embed);
  std::unique_ptr<Surface> OpenWindow(int embed);
  void ShutDownPlugin();

  const HostOptions options_;
  const PluginFile plugin_;
  std::vector<PP_Instance> instances_;  // the index is the embed's number
  std::deque<Event> events_;
  std::deque<ConsoleLine> console_;
  bool allWindowsClosed_ = false;
};

}  // namespace browser
