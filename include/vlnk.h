// The client interface of the P2P link SDK. One session serves one device. Callbacks come on the
// session's receive thread; "connected" comes on the caller's, and "disconnected" also from inside
// vlnk_close. They may close their session. Waiting calls fail in them, since the reply would come on
// the same thread; on_disconnect may connect again, and then they don't. vlnk_close, vlnk_exit and the next
// connect of a lost device wait for the callback that is under way: hold no lock then that it takes.
//
// `simulated_camera --link` is a device to try this with: vlnk_connect takes "127.0.0.1" and the port that
// it prints, vlnk_login "admin" and "pw".
//
// Results: 0; a device's own status; -1 bad call; -2 no reply; -12 use the other device library;
// -13 link failure; -14 sending failed.
#pragma once

#include <stdint.h>

#include "iot.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct proc_context_s proc_context_t;
typedef struct replay_search_context_s replay_search_context_t;
typedef struct replay_play_context_s replay_play_context_t;
typedef struct find_file_context_s find_file_context_t;

enum { VLNK_CLOSED = -10, VLNK_LOST = -11 }; /* reasons of on_disconnect */
enum { VLNK_LONGEST_NAME = 127 };            /* and password, in a verify token */

/* u is the context given to vlnk_create. Only the entries marked optional may be null. Frames are of type
 * 1, a key frame, 2, other video, 0, sound, or 15, what the device tells of itself. Their codecs are "H264",
 * "H265", "AAC", "G711A", "G711U" and whatever else a device has. */
typedef struct vlnk_callbacks_t {
  void (*on_connect)(proc_context_t*, void* u, const char* how);
  void (*on_disconnect)(proc_context_t*, void* u, int32_t reason);
  void* reserved2;
  void (*on_login_result)(proc_context_t*, void* u, int32_t status);
  void (*on_ptz_result)(proc_context_t*, void* u, int32_t status); /* optional */
  void (*on_open_stream)(proc_context_t*, void* u, uint32_t channel, uint32_t stream,
                         int32_t status, const char* text);
  void (*on_close_stream)(proc_context_t*, void* u, uint32_t channel, uint32_t stream,
                          int32_t status);
  void* reserved7;
  /* If this callback falls more than 2 s behind, the waiting live frames are dropped, and the video continues
   * with the next key frame. An application that records should pass the frames to its own thread. */
  void (*on_live_frame)(proc_context_t*, void* u, uint32_t type, void* data, uint64_t size,
                        uint32_t channel, uint64_t time_ms, uint32_t width, uint32_t height,
                        uint32_t sample_rate, uint32_t sample_width, uint32_t channels,
                        const char* codec);
  void* reserved9;
  void* reserved10;
  void* reserved11;
  void (*on_replay_frame)(proc_context_t*, void* u, uint32_t type, void* data, uint64_t size,
                          uint32_t channel, uint64_t time_ms, uint32_t width, uint32_t height,
                          uint32_t sample_rate, uint32_t sample_width, uint32_t channels,
                          uint32_t zero, const char* codec);
  void (*on_vop2p_result)(proc_context_t*, void* u, int32_t status);        /* optional */
  void (*on_vop2p_hangup_result)(proc_context_t*, void* u, int32_t status); /* optional */
  void (*on_vcon_data)(proc_context_t*, void* u, uint32_t channel, const void* data, uint64_t size);
  void (*on_remote_setup)(proc_context_t*, void* u, const void* data, uint64_t size);
  void (*on_error)(proc_context_t*, void* u, const char* text, uint64_t length); /* optional */
} vlnk_callbacks_t;

typedef struct replay_record {
  uint32_t channel;
  uint32_t type;
  uint32_t begin_time; /* seconds since 1970 */
  uint32_t end_time;
  uint32_t reserved;
} replay_record;

typedef struct replay_page_t {
  uint32_t count;
  replay_record records[];
} replay_page_t;

const char* vlnk_get_version(void);
/* What this library tells on standard error: 0, 1 and 6 everything, 2 results, 3 and 4 errors,
 * 5 nothing. From the next vlnk_init on the links' log goes to VURUD.log in the folder, with all that
 * there is. */
int vlnk_set_log(int32_t level, const char* folder);
int vlnk_init(const vlnk_callbacks_t*); /* -1 when already initialised */
int vlnk_exit(void);

/* For the connects that follow. The type is the way that links may take: 0 any, 1 straight to
 * the device by datagrams, 2 straight over TCP, 4 through a punched hole, 8 through a relay, 16
 * the same over TCP. The relay is a dotted address; its port is 19999 unless it stands behind a
 * colon. */
