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
// roza_online creates a connection to a recorder, which all parts of the program share. To use the
// recorder, a part of the program creates a handle and selects the recorder for it.
//
// Parameters: "uid" is the 20-character id of a recorder. "channel" is the number of one of its
// cameras, counted from 0. Parameters named "unused" have no effect.
//
// Results: unless a comment says otherwise, functions return 0 if they succeed. If they fail, they
// return a RozaError, or an error code of av.h or uidl.h.
//
// Threads: all functions may be called from any thread. If they need an answer from the recorder,
// they wait for it.
//
// Locks: functions that close a handle, a stream or a playback wait until its running callback has
// returned, unless they are called inside it. Don't hold a lock that the callback needs while
// calling them.
#pragma once

#include <assert.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

// The error codes of this library. Functions can also return error codes of av.h and uidl.h.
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
  ROZA_NO_CHANNEL = -1630,  // the program isn't logged in to this camera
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

// Called when a recorder is connected and logged in ("status" 1), and when this connection has
// ended ("status" 0). "channels" is the recorder's number of cameras. "error" says why the
// connection has ended.
typedef void (*_roza_callback_online_s)(char* uid, unsigned status, unsigned channels, int error);

// Sets the function that is called when a recorder comes online or goes offline. A program can have
// only one such function. Null is ignored.
void initCallBack(_roza_callback_online_s callback);

// Starts to connect to a recorder and to log in for all its cameras. Returns 0 immediately. When
// this has succeeded, the function that was set with initCallBack is called. It isn't called if the
// recorder can't be reached, if it refuses the login, or if it is already online.
int roza_online(_roza_device_login_s* device);

// Returns how many cameras a recorder has, or ROZA_NOT_ONLINE if the recorder can't be reached.
// Connects to the recorder only for this question, and disconnects again.
int roza_get_channel_number(const char* uid, const char* user, const char* password);

// ---- live video and camera control

// The application's access to one recorder: to its live video, its recordings and its cameras.
typedef struct _roza_handle_s _roza_handle_s;

// The functions that receive video and sound. Each pointer may be null. They run on threads of
// their own, and may call all functions. Data is valid until they return.
//   user           the pointer that was given to roza_create_p2phandle
//   frame_type     0 for sound, 1 for a key frame, 2 for another video frame
//   ms             the frame's timestamp in milliseconds
//   rate_or_value  the sample rate of sound. For video, a number of the device that can be ignored
//   sample_width   bits per sample of sound
//   codec          a name such as "H264" or "G711A"
typedef struct _roza_callback_s {
  // This callback is never called. The function that was set with initCallBack reports when a
  // connection has ended.
  void (*on_disconnect)(_roza_handle_s* handle, void* user, int reason);
  // Receives each frame of the live video.
  void (*on_frame)(_roza_handle_s* handle, void* user, unsigned short frame_type, void* data,
                   int size, unsigned long long ms, unsigned width, unsigned height,
                   unsigned rate_or_value, unsigned sample_width, unsigned channels, char* codec);
  // Receives each frame of a playback. "channel" is the number of the camera. "progress" is 99. At
  // the end of the recording, the function is called once more with "progress" 100 and data that
  // contains neither a picture nor sound.
  void (*on_record_frame)(_roza_handle_s* handle, unsigned short frame_type, void* user, void* data,
                          int size, unsigned channel, unsigned long long ms, unsigned width,
                          unsigned height, unsigned rate_or_value, unsigned sample_width,
                          unsigned char channels, unsigned progress, const char* codec);
} _roza_callback_s;

// Initialises the library with the application's callbacks, which are copied. Can be called only
// once in a process.
int roza_init(_roza_callback_s* callbacks);

// Creates a handle. "user" is passed to the callbacks and must not be null. Returns null if
// roza_init hasn't been called, or if 256 handles are in use.
_roza_handle_s* roza_create_p2phandle(void* user);

// Closes a handle. No callback receives frames for this handle after the function has returned. The
// recorder stays online. Playbacks of the handle must be stopped with roza_rec_play_stop2.
int roza_close_p2phandle(_roza_handle_s* handle);

// Stops all live video of a handle, without notifying the recorder.
int unbind_handle(_roza_handle_s* handle);

// Selects the recorder for a handle. Returns ROZA_NOT_ONLINE if roza_online hasn't connected the
// recorder yet. "address" and "port" aren't used.
int roza_connect3_online(_roza_handle_s* handle, const char* uid, const char* address,
                         unsigned short port);

// Stores the user and the password in a handle. They are needed to play recordings, because each
// playback logs in again.
int roza_login_online(_roza_handle_s* handle, const char* user, const char* password);

// Starts the live video of a camera if "open" is 1, and stops it if "open" is 0. The callback
// on_frame receives the frames. "stream" is the number of the camera's video stream: 0 or 1. Only
// one handle at a time can receive the live video of a camera: the one that has started it last.
int open_stream_online(_roza_handle_s* handle, int channel, int stream, int open);

