// Starts threads, and runs tasks in the background.
#pragma once

#include <functional>
#include <thread>

namespace base {

// Starts a thread. Debuggers and "top" show the first 15 characters of its name. Returns false if
// the system can't create another thread, where the constructor of std::thread would throw.
bool StartThread(std::thread& thread, const char* name, std::function<void()> body);

// Starts a thread that nobody joins. Returns false if the system can't create another thread. The
// body must own the objects that it uses, or their owner must wait until the body has returned.
bool StartDetachedThread(const char* name, std::function<void()> body);

// Runs the task on a background thread that nobody joins. Meant for clean-up that may have to wait
// for a device or a server. Tasks can still be running while the process exits, so a task must own
// the objects that it uses, or these objects must never be destroyed. At most 64 tasks run at the
// same time, and further tasks are queued. If no thread can be created, the calling thread runs the
// task.
void RunInBackground(std::function<void()> task);

}  // namespace base
