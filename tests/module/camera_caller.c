// Tests the module with an application in C that uses only ke_p2p.h. It connects to the camera at
// the given port, receives live frames, and finds and plays recordings.
#include <stdatomic.h>
#include <stdio.h>
#include <stdlib.h>
#include <threads.h>
#include <time.h>

#include "ke_p2p.h"

static atomic_int frames;
static atomic_int recordedFrames;

static void OnFrame(P2PHandle device, unsigned short type, void* data, int length,
                    unsigned long long timeMs, unsigned int width, unsigned int height,
                    unsigned int sampleRate, unsigned int sampleWidth, unsigned int channels,
                    char* codec) {
  (void)device, (void)data, (void)length, (void)timeMs, (void)height;
  (void)sampleRate, (void)sampleWidth, (void)channels, (void)codec;
  if (type != 0 && width == 640) ++frames;
}

static void OnRecordedFrame(void* data, int size, int type, int width, int height,
                            const char* codec, int sampleRate, int sampleWidth, int channels,
                            int subKind, unsigned long long timeMs, unsigned int timeSec,
                            void* user) {
  (void)data, (void)size, (void)width, (void)height, (void)codec, (void)sampleRate;
  (void)sampleWidth, (void)channels, (void)subKind, (void)timeMs, (void)timeSec;
  if (type != 0) ++*(atomic_int*)user;
}

static void Check(int isGood, const char* what) {
  printf("%s: %s\n", what, isGood ? "good" : "BAD");
  if (!isGood) exit(1);
}

static int WaitForFrames(atomic_int* count) {
  const struct timespec interval = {0, 10 * 1000 * 1000};
  for (int i = 0; i < 2000 && *count < 10; ++i) thrd_sleep(&interval, NULL);
  return *count >= 10;
}

int main(int argc, char** argv) {
  if (argc != 2) return 2;
  P2PCallBack callbacks = {.OnRecvFrameEx = OnFrame};
  Check(ke_p2p_init(&callbacks) == 0, "start");
  const P2PHandle device = ke_p2p_create_p2phandle(NULL, NULL);
  Check(ke_p2p_connect3(device, NULL, "127.0.0.1", (unsigned short)atoi(argv[1])) == 0, "connect");
  Check(ke_p2p_login(device, "admin", "wrong") == 2, "wrong password");
  Check(ke_p2p_login(device, "admin", "pw") == 0, "log-in");
  Check(ke_p2p_open_channel(device, 0, 0, 1) == 0 && WaitForFrames(&frames), "live frames");

  char channel = 0;
  const int now = (int)time(NULL);
  PlaybackSearchTask* search =
      ke_p2p_rec_FindFileTaskStart(device, &channel, 1, now - 3600, now, 15);
  Check(search && ke_p2p_rec_FindFileCount((unsigned long)search) > 0, "search");
  const FileRecords* found = ke_p2p_rec_FindFileNext((unsigned long)search);
  Check(found->count > 0, "recordings");
  const unsigned long playback = (unsigned long)ke_p2p_rec_PlaybackStart(
      device, &channel, 1, (int)found->entry[0].start, (int)found->entry[0].end, 15,
      OnRecordedFrame, &recordedFrames);
  Check(playback && WaitForFrames(&recordedFrames), "playback");
  Check(ke_p2p_rec_PlaybackStop(playback) == 0, "stop playback");
  ke_p2p_rec_FindFileTaskClose(&search);
  ke_p2p_close(device);
  return ke_p2p_exit();
}
