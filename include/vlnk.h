// Connects to recorders and cameras that use the P2P link SDK: logs in, receives live video, moves
// cameras, transmits speech, and searches and plays the recordings that are stored on the device.
//
//   vlnk_callbacks_t callbacks = {...};  // all callbacks that aren't marked as optional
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
// To try this without a real device, start `simulated_camera --link`, which prints its port.
//
// Parameters: "channel" is the number of a camera on the device, and "stream" the number of one of
// its video streams. Both are counted from 0, and stream 0 has the best quality. A device has at
// most 128 cameras.
//
// Results: unless a comment says otherwise, functions return 0 if they succeed. If they fail, they
// return an error number of the device, or one of these codes:
//    -1  the call isn't valid: for example, the session doesn't exist
//    -2  the device doesn't respond
//   -12  the device can't be found by its id, or it uses another protocol: try ke_p2p.h
//   -13  the connection has failed, or the device at this address uses another protocol
//   -14  the request couldn't be sent
//
// Waiting: vlnk_connect can take a minute. vlnk_rec_find_file_next waits up to 30 seconds for the
// device's answer, and other functions up to 10 seconds. If the device or the network fails,
// on_disconnect reports this within a minute.
//
// Searches and playbacks: each of them must be stopped, even if its session is already closed.
// Don't use it after that. The library detects closed sessions, but not stopped searches and
// playbacks, so the application could crash.
//
// Threads: all functions may be called from any thread. Callbacks run on a thread of their session,
// except on_connect, which runs inside vlnk_connect, and on_disconnect, which can run inside
// vlnk_close. Inside callbacks, functions that wait for the device fail with -1. Only on_disconnect
// can connect the session again and then call them.
//
// Locks: vlnk_close and vlnk_exit wait until a running callback of the session has returned, unless
// they are called inside it. So does vlnk_connect if it connects a lost session again. Don't hold a
// lock that the callback needs while calling these functions.
#pragma once

#include <stdint.h>

#include "iot.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct proc_context_s proc_context_t;                    // a session with one device
typedef struct replay_search_context_s replay_search_context_t;  // a search for recordings
typedef struct replay_play_context_s replay_play_context_t;      // a playback of recordings
typedef struct find_file_context_s find_file_context_t;          // a search by vlnk_find_file

/* The reasons that on_disconnect reports: closed by vlnk_close, or lost for another reason. */
enum { VLNK_CLOSED = -10, VLNK_LOST = -11 };

/* How many bytes the user name can have in a token for vlnk_connect2. The same limit applies to the
 * password. */
enum { VLNK_LONGEST_NAME = 127 };

/* The functions that the application provides to receive events and data. Only those marked as
 * optional may be null. "u" is the pointer that was given to vlnk_create. "status" is 0 for
 * success, or an error number of the device. Data is valid until the callback returns. */
