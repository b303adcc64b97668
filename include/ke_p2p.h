// Connects to recorders and IP cameras: logs in, receives live video, and searches and plays the
// recordings that are stored on the device.
//
//   P2PCallBack callbacks = {.OnRecvFrameEx = OnFrame};
//   ke_p2p_init(&callbacks);
//   P2PHandle device = ke_p2p_create_p2phandle(NULL, NULL);
//   if (ke_p2p_connect3(device, NULL, "192.168.1.9", 80) == 0 &&
//       ke_p2p_login(device, "admin", "pw") == 0) {
//     ke_p2p_open_channel(device, 0, 0, 1);  // OnFrame receives the live video of channel 0
//     ...
//   }
//   ke_p2p_close(device);
//   ke_p2p_exit();
//
// Functions: may be called from any thread. They wait for the device's response where they need
// one. Unless a comment says otherwise, they return 0 if they succeed and a negative number if they
// fail. Channels and streams of a device are numbered from 0. Parameters named "unused" have no
// effect.
//
// Connections: a P2PHandle is valid from ke_p2p_create_p2phandle to ke_p2p_close. There can be 256
// handles. When all are in use, a new one replaces those whose devices have disconnected.
//
// Callbacks: OnConnect, OnLoginResult, OnPtzResult, and OnDisconnect for the reasons
// kP2PConnectFailed and kP2PClosedHere are called inside the function that causes them. All other
// callbacks are called on a thread of the connection, one after another. A callback may wait, also
// for the device, and may call every function except those that connect its own connection. Data is
// valid until the callback returns.
//
// Locks: functions that close a connection, a live stream, a vcon or a playback wait until its
// running callback has returned, unless they are called inside that callback. Don't hold a lock
// that the callback needs while calling them.
#pragma once

#include <stdbool.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef unsigned long P2PHandle;  // a connection, or 0 for none
typedef struct PlaybackSearchTask PlaybackSearchTask;
typedef struct _tagPlaybackHandle _tagPlaybackHandle;

// A vcon: a virtual connection that carries data between the application and a program on the
// device.
typedef struct VCON_HANDLE {
  int id;
  struct P2PSession* session;  // the P2PHandle of the connection, in the form of a pointer
} VCON_HANDLE;

// A part of an alarm message, such as a picture. Long messages arrive in several parts.
typedef struct P2PAlarmMsgData {
  int type;  // as for ke_p2p_pull_alarmmsg
  int chn;
  long ticket;
  char src[64];
  char enc[8];  // codec of the picture
  int framerate;
  int width;
  int height;
  int length;      // size of the complete message in bytes
  int cur_length;  // size of this part in bytes
  void* data;
} P2PAlarmMsgData;

enum P2PDisconnectReason {
  kP2PConnectFailed = 3,
  kP2PClosedHere = 4,  // ke_p2p_close or ke_p2p_exit was called
  kP2PClosedByPeer = 5,
};

