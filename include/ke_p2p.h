// Recorders and IP cameras: connect to a device, log in, open its live streams, search and play its
// recordings.
//
// A connection's handle is known from ke_p2p_create_p2phandle to ke_p2p_close. There may be 256; then
// those that their devices have closed make room for new ones.
//
// Connect, log-in and search block their caller. OnConnect, OnLoginResult, OnPtzResult and the reasons
// 3 and 4 of OnDisconnect come from inside the call that they answer. All other callbacks come on a
// thread that each connection has for them alone, one after another. They may wait, also for the device
// or for a lock that is held during calls of this library, and call everything but a connect of their
// own connection. Only ends (of a channel, a stream, a playback, the connection) wait for the callback
// that is under way, unless it makes that call itself: hold no lock then that the callback takes.
// Data handed to a callback is good during the call only.
#pragma once

#include <stdbool.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef unsigned long P2PHandle;  // 0 is none
typedef struct PlaybackSearchTask PlaybackSearchTask;
typedef struct _tagPlaybackHandle _tagPlaybackHandle;

// A byte channel to an application on the device.
typedef struct VCON_HANDLE {
  int id;
  struct P2PSession* session;  // the connection's handle
} VCON_HANDLE;

typedef struct P2PAlarmMsgData {
  int type;
  int chn;
  long ticket;
  char src[64];
  char enc[8];
  int framerate;
  int width;
  int height;
  int length;      // of the whole picture
  int cur_length;  // of this piece
  void* data;
} P2PAlarmMsgData;

enum P2PDisconnectReason {
  kP2PConnectFailed = 3,
  kP2PClosedHere = 4,
  kP2PClosedByPeer = 5,
};

// What the application hears. A null entry is skipped.
typedef struct P2PCallBack {
  void (*OnConnect)(P2PHandle, const char* method);
  void (*OnDisconnect)(P2PHandle, int reason);
  // Frames of type 0 are sound, whose samples stand behind 36 bytes; 1 is a key frame, 2 another
  // picture. With "bubble" the size is the coded one: 640 x 368 for 640 x 360.
  void (*OnRecvFrame)(P2PHandle, unsigned short reserved, unsigned short frameType, void* data,
                      int length);
  void (*OnRecvFrameEx)(P2PHandle, unsigned short frameType, void* data, int length,
                        unsigned long long timeMs, unsigned int width, unsigned int height,
                        unsigned int sampleRate, unsigned int sampleWidth, unsigned int channels,
                        char* codec);
  void (*OnLoginResult)(P2PHandle, int result);
  void (*OnPtzResult)(P2PHandle, int result);
  void (*OnVconRecv)(P2PHandle, void* data, int length);
  void (*OnVconEvent)(P2PHandle, char* text);
  void (*OnP2PError)(P2PHandle, char* text, int code);
  void (*OnVconRecv2)(VCON_HANDLE*, void* data, int length);  // when OnVconRecv is null
  void (*OnConnectReq)(P2PHandle, int, int, unsigned int ip, unsigned short port, unsigned int);
  void (*OnOpenChannel)(P2PHandle, int channel, int stream, const char* text);
  void (*OnRecvAlarmMsg)(P2PHandle, P2PAlarmMsgData*);
} P2PCallBack;

int ke_p2p_init(P2PCallBack* table);  // -1 when already initialised
int ke_p2p_init_roza(void);           // 1 when done already
// Closes every connection and forgets the callbacks.
int ke_p2p_exit(void);
// How much all libraries of this module tell on standard error: 0 nothing to 3 everything.
void ke_p2p_set_debug_level(int level);
const char* ke_p2p_GetVersion(void);

P2PHandle ke_p2p_create_p2phandle(void*, void*);
// Creates and connects in one; 0 when that fails.
P2PHandle ke_p2p_connect(const char* id, int);
// 0, or negative. Whether somebody at an address speaks a device's language shows at the log-in.
int ke_p2p_connect3(P2PHandle, const char* id, const char* address, unsigned short port);
// Also logs in: "verify" is an encrypted token. With a user and a password, connect and log in.
int ke_p2p_connect2(P2PHandle, const char* id, const char* address, unsigned short port,
                    const char* verify);  // 0, 1 time-out, 2 refused, -1, -2
int ke_p2p_login(P2PHandle, const char* user,
                 const char* password);  // 0, 1 time-out, 2 refused, -1
// Returns the name of the connection's method, or "BadProtoName" when the device isn't connected.
// To find out whether a device is still connected, wait for OnDisconnect or call this function. Don't
// poll with calls that ask the device, such as ke_p2p_getChannelCount.
const char* ke_p2p_GetConnectProto(P2PHandle);
const char* ke_p2p_GetConnectStepStr(P2PHandle, const char* method);  // "bubble", "hole" or "turn"
// Doesn't wait for the device. No callback comes after that, and what was under way fails.
void ke_p2p_close(P2PHandle);

