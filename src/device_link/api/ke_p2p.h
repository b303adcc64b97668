// The flat interface of the device-protocol library: connect to a device, log in, open its live
// streams, search and play its recordings.
//
// A connection's handle is known from ke_p2p_create_p2phandle to ke_p2p_close. Connect, log-in,
// search and close block their caller. The callbacks come on the library's receive threads, but
// OnConnect, OnLoginResult and the reasons 3 and 4 of OnDisconnect come from inside the call that
// they answer. Data handed to a callback is good during the call only, and a callback must not
// connect or close.
#pragma once

#include "discovery/lan_search.h"

struct P2PSession;
struct PlaybackSearchTask;
struct _tagPlaybackHandle;

using P2PHandle = unsigned long;  // 0 is none

// A byte channel to an application on the device.
struct VCON_HANDLE {
  int id;
  P2PSession* session;
};

struct P2PAlarmMsgData {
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
};

enum P2PDisconnectReason {
  kP2PConnectFailed = 3,
  kP2PClosedHere = 4,
  kP2PClosedByPeer = 5,
};

// What the application hears. A null entry is skipped.
struct P2PCallBack {
  void (*OnConnect)(P2PHandle, const char* method);
  void (*OnDisconnect)(P2PHandle, int reason);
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
};

struct FileRecords {
  int count;
  struct {
    int ch;
    int type;
    long start;  // seconds since 1970
    long end;
  } entry[200];
};

using PlaybackData = void(void* data, int size, int frameType, int width, int height,
                          const char* codec, int sampleRate, int sampleWidth, int channels,
                          int subKind, unsigned long long timeMs, unsigned int timeSec, void* user);

extern "C" {

int ke_p2p_init(P2PCallBack* table);  // -1 when already initialised
int ke_p2p_init_roza();
int ke_p2p_exit();
void ke_p2p_set_debug_level(int level);
const char* ke_p2p_GetVersion();

P2PHandle ke_p2p_create_p2phandle(void*, void*);
P2PHandle ke_p2p_connect(const char* id, int);
int ke_p2p_connect3(P2PHandle, const char* id, const char* address,
                    unsigned short port);  // 0, or negative
int ke_p2p_connect2(P2PHandle, const char* id, const char* address, unsigned short port,
                    const char* verify);  // 0, 1 time-out, 2 refused, -1, -2
int ke_p2p_login(P2PHandle, const char* user,
                 const char* password);  // 0, 1 time-out, 2 refused, -1
const char* ke_p2p_GetConnectProto(P2PHandle);
const char* ke_p2p_GetConnectStepStr(P2PHandle, const char* method);
void ke_p2p_close(P2PHandle);

int ke_p2p_set_clienttype(int);
int ke_p2p_set_clientinfo_type(const char*);
int ke_p2p_set_clientinfo_imei(const char*);
int ke_p2p_set_clientinfo_isp(const char*);
int ke_p2p_set_clientinfo_bundleid(const char*);
int ke_p2p_set_clientinfo_version(const char*);
int ke_p2p_set_tcpt_server(const char* host, unsigned short port);
int ke_p2p_reset_transfer();
int ke_p2p_check_roza_dev_online(const char* uid, int timeout, void (*callback)(int, void*),
                                 void* user);
int ke_p2p_set_roza_log_path(const char* uidlPath, int uidlSize, const char* rdtPath, int rdtSize);
int ke_p2p_search_device(void (*callback)(SearchDeviceResult*, void*), void* user);

int ke_p2p_open_channel(P2PHandle, int channel, int stream, int open);
int ke_p2p_getChannelCount(P2PHandle);
int ke_p2p_ptz_ctrl(P2PHandle, int channel, int action, int start, int param1, int param2);
VCON_HANDLE* ke_p2p_vcon_create(P2PHandle, const char* application);
int ke_p2p_vcon_send(VCON_HANDLE*, int length, void* data);
int ke_p2p_vcon_destroy(VCON_HANDLE*);
int ke_p2p_vop2p_call(P2PHandle, int talkChannel);
int ke_p2p_vop2p_hangup(P2PHandle);
int ke_p2p_vop2p_talk_send(P2PHandle, void* data, unsigned long length, unsigned long long timeMs,
                           const char* codec, int sampleRate, int sampleWidth, int channels,
                           float ratio);
int ke_p2p_pull_alarmmsg(P2PHandle, int type, int channel, long ticket);
int ke_p2p_set_onVconRecv(P2PHandle, bool);

PlaybackSearchTask* ke_p2p_rec_FindFileTaskStart(P2PHandle, char* channels, int count, int start,
                                                 int end, int type);
int ke_p2p_rec_FindFileCount(unsigned long task);
FileRecords* ke_p2p_rec_FindFileNext(unsigned long task);  // an empty page at the end
int ke_p2p_rec_FindFileTaskClose(PlaybackSearchTask**);

_tagPlaybackHandle* ke_p2p_rec_PlaybackStart(P2PHandle, char* channels, int count, int start,
                                             int end, int type, PlaybackData*, void* user);
_tagPlaybackHandle* ke_p2p_rec_PlaybackStartV2(P2PHandle, char* channels, int count, int start,
                                               int end, int type, int download, PlaybackData*,
                                               void* user);
int ke_p2p_rec_PlaybackPause(unsigned long playback);
int ke_p2p_rec_PlaybackContinue(unsigned long playback);
int ke_p2p_rec_PlaybackSeek(unsigned long playback, int start, int end, int type);
int ke_p2p_rec_PlaybackStop(unsigned long playback);

}  // extern "C"

int ke_p2p_send_data(P2PHandle, void* data, unsigned long length);
