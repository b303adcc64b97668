#include "plugin/commands.h"

#include <string>
#include <unordered_map>

#include "base/log.h"

namespace {

std::unordered_map<std::string, CommandFunction> CollectCommands() {
  std::unordered_map<std::string, CommandFunction> all;
  for (const auto& group : {ConnectionCommands(), RecordingCommands(), ViewCommands(),
                            MediaCommands(), DeviceCommands()}) {
    for (const Command& command : group) all[command.name] = command.run;
  }
  return all;
}

}  // namespace

void DemoInstance::HandleMessage(const pp::Var& message) {
  if (!message.is_dictionary()) {
    LogToConsole(PP_LOGLEVEL_ERROR, pp::Var("Invalid argv!"));
    return;
  }
  const pp::VarDictionary dictionary(message);
  const PageArguments arguments(dictionary);
  const std::string name = arguments.GetText("command");
  WriteToConsole(name);
  base::pluginLog(base::kLogDetail, "HandleMessage : %s", name.c_str());

  static const auto commands = CollectCommands();
  const auto command = commands.find(name);
  if (command == commands.end()) {
    LogToConsole(PP_LOGLEVEL_ERROR, pp::Var("Invaild Command!"));
    return;
  }
  MakeGlContextCurrent();
  command->second(*this, arguments);
}
