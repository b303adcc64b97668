// Plays the files in which devices keep their own recordings. Any thread may call these functions, also
// from inside a player's callback, and none of them waits. A handle stays good after its player has been
// closed; 0, which is no player's, gives -1.
#pragma once

#ifdef __cplusplus
extern "C" {
#endif

// What a player calls on its own thread. A null entry is skipped.
typedef struct PLAYERCALLBACK {
  // Three times once a playing file has been closed, each time with one more flag set. After the third
  // call "user" is no longer needed.
  void (*onThreadDone)(int videoDone, int audioDone, int readDone, void* user);
  // Each picture at its time: RGBA in rows without gaps, which are good until the function returns. A
  // fisheye picture is cut to its lens. "duration" and "progress" are in seconds, "ms" is the frame's
  // time since 1970.
  void (*onVideoBuf)(void* rgba, int decodeResult, int width, int height, int duration,
                     int progress, unsigned long long ms, void* user);
  void (*onAudioBuf)(void);  // never called: the player's sound goes to the loudspeaker
} PLAYERCALLBACK;

// 0 when the file can't be opened. It doesn't start yet.
long Player_OpenFileWithPath(const char* path, PLAYERCALLBACK callbacks, void* user);
// Plays up to the file's last key frame. Nothing tells that it has come there: no further picture comes
// until a seek.
int Player_StartPlaying(long player);
// Asks the player to end. It may hand out the picture that it is at, and no further one.
int Player_ClosePlayer(long player);

// Goes on at the key frame for that second, and ends a pause. A second that the file doesn't have
// changes nothing, and gives 0 as well.
int Player_SeekToTime(long player, int seconds);
int Player_GetDuration(long player);  // seconds
int Player_setPause(long player, int paused);

#ifdef __cplusplus
}
#endif
