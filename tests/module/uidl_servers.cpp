// uidl_servers ADDRESS COMMAND...: runs the command together with three master servers, which
// connect devices with clients and also act as relays. The first server uses the usual ports.
#include <cstdio>

#include "../uidl/simulated_master.h"
#include "run_program.h"
#include "test_devices/uidl_wire.h"

int main(int argc, char** argv) {
  if (argc < 3) {
    std::fprintf(stderr, "usage: uidl_servers ADDRESS COMMAND...\n");
    return 2;
  }
  constexpr uint16_t kPort = 10240, kTcpPort = 21047;
  test_devices::SetUidlKey(std::string(16, '\0'));
  const SimulatedMaster second({.host = argv[1]}, kPort + 1);
  const SimulatedMaster third({.host = argv[1]}, kPort + 2);
  const SimulatedMaster first({.host = argv[1], .otherServerPorts = {kPort + 1, kPort + 2}}, kPort,
                              kTcpPort);
  return RunProgram(argv + 2);
}
