/*
 * Turns lines of JSON into calls on the host, and writes the plug-in's events and the answers back
 * as lines of JSON. ExecuteLines takes one line at a time, and ExecuteLine either posts it as a
 * command or finds its member function in kInstructions. A returned error text becomes an error
 * line, and the loop goes on. Events arrive through HandlePluginEvent while the host runs; it
 * counts them in unclaimedEvents_, and WaitForEvent uses these counts up.
 */
#include "browser/page_script.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <sstream>
#include <stdexcept>

#include "base/json_text.h"
#include "browser/json.h"

namespace browser {
namespace {

// Limits the value before the cast, since converting a double that doesn't fit into int64_t is
// undefined. For example, -5 becomes 0 and 2500.7 becomes 2500.
base::milliseconds Milliseconds(double value) {
  constexpr double kLongest = 1e12;
  return base::milliseconds(static_cast<int64_t>(std::clamp(value, 0.0, kLongest)));
}

// Nothing has been written before the first number, so commas only go between numbers: 0.5 and 2
// give [0.5,2], and an empty vector gives [].
std::string JsonNumbers(const std::vector<double>& numbers) {
  std::ostringstream text;
  for (const double number : numbers) text << (text.tellp() > 0 ? "," : "") << number;
  return "[" + text.str() + "]";
}

}  // namespace

struct PageScript::Instruction {
  ErrorText (PageScript::*execute)(const pp::VarDictionary& instruction, int embed);
  // If this is set, ExecuteLine rejects the line when its embed doesn't exist, so the function
  // needn't check that itself.
  bool needsEmbed;
};

// "wait" doesn't need an existing embed, so a script can still wait for an event of an embed that
// has been destroyed. The events are counted by the embed's number.
const std::map<std::string, PageScript::Instruction> PageScript::kInstructions = {
    {"resize", {&PageScript::ResizeEmbed, true}},
    {"mouse", {&PageScript::SendMouseEvent, true}},
    {"wheel", {&PageScript::SendWheelEvent, true}},
    {"picture", {&PageScript::SavePicture, true}},
    {"wait", {&PageScript::WaitForEvent, false}},
    {"sleep", {&PageScript::Sleep, false}},
    {"lose-context", {&PageScript::SimulateContextLoss, true}},
    {"create", {&PageScript::CreateEmbed, false}},
    {"destroy", {&PageScript::DestroyEmbed, true}},
    {"call", {&PageScript::CallFunction, true}},
    {"quit", {&PageScript::Quit, false}},
};

// host_ is the last member, so the event counts and the output descriptor are ready before the
// host can report an event, and outlive it. Console lines go to stderr and not through WriteLine,
// as they aren't part of the protocol.
PageScript::PageScript(const std::string& plugin, pp::Size size, bool window, int output)
    : window_(window),
      output_(output),
      host_(
          {.plugin = plugin,
           .size = size,
           .window = window,
           .onEvent = [this](const Event& event) { HandlePluginEvent(event); },
           .onConsole =
               [](const ConsoleLine& line) { std::fprintf(stderr, "%s\n", line.text.c_str()); }}) {}

void PageScript::ExecuteLines(LineReader& lines) {
  while (!finished_) {
    // Closed windows take precedence over a line that is already waiting, because the condition
    // sets finished_ first and the loop then returns without taking the line.
    host_.RunWithoutTimeoutUntil([&] {
      finished_ = host_.AreAllWindowsClosed() || (lines.IsAtEnd() && !window_);
      return finished_ || lines.HasLine();
    });
    if (finished_) return;
    // The error message must not contain the line, which may have a password in it.
    const std::string problem = ExecuteLine(pp::VarDictionary(ParseJson(lines.TakeLine())));
    if (!problem.empty())
      WriteLine(R"({"host":"error","message":)" + base::ToJsonString(problem) + "}");
    // Finish everything that this line has triggered before reading the next line or ending.
    host_.RunDueTasks();
  }
}

// A JSON value that isn't an object arrives here as an empty dictionary and gets the first error.
// A missing "instance" reads as 0, which selects embed 0. A line with both "command" and "host"
// counts as a command.
ErrorText PageScript::ExecuteLine(const pp::VarDictionary& line) {
  const int embed = line.Get("instance").AsInt();
  const bool isCommand = !line.Get("command").is_undefined();
  const auto instruction = kInstructions.find(line.Get("host").AsString());
  if (!isCommand && instruction == kInstructions.end()) {
    return "Expected a JSON object with a \"command\" or a known \"host\" instruction.";
  }
  // For a command, the iterator may be the end of the map. Testing isCommand first, here and
  // below, keeps it from being dereferenced.
  if ((isCommand || instruction->second.needsEmbed) && !host_.HasEmbed(embed)) {
    return "There is no instance " + std::to_string(embed) + ".";
  }
  return isCommand ? PostCommand(line, embed) : (this->*instruction->second.execute)(line, embed);
}

ErrorText PageScript::PostCommand(const pp::VarDictionary& command, int embed) {
  std::map<std::string, pp::Var> message = command.entries();
  // The number only selects the embed, so the plug-in gets the message without it.
  message.erase("instance");
  host_.SendMessageToPlugin(pp::VarDictionary(std::move(message)), embed);
  return {};
}

ErrorText PageScript::ResizeEmbed(const pp::VarDictionary& instruction, int embed) {
  const pp::Size size(instruction.Get("width").AsInt(), instruction.Get("height").AsInt());
  if (!IsValidEmbedSize(size)) return "A resize needs a width and a height from 1 to 16384.";
  host_.ResizeEmbed(size, embed);
  return {};
}

ErrorText PageScript::SendMouseEvent(const pp::VarDictionary& instruction, int embed) {
  static const std::map<std::string, PP_InputEvent_Type> kTypes = {
      {"down", PP_INPUTEVENT_TYPE_MOUSEDOWN},
      {"up", PP_INPUTEVENT_TYPE_MOUSEUP},
      {"move", PP_INPUTEVENT_TYPE_MOUSEMOVE}};
  static const std::map<std::string, PP_InputEvent_MouseButton> kButtons = {
      {"left", PP_INPUTEVENT_MOUSEBUTTON_LEFT},
      {"middle", PP_INPUTEVENT_MOUSEBUTTON_MIDDLE},
      {"right", PP_INPUTEVENT_MOUSEBUTTON_RIGHT},
      {"none", PP_INPUTEVENT_MOUSEBUTTON_NONE}};
  const auto type = kTypes.find(instruction.Get("type").AsString());
  const auto button = kButtons.find(instruction.Get("button").AsString());
  // A missing type or button isn't in the tables either, so even a move has to name its button or
  // "none".
  if (type == kTypes.end() || button == kButtons.end()) {
    return "A mouse event is of type down, up or move, with the button left, middle, right or "
           "none.";
  }
  const pp::Point position(instruction.Get("x").AsInt(), instruction.Get("y").AsInt());
  host_.SendInputEvent({type->second, button->second, position}, embed);
  return {};
}

ErrorText PageScript::SendWheelEvent(const pp::VarDictionary& instruction, int embed) {
  // A delta that is missing or isn't a number reads as 0 and gets the same error.
  if (instruction.Get("delta").AsDouble() == 0) return "A wheel event needs a delta other than 0.";
  host_.SendInputEvent(pp::InputEvent(pp::FloatPoint(0, instruction.Get("delta").AsDouble())),
                       embed);
  return {};
}

ErrorText PageScript::SavePicture(const pp::VarDictionary& instruction, int embed) {
  const std::string path = instruction.Get("path").AsString();
  const Picture picture = host_.WaitForNextPicture(embed);
  if (picture.empty()) return "No picture: the plug-in draws nothing.";
  if (!picture.SavePng(path)) return "The picture can't be written to \"" + path + "\".";
  // Written only after the file has been closed successfully, so whoever reads this answer can
  // open the picture at once.
  WriteLine(R"({"host":"picture","path":)" + base::ToJsonString(path) + "}");
  return {};
}

ErrorText PageScript::WaitForEvent(const pp::VarDictionary& instruction, int embed) {
  const std::string name = instruction.Get("event").AsString();
  // HandlePluginEvent raises this same count while RunUntil runs. The reference stays valid then,
  // because adding other entries to a std::map doesn't move this one.
  int& unawaited = unclaimedEvents_[{embed, name}];
  host_.RunUntil([&] { return unawaited > 0 || host_.AreAllWindowsClosed(); },
                 Milliseconds(instruction.Get("seconds").AsDouble() * 1000));
  // Decided by the count and not by why the waiting ended. If two events came early, two waits
  // return at once (2, 1, 0) and a third one waits. If the windows are closed before the event
  // comes, the answer is also a timeout.
  if (unawaited > 0) {
    --unawaited;
  } else {
    WriteLine(R"({"host":"timeout","event":)" + base::ToJsonString(name) + "}");
  }
  return {};
}

ErrorText PageScript::Sleep(const pp::VarDictionary& instruction, int) {
  host_.RunUntil([&] { return host_.AreAllWindowsClosed(); },
                 Milliseconds(instruction.Get("ms").AsDouble()));
  return {};
}

ErrorText PageScript::SimulateContextLoss(const pp::VarDictionary&, int embed) {
  host_.SimulateContextLoss(embed);
  return {};
}

ErrorText PageScript::CreateEmbed(const pp::VarDictionary&, int) {
  // Makes a failure the error of this line; the exception would otherwise leave ExecuteLines and
  // end the session.
  try {
    host_.CreateEmbed();
    return {};
  } catch (const std::runtime_error& error) {
    return error.what();
  }
}

ErrorText PageScript::DestroyEmbed(const pp::VarDictionary&, int embed) {
  host_.DestroyEmbed(embed);
  return {};
}

ErrorText PageScript::CallFunction(const pp::VarDictionary& instruction, int embed) {
  const std::string function = instruction.Get("function").AsString();
  // The array is read as a dictionary with the keys "0", "1" and so on. If there are no arguments,
  // it is empty.
  const pp::VarDictionary list(instruction.Get("arguments"));
  std::vector<pp::Var> arguments;
  // Looks the arguments up by number, because the map sorts its keys as text and would put "10"
  // before "2".
  for (size_t i = 0; i < list.entries().size(); ++i) {
    arguments.push_back(list.Get(std::to_string(i)));
  }
  const auto answer = host_.CallFunction(function, arguments, embed);
  if (!answer) return "The plug-in has no function \"" + function + "\".";
  // A function that returns no values gets no answer line.
  if (!answer->empty()) {
    WriteLine(R"({"host":"call","function":)" + base::ToJsonString(function) + R"(,"answer":)" +
              JsonNumbers(*answer) + "}");
  }
  return {};
}

ErrorText PageScript::Quit(const pp::VarDictionary&, int) {
  // Only ExecuteLines checks this, after it has run the tasks that are still due.
  finished_ = true;
  return {};
}

void PageScript::HandlePluginEvent(const Event& event) {
  ++unclaimedEvents_[{event.embed, event.Name()}];
  std::string line = event.text;
  // Write each event on one line. In JSON, line breaks only occur between tokens, so they can be
  // replaced with blanks.
  if (line.ends_with('\n')) line.pop_back();
  std::replace(line.begin(), line.end(), '\n', ' ');
  WriteLine(std::move(line));
}

// write may accept only a part of the line. If it takes 10 of 25 bytes, the next round passes the
// other 15. A call that a signal has interrupted is repeated.
void PageScript::WriteLine(std::string line) {
  line += '\n';
  for (size_t written = 0; written < line.size();) {
    const ssize_t size = write(output_, line.data() + written, line.size() - written);
    if (size < 0 && errno != EINTR) return;  // the program that reads the output has ended
    if (size > 0) written += size;
  }
}

}  // namespace browser
