// Tests the module with an application in C that plays a device's recording. It pauses, seeks, and
// closes the player inside the player's own callback.
#include <stdatomic.h>
#include <stdio.h>
#include <threads.h>

#include "record_player.h"

static atomic_long player;
static atomic_int pictures, seconds, ends;
static atomic_bool closesInCallback;

static void OnPicture(void* rgba, int result, int width, int height, int duration, int progress,
                      unsigned long long ms, void* user) {
  (void)rgba, (void)result, (void)width, (void)height, (void)progress, (void)ms, (void)user;
  seconds = duration;
  ++pictures;
  if (closesInCallback) Player_ClosePlayer(player);
}

static void OnEnd(int videoDone, int audioDone, int readDone, void* user) {
  (void)user;
  ends = videoDone + audioDone + readDone;
}

static void Sleep(int ms) {
  thrd_sleep(&(struct timespec){.tv_nsec = ms * 1000000L}, NULL);
}

int main(int argc, char** argv) {
  if (argc != 2) return 2;
  const PLAYERCALLBACK callbacks = {OnEnd, OnPicture, NULL};
  player = Player_OpenFileWithPath(argv[1], callbacks, NULL);
  if (player == 0 || Player_StartPlaying(player) != 0) return 1;
  while (pictures < 5) Sleep(1);

  Player_setPause(player, 1);
  Sleep(50);
  const int picturesAtPause = pictures;
  Sleep(200);
  const int picturesDuringPause = pictures - picturesAtPause;

  closesInCallback = 1;
  Player_SeekToTime(player, 30);
  while (ends < 3) Sleep(1);
  const int picturesAfterSeek = pictures - picturesAtPause;
  printf("%d seconds; %d pictures during the pause, %d after it\n", seconds, picturesDuringPause,
         picturesAfterSeek);
  return seconds == 60 && picturesDuringPause == 0 && picturesAfterSeek == 1 &&
                 Player_GetDuration(player) == 60
             ? 0
             : 1;
}
