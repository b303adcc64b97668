#include "plugin/connections.h"

#include <algorithm>

#include "base/log.h"

namespace {

template <class Contexts>
auto Find(Contexts& contexts, long conn) {
  return std::ranges::find(contexts, conn, &Module_ctx::conn);
}

}  // namespace

void PageContexts::Add(const Module_ctx& context) {
  std::lock_guard lock(mutex_);
  contexts_.push_back(context);
}

void PageContexts::FreeModuleCtx(long conn) {
  std::lock_guard lock(mutex_);
  if (const auto found = Find(contexts_, conn); found != contexts_.end()) contexts_.erase(found);
}

std::optional<Module_ctx> PageContexts::GetPModule_ctx(long conn) const {
  std::lock_guard lock(mutex_);
  const auto found = Find(contexts_, conn);
  return found == contexts_.end() ? std::nullopt : std::optional(*found);
}

int PageContexts::GetModuleWinIndex(long conn) const {
  const auto context = GetPModule_ctx(conn);
  return context ? context->window : 0;
}

void PageContexts::SetModuleWinIndex(long conn, int window) {
  std::lock_guard lock(mutex_);
  if (const auto found = Find(contexts_, conn); found != contexts_.end()) found->window = window;
}

long PageContexts::GetConnByIndex(int window) const {
  std::lock_guard lock(mutex_);
  const auto found = std::ranges::find(contexts_, window, &Module_ctx::window);
  return found == contexts_.end() ? 0 : found->conn;
}

void PageContexts::SetModuleAllowAudio(long conn, bool allow) {
  std::lock_guard lock(mutex_);
  const auto found = Find(contexts_, conn);
  if (found == contexts_.end()) return;
  found->allowAudio = allow;
  base::pluginLog(base::kLogDetail, "SetModuleAllowAudio, conn:%ld, allow:%d", conn, allow);
}

bool PageContexts::GetModuleAllowAudio(long conn) const {
  const auto context = GetPModule_ctx(conn);
  return context && context->allowAudio;
}

long ConnectionPool::AcquireFreeHandle() {
  const auto item = std::ranges::find(items_, true, &ConnItem::isFree);
  if (item == items_.end()) return 0;
  item->isFree = false;
  return item->conn;
}

bool ConnectionPool::ReleaseHandle(long conn) {
  const auto item = std::ranges::find(items_, conn, &ConnItem::conn);
  if (item == items_.end()) return false;
  item->isFree = true;
  return true;
}