typedef struct vlnk_callbacks_t {
  /* The session is connected. "how" names the kind of connection, such as "IpTcp" or "Hole". */
  void (*on_connect)(proc_context_t* session, void* u, const char* how);
  /* The session is disconnected. "reason" is VLNK_CLOSED or VLNK_LOST. */
  void (*on_disconnect)(proc_context_t* session, void* u, int32_t reason);
  void* reserved2;
  /* The device has answered a login. */
  void (*on_login_result)(proc_context_t* session, void* u, int32_t status);
  /* Optional. The device has answered vlnk_ptz_ctrl. */
  void (*on_ptz_result)(proc_context_t* session, void* u, int32_t status);
  /* The device has answered vlnk_open_stream. "text" is its own description of the stream. */
  void (*on_open_stream)(proc_context_t* session, void* u, uint32_t channel, uint32_t stream,
                         int32_t status, const char* text);
  /* The device has answered vlnk_close_stream. */
  void (*on_close_stream)(proc_context_t* session, void* u, uint32_t channel, uint32_t stream,
                          int32_t status);
  void* reserved7;
  /* Receives each frame of the live video. "type" is 0 for sound, 1 for a key frame, 2 for another
   * video frame, and 15 for information about the device. "sample_width" is in bits. "codec" is
   * normally "H264" or "H265" for video, and "G711A", "G711U", "AAC" or "AAC1" for sound. "AAC1" is
   * another name for AAC.
   *
   * "time_ms" is the frame's timestamp in milliseconds. Each device chooses its own starting point
   * for these timestamps, so use only the differences between them.
   *
   * If the application is more than two seconds behind, the library drops frames up to the next
   * key frame. An application that records should therefore pass the frames to a thread of its
   * own. */
  void (*on_live_frame)(proc_context_t* session, void* u, uint32_t type, void* data, uint64_t size,
                        uint32_t channel, uint64_t time_ms, uint32_t width, uint32_t height,
                        uint32_t sample_rate, uint32_t sample_width, uint32_t channels,
                        const char* codec);
  void* reserved9;
  void* reserved10;
  void* reserved11;
  /* Receives each frame of a playback. The parameters have the same meaning as in on_live_frame.
   * Devices can send the frames faster than they were recorded, so show them according to
   * "time_ms". At the end of the playback, devices send a video frame without a picture: the 8
   * bytes 00 00 00 01 00 00 00 00.
   *
   * If this callback is slow, the device has to wait, so no frames of the playback are dropped.
   * The device then also holds back the live video of this session. So use a separate session for
   * the playback. */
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
  /* Receives the device's answer to vlnk_remote_setup, in the device's own format. */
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

/* A page of search results: an array of "count" records. */
typedef struct replay_page_t {
  uint32_t count;
  replay_record records[];
} replay_page_t;

/* Returns the library's version: four numbers in a string, such as "1.2.3.2". */
const char* vlnk_get_version(void);

/* Sets how much the library writes to standard error. The levels are:
 *    0, 1, 6  everything            3, 4  only errors
 *    2        results and errors    5     nothing
 * There is also a more detailed log of the connections, which doesn't depend on "level". After the
 * next vlnk_init, it is written to the file VURUD.log in "folder", or to standard error if "folder"
 * is null. */
int vlnk_set_log(int32_t level, const char* folder);

/* Initialises the library. Must be called before all functions except vlnk_set_log. "callbacks" is
 * copied. Returns -1 if the library is already initialised or if a required callback is missing. */
int vlnk_init(const vlnk_callbacks_t* callbacks);

/* Closes all sessions and frees the library. */
int vlnk_exit(void);

/* Sets how vlnk_connect can connect to devices:
 *    0  in any way             4  by hole punching
 *    1  directly over UDP      8  over a relay
 *    2  directly over TCP     16  over a relay, using TCP */
int vlnk_set_connect_type(int32_t type);

/* Sets the relay server for the following connections, such as "192.168.1.9:19999". Without a port,
 * uses port 19999. */
int vlnk_set_turn_server(const char* relay);

/* Describes the application and its user for the cloud's connection log. */
int vlnk_set_client_info(const iot_client_info_t* info);

/* Starts to search the local network for devices. Their ids are written to the log once a second,
 * until vlnk_search_device_stop is called. Returns -1 if a search is already running. "context"
 * isn't used. */
int vlnk_search_device_start(void* context);

/* Ends the search. */
int vlnk_search_device_stop(void);

/* --- Sessions */

/* Creates a session, which can connect to one device. "u" is passed to all callbacks. Returns null
 * if the library isn't initialised. */
proc_context_t* vlnk_create(void* u);

/* Closes the session and frees it. No callback of the session runs after this returns. */
int vlnk_close(proc_context_t* session);

/* Connects to a device and waits for the result. The device is given by its id, by its IP address
 * and port, or by both: "uid" or "ip" can be null. If connecting has failed or the connection was
 * lost, the session can be connected again. Returns -13 if the session is still connected, and
 * leaves the connection open. */
int vlnk_connect(proc_context_t* session, const char* uid, const char* ip, int32_t port);

/* Connects to a device as vlnk_connect does, and logs in with "verify", an encrypted token that
 * contains the user and the password. */
int vlnk_connect2(proc_context_t* session, const char* uid, const char* ip, int32_t port,
                  const char* verify);

/* Logs in and waits for the device's answer. The callback on_login_result also receives the answer.
 * An error number of the device means that it has refused the login, normally because the user or
 * the password is wrong. Devices choose these numbers themselves. */
int vlnk_login(proc_context_t* session, const char* user, const char* password);

/* Sends a login and returns immediately. The callback on_login_result receives the answer. */
int vlnk_login_nonblock(proc_context_t* session, const char* user, const char* password);

/* These two functions log in with a signature instead of a password. First, vlnk_get_nonce
 * stores a random string from the device in "buffer", which must have at least 64 bytes. The
 * application signs this string and passes the signature to vlnk_login2, together with the
 * "auth_info" that the device expects. Both can have up to 64 bytes. */
int vlnk_get_nonce(proc_context_t* session, char* buffer, uint64_t buffer_size);
int vlnk_login2(proc_context_t* session, const char* auth_info, uint64_t auth_info_length,
                const char* signature, uint64_t signature_length);

/* --- Live video, camera control and data */
/* Except for vlnk_remote_setup, these functions return immediately. Callbacks receive the device's
 * answers. */

/* Starts the live video of a camera. The callback on_live_frame receives the frames. Several
 * cameras can send video at the same time, but only one stream each: opening another stream of the
 * same camera replaces the first. */
int vlnk_open_stream(proc_context_t* session, uint32_t channel, uint32_t stream);

/* Stops the live video of a camera. */
int vlnk_close_stream(proc_context_t* session, uint32_t channel, uint32_t stream);

/* Starts another stream of a camera, exactly as vlnk_open_stream does. */
int vlnk_change_stream(proc_context_t* session, uint32_t channel, uint32_t stream);

/* Moves a camera or its lens. A movement continues until this function is called with action 0.
 * "p1" is the speed, or the number of a preset. "p2" is normally 0. The actions are:
 *    0 stop                 4 left             8 zoom in        12 auxiliary device
 *    1 move automatically   5 right            9 zoom out       13 save the position as preset p1
 *    2 up                   6 open the iris   10 focus far      14 go to preset p1
 *    3 down                 7 close the iris  11 focus near     15 delete preset p1 */
int vlnk_ptz_ctrl(proc_context_t* session, uint32_t channel, uint32_t action, uint32_t p1,
                  uint32_t p2);

/* Sends a request that reads or changes the device's settings, in the device's own format. Returns
 * after the callback on_remote_setup has received the answer. */
int vlnk_remote_setup(proc_context_t* session, const void* data, uint64_t size);

/* Sends data to a program on the device. The callback on_vcon_data receives the answer. "channel"
 * is passed to the device, which returns the same number with the answer. */
int vlnk_vcon_send(proc_context_t* session, uint32_t channel, const void* data, uint64_t size);

/* --- Recordings on the device */
/* "from" and "to" are times in seconds since 1970. "channels" is an array of "count" camera
 * numbers, which must be below 128. "type" is the sum of the recording types to look for; 15 stands
 * for all types. */

/* Prepares a search for recordings. Use the following functions to get the results. Returns null if
 * the session already has a search. */
replay_search_context_t* vlnk_rec_find_file_start(proc_context_t* session, uint32_t count,
                                                  const uint8_t* channels, uint64_t from,
                                                  uint64_t to, uint8_t type);

/* Requests the next page of results and waits for it. The page is valid until the next call.
 * Returns null after the last page, and also if the device doesn't respond.
 *
 * If there are no recordings, every call returns an empty page. A loop must therefore also end when
 * vlnk_rec_find_file_count returns 0. */
replay_page_t* vlnk_rec_find_file_next(replay_search_context_t* search);

/* Returns the number of recordings on all pages, or 0 before the first page was requested. */
uint32_t vlnk_rec_find_file_count(replay_search_context_t* search);

/* Ends the search, and frees it together with its last page. */
int vlnk_rec_find_file_stop(replay_search_context_t* search);

/* How many bytes the parameters "condition" and "record" of the next two functions must have. */
enum { VLNK_FIND_RECORD_SIZE = 56 };

/* Starts a search for recordings that meet a "condition". The device defines the format of the
 * condition and of the results. Waits for the device's answer, for "timeout" seconds at most.
 * Returns null if the device doesn't answer or refuses the search. */
find_file_context_t* vlnk_find_file(proc_context_t* session, const void* condition,
                                    int32_t timeout);

/* Stores the next result of vlnk_find_file in "record". Returns -1 after the last result. */
int vlnk_find_next_file(find_file_context_t* search, void* record, int32_t timeout);

/* Ends a search that vlnk_find_file has started, and frees it. */
int vlnk_find_stop(find_file_context_t* search, int32_t timeout);

/* These functions start to play recordings. The callback on_replay_frame receives the frames.
 * "open_type" is passed to the device; vlnk_rec_play_start passes 0. The functions return null if
 * the request can't be sent.
 *
 * A session can have only one playback at a time. Stop it before starting the next one, because
 * requests to pause or stop always apply to the playback that was started last. */
replay_play_context_t* vlnk_rec_play_start(proc_context_t* session, uint32_t count,
                                           const uint8_t* channels, uint64_t from, uint64_t to,
                                           uint32_t type);
replay_play_context_t* vlnk_rec_play_start2(proc_context_t* session, uint32_t count,
                                            const uint8_t* channels, uint64_t from, uint64_t to,
                                            uint32_t type, uint32_t open_type);

/* These functions pause a playback and continue it. */
int vlnk_rec_play_pause(replay_play_context_t* playback);
int vlnk_rec_play_continue(replay_play_context_t* playback);

/* Stops a playback and frees it. */
int vlnk_rec_play_stop(replay_play_context_t* playback);

/* Does nothing. To continue at another time, stop the playback and start a new one. */
int vlnk_rec_play_seek(replay_play_context_t* playback, uint64_t time);

/* --- Voice calls */

/* Starts a voice call to the device, and waits for its answer. "channel" is the number of one of
 * the device's talk channels, such as 0. */
int vlnk_vop2p_call(proc_context_t* session, uint32_t channel);

/* Ends the voice call. */
int vlnk_vop2p_hangup(proc_context_t* session);

/* Sends encoded sound to the device during a voice call. "time_ms" says when the sound was
 * recorded, in milliseconds. "sample_width" is in bits, and "ratio" is the size of the samples
 * divided by the size of the encoded sound. For example, pass "G711A", 8000, 16, 1 and 2 for
 * G.711. */
int vlnk_vop2p_send(proc_context_t* session, const void* data, uint64_t size, uint64_t time_ms,
                    const char* codec, uint32_t sample_rate, uint32_t sample_width,
                    uint32_t channels, float ratio);

#ifdef __cplusplus
}
#endif
