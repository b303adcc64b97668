// Plays the browser and the page around the plug-in: for tests, and for the viewer.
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

// What an instance posted to the page.
struct Event {
  int embed = 0;
  std::string text;
  pp::VarDictionary values;  // of the text; empty when it is no JSON object

  std::string Name() const { return values.Get("cmd").AsString(); }
};

struct ConsoleLine {
  int embed = 0;
  PP_LogLevel level = PP_LOGLEVEL_LOG;
  std::string text;
};

// What an embed can have. Mesa takes larger ones too, and crashes when it draws them.
inline bool IsPossible(pp::Size size) {
  constexpr int kLongestSide = 16384;
  return !size.IsEmpty() && size.width() <= kLongestSide && size.height() <= kLongestSide;
}

struct HostOptions {
  std::string plugin;        // its file, as PluginFile takes it; empty: the program has it inside
  pp::Size size{1280, 720};  // of every new embed
  bool window = false;       // a window for every embed; otherwise they draw off-screen
  int picturesPerSecond = 60;

  // Hear what comes at once; without them it is kept for TakeEvents and TakeConsole.
  std::function<void(const Event&)> onEvent = {};
  std::function<void(const ConsoleLine&)> onConsole = {};
};

// Loads a plug-in and makes embed 0. A process has one host at a time, and the thread
// that makes it is the browser's main thread: it alone calls these functions, and the plug-in's
// main thread runs only inside them. Functions for one embed throw std::out_of_range when it isn't
// there.
class Host {
 public:
  static constexpr base::milliseconds kLimit = std::chrono::seconds(30);

  // Throws std::runtime_error when the plug-in can't be loaded or refuses to start, and when there is
  // no OpenGL ES 2.
  explicit Host(HostOptions options = {});
  ~Host();

  Host(const Host&) = delete;
  Host& operator=(const Host&) = delete;

  // Embeds are numbered in the order of their making. Throws as the constructor does.
  int CreateEmbed();
  void DestroyEmbed(int embed);
  bool HasEmbed(int embed) const;
  // The user has closed the last window.
  bool IsClosed() const { return closed_; }

  // The plug-in has handled these when they return. Its answers come as events.
  void PostMessage(const pp::Var& message, int embed = 0);
  void Command(const std::string& name, std::map<std::string, pp::Var> arguments = {},
               int embed = 0);
  void SendInput(const pp::InputEvent& event, int embed = 0);
  void Resize(pp::Size size, int embed = 0);
  void LoseContext(int embed = 0);  // nothing when the embed has none
  // The function's answer; none when the plug-in exports no function of that name.
  std::optional<std::vector<double>> Call(const std::string& function,
                                          const std::vector<pp::Var>& arguments, int embed = 0);

  // Lets the browser do everything that is due by now.
  void RunWhatIsDue();

  // Lets the browser go on until the condition holds, which is looked at after every step.
  void Run(const std::function<bool()>& until);
  // The same; false when the limit passes first.
  bool RunUntil(const std::function<bool()>& condition, base::milliseconds limit = kLimit);

  // Lets the embed draw that many complete pictures; false when it doesn't.
  bool RunPictures(int count, int embed = 0);

  // What the embed shows after its next complete draw; empty when it draws nothing.
  Picture NextPicture(int embed = 0);

  // Takes the first event of that name, waiting for it if need be. Without a text when none comes.
  Event WaitForEvent(const std::string& name, int embed = 0, base::milliseconds limit = kLimit);

  // Take everything that has been posted and that no wait has taken, in its order.
  std::vector<Event> TakeEvents();
  std::vector<ConsoleLine> TakeConsole();

 private:
  Embed& At(int embed) const;
  void ChangeView(pp::Size size, int embed);
  std::unique_ptr<Surface> OpenWindow(int embed);
  void Unload();

  const HostOptions options_;
  const PluginFile plugin_;
  std::vector<PP_Instance> instances_;  // by the embeds' numbers
  std::deque<Event> events_;
  std::deque<ConsoleLine> console_;
  bool closed_ = false;
};

}  // namespace browser
