// Stores what the page has requested for its connections, and which connection handles can be
// reused.
#pragma once

#include <mutex>
#include <optional>
#include <vector>

struct Module_ctx {
  long conn;   // the connection's handle
  int window;  // -1 if the page hasn't chosen a window yet
  int installMode = 0;
  bool allowAudio = false;
};

// Stores what the page has requested for each of its connections. All functions are thread-safe. If
// several entries have the same handle or window, the functions use the oldest entry.
class PageContexts {
 public:
  void Add(const Module_ctx& context);
  void FreeModuleCtx(long conn);

  std::optional<Module_ctx> GetPModule_ctx(long conn) const;
  // Returns the window that is assigned to the connection, or 0 if the handle is unknown.
  int GetModuleWinIndex(long conn) const;
  void SetModuleWinIndex(long conn, int window);
  long GetConnByIndex(int window) const;  // the connection that is assigned to the window, or 0

  void SetModuleAllowAudio(long conn, bool allow);
  bool GetModuleAllowAudio(long conn) const;

 private:
  mutable std::mutex mutex_;
  std::vector<Module_ctx> contexts_;  // guarded by mutex_
};

// Stores the connection handles that this embed has created. When the page has disconnected from a
// device, the handle becomes free, and the next connection gets it again. Only the main thread may
// use this class.
class ConnectionPool {
 public:
  // Returns the first free handle and marks it as used. Returns 0 if no handle is free.
  long AcquireFreeHandle();
  void AddHandleInUse(long conn) { items_.push_back({conn, false}); }
  // Marks a handle as free. Returns false if the pool doesn't contain it.
  bool ReleaseHandle(long conn);

 private:
  struct ConnItem {
    long conn;
    bool isFree;
  };
  std::vector<ConnItem> items_;
};
