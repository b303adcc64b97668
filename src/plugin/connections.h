// The connections of one embed as the page knows them.
#pragma once

#include <mutex>
#include <optional>
#include <vector>

// What the page wants of a connection.
struct Module_ctx {
  long conn;   // the connection's handle
  int window;  // -1: none yet
  int installMode = 0;
  bool allowAudio = false;
};

// The page's view of the connections: written on the main thread, read by the connections' threads
// too. Of several records with one handle or window the oldest counts.
class PageContexts {
 public:
  void Add(const Module_ctx& context);
  void FreeModuleCtx(long conn);

  std::optional<Module_ctx> GetPModule_ctx(long conn) const;
  int GetModuleWinIndex(long conn) const;  // 0 without a record
  void SetModuleWinIndex(long conn, int window);
  long GetConnByIndex(int window) const;  // 0 for none

  void SetModuleAllowAudio(long conn, bool allow);
  bool GetModuleAllowAudio(long conn) const;

 private:
  mutable std::mutex mutex_;
  std::vector<Module_ctx> contexts_;  // guarded by mutex_
};

// The handles that this embed has made. A disconnected one is used again by the next connect, so
// that the page meets the same "conn" again. Main thread only.
class ConnectionPool {
 public:
  // The first free handle, now in use; 0 when none is free.
  long TakeFree();
  void AddInUse(long conn) { items_.push_back({conn, false}); }
  // False when the handle isn't one of the pool's.
  bool Release(long conn);

 private:
  struct ConnItem {
    long conn;
    bool free;
  };
  std::vector<ConnItem> items_;
};
