// The exported functions that play media files, for example recordings.
#include <cstring>
#include <memory>

#include "display/api/window_lookup.h"
#include "media_player.h"
#include "record_player.h"

namespace {

constexpr int kPlayerWindow = 0;

// Shows the pictures of a player that GLES_V2_TF_PlayFile has started. Exists until the player has
// ended.
struct PlayerOutput {
  long IdInQueue() const { return reinterpret_cast<long>(this); }

  GLES_STRUCT* const state;
  const GLES_PlayProgress onProgress;
  media::PicturePool pictures;
};

void OnVideoBuf(void* rgba, int, int width, int height, int duration, int progress,
                unsigned long long, void* user) {
  auto& screen = *static_cast<PlayerOutput*>(user);
  const size_t size = size_t(width) * height * 4;
  const std::shared_ptr<uint8_t> copy = screen.pictures.AllocatePixels(size);
  std::memcpy(copy.get(), rgba, size);
  RunIfAlive(screen.state, [&](GLES_STRUCT& state) {
    state.queue.QueuePicture(kPlayerWindow, screen.IdInQueue(),
                             {{.width = width, .height = height, .rgba = copy}});
  });
  if (screen.onProgress) screen.onProgress(progress, duration, 0);
}

void OnPlayerThreadDone(int videoDone, int audioDone, int readDone, void* user) {
  if (!videoDone || !audioDone || !readDone) return;
  const std::unique_ptr<PlayerOutput> screen(static_cast<PlayerOutput*>(user));
  RunIfAlive(screen->state, [&](GLES_STRUCT& state) {
    state.queue.ClearWindowPlayer(kPlayerWindow, screen->IdInQueue());
  });
}

}  // namespace

long GLES_V2_TF_PlayFile(GLES_STRUCT* state, const char* path, GLES_PlayProgress onProgress) {
  if (!state) return 0;
  auto screen = std::make_unique<PlayerOutput>(state, onProgress);
  const long player =
      Player_OpenFileWithPath(path, {OnPlayerThreadDone, OnVideoBuf, nullptr}, screen.get());
  if (player == 0) return 0;
  state->queue.SetWindowPlayer(kPlayerWindow, screen->IdInQueue());
  if (Player_StartPlaying(player) != 0) {
    state->queue.ClearWindowPlayer(kPlayerWindow, screen->IdInQueue());
    Player_ClosePlayer(player);
    return 0;
  }
  screen.release();
  return player;
}

int GLES_V2_TF_SeekFile(long player, int seconds) {
  return Player_SeekToTime(player, seconds);
}

int GLES_V2_TF_GetFileDuration(long player) {
  return Player_GetDuration(player);
}

// Does nothing, because players always play the sound.
void GLES_V2_TF_EnabledAudio(long, bool) {}

int GLES_V2_TF_CloseFile(long player) {
  return Player_ClosePlayer(player);
}

KEPlayer* GLES_V2_PF_PlayFile(GLES_STRUCT*, const char*, bool, int, void*, void*) {
  return nullptr;
}

KEPlayer* GLES_V2_PF_PlayFile2(GLES_STRUCT*, const char*, bool, int, void*, bool, int, void*) {
  return nullptr;
}

void GLES_V2_PF_SeekFile(KEPlayer* player, int seconds) {
  if (player) player->SeekFile(seconds);
}

int GLES_V2_PF_GetFileDuration(KEPlayer*) {
  return 0;
}

void GLES_V2_PF_EnabledAudio(KEPlayer*, bool) {}

// Stops and deletes the player, and clears its window. The player knows only the number of its
// window. So if there are several embeds, this function clears the window with this number in the
// newest embed. Does nothing if the number isn't valid.
void GLES_V2_PF_CloseFile(KEPlayer* player) {
  if (!player || !IsValidWindow(player->GetIndex())) return;
  player->StopPlay();
  if (const EditableWindow window = FindWindow(NewestRenderState(), player->GetIndex())) {
    window->ClearAnimation();
    window->ClearPicture();
  }
  delete player;
}
