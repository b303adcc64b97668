// Helpers for the functions of canal.h, both for devices and for clients.
#pragma once

#include "canal.h"
#include "uidl/api/av_table.h"

namespace uidl {

// Returns an application's timeout, or 10 seconds if the application hasn't set one.
inline milliseconds TimeoutOrDefault(int seconds) {
  return std::chrono::seconds(seconds > 0 ? seconds : 10);
}

// Makes the callbacks with which a canal reports its status and its end to the application.
CanalThread::Callbacks MakeCanalCallbacks(const AvEntryPointer& entry);
// Starts the thread of a canal. "index" is the canal's AV index, which is also the result. If the
// system can't create a thread, closes the media channel and returns AV_ER_TASK_FAILED.
int StartCanal(int index);

// These functions run "call" with the canal that has this AV index, and return the result of
// "call". RunWithCanalServer accepts only a device's canal, and RunWithCanalClient only a client's.
// For any other media channel, they return AV_ER_NOT_SUPPORTED.
template <class Call>
int RunWithCanal(int index, Call call) {
  const auto [entry, error] = FindAvEntry(index);
  if (!entry) return error;
  const auto canal = entry->canal();
  return canal ? call(*canal, *entry) : static_cast<int>(AV_ER_NOT_SUPPORTED);
}
template <class Call>
int RunWithCanalServer(int index, Call call) {
  const auto [entry, error] = FindAvEntry(index);
  if (!entry) return error;
  return entry->canalServer ? call(*entry->canalServer) : static_cast<int>(AV_ER_NOT_SUPPORTED);
}
template <class Call>
int RunWithCanalClient(int index, Call call) {
  const auto [entry, error] = FindAvEntry(index);
  if (!entry) return error;
  return entry->canalClient ? call(*entry->canalClient, entry)
                            : static_cast<int>(AV_ER_NOT_SUPPORTED);
}

}  // namespace uidl
