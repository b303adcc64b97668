// uidl_servers COMMAND...: runs it beside servers that bring devices and clients together and relay,
// at this machine's usual ports.
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>

#include "../uidl/meeting_server.h"
#include "test_devices/uidl_wire.h"

int main(int argc, char** argv) {
  if (argc < 2) {
    std::fprintf(stderr, "usage: uidl_servers COMMAND...\n");
    return 2;
  }
  constexpr uint16_t kPort = 10240, kTcpPort = 21047;
  test_devices::SetUidlKey(std::string(16, '\0'));
  const MeetingServer servers({}, kPort, kTcpPort);
  pid_t child = 0;
  int status = 0;
  if (posix_spawnp(&child, argv[1], nullptr, nullptr, argv + 1, environ) != 0) return 1;
  waitpid(child, &status, 0);
  return WIFEXITED(status) ? WEXITSTATUS(status) : 1;
}
