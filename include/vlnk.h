// The client interface of the P2P link SDK: connects to recorders and cameras of this SDK, receives
// live video, and searches and plays the recordings that are stored on the device.
//
//   vlnk_callbacks_t callbacks = {...};  // everything that isn't marked as optional
//   vlnk_init(&callbacks);
//   proc_context_t* device = vlnk_create(NULL);
//   if (vlnk_connect(device, NULL, "192.168.1.9", port) == 0 &&
//       vlnk_login(device, "admin", "pw") == 0) {
//     vlnk_open_stream(device, 0, 0);  // on_live_frame receives the video of channel 0
//     ...
//   }
//   vlnk_close(device);
//   vlnk_exit();
//
// `simulated_camera --link` is a device to try this with. It prints its port.
//
// Results: unless a comment says otherwise, functions return 0 if they succeed, a status code of
// the device, or one of these: -1 invalid call, -2 no response from the device, -12 the device
// belongs to another family and needs ke_p2p.h, -13 the connection has failed, -14 the request
// couldn't be sent.
//
// Threads: all functions may be called from any thread. Callbacks are called on a thread of their
// session, except on_connect, which is called inside vlnk_connect, and on_disconnect, which is also
// called inside vlnk_close. Data is valid until the callback returns.
//
// A callback may close its session. But functions that wait for a response fail inside callbacks
// with -1, because the thread that receives the response is busy with the callback. on_disconnect
// is an exception: it may connect the session again and then call these functions.
//
// Locks: vlnk_close, vlnk_exit and the vlnk_connect that follows a lost connection wait until a
// running callback of the session has returned. Don't hold a lock that the callback needs while
// calling them.
#pragma once

#include <stdint.h>

#include "iot.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct proc_context_s proc_context_t;  // a session with one device
typedef struct replay_search_context_s replay_search_context_t;
typedef struct replay_play_context_s replay_play_context_t;
typedef struct find_file_context_s find_file_context_t;

/* The reasons that on_disconnect reports: closed by vlnk_close, or lost for another reason. */
enum { VLNK_CLOSED = -10, VLNK_LOST = -11 };
/* The longest user name and password, in bytes, that a token for vlnk_connect2 can contain. */
enum { VLNK_LONGEST_NAME = 127 };

/* The functions that the application provides to receive events and data. Only those marked as
 * optional may be null. "u" is the pointer that was given to vlnk_create, and "status" is 0 for
 * success or a code of the device.
 *
 * Frames have these types: 0 sound, 1 key frame, 2 other video frame, 15 information about the
 * device. Their codecs are "H264", "H265", "AAC", "G711A", "G711U" or other names that the device
 * uses. */
typedef struct vlnk_callbacks_t {
  /* The session is connected. "how" names the kind of connection, such as "IpTcp" or "Hole". */
  void (*on_connect)(proc_context_t* session, void* u, const char* how);
  /* The session is disconnected. "reason" is VLNK_CLOSED or VLNK_LOST. */
  void (*on_disconnect)(proc_context_t* session, void* u, int32_t reason);
  void* reserved2;
  void (*on_login_result)(proc_context_t* session, void* u, int32_t status);
  void (*on_ptz_result)(proc_context_t* session, void* u, int32_t status); /* optional */
  /* The device has answered vlnk_open_stream. "text" is its own description of the stream. */
  void (*on_open_stream)(proc_context_t* session, void* u, uint32_t channel, uint32_t stream,
                         int32_t status, const char* text);
  void (*on_close_stream)(proc_context_t* session, void* u, uint32_t channel, uint32_t stream,
                          int32_t status);
  void* reserved7;
  /* If this callback falls more than 2 s behind, the waiting live frames are dropped, and the video continues
   * with the next key frame. An application that records should pass the frames to its own thread. */
  void (*on_live_frame)(proc_context_t* session, void* u, uint32_t type, void* data, uint64_t size,
                        uint32_t channel, uint64_t time_ms, uint32_t width, uint32_t height,
                        uint32_t sample_rate, uint32_t sample_width, uint32_t channels,
                        const char* codec);
  void* reserved9;
  void* reserved10;
  void* reserved11;
  void (*on_replay_frame)(proc_context_t* session, void* u, uint32_t type, void* data,
                          uint64_t size, uint32_t channel, uint64_t time_ms, uint32_t width,
                          uint32_t height, uint32_t sample_rate, uint32_t sample_width,
                          uint32_t channels, uint32_t zero, const char* codec);
  /* Optional. The device has answered vlnk_vop2p_call or vlnk_vop2p_hangup. */
  void (*on_vop2p_result)(proc_context_t* session, void* u, int32_t status);
  /* This callback is never called. */
  void (*on_vop2p_hangup_result)(proc_context_t* session, void* u, int32_t status);
  /* Receives data that a program on the device has sent: see vlnk_vcon_send. */
  void (*on_vcon_data)(proc_context_t* session, void* u, uint32_t channel, const void* data,
                       uint64_t size);
  /* Receives the device's answer to vlnk_remote_setup. */
  void (*on_remote_setup)(proc_context_t* session, void* u, const void* data, uint64_t size);
  /* Optional. Reports errors of the connection as text, for a log. */
  void (*on_error)(proc_context_t* session, void* u, const char* text, uint64_t length);
} vlnk_callbacks_t;

