// Plays the files that recorders write to their own disks. A callback receives the pictures, and
// the library plays the sound on the loudspeaker.
//
// These files have a format of their own. To play other video files, such as .mp4, .mov and .avi,
// use media_player.h. It also plays the files that this library has recorded.
//
//   PLAYERCALLBACK callbacks = {OnThreadDone, OnPicture, NULL};
//   long player = Player_OpenFileWithPath("recording.dat", callbacks, user);
//   if (player != 0) Player_StartPlaying(player);
//   ...
//   Player_ClosePlayer(player);
//
// Threads: all functions may be called from any thread, also inside a player's callback. They don't
// wait for the player.
//
// Results: unless a comment says otherwise, functions return 0, or -1 if there has never been a
// player with this handle. Calls for a player that is already closed have no effect.
#pragma once

#ifdef __cplusplus
extern "C" {
#endif

// The functions that the application provides. They are called on the player's own thread. Each
// pointer may be null. "user" is the pointer that was given to Player_OpenFileWithPath.
typedef struct PLAYERCALLBACK {
  // Reports that a player has ended after it was closed. Called three times, and each time one more
  // of the first three parameters is 1. After the third call, the player no longer uses "user". Not
  // called if the player was never started.
  void (*onThreadDone)(int videoDone, int audioDone, int readDone, void* user);
  // Receives each picture when it is time to show it. "rgba" contains width x height pixels of 4
  // bytes, and is valid until the function returns. If a fisheye camera has recorded the picture,
  // the black border around its round image is cut off.
  //   encodedSize  size of the encoded picture in bytes
  //   duration     length of the file in seconds
  //   progress     position of the picture in the file, in seconds
  //   ms           when the picture was recorded, in milliseconds since 1970
  void (*onVideoBuf)(void* rgba, int encodedSize, int width, int height, int duration, int progress,
                     unsigned long long ms, void* user);
  void (*onAudioBuf)(void);  // never called, because the player plays the sound itself
} PLAYERCALLBACK;

// Opens a file for Player_StartPlaying. "user" is passed to the callbacks. Returns the player's
// handle, or 0 if the file can't be opened.
long Player_OpenFileWithPath(const char* path, PLAYERCALLBACK callbacks, void* user);

// Plays the file up to its last key frame. Then the player waits for Player_SeekToTime or
// Player_ClosePlayer, without notifying the application. This function returns immediately. It
// returns -1 if the player is already closed, or if the system can't start another thread.
int Player_StartPlaying(long player);

// Closes a player. Returns immediately, so onVideoBuf may still receive one picture. onThreadDone
// reports the end.
int Player_ClosePlayer(long player);

// Continues at a key frame near this position, which is counted in seconds from the beginning of
// the file. Also ends a pause. Has no effect if the file is shorter.
int Player_SeekToTime(long player, int seconds);

// Returns the length of the file in seconds, even if the player is already closed.
int Player_GetDuration(long player);

// Pauses the player (1), or continues (0).
int Player_setPause(long player, int paused);

#ifdef __cplusplus
}
#endif
