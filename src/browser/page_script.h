// The viewer's text protocol, with which a script or a person can take the place of the page.
//
// Every input line is a JSON object. If it has a "command", it is posted to the plug-in as if a
// page had sent it. If it has a "host", it is an instruction for the browser:
//   {"host":"resize","width":1280,"height":720}
//   {"host":"mouse","type":"down|up|move","button":"left|middle|right|none","x":10,"y":20}
//   {"host":"wheel","delta":1}
//   {"host":"picture","path":"a.png"}     saves the next picture that the embed draws
//   {"host":"wait","event":"OnFirstFrame","seconds":10}
//   {"host":"sleep","ms":200}
//   {"host":"lose-context"}
//   {"host":"create"}                     adds an embed; embeds are numbered from 0
//   {"host":"destroy","instance":1}
//   {"host":"call","function":"...","arguments":[...]}    calls a function that the plug-in exports
//   {"host":"quit"}
// Any line can select an embed with "instance"; without it, the line is for embed 0. A line is
// executed only after the previous line has been handled completely.
//
// The output consists of the plug-in's events, one per line, and of these answers:
//   {"host":"picture","path":"a.png"}            the picture has been saved
//   {"host":"timeout","event":"OnFirstFrame"}    the event hasn't arrived in time
//   {"host":"call","function":"...","answer":[0.5,2]}    the function has returned these values
//   {"host":"error","message":"..."}             the line couldn't be executed
#pragma once

#include <map>
#include <string>
#include <utility>

#include "browser/host.h"
#include "browser/line_reader.h"

namespace browser {

// The reason why an input line couldn't be executed, or an empty string if it was executed.
using ErrorText = std::string;

class PageScript {
 public:
  // Writes the output to the file descriptor `output`. Throws std::runtime_error if the plug-in or
  // a window can't be started.
  PageScript(const std::string& plugin, pp::Size size, bool window, int output);

  // Executes the lines until the instruction "quit". With windows, also returns when the user has
  // closed the last window. Without windows, also returns at the end of the input.
  void ExecuteLines(LineReader& lines);

 private:
  struct Instruction;
  static const std::map<std::string, Instruction> kInstructions;

  // ExecuteLine executes a line of the input by calling one of the functions below it. All these
  // functions return an error message, or an empty string if the line was correct.
  ErrorText ExecuteLine(const pp::VarDictionary& line);
  ErrorText PostCommand(const pp::VarDictionary& command, int embed);
  ErrorText ResizeEmbed(const pp::VarDictionary& instruction, int embed);
  ErrorText SendMouseEvent(const pp::VarDictionary& instruction, int embed);
  ErrorText SendWheelEvent(const pp::VarDictionary& instruction, int embed);
  ErrorText SavePicture(const pp::VarDictionary& instruction, int embed);
  ErrorText WaitForEvent(const pp::VarDictionary& instruction, int embed);
  ErrorText Sleep(const pp::VarDictionary& instruction, int embed);
  ErrorText SimulateContextLoss(const pp::VarDictionary& instruction, int embed);
  ErrorText CreateEmbed(const pp::VarDictionary& instruction, int embed);
  ErrorText DestroyEmbed(const pp::VarDictionary& instruction, int embed);
  ErrorText CallFunction(const pp::VarDictionary& instruction, int embed);
  ErrorText Quit(const pp::VarDictionary& instruction, int embed);

  void HandlePluginEvent(const Event& event);
  void WriteLine(std::string line);

  const bool window_;
  const int output_;
  bool finished_ = false;
  // The number of events that can still end a "wait" instruction, for each embed and event name. An
  // event ends only one such instruction, and can arrive before the instruction is read.
  std::map<std::pair<int, std::string>, int> unclaimedEvents_;
  Host host_;
};

}  // namespace browser
