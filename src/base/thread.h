// Starts threads, and runs tasks in the background.
#pragma once

#include <functional>
#include <thread>

namespace base {

// Starts a thread. Debuggers and "top" show the first 15 characters of its name. Returns false if
// the system can't create another thread.
bool StartThread(std::thread& thread, const char* name, std::function<void()> body);

// Starts a thread that is never joined. Returns false if the system can't create another thread.
// All objects that the body uses must exist until it has returned.
bool StartDetachedThread(const char* name, std::function<void()> body);

// Runs the task on a background thread that is never joined. This is meant for clean-up that may
// have to wait for a device or a server.
//
// The task may still be running when the process exits, so it may only use objects that it owns or
// that are never destroyed. At most 64 tasks run at the same time, and the others are queued.
void RunInBackground(std::function<void()> task);

}  // namespace base
