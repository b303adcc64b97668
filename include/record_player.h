// Plays the recording files that devices write to their own disks. The pictures are passed to a
// callback, the sound is played on the loudspeaker.
//
//   PLAYERCALLBACK callbacks = {OnThreadDone, OnPicture, NULL};
//   long player = Player_OpenFileWithPath("recording.dat", callbacks, user);
//   if (player != 0) Player_StartPlaying(player);
//   ...
//   Player_ClosePlayer(player);
//
// All functions may be called from any thread, also inside a player's callback, and none of them
// waits for the player. Unless a comment says otherwise, they return 0, or -1 if no player has ever
// had this handle. A handle remains valid after its player has been closed, but has no effect then.
#pragma once

#ifdef __cplusplus
extern "C" {
#endif

// The functions that a player calls, on a thread of its own. Each pointer may be null.
typedef struct PLAYERCALLBACK {
  // Called three times in a row after a player that had been started is closed. Each call has one
  // more of the three flags set to 1. After the third call the player no longer uses "user".
  void (*onThreadDone)(int videoDone, int audioDone, int readDone, void* user);
  // Called with each picture when it is time to show it. "rgba" holds width x height pixels of 4
  // bytes and is valid until the callback returns. A fisheye picture is cropped to the part that
  // the lens fills. "encodedSize" is the size of the encoded picture in bytes. "duration" and
  // "progress" are the file's length and the current position in seconds, "ms" is the recording
  // time in milliseconds since 1970.
  void (*onVideoBuf)(void* rgba, int encodedSize, int width, int height, int duration, int progress,
                     unsigned long long ms, void* user);
  void (*onAudioBuf)(void);  // never called, because the player plays the sound itself
} PLAYERCALLBACK;

// Opens a recording file without starting to play it. "user" is passed to the callbacks. Returns
// the player's handle, or 0 if the file can't be opened.
long Player_OpenFileWithPath(const char* path, PLAYERCALLBACK callbacks, void* user);

// Starts playing. The player stops after the file's last key frame without notifying the
// application, and can continue after a seek. Also returns -1 if the player is closed or can't
// start its thread.
int Player_StartPlaying(long player);

// Tells the player to end. The callback may still receive the current picture, but no further one.
int Player_ClosePlayer(long player);

// Continues at the key frame for this second of the recording, and ends a pause. Returns 0 without
// any effect if the file is shorter than that.
int Player_SeekToTime(long player, int seconds);

// Returns the length of the recording in seconds, also after the player has been closed.
int Player_GetDuration(long player);

// Pauses the player, or continues if "paused" is 0.
int Player_setPause(long player, int paused);

#ifdef __cplusplus
}
#endif
