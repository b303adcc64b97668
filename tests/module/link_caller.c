// Tests the module with an application in C that uses only vlnk.h. It connects to the camera at the
// given port, receives live frames, moves the camera, and finds and plays recordings.
#include <stdatomic.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <threads.h>
#include <time.h>

#include "vlnk.h"

static atomic_int frames, recorded_frames, successful_moves;

static void OnConnect(proc_context_t* device, void* u, const char* how) {
  (void)device, (void)u, (void)how;
}
static void OnStatus(proc_context_t* device, void* u, int32_t status) {
  (void)device, (void)u, (void)status;
}
static void OnPtz(proc_context_t* device, void* u, int32_t status) {
  (void)device, (void)u;
  successful_moves += status == 0;
}
static void OnOpen(proc_context_t* device, void* u, uint32_t channel, uint32_t stream,
                   int32_t status, const char* text) {
  (void)device, (void)u, (void)channel, (void)stream, (void)status, (void)text;
}
static void OnClose(proc_context_t* device, void* u, uint32_t channel, uint32_t stream,
                    int32_t status) {
  (void)device, (void)u, (void)channel, (void)stream, (void)status;
}
static void OnFrame(proc_context_t* device, void* u, uint32_t type, void* data, uint64_t size,
                    uint32_t channel, uint64_t time_ms, uint32_t width, uint32_t height,
                    uint32_t sample_rate, uint32_t sample_width, uint32_t channels,
                    const char* codec) {
  (void)device, (void)u, (void)data, (void)size, (void)channel, (void)time_ms, (void)height;
  (void)sample_rate, (void)sample_width, (void)channels;
  frames += type == (frames == 0 ? 1 : 2) && width == 640 && strcmp(codec, "H264") == 0;
}
static void OnRecordedFrame(proc_context_t* device, void* u, uint32_t type, void* data,
                            uint64_t size, uint32_t channel, uint64_t time_ms, uint32_t width,
                            uint32_t height, uint32_t sample_rate, uint32_t sample_width,
                            uint32_t channels, uint32_t zero, const char* codec) {
  (void)device, (void)u, (void)data, (void)size, (void)channel, (void)time_ms, (void)width;
  (void)height, (void)sample_rate, (void)sample_width, (void)channels, (void)zero, (void)codec;
  recorded_frames += type != 0;
}
static void OnVconData(proc_context_t* device, void* u, uint32_t channel, const void* data,
                       uint64_t size) {
  (void)device, (void)u, (void)channel, (void)data, (void)size;
}
static void OnSetup(proc_context_t* device, void* u, const void* data, uint64_t size) {
  (void)device, (void)u, (void)data, (void)size;
}

static void Check(int is_good, const char* what) {
  printf("%s: %s\n", what, is_good ? "good" : "BAD");
  if (!is_good) exit(1);
}

static int Wait(atomic_int* count, int min_count) {
  const struct timespec interval = {0, 10 * 1000 * 1000};
  for (int i = 0; i < 2000 && *count < min_count; ++i) thrd_sleep(&interval, NULL);
  return *count >= min_count;
}

int main(int argc, char** argv) {
  if (argc != 2) return 2;
  const vlnk_callbacks_t callbacks = {.on_connect = OnConnect,
                                      .on_disconnect = OnStatus,
                                      .on_login_result = OnStatus,
                                      .on_ptz_result = OnPtz,
                                      .on_open_stream = OnOpen,
                                      .on_close_stream = OnClose,
                                      .on_live_frame = OnFrame,
                                      .on_replay_frame = OnRecordedFrame,
                                      .on_vcon_data = OnVconData,
                                      .on_remote_setup = OnSetup};
  Check(vlnk_init(&callbacks) == 0, "start");
  proc_context_t* device = vlnk_create(NULL);
  Check(vlnk_connect(device, NULL, "127.0.0.1", atoi(argv[1])) == 0, "connect");
  Check(vlnk_login(device, "admin", "pw") == 0, "log-in");
  Check(vlnk_open_stream(device, 0, 0) == 0 && Wait(&frames, 10), "live frames");
  Check(vlnk_ptz_ctrl(device, 0, 2, 5, 0) == 0 && Wait(&successful_moves, 1), "move up");

  const uint8_t channel = 0;
  const uint64_t now = (uint64_t)time(NULL);
  replay_search_context_t* search =
      vlnk_rec_find_file_start(device, 1, &channel, now - 3600, now, 15);
  Check(search && vlnk_rec_find_file_count(search) == 0, "search");
  const replay_page_t* page = vlnk_rec_find_file_next(search);
  Check(page && page->count > 0 && vlnk_rec_find_file_count(search) >= page->count, "recordings");
  replay_play_context_t* playback = vlnk_rec_play_start(
      device, 1, &channel, page->records[0].begin_time, page->records[0].end_time, 15);
  Check(playback && Wait(&recorded_frames, 10), "playback");
  vlnk_rec_play_stop(playback);
  vlnk_rec_find_file_stop(search);
  vlnk_close(device);
  return vlnk_exit();
}