// These functions do the same as roza_connect3_online, roza_login_online and open_stream_online,
// but don't need roza_online. They connect and log in to the recorder themselves, and wait until
// this is done.
int roza_connect3(_roza_handle_s* handle, const char* uid, const char* address,
                  unsigned short port);
int roza_login(_roza_handle_s* handle, const char* user, const char* password);
int open_stream(_roza_handle_s* handle, int channel, int stream, int open);

// Controls the motors of a camera. The function translates "command" to a control code and sends
// this code to the recorder, whose documentation says what the code does:
//   command        0  1  2  3  4   5   6   7   8   9  10  others
//   control code   9  1  6  2  3  26  25  23  24  21  22       0
int roza_ptz_ctrl(_roza_handle_s* handle, int channel, int command, int unused1, int speed,
                  int unused2);

// ---- recordings on the recorder

// A recording. Times are in seconds since 1970.
typedef struct roza_rec_file {
  uint32_t channel;
  uint8_t type;  // 1 or 2: the two types of recordings that a recorder can distinguish
  uint32_t start;
  uint32_t end;  // always the end of the day, because recorders report only the start
  uint32_t unused;
} roza_rec_file;
static_assert(sizeof(roza_rec_file) == 20, "");

// A page of search results. The first "count" elements of "files" are set.
typedef struct roza_rec_file_list {
  uint32_t count;
  roza_rec_file files[100];
} roza_rec_file_list;

typedef struct roza_rec_search_handle_s roza_rec_search_handle_s;      // a search for recordings
typedef struct roza_rec_playback_handle_s roza_rec_playback_handle_s;  // a playback of recordings

// Prepares a search for recordings between "start" and "end". Use the next two functions to get the
// results. "channels" is an array of "channel_count" camera numbers. "type" 1 or 2 searches only
// for recordings of this type, 15 for both types. Returns null if the recorder isn't online.
roza_rec_search_handle_s* roza_rec_find_file_start2(_roza_handle_s* handle, unsigned channel_count,
                                                    unsigned char* channels, long start, long end,
                                                    unsigned char type);

// Asks the recorder how many recordings the search finds for all its cameras together. Returns this
// number.
int roza_rec_find_file_count(roza_rec_search_handle_s* search);

// Requests the next page of results, which is valid until the next call. The page can be empty,
// even if more pages follow. Returns null after the last page, and also if the recorder doesn't
// respond.
roza_rec_file_list* roza_rec_find_file_next(roza_rec_search_handle_s* search);

// Ends the search and frees it.
int roza_rec_find_file_stop2(roza_rec_search_handle_s* search);

// Starts to play the recordings of these cameras, beginning at the time "start". The callback
// on_record_frame receives the frames. "end" and "type" aren't used. Returns null if the recorder
// isn't online.
roza_rec_playback_handle_s* roza_rec_play_start2(_roza_handle_s* handle, unsigned channel_count,
                                                 unsigned char* channels, long start, long end,
                                                 unsigned char type);

// Both functions pause a playback. If it is already paused, they continue it.
int roza_rec_play_pause(roza_rec_playback_handle_s* playback);
int roza_rec_play_continue(roza_rec_playback_handle_s* playback);

// Stops the playback and frees it.
int roza_rec_play_stop2(roza_rec_playback_handle_s* playback);

// Not useful for applications: starts a playback of channel 1, stops it immediately and returns
// null.
roza_rec_playback_handle_s* roza_rec_play_start_bad(const char* uid, long time);

// These functions do the same as the functions above whose names end with 2, but don't need
// roza_online. They connect to the recorder themselves: once for a search, and once for each camera
// of a playback.
roza_rec_search_handle_s* roza_rec_find_file_start(_roza_handle_s* handle, unsigned channel_count,
                                                   unsigned char* channels, long start, long end,
                                                   unsigned char type);
int roza_rec_find_file_stop(roza_rec_search_handle_s* search);
roza_rec_playback_handle_s* roza_rec_play_start(_roza_handle_s* handle, unsigned channel_count,
                                                unsigned char* channels, long start, long end,
                                                unsigned char type);
int roza_rec_play_stop(roza_rec_playback_handle_s* playback);

// ---- searching the local network

// A device that roza_search_device has found. "ip" and "port" are its address on the local network.
typedef struct roza_lan_device_s {
  char uid[21];
  char ip[17];
  uint16_t port;
  char device_name[134];
} roza_lan_device_s;
static_assert(sizeof(roza_lan_device_s) == 174, "");

// The result of roza_search_device: all devices that have answered, 100 at most.
typedef struct roza_lan_search_s {
  void* user_data;  // the parameter "user" of roza_search_device
  int32_t count;    // number of devices that were found, or a negative error code of uidl.h
  roza_lan_device_s devices[100];
} roza_lan_search_s;

// Searches the local network for three seconds, and returns the devices that have answered.
roza_lan_search_s roza_search_device(void* user);

#ifdef __cplusplus
}  // extern "C"

// Returns how many cameras a recorder has, or ROZA_NOT_ONLINE if roza_online hasn't connected it
// yet. Only for C++.
int roza_login_online(_roza_device_login_s* device);
#endif