int vlnk_set_connect_type(int32_t type);
int vlnk_set_turn_server(const char* relay);
int vlnk_set_client_info(const iot_client_info_t*);

/* Writes the devices on the local network to the log, once a second. -1 while that goes on already,
 * and without an initialised library. */
int vlnk_search_device_start(void* context);
int vlnk_search_device_stop(void);

proc_context_t* vlnk_create(void* u);
int vlnk_close(proc_context_t*);
/* May be tried again after a failure, and when the device has been lost. */
int vlnk_connect(proc_context_t*, const char* uid, const char* ip, int32_t port);
/* Logs in, too, with an encrypted token. Who has a name and a password calls vlnk_connect and vlnk_login. */
int vlnk_connect2(proc_context_t*, const char* uid, const char* ip, int32_t port,
                  const char* verify);
int vlnk_login(proc_context_t*, const char* user, const char* password);
int vlnk_login_nonblock(proc_context_t*, const char* user, const char* password);
/* Another way to log in: the device's nonce, a text of up to 63 bytes, is signed by the caller. */
int vlnk_get_nonce(proc_context_t*, char* buffer, uint64_t buffer_size);
int vlnk_login2(proc_context_t*, const char* auth_info, uint64_t auth_info_length,
                const char* signature, uint64_t signature_length);

int vlnk_open_stream(proc_context_t*, uint32_t channel, uint32_t stream);
int vlnk_close_stream(proc_context_t*, uint32_t channel, uint32_t stream);
int vlnk_change_stream(proc_context_t*, uint32_t channel, uint32_t stream);
/* The actions, of which p1 is the speed:
 *    0 stop                 4 left             8 zoom in        12 auxiliary device
 *    1 move by itself       5 right            9 zoom out       13 set the preset p1
 *    2 up                   6 open the iris   10 focus far      14 go to the preset p1
 *    3 down                 7 close the iris  11 focus near     15 clear the preset p1 */
int vlnk_ptz_ctrl(proc_context_t*, uint32_t channel, uint32_t action, uint32_t p1, uint32_t p2);
int vlnk_remote_setup(proc_context_t*, const void* data, uint64_t size);
int vlnk_vcon_send(proc_context_t*, uint32_t channel, const void* data, uint64_t size);

replay_search_context_t* vlnk_rec_find_file_start(proc_context_t*, uint32_t count,
                                                  const uint8_t* channels, uint64_t from,
                                                  uint64_t to, uint8_t type);
/* Null at the end. The page is empty when there are no recordings: that is the end, too. */
replay_page_t* vlnk_rec_find_file_next(replay_search_context_t*);
/* On all pages; 0 before the first one. */
uint32_t vlnk_rec_find_file_count(replay_search_context_t*);
int vlnk_rec_find_file_stop(replay_search_context_t*);

/* Another search, by conditions and with records of the device's own. Time-outs are in seconds. */
enum { VLNK_FIND_RECORD_SIZE = 56 };
find_file_context_t* vlnk_find_file(proc_context_t*, const void* condition, int32_t timeout);
int vlnk_find_next_file(find_file_context_t*, void* record, int32_t timeout);
int vlnk_find_stop(find_file_context_t*, int32_t timeout);

replay_play_context_t* vlnk_rec_play_start(proc_context_t*, uint32_t count, const uint8_t* channels,
                                           uint64_t from, uint64_t to, uint32_t type);
replay_play_context_t* vlnk_rec_play_start2(proc_context_t*, uint32_t count,
                                            const uint8_t* channels, uint64_t from, uint64_t to,
                                            uint32_t type, uint32_t open_type);
int vlnk_rec_play_pause(replay_play_context_t*);
int vlnk_rec_play_continue(replay_play_context_t*);
int vlnk_rec_play_stop(replay_play_context_t*);
int vlnk_rec_play_seek(replay_play_context_t*, uint64_t time); /* does nothing */

int vlnk_vop2p_call(proc_context_t*, uint32_t channel);
int vlnk_vop2p_hangup(proc_context_t*);
/* Sound for the device, such as "G711A" of 8000 samples a second, 16 bits wide, in one channel. The ratio is
 * that of the samples' size to the encoded one: 2 for G.711. */
int vlnk_vop2p_send(proc_context_t*, const void* data, uint64_t size, uint64_t time_ms,
                    const char* codec, uint32_t sample_rate, uint32_t sample_width,
                    uint32_t channels, float ratio);

#ifdef __cplusplus
}
#endif
