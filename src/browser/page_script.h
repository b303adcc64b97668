// The viewer's line protocol: a script or a person plays the page.
//
// Every line in is a JSON object. One with "command" is posted to the plug-in as a page would. One
// with "host" is an order for the browser:
//   {"host":"resize","width":1280,"height":720}
//   {"host":"mouse","type":"down|up|move","button":"left|middle|right|none","x":10,"y":20}
//   {"host":"wheel","delta":1}
//   {"host":"picture","path":"a.png"}     saves what the next complete draw shows
//   {"host":"wait","event":"OnFirstFrame","seconds":10}
//   {"host":"sleep","ms":200}
//   {"host":"lose-context"}
//   {"host":"create"}                     one more embed; they are numbered from 0
//   {"host":"destroy","instance":1}
//   {"host":"call","function":"...","arguments":[...]}    what the plug-in offers by that name
//   {"host":"quit"}
// "instance" chooses the embed in any line, otherwise it is 0. Each line waits for the one before.
//
// Lines out are the texts of the events, and these answers:
//   {"host":"picture","path":"a.png"}            the file is there
//   {"host":"timeout","event":"OnFirstFrame"}    the wait was in vain
//   {"host":"call","function":"...","answer":[0.5,2]}    of functions that answer
//   {"host":"error","message":"..."}             the line had no effect
#pragma once

#include <map>
#include <string>
#include <utility>

#include "browser/host.h"
#include "browser/line_reader.h"

namespace browser {

class PageScript {
 public:
  // Writes to the descriptor. Throws as Host does.
  PageScript(const std::string& plugin, pp::Size size, bool window, int output);

  // Until the order to quit, the end of the lines (which a window outlives) or the last window's
  // end.
  void Run(LineReader& lines);

 private:
  struct Order;
  static const std::map<std::string, Order> kOrders;

  // These return what is wrong, if anything.
  std::string Execute(const pp::VarDictionary& line);
  std::string Post(const pp::VarDictionary& command, int embed);
  std::string Resize(const pp::VarDictionary& order, int embed);
  std::string Mouse(const pp::VarDictionary& order, int embed);
  std::string Wheel(const pp::VarDictionary& order, int embed);
  std::string SavePicture(const pp::VarDictionary& order, int embed);
  std::string Wait(const pp::VarDictionary& order, int embed);
  std::string Sleep(const pp::VarDictionary& order, int embed);
  std::string LoseContext(const pp::VarDictionary& order, int embed);
  std::string Create(const pp::VarDictionary& order, int embed);
  std::string Destroy(const pp::VarDictionary& order, int embed);
  std::string Call(const pp::VarDictionary& order, int embed);
  std::string Quit(const pp::VarDictionary& order, int embed);

  void HearEvent(const Event& event);
  void Write(std::string line);

  const bool window_;
  const int output_;
  bool finished_ = false;
  // A wait takes an event that came before it too, so that none is missed between two lines. Here
  // are the numbers of those that no wait has taken yet, by embed and name.
  std::map<std::pair<int, std::string>, int> unawaited_;
  Host host_;
};

}  // namespace browser
