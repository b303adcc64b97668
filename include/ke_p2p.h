// Connects to recorders and IP cameras: logs in, receives live video, moves cameras, transmits
// speech, and searches and plays the recordings that are stored on the device.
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
// Functions: all functions may be called from any thread. If they need an answer from the device,
// they wait for it, for up to 20 seconds. Connecting can take half a minute. Unless a comment says
// otherwise, the functions return 0 if they succeed and a negative number if they fail.
//
// Parameters: "device" is a connection. "channel" is the number of a camera on the device, and
// "stream" the number of one of its video streams. Both are counted from 0, and stream 0 has the
// best quality. Parameters named "unused" have no effect.
//
// Connections: a P2PHandle is valid from ke_p2p_create_p2phandle to ke_p2p_close. There can be 256
// handles. If all are in use, ke_p2p_create_p2phandle first closes those whose devices have
// disconnected. When the network fails, it can take 45 seconds until OnDisconnect reports this. The
// library doesn't connect again by itself. The application can connect the same handle again, and
// must then log in again.
//
// Callbacks: OnConnect, OnLoginResult and OnPtzResult are called inside the function that causes
// them. So is OnDisconnect, unless the device has closed the connection. All other callbacks run on
// a thread of the connection, one after another. A callback may wait for the device. It may call
// all functions, but can't connect its own connection. Data is valid until the callback returns.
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

typedef unsigned long P2PHandle;                       // a connection to a device, or 0 for none
typedef struct PlaybackSearchTask PlaybackSearchTask;  // a search for recordings
typedef struct _tagPlaybackHandle _tagPlaybackHandle;  // a running playback of recordings

// A vcon: a virtual connection that carries data between the application and a program on the
// device.
typedef struct VCON_HANDLE {
  int id;
  struct P2PSession* session;  // the P2PHandle of the connection, in the form of a pointer
} VCON_HANDLE;

// What a device has stored about an alarm. Long data arrives in several parts, with one of these
// structs for each part.
typedef struct P2PAlarmMsgData {
  int type;      // 0 text, 1 sound, 2 small picture, 3 picture, 4 large picture, 5 video
  int chn;       // the camera that the alarm comes from
  long ticket;   // the alarm's number
  char src[64];  // the alarm's source, as the device names it
  char enc[8];   // codec of the picture or sound
  int framerate;
  int width;
  int height;
  int length;      // complete size in bytes
  int cur_length;  // size of this part in bytes
  void* data;
} P2PAlarmMsgData;

// The values of the parameter "reason" of P2PCallBack::OnDisconnect.
enum P2PDisconnectReason {
  kP2PConnectFailed = 3,  // the device couldn't be reached
  kP2PClosedHere = 4,     // ke_p2p_close or ke_p2p_exit was called
  kP2PClosedByPeer = 5,   // the device has closed the connection, or the connection was lost
};

// The results of a login.
enum P2PLoginResult {
  kP2PLoginAccepted = 0,
  kP2PLoginTimeout = 1,  // the device doesn't respond
  kP2PLoginRefused = 2,  // the user or the password is wrong
};

// The functions that the application provides to receive events and data. Each pointer may be null.
typedef struct P2PCallBack {
  // The device is connected. "method" is the connection method: "bubble" and "stcp" are direct
  // connections, "hole" is hole punching, "turn" and "websocket" are relays.
  void (*OnConnect)(P2PHandle device, const char* method);
  // The connection has failed or is closed. "reason" is a P2PDisconnectReason.
  void (*OnDisconnect)(P2PHandle device, int reason);
  // Receives each frame of the live video. "frameType" is 0 for sound, 1 for a key frame and 2 for
  // another video frame. Sound begins with a header of 36 bytes, which applications can skip.
  void (*OnRecvFrame)(P2PHandle device, unsigned short reserved, unsigned short frameType,
                      void* data, int length);
  // Receives the same data as OnRecvFrame, including the header of the sound, and the properties of
  // each frame. "timeMs" is the frame's timestamp in milliseconds, normally since 1970.
  // "sampleWidth" is in bits, and "codec" is a name such as "H264" or "G711A". With the method
  // "bubble", "timeMs" contains only the lowest 32 bits of the time, so it returns to 0 every 49.7
  // days. Width and height can then be larger than the visible picture, for example 640 x 368
  // instead of 640 x 360.
  void (*OnRecvFrameEx)(P2PHandle device, unsigned short frameType, void* data, int length,
                        unsigned long long timeMs, unsigned int width, unsigned int height,
                        unsigned int sampleRate, unsigned int sampleWidth, unsigned int channels,
                        char* codec);
  // Reports the result of each login. "result" is a P2PLoginResult.
  void (*OnLoginResult)(P2PHandle device, int result);
  // ke_p2p_ptz_ctrl has sent its request to the device. "result" is always 0.
  void (*OnPtzResult)(P2PHandle device, int result);
  // Receives the data of all vcons (VCON_HANDLE) of a connection.
  void (*OnVconRecv)(P2PHandle device, void* data, int length);
  void (*OnVconEvent)(P2PHandle device, char* text);           // never called
  void (*OnP2PError)(P2PHandle device, char* text, int code);  // never called
  // Receives the data of all vcons, as OnVconRecv does. "vcon" is the vcon that has received the
  // data. Only called if OnVconRecv is null.
  void (*OnVconRecv2)(VCON_HANDLE* vcon, void* data, int length);
  // This callback is never called.
  void (*OnConnectReq)(P2PHandle device, int, int, unsigned int ip, unsigned short port,
                       unsigned int);
  // Called after ke_p2p_open_channel, before OnRecvFrame receives the first frame. "text" is the
  // device's own description of the stream. Never called with the method "bubble".
  void (*OnOpenChannel)(P2PHandle device, int channel, int stream, const char* text);
  // Receives what ke_p2p_pull_alarmmsg has requested.
  void (*OnRecvAlarmMsg)(P2PHandle device, P2PAlarmMsgData* message);
} P2PCallBack;

