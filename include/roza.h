// Connects to recorders with a 20-character id: checks whether they are online, receives their live
// video, moves their cameras, and searches and plays their recordings.
//
//   _roza_callback_s callbacks = {.on_frame = OnFrame};
//   roza_init(&callbacks);
//   initCallBack(OnOnline);
//   _roza_device_login_s login = {.uid = "ABCDEFGHIJKLMNOPQRST", .user = "admin", .pwd = "pw"};
//   roza_online(&login);
//   ...  // OnOnline is called when the recorder is connected and logged in
//   _roza_handle_s* recorder = roza_create_p2phandle(user);
//   roza_connect3_online(recorder, login.uid, "", 0);
//   roza_login_online(recorder, "admin", "pw");
//   open_stream_online(recorder, 0, 0, 1);  // OnFrame receives the live video of channel 0
//   ...
//   roza_close_p2phandle(recorder);
//
// All parts of a program share one connection to each recorder, which roza_online creates. A handle
// selects a recorder for the functions below.
//
// Results: unless a comment says otherwise, functions return 0 if they succeed, and a code of
// RozaError, av.h or uidl.h if they fail.
//
// Threads: all functions may be called from any thread. Except for roza_online, they may wait for
// the device. Functions that close a handle, a stream or a playback wait until its running callback
// has returned, unless they are called inside it. Don't hold a lock that the callback needs while
// calling them.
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
  ROZA_NO_CALLBACKS = -1210,         // roza_init was called with null
  ROZA_NO_HANDLE = -1300,            // the handle is null or doesn't exist
  ROZA_UNKNOWN_HANDLE = -1320,       // the handle is already closed
  ROZA_NO_DEVICE_FOR_LOGIN = -1330,  // roza_connect3 or roza_connect3_online must succeed first
  ROZA_BAD_ARGUMENT = -1500,
  ROZA_NOT_LOGGED_IN = -1600,
  ROZA_NO_CHANNEL = -1630,  // no login on this channel
  ROZA_NO_DEVICE = -1640,   // the recorder isn't online
  ROZA_LOGIN_FAILED = -1800,
  ROZA_NO_SEARCH = -1900,    // the search doesn't exist
  ROZA_NO_PLAYBACK = -2000,  // the playback doesn't exist
};

// ---- checking whether a recorder is online

// A recorder's id, with the user and the password for it.
typedef struct _roza_device_login_s {
  char uid[64];
  char user[64];
  char pwd[64];
} _roza_device_login_s;

// Called with status 1 and the number of channels when a recorder is online, and with status 0 and
// an error code when its connection has ended.
typedef void (*_roza_callback_online_s)(char* uid, unsigned status, unsigned channels, int error);

// Sets the function that reports which recorders are online. A program can have one such function.
// Null is ignored.
void initCallBack(_roza_callback_online_s callback);

// Starts to connect to a recorder and to log in on all its channels. Returns 0 immediately. If this
// succeeds, the function set with initCallBack is called. Nothing is reported if the recorder can't
// be reached, if it refuses the login, or if it is already online.
int roza_online(_roza_device_login_s* device);

// Asks a recorder for its number of channels, over a separate connection. Returns this number, or
// ROZA_NOT_ONLINE.
int roza_get_channel_number(const char* uid, const char* user, const char* password);

// ---- live video and camera control

typedef struct _roza_handle_s _roza_handle_s;

// The functions that receive video and sound. Each pointer may be null. They are called on threads
// of their own and may call all functions. "user" is the pointer that was given to
// roza_create_p2phandle. "frame_type" is 0 for sound, 1 for a key frame and 2 for another video
// frame. "rate_or_value" is the sample rate of sound, and a number of the device for video.
typedef struct _roza_callback_s {
  // This callback is never called. When a recorder is lost, it sends no more frames.
  void (*on_disconnect)(_roza_handle_s* handle, void* user, int reason);
  void (*on_frame)(_roza_handle_s* handle, void* user, unsigned short frame_type, void* data,
                   int size, unsigned long long ms, unsigned width, unsigned height,
                   unsigned rate_or_value, unsigned sample_width, unsigned channels, char* codec);
  // Receives the frames of a playback. "progress" is 100 at the end of the recording, otherwise 99.
  void (*on_record_frame)(_roza_handle_s* handle, unsigned short frame_type, void* user, void* data,
                          int size, unsigned channel, unsigned long long ms, unsigned width,
                          unsigned height, unsigned rate_or_value, unsigned sample_width,
                          unsigned char channels, unsigned progress, const char* codec);
} _roza_callback_s;

// Initialises the library. "callbacks" is copied. Can be called only once in a process.
int roza_init(_roza_callback_s* callbacks);

// Creates a handle. "user" is passed to the callbacks and must not be null. Returns null if
// roza_init hasn't been called, or if 256 handles are in use.
_roza_handle_s* roza_create_p2phandle(void* user);

// Closes a handle. Its callbacks aren't called any more once this returns. The recorder stays
// logged in. Playbacks that the handle has started must be stopped separately.
int roza_close_p2phandle(_roza_handle_s* handle);

// Stops passing live video to this handle.
int unbind_handle(_roza_handle_s* handle);