/* A recording on the device. Times are in seconds since 1970. */
typedef struct replay_record {
  uint32_t channel;
  uint32_t type;
  uint32_t begin_time;
  uint32_t end_time;
  uint32_t reserved;
} replay_record;

/* A page of search results: "count" records follow. */
typedef struct replay_page_t {
  uint32_t count;
  replay_record records[];
} replay_page_t;

const char* vlnk_get_version(void);

/* Sets how much the library writes to standard error: levels 0, 1 and 6 everything, 2 results and
 * errors, 3 and 4 only errors, 5 nothing. From the next vlnk_init on, the detailed log of the
 * connections is written to the file VURUD.log in this folder, or to standard error if "folder" is
 * null. */
int vlnk_set_log(int32_t level, const char* folder);

/* Initialises the library. Must be called before all functions except vlnk_set_log. Returns -1 if
 * the library is already initialised or a required callback is missing. */
int vlnk_init(const vlnk_callbacks_t* callbacks);

/* Closes all sessions and frees the library. */
int vlnk_exit(void);

/* Chooses how the next connections may be made: 0 in any way, 1 directly over UDP, 2 directly over
 * TCP, 4 by hole punching, 8 over a relay, 16 over a relay by TCP. */
int vlnk_set_connect_type(int32_t type);

/* Sets the relay server for the next connections: an IP address, optionally followed by a colon and
 * the port. The port is 19999 if it is missing. */
int vlnk_set_turn_server(const char* relay);

/* Sets what the cloud's connection log says about this application and its user. */
int vlnk_set_client_info(const iot_client_info_t* info);

/* Writes the ids of the devices on the local network to the log, once a second, until
 * vlnk_search_device_stop is called. Returns -1 if a search is already running. "context" isn't
 * used. */
int vlnk_search_device_start(void* context);
int vlnk_search_device_stop(void);

/* --- Sessions */

/* Creates a session, which can connect to one device. "u" is passed to all callbacks. Returns null
 * if the library isn't initialised. */
proc_context_t* vlnk_create(void* u);

/* Closes the session and frees it. No callback of the session runs after this returns. */
int vlnk_close(proc_context_t* session);

/* Connects to a device by its id, by its IP address and port, or by both. "uid" or "ip" can be
 * null. Can be called again after a failure and after the connection was lost. */
int vlnk_connect(proc_context_t* session, const char* uid, const char* ip, int32_t port);

/* Connects and logs in with "verify", an encrypted token that contains the user and the
 * password. */
int vlnk_connect2(proc_context_t* session, const char* uid, const char* ip, int32_t port,
                  const char* verify);

/* Logs in and waits for the device's response, which is also reported to on_login_result. */
int vlnk_login(proc_context_t* session, const char* user, const char* password);

/* Sends a login without waiting for the response, which on_login_result receives. */
int vlnk_login_nonblock(proc_context_t* session, const char* user, const char* password);

/* These two functions log in with a signature instead of a password. First get the device's nonce,
 * a text of up to 63 bytes; the buffer must have 64 bytes or more. Then sign the nonce and send the
 * signature. "auth_info" and "signature" can have 64 bytes each. */
int vlnk_get_nonce(proc_context_t* session, char* buffer, uint64_t buffer_size);
int vlnk_login2(proc_context_t* session, const char* auth_info, uint64_t auth_info_length,
                const char* signature, uint64_t signature_length);

/* --- Live video, camera control and data */
/* Except for vlnk_remote_setup, these functions don't wait for the device. A callback reports the
 * result. */

