// Helpers for the exported canal functions (canal.h), which devices and clients share.
#pragma once

#include "canal.h"
#include "uidl/api/av_table.h"

namespace uidl {

// Converts a timeout from the application. 0 stands for 10 seconds.
inline milliseconds CanalTimeout(int seconds) {
  return std::chrono::seconds(seconds > 0 ? seconds : 10);
}

// Makes the callbacks through which a canal reports its status and its end to the application.
CanalThread::Events MakeCanalEvents(const AvEntryPointer& entry);
// Starts the thread of a new canal. Returns the AV index. If the system has no free thread, closes
// the media channel and returns AV_ER_TASK_FAILED.
int StartCanal(int index);

// RunWithCanal and the next two functions call a function with the canal of an AV index, and return
// its result. They return AV_ER_NOT_SUPPORTED if the media channel has no canal of that kind.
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