// Selects the recorder for this handle. Returns ROZA_NOT_ONLINE if the recorder isn't online yet.
// "address" and "port" aren't used.
int roza_connect3_online(_roza_handle_s* handle, const char* uid, const char* address,
                         unsigned short port);

// Stores the user and the password in the handle. Playbacks need them, because they log in again.
int roza_login_online(_roza_handle_s* handle, const char* user, const char* password);

// Opens (1) or closes (0) the live video of a channel. "stream" is 0 or 1.
int open_stream_online(_roza_handle_s* handle, int channel, int stream, int open);

// These functions can be used instead of roza_connect3_online, roza_login_online and
// open_stream_online. They don't need roza_online: they connect and log in to the recorder if
// necessary, and wait for the result.
int roza_connect3(_roza_handle_s* handle, const char* uid, const char* address,
                  unsigned short port);
int roza_login(_roza_handle_s* handle, const char* user, const char* password);
int open_stream(_roza_handle_s* handle, int channel, int stream, int open);

// Sends a control code to a camera's motors. What a code does depends on the device. Commands other
// than 0 to 10 send the code 0.
//   command        0  1  2  3  4   5   6   7   8   9  10
//   control code   9  1  6  2  3  26  25  23  24  21  22
int roza_ptz_ctrl(_roza_handle_s* handle, int channel, int command, int unused1, int speed,
                  int unused2);

// ---- recordings on the recorder

// A recording. Times are in seconds since 1970.
typedef struct roza_rec_file {
  uint32_t channel;
  uint8_t type;  // 1 or 2
  uint32_t start;
  uint32_t end;  // always the end of the day, because recorders report only the start
  uint32_t unused;
} roza_rec_file;
static_assert(sizeof(roza_rec_file) == 20, "");

// A page of search results.
typedef struct roza_rec_file_list {
  uint32_t count;
  roza_rec_file files[100];
} roza_rec_file_list;

typedef struct roza_rec_search_handle_s roza_rec_search_handle_s;
typedef struct roza_rec_playback_handle_s roza_rec_playback_handle_s;

// Prepares a search for recordings between two times. "channels" is an array of channel numbers.
// "type" is 1, 2 or 15 for all types. Returns null if the recorder isn't online.
roza_rec_search_handle_s* roza_rec_find_file_start2(_roza_handle_s* handle, unsigned channel_count,
                                                    unsigned char* channels, long start, long end,
                                                    unsigned char type);

// Asks the recorder how many recordings there are on all channels of the search.
int roza_rec_find_file_count(roza_rec_search_handle_s* search);

// Requests the next page of results. The page can be empty, and is valid until the next call.
// Returns null after the last page, and if the recorder doesn't respond.
roza_rec_file_list* roza_rec_find_file_next(roza_rec_search_handle_s* search);

// Ends the search and frees it.
int roza_rec_find_file_stop2(roza_rec_search_handle_s* search);

// Starts to play the recordings of these channels at the time "start"; "end" and "type" aren't
// used. on_record_frame receives the frames. Returns null if the recorder isn't online.
roza_rec_playback_handle_s* roza_rec_play_start2(_roza_handle_s* handle, unsigned channel_count,
                                                 unsigned char* channels, long start, long end,
                                                 unsigned char type);

// These functions pause a playback, or continue it if it is already paused.
int roza_rec_play_pause(roza_rec_playback_handle_s* playback);
int roza_rec_play_continue(roza_rec_playback_handle_s* playback);

// Stops the playback and frees it.
int roza_rec_play_stop2(roza_rec_playback_handle_s* playback);

// Not useful for applications: starts a playback of channel 1, stops it immediately and returns
// null.
roza_rec_playback_handle_s* roza_rec_play_start_bad(const char* uid, long time);

// These functions search and play recordings like those with a 2 at the end of their names, but
// over separate connections: one for a search, and one for each channel of a playback. They don't
// need roza_online.
roza_rec_search_handle_s* roza_rec_find_file_start(_roza_handle_s* handle, unsigned channel_count,
                                                   unsigned char* channels, long start, long end,
                                                   unsigned char type);
int roza_rec_find_file_stop(roza_rec_search_handle_s* search);
roza_rec_playback_handle_s* roza_rec_play_start(_roza_handle_s* handle, unsigned channel_count,
                                                unsigned char* channels, long start, long end,
                                                unsigned char type);
int roza_rec_play_stop(roza_rec_playback_handle_s* playback);

// ---- searching the local network

// A device on the local network.
typedef struct roza_lan_device_s {
  char uid[21];
  char ip[17];
  uint16_t port;
  char device_name[134];
} roza_lan_device_s;
static_assert(sizeof(roza_lan_device_s) == 174, "");

// The result of a search: "count" devices, or an error code of uidl.h in "count".
typedef struct roza_lan_search_s {
  void* user_data;
  int32_t count;
  roza_lan_device_s devices[100];
} roza_lan_search_s;

// Searches the local network for three seconds. "user" is returned in "user_data".
roza_lan_search_s roza_search_device(void* user);

#ifdef __cplusplus
}  // extern "C"

// Returns the number of channels of a recorder, or ROZA_NOT_ONLINE.
int roza_login_online(_roza_device_login_s* device);
#endif