int vlnk_open_stream(proc_context_t* session, uint32_t channel, uint32_t stream);
int vlnk_close_stream(proc_context_t* session, uint32_t channel, uint32_t stream);
/* Does the same as vlnk_open_stream. */
int vlnk_change_stream(proc_context_t* session, uint32_t channel, uint32_t stream);

/* Moves a camera or its lens until action 0 is sent. "p1" is the speed, or the number of a preset.
 * The actions are:
 *    0 stop                 4 left             8 zoom in        12 auxiliary device
 *    1 move automatically   5 right            9 zoom out       13 save the position as preset p1
 *    2 up                   6 open the iris   10 focus far      14 go to preset p1
 *    3 down                 7 close the iris  11 focus near     15 delete preset p1 */
int vlnk_ptz_ctrl(proc_context_t* session, uint32_t channel, uint32_t action, uint32_t p1,
                  uint32_t p2);

/* Sends a request that reads or changes the device's settings, in the device's own format. Waits
 * for the response, which on_remote_setup receives. */
int vlnk_remote_setup(proc_context_t* session, const void* data, uint64_t size);

/* Sends data to a program on the device. */
int vlnk_vcon_send(proc_context_t* session, uint32_t channel, const void* data, uint64_t size);

/* --- Recordings on the device */
/* Times are in seconds since 1970. "channels" is an array of "count" channel numbers below 128. */

/* Prepares a search for recordings. Returns null if the session already has a search. */
replay_search_context_t* vlnk_rec_find_file_start(proc_context_t* session, uint32_t count,
                                                  const uint8_t* channels, uint64_t from,
                                                  uint64_t to, uint8_t type);

/* Requests the next page of results and waits for it. The page is valid until the next call.
 * Returns null after the last page, and also if the device doesn't respond. If there are no
 * recordings, returns an empty page. */
replay_page_t* vlnk_rec_find_file_next(replay_search_context_t* search);

/* Returns the number of recordings on all pages, or 0 before the first page was requested. */
uint32_t vlnk_rec_find_file_count(replay_search_context_t* search);

/* Ends the search and frees it, with its last page. */
int vlnk_rec_find_file_stop(replay_search_context_t* search);

/* These functions search with a condition in the device's own format. The condition and each record
 * have VLNK_FIND_RECORD_SIZE bytes. "timeout" is how many seconds to wait for the device.
 * vlnk_find_next_file returns -1 after the last record. */
enum { VLNK_FIND_RECORD_SIZE = 56 };
find_file_context_t* vlnk_find_file(proc_context_t* session, const void* condition,
                                    int32_t timeout);
int vlnk_find_next_file(find_file_context_t* search, void* record, int32_t timeout);
int vlnk_find_stop(find_file_context_t* search, int32_t timeout);

/* These functions start to play recordings, whose frames on_replay_frame receives. "open_type" is
 * passed to the device; vlnk_rec_play_start passes 0. They return null if the request can't be
 * sent. A session can have one playback at a time. */
replay_play_context_t* vlnk_rec_play_start(proc_context_t* session, uint32_t count,
                                           const uint8_t* channels, uint64_t from, uint64_t to,
                                           uint32_t type);
replay_play_context_t* vlnk_rec_play_start2(proc_context_t* session, uint32_t count,
                                            const uint8_t* channels, uint64_t from, uint64_t to,
                                            uint32_t type, uint32_t open_type);
int vlnk_rec_play_pause(replay_play_context_t* playback);
int vlnk_rec_play_continue(replay_play_context_t* playback);
/* Stops the playback and frees it. */
int vlnk_rec_play_stop(replay_play_context_t* playback);
int vlnk_rec_play_seek(replay_play_context_t* playback, uint64_t time); /* does nothing */

/* --- Voice calls */

/* Starts a voice call to the device and waits for its response. */
int vlnk_vop2p_call(proc_context_t* session, uint32_t channel);
int vlnk_vop2p_hangup(proc_context_t* session);

/* Sends encoded sound during a voice call. "sample_width" is in bits, and "ratio" is the size of
 * the samples divided by the size of the encoded sound. For G.711, pass "G711A", 8000, 16, 1 and
 * 2. */
int vlnk_vop2p_send(proc_context_t* session, const void* data, uint64_t size, uint64_t time_ms,
                    const char* codec, uint32_t sample_rate, uint32_t sample_width,
                    uint32_t channels, float ratio);

#ifdef __cplusplus
}
#endif