// Initialises the library. Must be called before all other functions, except
// ke_p2p_set_debug_level. "table" contains the application's callbacks and is copied. Returns -1 if
// the library is already initialised.
int ke_p2p_init(P2PCallBack* table);

// Initialises only the libraries of uidl.h and rdt.h, for applications that use nothing else.
// ke_p2p_init does this, too. Returns 1 if this function was called before.
int ke_p2p_init_roza(void);

// Closes all connections and frees the library, which can then be initialised again.
int ke_p2p_exit(void);

// Sets how much the library writes to standard error, from 0 (nothing) to 3 (everything).
void ke_p2p_set_debug_level(int level);

// Returns the library's version: three numbers in a string, such as "0.9.17".
const char* ke_p2p_GetVersion(void);

// --- Connecting and logging in -----------------------------------------------------------------

// Creates a connection for ke_p2p_connect3. Returns 0 if 256 connections are open.
P2PHandle ke_p2p_create_p2phandle(void* unused1, void* unused2);

// Creates a connection and connects it to the device with this id. Returns 0 if that fails.
P2PHandle ke_p2p_connect(const char* id, int unused);

// Connects to a device and waits for the result. The device is given by its id, by its address and
// port, or by both: "id" or "address" can be null. If the address belongs to another kind of
// device, connecting can succeed nevertheless; the login then fails. If the handle is already
// connected, stays connected to the same device, calls OnConnect again and returns 0. The
// application must then log in again. Use a new handle for another device.
int ke_p2p_connect3(P2PHandle device, const char* id, const char* address, unsigned short port);

// Connects to a device as ke_p2p_connect3 does, and logs in with "verify", an encrypted token that
// contains the user and the password. To connect by address only, pass "" for "id". Returns:
//    0  logged in                               -1  "id" or "verify" is null
//    1  the device doesn't answer the login     -2  the device can't be reached
//    2  the token is invalid, or refused by the device
int ke_p2p_connect2(P2PHandle device, const char* id, const char* address, unsigned short port,
                    const char* verify);

// Logs in to a connected device. Returns a P2PLoginResult, or -1 if the device isn't connected.
int ke_p2p_login(P2PHandle device, const char* user, const char* password);

// Returns the connection method (see OnConnect), "BadProtoName" if the device isn't connected, or
// null if the handle was closed. ke_p2p_create_p2phandle can also close it: see "Connections"
// above. Use this function or OnDisconnect to find out whether a device is still connected.
// Functions that wait for the device, such as ke_p2p_getChannelCount, are too slow for this.
const char* ke_p2p_GetConnectProto(P2PHandle device);

// Returns a string that applications can log when a connection method starts: "BubbleNotYet" for
// the method "bubble", "HoleBegin" for "hole", and "TurnBegin" for "turn". Returns null for other
// methods.
const char* ke_p2p_GetConnectStepStr(P2PHandle device, const char* method);

// Closes a connection immediately, and stops its playback. Functions that are waiting for its
// device return an error. No callback of the connection runs after this function has returned.
void ke_p2p_close(P2PHandle device);

// --- Settings ----------------------------------------------------------------------------------

int ke_p2p_set_clienttype(int unused);  // does nothing

// These functions describe the application to devices and cloud servers. All of this information is
// optional. Strings that are too long are cut off: "imei" and "bundleId" can have 63 bytes, the
// other strings 31.
//   type      kind of client
//   imei      unique number of the phone on which the application runs
//   isp       name of the user's internet provider
//   bundleId  the application's id, such as "com.example.viewer"
//   version   version of the application
int ke_p2p_set_clientinfo_type(const char* type);
int ke_p2p_set_clientinfo_imei(const char* imei);
int ke_p2p_set_clientinfo_isp(const char* isp);
int ke_p2p_set_clientinfo_bundleid(const char* bundleId);
int ke_p2p_set_clientinfo_version(const char* version);

