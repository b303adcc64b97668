#include "uidl/api/module.h"

#include <future>

#include "uidl.h"

namespace uidl {
namespace {

struct Process {
  std::mutex changes;              // held by a start and by an end
  std::future<void> moduleIsGone;  // guarded by changes

  std::mutex mutex;
  std::shared_ptr<Module> module;  // guarded by mutex
};

Process& process() {
  static Process& process = *new Process;
  return process;
}

}  // namespace

std::shared_ptr<Module> GetModule() {
  const std::lock_guard lock(process().mutex);
  return process().module;
}

}  // namespace uidl

using namespace uidl;

int UIDL_Initialize() {
  return UIDL_Initialize2(0);
}

int UIDL_Initialize2(uint16_t port) {
  const std::lock_guard changes(process().changes);
  if (GetModule()) return UIDL_ER_ALREADY_INITIALIZED;
  std::promise<void> gone;
  process().moduleIsGone = gone.get_future();
  const std::shared_ptr<Module> module(
      new Module, [gone = std::make_shared<std::promise<void>>(std::move(gone))](Module* ended) {
        delete ended;
        gone->set_value();
      });
  module->kit = Kit::Get({.port = port});
  if (!module->kit) return UIDL_ER_NO_SOCKET;
  const std::lock_guard lock(process().mutex);
  process().module = module;
  return 0;
}

int UIDL_DeInitialize() {
  const std::lock_guard changes(process().changes);
  std::shared_ptr<Module> module;
  {
    const std::lock_guard lock(process().mutex);
    module.swap(process().module);
  }
  if (!module) return UIDL_ER_NOT_INITIALIZED;
  module->isEnding = true;
  const bool isCallback = module->kit->IsOwnThread();  // which others may wait for
  module.reset();
  if (!isCallback) process().moduleIsGone.wait();
  return 0;
}
