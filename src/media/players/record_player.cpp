// The functions with which applications play recording files of devices.
#include "record_player.h"

#include <deque>
#include <memory>
#include <mutex>

#include "base/log.h"
#include "base/undying.h"
#include "media/players/file_player.h"

namespace {

constexpr int kNoPlayer = -1;

struct Opened {
  int duration = 0;
  std::shared_ptr<FilePlayer> player;  // null once the player has been closed
};

struct Table {
  std::mutex mutex;
  // Guarded by mutex. The first player has the handle 1, the second player the handle 2, and so on.
  std::deque<Opened> opened;
};

Table& Players() {
  return base::Undying<Table>();
}

// Returns the player with this handle, even if it has been closed. Returns null if the handle is
// invalid.
Opened* Find(Table& players, long handle) {
  if (handle > 0 && handle <= static_cast<long>(players.opened.size()))
    return &players.opened[handle - 1];
  base::pluginLog(base::kLogResult, "Invalid filePlayer handle.");
  return nullptr;
}

// Calls "action" with the player that has this handle, unless the player has been closed. Returns
// kNoPlayer if the handle is invalid, otherwise 0.
template <class Action>
int Ask(long handle, const Action& action) {
  std::shared_ptr<FilePlayer> player;
  {
    Table& players = Players();
    const std::lock_guard lock(players.mutex);
    const Opened* const opened = Find(players, handle);
    if (!opened) return kNoPlayer;
    player = opened->player;
  }
  if (player) action(*player);
  return 0;
}

}  // namespace

long Player_OpenFileWithPath(const char* path, PLAYERCALLBACK callbacks, void* user) {
  std::shared_ptr<FilePlayer> player = path ? FilePlayer::Open(path, callbacks, user) : nullptr;
  if (!player) return 0;
  const int duration = player->GetDuration();
  Table& players = Players();
  const std::lock_guard lock(players.mutex);
  players.opened.push_back({duration, std::move(player)});
  return static_cast<long>(players.opened.size());
}

int Player_StartPlaying(long handle) {
  bool started = false;
  const int result = Ask(handle, [&](FilePlayer& player) { started = player.Start(); });
  return started ? result : kNoPlayer;
}

int Player_ClosePlayer(long handle) {
  std::shared_ptr<FilePlayer> player;
  {
    Table& players = Players();
    const std::lock_guard lock(players.mutex);
    Opened* const opened = Find(players, handle);
    if (!opened) return kNoPlayer;
    player.swap(opened->player);
  }
  if (player) player->Close();
  return 0;
}

int Player_SeekToTime(long handle, int seconds) {
  return Ask(handle, [&](FilePlayer& player) { player.SeekToTime(seconds); });
}

int Player_GetDuration(long handle) {
  Table& players = Players();
  const std::lock_guard lock(players.mutex);
  const Opened* const opened = Find(players, handle);
  return opened ? opened->duration : kNoPlayer;
}

int Player_setPause(long handle, int paused) {
  return Ask(handle, [&](FilePlayer& player) { player.SetPause(paused != 0); });
}