// Sets the relay server for all connections that are created afterwards.
int ke_p2p_set_tcpt_server(const char* host, unsigned short port);

// Call this after the machine has changed to another network. Closes the connections that usually
// can't continue on the new network, and calls OnDisconnect for each of them. The other connections
// stay open. If they no longer work, OnDisconnect reports this later: see "Connections" above.
int ke_p2p_reset_transfer(void);

// --- Finding devices ---------------------------------------------------------------------------

// Starts to check whether a device with a 20-character id is online, and returns immediately. The
// callback is called once: with 0 if the device is online, otherwise with an error code of uidl.h.
// For example, -13 means that there was no response within "timeout" milliseconds, -90 that no
// server knows the device, and -64 that the device is asleep.
int ke_p2p_check_roza_dev_online(const char* uid, int timeout,
                                 void (*callback)(int result, void* user), void* user);

// Does nothing: the libraries of uidl.h and rdt.h write no log files.
int ke_p2p_set_roza_log_path(const char* uidlPath, int uidlSize, const char* rdtPath, int rdtSize);

// A device that ke_p2p_search_device has found. "ip" and "port" are its address on the local
// network.
typedef struct SearchDeviceResult {
  char id[32];
  char ip[32];
  uint16_t port;
  uint32_t channel_count;
  char model[32];
} SearchDeviceResult;

// Searches the local network for devices. This takes one second. Then calls the callback for each
// device that was found, and returns. Returns -1 if another search is running.
int ke_p2p_search_device(void (*callback)(SearchDeviceResult* device, void* user), void* user);

// Asks a camera on the local network to join a Wi-Fi network. "id" is the id that
// ke_p2p_search_device has reported, "ssid" the network's name, and "psk" its password. If "dhcp"
// is true, the camera requests its address from the network and ignores the last five parameters.
// Returns true if the request was sent, and false if a string is missing or contains white space.
bool SetupDeviceNetwork(const char* id, const char* ssid, const char* psk, bool dhcp,
                        const char* ipaddr, const char* netmask, const char* gateway,
                        const char* dns1, const char* dns2);

// --- Using a device ----------------------------------------------------------------------------

// If "open" is 1, starts the live video of a camera: the callbacks OnRecvFrame and OnRecvFrameEx
// receive the frames. If "open" is 0, stops the live video. A connection can have only one live
// video: the next one replaces it. Call ke_p2p_login first. Returns 0 even if the device doesn't
// have this camera. In this case no frames arrive, and with the method "websocket", OnDisconnect is
// called.
int ke_p2p_open_channel(P2PHandle device, int channel, int stream, int open);

// Returns how many cameras the device has.
int ke_p2p_getChannelCount(P2PHandle device);

// Moves a camera or its lens if "start" is 1, and stops it if "start" is 0. The actions are:
//    0 up       8 move automatically    12 zoom out              27 auxiliary device 2
//    1 down     9 open the iris         13 focus far             28 save as preset "param1"
//    2 left    10 close the iris        14 focus near            29 delete preset "param1"
//    3 right   11 zoom in               26 auxiliary device 1    30 go to preset "param1"
// For movements "param1" is the speed. "param2" is normally 0. Returns 0 even if the device doesn't
// know the action.
int ke_p2p_ptz_ctrl(P2PHandle device, int channel, int action, int start, int param1, int param2);

// Opens a vcon to the program with this name on the device. Returns null if that fails. A
// connection can have 32 vcons. The returned pointer is valid until ke_p2p_vcon_destroy is called.
VCON_HANDLE* ke_p2p_vcon_create(P2PHandle device, const char* application);

// Sends data over a vcon. The callback OnVconRecv or OnVconRecv2 receives the answers.
int ke_p2p_vcon_send(VCON_HANDLE* vcon, int length, void* data);

// Closes a vcon and frees it.
int ke_p2p_vcon_destroy(VCON_HANDLE* vcon);

// Enables or disables the callbacks OnVconRecv and OnVconRecv2 for one connection. Initially they
// are enabled.
int ke_p2p_set_onVconRecv(P2PHandle device, bool enable);

// These functions start and end a voice call to the device. "talkChannel" is the number of one of
// the device's talk channels, such as 0. The connection method "bubble" doesn't support calls.
int ke_p2p_vop2p_call(P2PHandle device, int talkChannel);
int ke_p2p_vop2p_hangup(P2PHandle device);