// The functions that the application provides to receive events and data. Each pointer may be null.
typedef struct P2PCallBack {
  // The device is connected. "method" is the connection method: "bubble", "hole", "turn", "stcp" or
  // "websocket".
  void (*OnConnect)(P2PHandle device, const char* method);
  // The connection has failed or is closed, for one of the reasons in P2PDisconnectReason.
  void (*OnDisconnect)(P2PHandle device, int reason);
  // Receives each frame of the live stream. "frameType" is 0 for sound, 1 for a key frame and 2 for
  // another video frame. Sound data begins with a header of 36 bytes.
  void (*OnRecvFrame)(P2PHandle device, unsigned short reserved, unsigned short frameType,
                      void* data, int length);
  // Receives each frame of the live stream with its properties. "codec" is a name such as "H264" or
  // "G711A". With the method "bubble", width and height can be larger than the visible picture: 640
  // x 368 for 640 x 360.
  void (*OnRecvFrameEx)(P2PHandle device, unsigned short frameType, void* data, int length,
                        unsigned long long timeMs, unsigned int width, unsigned int height,
                        unsigned int sampleRate, unsigned int sampleWidth, unsigned int channels,
                        char* codec);
  // Reports the result of each login: 0 accepted, 1 no response, 2 wrong user or password.
  void (*OnLoginResult)(P2PHandle device, int result);
  void (*OnPtzResult)(P2PHandle device, int result);  // "result" is always 0
  // Receives the data of all vcons of a connection.
  void (*OnVconRecv)(P2PHandle device, void* data, int length);
  void (*OnVconEvent)(P2PHandle device, char* text);           // never called
  void (*OnP2PError)(P2PHandle device, char* text, int code);  // never called
  // Receives the data of each vcon. Only called if OnVconRecv is null.
  void (*OnVconRecv2)(VCON_HANDLE* vcon, void* data, int length);
  // This callback is never called.
  void (*OnConnectReq)(P2PHandle device, int, int, unsigned int ip, unsigned short port,
                       unsigned int);
  // The device is about to send the live stream that was opened last. "text" is the device's own
  // description of the stream.
  void (*OnOpenChannel)(P2PHandle device, int channel, int stream, const char* text);
  // Receives the messages that were requested with ke_p2p_pull_alarmmsg.
  void (*OnRecvAlarmMsg)(P2PHandle device, P2PAlarmMsgData* message);
} P2PCallBack;

// Initialises the library. Must be called before all other functions. "table" is copied. Returns -1
// if the library is already initialised.
int ke_p2p_init(P2PCallBack* table);

// Initialises only the libraries of uidl.h and rdt.h, as ke_p2p_init also does. Returns 1 if this
// function was called before.
int ke_p2p_init_roza(void);

// Closes all connections and frees the library, which can then be initialised again.
int ke_p2p_exit(void);

// Sets how much this module writes to standard error, from 0 (nothing) to 3 (everything).
void ke_p2p_set_debug_level(int level);
const char* ke_p2p_GetVersion(void);

// --- Connecting and logging in -----------------------------------------------------------------

// Creates a connection that isn't connected to any device yet. Returns 0 if 256 connections are
// open.
P2PHandle ke_p2p_create_p2phandle(void* unused1, void* unused2);

// Creates a connection and connects it to the device with this id. Returns 0 if that fails.
P2PHandle ke_p2p_connect(const char* id, int unused);

// Connects to a device by its id, by its address and port, or by both. "id" or "address" can be
// null. This may succeed even if another kind of device is at the address: the login then fails.
int ke_p2p_connect3(P2PHandle device, const char* id, const char* address, unsigned short port);

// Connects and logs in with "verify", an encrypted token that contains the user and the password.
// Returns 0 if it succeeds, 1 if the device doesn't respond to the login, 2 if the token is invalid
// or the device refuses it, -1 if "id" or "verify" is null, and -2 if the device can't be
// connected.
int ke_p2p_connect2(P2PHandle device, const char* id, const char* address, unsigned short port,
                    const char* verify);

// Logs in to a connected device. Returns 0 if the device accepts the login, 1 if it doesn't
// respond, 2 if the user or the password is wrong, and -1 if the device isn't connected.
int ke_p2p_login(P2PHandle device, const char* user, const char* password);

// Returns the name of the connection's method, or "BadProtoName" when the device isn't connected.
// To find out whether a device is still connected, wait for OnDisconnect or call this function. Don't
// poll with calls that ask the device, such as ke_p2p_getChannelCount.
const char* ke_p2p_GetConnectProto(P2PHandle device);

// Returns a fixed text for the connection method "bubble", "hole" or "turn", or null for other
// names.
const char* ke_p2p_GetConnectStepStr(P2PHandle device, const char* method);

// Closes a connection without waiting for the device. Functions that still wait for the device
// fail. No callback of the connection runs after this returns.
void ke_p2p_close(P2PHandle device);

