// What the canals' functions for devices and for clients share.
#pragma once

#include "canal.h"
#include "uidl/api/av_table.h"

namespace uidl {

// A limit of 0 stands for 10 s.
inline milliseconds CanalLimit(int seconds) {
  return std::chrono::seconds(seconds > 0 ? seconds : 10);
}

CanalThread::Events MakeCanalEvents(const AvEntryPointer& entry);
// The index, or AV_ER_TASK_FAILED without a canal.
int StartCanal(int index);

// Call gets the canal and its entry.
template <class Call>
int WithCanal(int index, Call call) {
  const auto [entry, error] = FindAv(index);
  if (!entry) return error;
  const auto canal = entry->canal();
  return canal ? call(*canal, *entry) : static_cast<int>(AV_ER_NOT_SUPPORTED);
}
template <class Call>
int WithCanalServer(int index, Call call) {
  const auto [entry, error] = FindAv(index);
  if (!entry) return error;
  return entry->canalServer ? call(*entry->canalServer) : static_cast<int>(AV_ER_NOT_SUPPORTED);
}
template <class Call>
int WithCanalClient(int index, Call call) {
  const auto [entry, error] = FindAv(index);
  if (!entry) return error;
  return entry->canalClient ? call(*entry->canalClient, entry)
                            : static_cast<int>(AV_ER_NOT_SUPPORTED);
}

}  // namespace uidl
