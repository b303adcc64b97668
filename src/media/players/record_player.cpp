// The players of devices' recordings, as applications know them.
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
  std::shared_ptr<FilePlayer> player;  // null: it has been closed
};

struct PlayerTable {
  std::mutex mutex;
  // Guarded by mutex. A handle is its place here, beginning with 1.
  std::deque<OpenedPlayer> opened;
};

PlayerTable& GetPlayerTable() {
  return base::NeverDestroyedSingleton<PlayerTable>();
}

// Null when there is no player of this handle and never was.
OpenedPlayer* FindPlayer(PlayerTable& players, long handle) {
  if (handle > 0 && handle <= static_cast<long>(players.opened.size()))
    return &players.opened[handle - 1];
  base::pluginLog(base::kLogResult, "Invalid filePlayer handle.");
  return nullptr;
}

// Has a player do something, unless it is closed.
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
  const int result = RunWithPlayer(handle, [&](FilePlayer& player) { started = player.Start(); });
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