// --- Settings ----------------------------------------------------------------------------------

int ke_p2p_set_clienttype(int unused);  // does nothing

// These functions set what the application reports about itself to devices and cloud servers: the
// kind of client, the phone's IMEI, the internet provider, the application's bundle id and version.
int ke_p2p_set_clientinfo_type(const char* type);
int ke_p2p_set_clientinfo_imei(const char* imei);
int ke_p2p_set_clientinfo_isp(const char* isp);
int ke_p2p_set_clientinfo_bundleid(const char* bundleId);
int ke_p2p_set_clientinfo_version(const char* version);

// Sets the relay server for all connections that are created afterwards.
int ke_p2p_set_tcpt_server(const char* host, unsigned short port);

// Call this after the machine has changed to another network. Connections that can't continue there
// are closed, and OnDisconnect reports them.
int ke_p2p_reset_transfer(void);

// --- Finding devices ---------------------------------------------------------------------------

// Starts to check whether a device with a 20-character id is online, and returns immediately. The
// callback is called once, with 0 if the device is online or an error code of uidl.h: -13 no
// response in "timeout" milliseconds, -90 unknown device, -64 the device is asleep.
int ke_p2p_check_roza_dev_online(const char* uid, int timeout,
                                 void (*callback)(int result, void* user), void* user);

// Does nothing: the libraries of uidl.h and rdt.h write no log files.
int ke_p2p_set_roza_log_path(const char* uidlPath, int uidlSize, const char* rdtPath, int rdtSize);

// A device on the local network.
typedef struct SearchDeviceResult {
  char id[32];
  char ip[32];
  uint16_t port;
  uint32_t channel_count;
  char model[32];
} SearchDeviceResult;

// Searches for devices on the local network, which takes one second, and then calls the callback
// for each device before it returns. Returns -1 if another search is running.
int ke_p2p_search_device(void (*callback)(SearchDeviceResult* device, void* user), void* user);

// Tells a camera on the local network to join a Wi-Fi network. "id" is the id that
// ke_p2p_search_device has reported. The addresses are used only if "dhcp" is false. Returns true
// if the request was sent, and false if a text is missing or contains white space.
bool SetupDeviceNetwork(const char* id, const char* ssid, const char* psk, bool dhcp,
                        const char* ipaddr, const char* netmask, const char* gateway,
                        const char* dns1, const char* dns2);

// --- Using a device ----------------------------------------------------------------------------

// Opens a live stream if "open" is 1. If "open" is 0, closes the stream that was opened last.
int ke_p2p_open_channel(P2PHandle device, int channel, int stream, int open);

// Returns how many channels (cameras) the device has.
int ke_p2p_getChannelCount(P2PHandle device);

// Moves a camera or its lens if "start" is 1, and stops it if "start" is 0. The actions are:
//    0 up       8 move automatically    12 zoom out              27 auxiliary device 2
//    1 down     9 open the iris         13 focus far             28 save as preset "param1"
//    2 left    10 close the iris        14 focus near            29 delete preset "param1"
//    3 right   11 zoom in               26 auxiliary device 1    30 go to preset "param1"
// For movements "param1" is the speed. Returns 0 even if the device doesn't know the action.
int ke_p2p_ptz_ctrl(P2PHandle device, int channel, int action, int start, int param1, int param2);

// Opens a vcon to the program with this name on the device. Returns null if that fails. A
// connection can have 32 vcons. The handle is valid until ke_p2p_vcon_destroy.
VCON_HANDLE* ke_p2p_vcon_create(P2PHandle device, const char* application);
int ke_p2p_vcon_send(VCON_HANDLE* vcon, int length, void* data);
int ke_p2p_vcon_destroy(VCON_HANDLE* vcon);

// Enables or disables the callbacks OnVconRecv and OnVconRecv2 for one connection. They are enabled
// at first.
int ke_p2p_set_onVconRecv(P2PHandle device, bool enable);

