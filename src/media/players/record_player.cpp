// The functions with which applications play recording files of devices.
#include "record_player.h"

#include <deque>
#include <memory>
#include <mutex>

#include "base/log.h"
#include "base/never_destroyed_singleton.h"
#include "media/players/file_player.h"

namespace {

constexpr int kNoPlayer = -1;

struct OpenedPlayer {
  int duration = 0;
  std::shared_ptr<FilePlayer> player;  // null once the player has been closed
};

struct PlayerTable {
  std::mutex mutex;
  // Guarded by mutex. The first player has the handle 1, the second player the handle 2, and so on.
  std::deque<OpenedPlayer> opened;
};

PlayerTable& GetPlayerTable() {
  return base::NeverDestroyedSingleton<PlayerTable>();
}

// Returns the player with this handle, even if it has been closed. Returns null if the handle is
// invalid.
OpenedPlayer* FindPlayer(PlayerTable& players, long handle) {
  if (handle > 0 && handle <= static_cast<long>(players.opened.size()))
    return &players.opened[handle - 1];
  base::pluginLog(base::kLogResult, "Invalid filePlayer handle.");
  return nullptr;
}

// Calls "action" with the player that has this handle, unless the player has been closed. Returns
// kNoPlayer if the handle is invalid, otherwise 0.
template <class Action>
int RunWithPlayer(long handle, const Action& action) {
  std::shared_ptr<FilePlayer> player;
  {
    PlayerTable& players = GetPlayerTable();
    const std::lock_guard lock(players.mutex);
    const OpenedPlayer* const opened = FindPlayer(players, handle);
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
  PlayerTable& players = GetPlayerTable();
  const std::lock_guard lock(players.mutex);
  players.opened.push_back({duration, std::move(player)});
  return static_cast<long>(players.opened.size());
}

int Player_StartPlaying(long handle) {
  bool started = false;
  const int result =
      RunWithPlayer(handle, [&](FilePlayer& player) { started = player.StartPlaying(); });
  return started ? result : kNoPlayer;
}

int Player_ClosePlayer(long handle) {
  std::shared_ptr<FilePlayer> player;
  {
    PlayerTable& players = GetPlayerTable();
    const std::lock_guard lock(players.mutex);
    OpenedPlayer* const opened = FindPlayer(players, handle);
    if (!opened) return kNoPlayer;
    player.swap(opened->player);
  }
  if (player) player->Close();
  return 0;
}

int Player_SeekToTime(long handle, int seconds) {
  return RunWithPlayer(handle, [&](FilePlayer& player) { player.SeekToTime(seconds); });
}

int Player_GetDuration(long handle) {
  PlayerTable& players = GetPlayerTable();
  const std::lock_guard lock(players.mutex);
  const OpenedPlayer* const opened = FindPlayer(players, handle);
  return opened ? opened->duration : kNoPlayer;
}

int Player_setPause(long handle, int paused) {
  return RunWithPlayer(handle, [&](FilePlayer& player) { player.SetPause(paused != 0); });
}
