// uidl_servers [--loses] COMMAND...: runs it beside servers that bring devices and clients together
// and relay, at this machine's usual ports. They may lose one relayed datagram in twenty.
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>

#include "../uidl/meeting_server.h"
#include "test_devices/uidl_wire.h"

int main(int argc, char** argv) {
  const bool loses = argc > 1 && std::strcmp(argv[1], "--loses") == 0;
  char** command = argv + 1 + loses;
  if (!*command) {
    std::fprintf(stderr, "usage: uidl_servers [--loses] COMMAND...\n");
    return 2;
  }
  constexpr uint16_t kPort = 10240, kTcpPort = 21047;
  test_devices::SetUidlKey(std::string(16, '\0'));
  const MeetingServer servers({.losesSome = loses}, kPort, kTcpPort);
  pid_t child = 0;
  int status = 0;
  if (posix_spawnp(&child, *command, nullptr, nullptr, command, environ) != 0) return 1;
  waitpid(child, &status, 0);
  return WIFEXITED(status) ? WEXITSTATUS(status) : 1;
}