int ke_p2p_set_clienttype(int);
int ke_p2p_set_clientinfo_type(const char*);
int ke_p2p_set_clientinfo_imei(const char*);
int ke_p2p_set_clientinfo_isp(const char*);
int ke_p2p_set_clientinfo_bundleid(const char*);
int ke_p2p_set_clientinfo_version(const char*);
// The relay for connections that are created from now on.
int ke_p2p_set_tcpt_server(const char* host, unsigned short port);
// After a change of network: connections that can't outlive it are reported lost now.
int ke_p2p_reset_transfer(void);
// Asks whether a device with a 20-character id is there. 0 when the question is under way; then the
// callback comes once: 0 on line, -13 no answer in time, -90 unknown, -64 asleep.
int ke_p2p_check_roza_dev_online(const char* uid, int timeout, void (*callback)(int, void*),
                                 void* user);
int ke_p2p_set_roza_log_path(const char* uidlPath, int uidlSize, const char* rdtPath, int rdtSize);

typedef struct SearchDeviceResult {
  char id[32];
  char ip[32];
  uint16_t port;
  uint32_t channel_count;
  char model[32];
} SearchDeviceResult;

// Lists the devices on the local network, which takes a second. Then the callback gets each address
// once, on the calling thread. -1 when another search is running.
int ke_p2p_search_device(void (*callback)(SearchDeviceResult*, void*), void* user);

// Sends a camera on the local network into a Wi-Fi network: true when the request is on its way. The
// id is the one that a search has told, or the camera's own Device-ID. With DHCP the addresses don't
// matter. Texts with blanks or line ends are refused: they would add options to the camera's command.
bool SetupDeviceNetwork(const char* id, const char* ssid, const char* psk, bool dhcp,
                        const char* ipaddr, const char* netmask, const char* gateway,
                        const char* dns1, const char* dns2);

int ke_p2p_open_channel(P2PHandle, int channel, int stream, int open);
int ke_p2p_getChannelCount(P2PHandle);
// Actions, other than those of "device_client.h":
//    0  up      8  by itself     11  zoom in    14  focus near    28  set preset param1
//    1  down    9  open iris     12  zoom out   26  auxiliary 1   29  clear it
//    2  left   10  close iris    13  focus far  27  auxiliary 2   30  go there
//    3  right
// For moves param1 is the speed. The result is 0 also for actions that no device knows.
int ke_p2p_ptz_ctrl(P2PHandle, int channel, int action, int start, int param1, int param2);
VCON_HANDLE* ke_p2p_vcon_create(P2PHandle, const char* application);
int ke_p2p_vcon_send(VCON_HANDLE*, int length, void* data);
int ke_p2p_vcon_destroy(VCON_HANDLE*);
int ke_p2p_set_onVconRecv(P2PHandle, bool);
// Talk, but not with "bubble". What is sent is encoded already, and the device is told how: for G.711
// "G711A", 8000, 16 and 1, with a ratio of 2, since it takes half the room of plain samples.
int ke_p2p_vop2p_call(P2PHandle, int talkChannel);
int ke_p2p_vop2p_hangup(P2PHandle);
int ke_p2p_vop2p_talk_send(P2PHandle, void* data, unsigned long length, unsigned long long timeMs,
                           const char* codec, int sampleRate, int sampleWidth, int channels,
                           float ratio);
int ke_p2p_pull_alarmmsg(P2PHandle, int type, int channel, long ticket);

typedef struct FileRecords {
  int count;
  struct {
    int ch;
    int type;
    long start;  // seconds since 1970
    long end;
  } entry[200];
} FileRecords;

// Recordings, of every device. Searches and playbacks name channels from 0 on, one in each byte, and
// add up the types that they want: 15 for all, and 0 finds none.
PlaybackSearchTask* ke_p2p_rec_FindFileTaskStart(P2PHandle, char* channels, int count, int start,
                                                 int end, int type);
int ke_p2p_rec_FindFileCount(unsigned long task);  // -1: the device gave no answer
// The next page, which belongs to the task and is good until the next call; an empty one at the end.
FileRecords* ke_p2p_rec_FindFileNext(unsigned long task);
int ke_p2p_rec_FindFileTaskClose(PlaybackSearchTask**);

// A recording ends with a video frame of 8 bytes, 00 00 00 01 00 00 00 00, which isn't a picture.
typedef void PlaybackData(void* data, int size, int frameType, int width, int height,
                          const char* codec, int sampleRate, int sampleWidth, int channels,
                          int subKind, unsigned long long timeMs, unsigned int timeSec, void* user);

// A connection has one playback at a time.
_tagPlaybackHandle* ke_p2p_rec_PlaybackStart(P2PHandle, char* channels, int count, int start,
                                             int end, int type, PlaybackData*, void* user);
_tagPlaybackHandle* ke_p2p_rec_PlaybackStartV2(P2PHandle, char* channels, int count, int start,
                                               int end, int type, int download, PlaybackData*,
                                               void* user);
int ke_p2p_rec_PlaybackPause(unsigned long playback);
int ke_p2p_rec_PlaybackContinue(unsigned long playback);
int ke_p2p_rec_PlaybackSeek(unsigned long playback, int start, int end, int type);  // ends a pause
int ke_p2p_rec_PlaybackStop(unsigned long playback);

#ifdef __cplusplus
}  // extern "C"

int ke_p2p_send_data(P2PHandle, void* data, unsigned long length);
#endif
