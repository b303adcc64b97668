/* nearby_caller SEARCH-PORT TIME: tests the module with an application in C that uses only the
   public headers. It checks whether a recorder is online, receives live video, finds and plays the
   recording that begins at TIME, and connects a camera to a Wi-Fi network. In the end it calls
   exit() inside a callback, which must be possible. */
#include <stdatomic.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <threads.h>
#include <time.h>

#include "ke_p2p.h"
#include "roza.h"
#include "uidl.h"

static const char kUid[] = "RECORDERDEVICE000001";

static atomic_int channelCount;
static atomic_int pictures;
static atomic_int finishedRecordings;
static atomic_bool mustExit;
static char cameraId[32];

static void OnOnline(char* uid, unsigned status, unsigned channels, int error) {
  (void)error;
  if (status == 1 && strcmp(uid, kUid) == 0) channelCount = (int)channels;
}

static void OnFrame(_roza_handle_s* handle, void* user, unsigned short type, void* data, int size,
                    unsigned long long ms, unsigned width, unsigned height, unsigned rate,
                    unsigned sampleWidth, unsigned channels, char* codec) {
  (void)handle, (void)user, (void)data, (void)ms, (void)width, (void)height;
  (void)rate, (void)sampleWidth, (void)channels;
  if (type == 1 && size > 0 && strcmp(codec, "H264") == 0) ++pictures;
  if (mustExit) exit(0);
}

static void OnRecordFrame(_roza_handle_s* handle, unsigned short type, void* user, void* data,
                          int size, unsigned channel, unsigned long long ms, unsigned width,
                          unsigned height, unsigned rate, unsigned sampleWidth,
                          unsigned char channels, unsigned progress, const char* codec) {
  (void)handle, (void)type, (void)user, (void)data, (void)size, (void)channel, (void)ms;
  (void)width, (void)height, (void)rate, (void)sampleWidth, (void)channels, (void)codec;
  if (progress == 100) ++finishedRecordings;
}

static void OnCamera(SearchDeviceResult* found, void* user) {
  (void)user;
  if (strcmp(found->model, "X1") == 0) memcpy(cameraId, found->id, sizeof cameraId);
}

static void Check(int isGood, const char* what) {
  printf("%s: %s\n", what, isGood ? "good" : "BAD");
  fflush(stdout);
  if (!isGood) exit(1);
}

static int Wait(atomic_int* count) {
  const struct timespec interval = {0, 10 * 1000 * 1000};
  for (int i = 0; i < 3000 && *count == 0; ++i) thrd_sleep(&interval, NULL);
  return *count > 0;
}

int main(int argc, char** argv) {
  if (argc != 3) return 2;
  const long start = atol(argv[2]);
  _roza_callback_s callbacks = {.on_frame = OnFrame, .on_record_frame = OnRecordFrame};
  Check(roza_init(&callbacks) == 0, "start");
  UIDL_Set_LanSearchPort((uint32_t)atoi(argv[1]));

  _roza_device_login_s login = {.user = "admin", .pwd = "secret"};
  memcpy(login.uid, kUid, sizeof kUid);
  initCallBack(OnOnline);
  Check(roza_online(&login) == 0 && Wait(&channelCount) && channelCount == 2, "online check");

  int user;
  _roza_handle_s* recorder = roza_create_p2phandle(&user);
  Check(roza_connect3_online(recorder, kUid, "", 0) == 0, "connect");
  Check(roza_login_online(recorder, "admin", "secret") == 0, "log-in");
  Check(open_stream_online(recorder, 1, 0, 1) == 0 && Wait(&pictures), "live video");
  Check(open_stream_online(recorder, 1, 0, 0) == 0, "stop live video");

  unsigned char channel = 0;
  roza_rec_search_handle_s* search =
      roza_rec_find_file_start2(recorder, 1, &channel, start, start + 60, 15);
  const roza_rec_file_list* found = search ? roza_rec_find_file_next(search) : NULL;
  Check(found && found->count == 1 && found->files[0].start == (uint32_t)start, "recordings");
  roza_rec_playback_handle_s* playback = roza_rec_play_start2(
      recorder, 1, &channel, (long)found->files[0].start, (long)found->files[0].end, 15);
  Check(playback && Wait(&finishedRecordings), "playback");
  Check(roza_rec_play_stop2(playback) == 0, "stop playback");
  Check(roza_rec_find_file_stop2(search) == 0, "close the search");
  Check(roza_close_p2phandle(recorder) == 0, "close");

  Check(ke_p2p_search_device(OnCamera, NULL) == 0 && cameraId[0], "camera search");
  Check(!SetupDeviceNetwork(cameraId, "home -x", "key", true, "", "", "", "", ""),
        "network name with a space is refused");
  Check(SetupDeviceNetwork(cameraId, "home", "key", true, "", "", "", "", ""), "Wi-Fi set-up");

  mustExit = true;
  recorder = roza_create_p2phandle(&user);
  roza_connect3_online(recorder, kUid, "", 0);
  open_stream_online(recorder, 1, 0, 1);
  thrd_sleep(&(struct timespec){.tv_sec = 30}, NULL);
  Check(0, "exit in a callback");
}
