// Threads, and work that nobody waits for.
#pragma once

#include <functional>
#include <thread>

namespace base {

// Starts a thread under a name for debuggers and "top", of which 15 characters show. False when the
// system has no thread left; std::thread itself would throw.
bool StartThread(std::thread& thread, const char* name, std::function<void()> body);

// Starts a thread that nobody joins. False when the system has no thread left. The body must own what
// it uses, or the owner must wait until the body has returned.
bool StartDetachedThread(const char* name, std::function<void()> body);

// Runs the task on a thread that nobody joins: for ends that may have to wait for a device or a
// server. Tasks also run while the process ends, so what they use belongs to them or lives as long
// as the process. When very many run already, further ones wait for their turn.
void RunInBackground(std::function<void()> task);

}  // namespace base
