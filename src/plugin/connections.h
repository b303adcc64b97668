// The connections of one embed, as the page knows them.
#pragma once

#include <mutex>
#include <optional>
#include <vector>

// What the page has requested for a connection.
struct Module_ctx {
  long conn;   // the connection's handle
  int window;  // -1 if the page hasn't named a window yet
  int installMode = 0;
  bool allowAudio = false;
};

// The page's data about its connections. The main thread changes it, and the connections' threads
// read it too. If several entries have the same handle or window, the oldest one is used.
class PageContexts {
 public:
  void Add(const Module_ctx& context);
  void FreeModuleCtx(long conn);

  std::optional<Module_ctx> GetPModule_ctx(long conn) const;
  int GetModuleWinIndex(long conn) const;  // the connection's window, or 0 if the handle is unknown
  void SetModuleWinIndex(long conn, int window);
  long GetConnByIndex(int window) const;  // the connection in the window, or 0

  void SetModuleAllowAudio(long conn, bool allow);
  bool GetModuleAllowAudio(long conn) const;

 private:
  mutable std::mutex mutex_;
  std::vector<Module_ctx> contexts_;  // guarded by mutex_
};

// The connection handles that this embed has created. A new connect uses the handle of a
// disconnected connection again, so that the page gets the same "conn". Only for the main thread.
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
