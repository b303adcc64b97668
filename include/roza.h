// Recorders with a 20-character id: whether they are online, their live video and PTZ, and their
// recordings.
//
// A device has to be online first: roza_online connects and logs in on every channel, and everything
// else uses these log-ins. Results are 0, one of the codes below, or one of av.h and uidl.h. Except
// for roza_online, the functions may wait for the device. Any thread may call. Whoever closes a
// handle, a stream or a playback waits for its callback that is under way: hold no lock then that the
// callback takes.
#pragma once

#include <assert.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

enum RozaError {
  ROZA_NOT_ONLINE = -1,
  ROZA_BAD_CHANNEL = -1000,
  ROZA_ALREADY_INITIALIZED = -1200,
  ROZA_NO_CALLBACKS = -1210,
  ROZA_NO_HANDLE = -1300,
  ROZA_UNKNOWN_HANDLE = -1320,
  ROZA_NO_DEVICE_FOR_LOGIN = -1330,
  ROZA_BAD_ARGUMENT = -1500,
  ROZA_NOT_LOGGED_IN = -1600,
  ROZA_NO_CHANNEL = -1630,
  ROZA_NO_DEVICE = -1640,
  ROZA_LOGIN_FAILED = -1800,
  ROZA_NO_SEARCH = -1900,
  ROZA_NO_PLAYBACK = -2000,
};

// ---- whether a device is online, and how many channels it has

typedef struct _roza_device_login_s {
  char uid[64];
  char user[64];
  char pwd[64];
} _roza_device_login_s;

// Called when a device was found online (status 1, its number of channels) and when its session
// ended (status 0, and how), on a thread of the check's own.
typedef void (*_roza_callback_online_s)(char* uid, unsigned status, unsigned channels, int error);

// One for the application. Null changes nothing.
void initCallBack(_roza_callback_online_s callback);
// 0 when the check was started. A device that is known to be online isn't reported again.
int roza_online(_roza_device_login_s* device);
// Asks over a session of its own.
int roza_get_channel_number(const char* uid, const char* user, const char* password);

// ---- connections to such devices

typedef struct _roza_handle_s _roza_handle_s;

// Frames come on threads of their own, which may call everything. frame_type: 0 sound, 1 a key frame,
// 2 other video.
typedef struct _roza_callback_s {
  // Never called: a device that is lost shows by the end of its frames.
  void (*on_disconnect)(_roza_handle_s* handle, void* user, int reason);
  void (*on_frame)(_roza_handle_s* handle, void* user, unsigned short frame_type, void* data,
                   int size, unsigned long long ms, unsigned width, unsigned height,
                   unsigned rate_or_value, unsigned sample_width, unsigned channels, char* codec);
  // progress: 100 at the end of a recording.
  void (*on_record_frame)(_roza_handle_s* handle, unsigned short frame_type, void* user, void* data,
                          int size, unsigned channel, unsigned long long ms, unsigned width,
                          unsigned height, unsigned rate_or_value, unsigned sample_width,
                          unsigned char channels, unsigned progress, const char* codec);
} _roza_callback_s;

// Once in a process.
int roza_init(_roza_callback_s* callbacks);
// At most 256. Null before roza_init, and without a user.
_roza_handle_s* roza_create_p2phandle(void* user);
// Once it has returned, the handle hears nothing more. The device stays logged in.
int roza_close_p2phandle(_roza_handle_s* handle);
// Closes its streams.
int unbind_handle(_roza_handle_s* handle);

// 0 when the device is online. The address isn't used.
int roza_connect3_online(_roza_handle_s* handle, const char* uid, const char* address,
                         unsigned short port);
// Keeps them for playbacks, which log in anew.
int roza_login_online(_roza_handle_s* handle, const char* user, const char* password);
// stream: 0 or 1. open: 1, or 0 to close it.
int open_stream_online(_roza_handle_s* handle, int channel, int stream, int open);

// These connect and log in by themselves where the device isn't online.
int roza_connect3(_roza_handle_s* handle, const char* uid, const char* address,
                  unsigned short port);
int roza_login(_roza_handle_s* handle, const char* user, const char* password);
int open_stream(_roza_handle_s* handle, int channel, int stream, int open);

// What is sent to the device, which moves the camera as it understands that:
//   command       0  1  2  3  4  5   6   7   8   9   10  11
//   control code  9  1  6  2  3  26  25  23  24  21  22  0, as for any other command
int roza_ptz_ctrl(_roza_handle_s* handle, int channel, int command, int unused1, int speed,
                  int unused2);

// ---- recordings

typedef struct roza_rec_file {
  uint32_t channel;
  uint8_t type;    // 1 or 2
  uint32_t start;  // seconds since 1970
  uint32_t end;    // of the day
  uint32_t unused;
} roza_rec_file;
static_assert(sizeof(roza_rec_file) == 20, "");

typedef struct roza_rec_file_list {
  uint32_t count;
  roza_rec_file files[100];
} roza_rec_file_list;

typedef struct roza_rec_search_handle_s roza_rec_search_handle_s;
typedef struct roza_rec_playback_handle_s roza_rec_playback_handle_s;

// type: 15 all, 1 or 2. Null when the device isn't online.
roza_rec_search_handle_s* roza_rec_find_file_start2(_roza_handle_s* handle, unsigned channel_count,
                                                    unsigned char* channels, long start, long end,
                                                    unsigned char type);
// Over all channels.
int roza_rec_find_file_count(roza_rec_search_handle_s* search);
// The next ones, good until the next call; null when there are no more.
roza_rec_file_list* roza_rec_find_file_next(roza_rec_search_handle_s* search);
int roza_rec_find_file_stop2(roza_rec_search_handle_s* search);

// Each channel that the device agrees to play sends to on_record_frame.
roza_rec_playback_handle_s* roza_rec_play_start2(_roza_handle_s* handle, unsigned channel_count,
                                                 unsigned char* channels, long start, long end,
                                                 unsigned char type);
int roza_rec_play_pause(roza_rec_playback_handle_s* playback);
int roza_rec_play_continue(roza_rec_playback_handle_s* playback);
int roza_rec_play_stop2(roza_rec_playback_handle_s* playback);

// Has a device that is online start to play its channel 1, logs in there, and ends it again. Always
// null.
roza_rec_playback_handle_s* roza_rec_play_start_bad(const char* uid, long time);

// The same with sessions of their own: a search has one, a playback one for each channel. A playback is
// null when a device that plays doesn't let the account in.
roza_rec_search_handle_s* roza_rec_find_file_start(_roza_handle_s* handle, unsigned channel_count,
                                                   unsigned char* channels, long start, long end,
                                                   unsigned char type);
int roza_rec_find_file_stop(roza_rec_search_handle_s* search);
roza_rec_playback_handle_s* roza_rec_play_start(_roza_handle_s* handle, unsigned channel_count,
                                                unsigned char* channels, long start, long end,
                                                unsigned char type);
int roza_rec_play_stop(roza_rec_playback_handle_s* playback);

// ---- devices on the local network

typedef struct roza_lan_device_s {
  char uid[21];
  char ip[17];
  uint16_t port;
  char device_name[134];
} roza_lan_device_s;
static_assert(sizeof(roza_lan_device_s) == 174, "");

typedef struct roza_lan_search_s {
  void* user_data;
  int32_t count;  // or a code of uidl.h
  roza_lan_device_s devices[100];
} roza_lan_search_s;

// Takes three seconds.
roza_lan_search_s roza_search_device(void* user);

#ifdef __cplusplus
}  // extern "C"

// The number of channels of a device that is online, or negative.
int roza_login_online(_roza_device_login_s* device);
#endif