// These functions start and end a voice call to the device. The method "bubble" doesn't support
// calls.
int ke_p2p_vop2p_call(P2PHandle device, int talkChannel);
int ke_p2p_vop2p_hangup(P2PHandle device);

// Sends encoded sound to the device during a voice call. "sampleWidth" is in bits, and "ratio" is
// the size of the samples divided by the size of the encoded sound. For G.711, pass "G711A", 8000,
// 16, 1 and 2.
int ke_p2p_vop2p_talk_send(P2PHandle device, void* data, unsigned long length,
                           unsigned long long timeMs, const char* codec, int sampleRate,
                           int sampleWidth, int channels, float ratio);

// Requests the message of an alarm, which OnRecvAlarmMsg then receives. Types: 0 text, 1 sound, 2
// small picture, 3 picture, 4 large picture, 5 video. "ticket" is the alarm's number.
int ke_p2p_pull_alarmmsg(P2PHandle device, int type, int channel, long ticket);

// --- Recordings on the device ------------------------------------------------------------------
// Times are in seconds since 1970. "channels" is an array of "count" channel numbers, one in each
// byte. "type" is the sum of the recording types to look for; 15 stands for all types.

// A page of search results.
typedef struct FileRecords {
  int count;
  struct {
    int ch;
    int type;
    long start;
    long end;
  } entry[200];
} FileRecords;

// Searches for recordings and waits for the result. Returns a task from which the results can be
// read, or null if the search fails. Searches a year at most: the one before "end".
PlaybackSearchTask* ke_p2p_rec_FindFileTaskStart(P2PHandle device, char* channels, int count,
                                                 int start, int end, int type);

// Returns how many recordings were found, or -1 if the device hasn't responded. For "task", pass
// the PlaybackSearchTask*, cast to unsigned long.
int ke_p2p_rec_FindFileCount(unsigned long task);

// Returns the next page of results. The page is valid until the next call. After the last result
// the page is empty.
FileRecords* ke_p2p_rec_FindFileNext(unsigned long task);

// Frees the task and sets the caller's pointer to null.
int ke_p2p_rec_FindFileTaskClose(PlaybackSearchTask** task);

// Receives each frame of a playback. "frameType" is 0 for sound, 1 for a key frame and 2 for
// another video frame. "timeSec" is the recording time. At the end of a recording, the callback
// receives a video frame of the 8 bytes 00 00 00 01 00 00 00 00, which doesn't contain a picture.
typedef void PlaybackData(void* data, int size, int frameType, int width, int height,
                          const char* codec, int sampleRate, int sampleWidth, int channels,
                          int subKind, unsigned long long timeMs, unsigned int timeSec, void* user);

// These functions start to play recordings. "download" 1 asks the device to send them as a
// download. They return the playback's handle, or null if the device doesn't play or the connection
// already has a playback.
_tagPlaybackHandle* ke_p2p_rec_PlaybackStart(P2PHandle device, char* channels, int count, int start,
                                             int end, int type, PlaybackData* callback, void* user);
_tagPlaybackHandle* ke_p2p_rec_PlaybackStartV2(P2PHandle device, char* channels, int count,
                                               int start, int end, int type, int download,
                                               PlaybackData* callback, void* user);

// For "playback", pass the _tagPlaybackHandle*, cast to unsigned long.
int ke_p2p_rec_PlaybackPause(unsigned long playback);
int ke_p2p_rec_PlaybackContinue(unsigned long playback);
// Plays the recordings between two other times instead, and ends a pause.
int ke_p2p_rec_PlaybackSeek(unsigned long playback, int start, int end, int type);
int ke_p2p_rec_PlaybackStop(unsigned long playback);

#ifdef __cplusplus
}  // extern "C"

// Sends a message in the device's own protocol. The method "bubble" doesn't support this.
int ke_p2p_send_data(P2PHandle device, void* data, unsigned long length);
#endif
