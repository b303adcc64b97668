// The viewer's line protocol: a script or a person plays the page.
#pragma once

#include <map>
#include <string>
#include <utility>

#include "browser/host.h"
#include "browser/line_reader.h"

namespace browser {

// Lines in, one JSON object each: one with "command" is posted to the plug-in as a page would, one
// with "host" is an order for the browser. Lines out: the events, and the answers to some orders.
class PageScript {
 public:
  // Writes to the descriptor. Throws as Host does.
  PageScript(pp::Size size, bool window, int output);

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
  std::map<std::pair<int, std::string>, int> unawaited_;  // events that no wait has taken, by name
  Host host_;
};

}  // namespace browser