// Sends encoded sound to the device during a voice call. "timeMs" says when the sound was recorded,
// in milliseconds. "sampleWidth" is in bits, and "ratio" is the size of the samples divided by the
// size of the encoded sound. For example, pass "G711A", 8000, 16, 1 and 2 for G.711.
int ke_p2p_vop2p_talk_send(P2PHandle device, void* data, unsigned long length,
                           unsigned long long timeMs, const char* codec, int sampleRate,
                           int sampleWidth, int channels, float ratio);

// Requests what the device has stored about an alarm. The callback OnRecvAlarmMsg receives it.
// "type" is 0 for text, 1 for sound, 2 for a small picture, 3 for a picture, 4 for a large picture,
// and 5 for video. "ticket" is the alarm's number.
int ke_p2p_pull_alarmmsg(P2PHandle device, int type, int channel, long ticket);

// --- Recordings on the device ------------------------------------------------------------------
// "start" and "end" are times in seconds since 1970. "channels" is an array of "count" camera
// numbers, one in each byte. "type" is the sum of the recording types to look for; 15 stands for
// all types. Call ke_p2p_login before these functions.

// A page of search results. The first "count" entries are set.
typedef struct FileRecords {
  int count;
  struct {
    int ch;    // number of the camera
    int type;  // the device's number for the type of recording
    long start;
    long end;
  } entry[200];
} FileRecords;

// Searches the device for recordings between "start" and "end", and waits until the search is
// complete. Returns a task for the following functions, or null if the device can't be reached. If
// the device doesn't answer, the task has only the recordings that were found until then, and
// ke_p2p_rec_FindFileCount returns -1. Most devices need a separate request for each day. On these
// devices, only the last 366 days before "end" are searched, and at most 200,000 recordings are
// returned for each day.
PlaybackSearchTask* ke_p2p_rec_FindFileTaskStart(P2PHandle device, char* channels, int count,
                                                 int start, int end, int type);

// Returns how many recordings the search has found, or -1 if the device hasn't responded. For
// "task", pass the PlaybackSearchTask*, cast to unsigned long.
int ke_p2p_rec_FindFileCount(unsigned long task);

// Returns the next page of results, which is valid until the next call. Returns an empty page after
// the last result.
FileRecords* ke_p2p_rec_FindFileNext(unsigned long task);

// Frees the task with its results, and sets the caller's pointer to null. ke_p2p_close doesn't free
// the tasks of its connection.
int ke_p2p_rec_FindFileTaskClose(PlaybackSearchTask** task);

// Receives each frame of a playback. After the last recording, it also receives a video frame
// without a picture: the 8 bytes 00 00 00 01 00 00 00 00. Sound has no header here, unlike in
// OnRecvFrame. Frames can arrive faster than they were recorded. To slow the device down, wait in
// this callback: no frames are lost.
//   frameType  0 for sound, 1 for a key frame, 2 for another video frame
//   subKind    a number of the device that can be ignored
//   timeMs     the frame's timestamp in milliseconds, which shows when to play the frame
//   timeSec    when the frame was recorded, in seconds since 1970
typedef void PlaybackData(void* data, int size, int frameType, int width, int height,
                          const char* codec, int sampleRate, int sampleWidth, int channels,
                          int subKind, unsigned long long timeMs, unsigned int timeSec, void* user);

// These functions start to play the recordings between "start" and "end". The callback receives
// each frame, together with "user". If "download" is 1, the device sends the recordings as fast as
// it can. The functions return the playback, or null if the device refuses or if the connection
// already has a playback.
_tagPlaybackHandle* ke_p2p_rec_PlaybackStart(P2PHandle device, char* channels, int count, int start,
                                             int end, int type, PlaybackData* callback, void* user);
_tagPlaybackHandle* ke_p2p_rec_PlaybackStartV2(P2PHandle device, char* channels, int count,
                                               int start, int end, int type, int download,
                                               PlaybackData* callback, void* user);

// These functions pause a playback and continue it. For "playback", pass the _tagPlaybackHandle*,
// cast to unsigned long.
int ke_p2p_rec_PlaybackPause(unsigned long playback);
int ke_p2p_rec_PlaybackContinue(unsigned long playback);

// Continues the playback with the recordings between "start" and "end". This also ends a pause,
// unless the connection method is "websocket".
int ke_p2p_rec_PlaybackSeek(unsigned long playback, int start, int end, int type);

// Stops a playback and frees it. Its callback isn't called after this function has returned.
int ke_p2p_rec_PlaybackStop(unsigned long playback);

#ifdef __cplusplus
}  // extern "C"

// Sends a message that is written in the device's own protocol: an XML text with its final NUL,
// which "length" includes. The library ignores answers that it doesn't know. The connection method
// "bubble" doesn't support this function. Only for C++.
int ke_p2p_send_data(P2PHandle device, void* data, unsigned long length);
#endif
