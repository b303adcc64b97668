// Recordings that were saved on this machine.
#include "display/render_state.h"
#include "media/players/file_player.h"
#include "media/players/media_player.h"

namespace {

constexpr int kPlayerWindow = 0;
constexpr int kNoPlayer = -1;

FilePlayer* Player(long handle) {
  return reinterpret_cast<FilePlayer*>(handle);
}

}  // namespace

// Opens the window first, then a player whose callback shows each picture there and passes on the
// progress if a function was given. The callback keeps the bare state pointer, so the state must
// exist for as long as the player delivers pictures.
long GLES_V2_TF_PlayFile(GLES_STRUCT* state, const char* path, GLES_PlayProgress onProgress) {
  if (!state) return 0;
  state->queue.OpenWindow(kPlayerWindow);
  auto player =
      FilePlayer::Open(path, [=](const media::Picture& picture, int progress, int duration) {
        state->queue.ShowPicture(kPlayerWindow, picture);
        if (onProgress) onProgress(progress, duration, 0);
      });
  // Ownership passes to the caller as a number, and GLES_V2_TF_CloseFile deletes the player. If
  // Open returns null, the result is 0, which the other GLES_V2_TF functions answer with -1 or
  // ignore.
  return reinterpret_cast<long>(player.release());
}

int GLES_V2_TF_SeekFile(long player, int seconds) {
  if (player == 0) return kNoPlayer;
  Player(player)->SeekToTime(seconds);
  return 0;
}

int GLES_V2_TF_GetFileDuration(long player) {
  return player == 0 ? kNoPlayer : Player(player)->GetDuration();
}

// The sound always plays.
void GLES_V2_TF_EnabledAudio(long, bool) {}

int GLES_V2_TF_CloseFile(long player) {
  if (player == 0) return kNoPlayer;
  delete Player(player);
  return 0;
}

// Plays nothing and returns null, which GLES_V2_PF_SeekFile and GLES_V2_PF_CloseFile accept.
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

void GLES_V2_PF_CloseFile(KEPlayer* player) {
  delete player;
}
