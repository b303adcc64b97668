/* The link library: message channels between a client and a device, which meet by address or by
 * the device's id. A program may have several instances, each for one end. Any thread may call.
 *
 * Callbacks come on the library's threads; on_connect of a client comes inside IOT_LINK_Connect.
 * They may call everything, also close their link; only another thread can connect it again. Calls that
 * wait hold up what comes next on that link, and at a device on all links. Once a close has returned, no
 * callback of what it closes runs or will come, but for the one that has called it. Closes, the end of a
 * search and the next connect of a lost link wait for the callback that is under way: hold no lock then
 * that it takes.
 *
 * Results: 0 or above; a negative code, which IOT_Strerror names; -1 for an instance or link
 * that isn't there. */
#pragma once

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct iot_addr_t {
  int32_t family;      /* 2: IPv4 */
  uint8_t address[16]; /* IPv4: a number in the machine's own byte order comes first */
  int32_t udp_port;
  int32_t tcp_port;
} iot_addr_t;

enum { IOT_DEVICE = 0, IOT_CLIENT = 1 };

/* Only a device fills in more than its role. */
typedef struct iot_init_info_t {
  uint32_t role;
  uint32_t reserved;
  char sn[32]; /* a model of six characters and the device's id */
  int32_t max_ch;
  char module[32];
  char fwversion[32]; /* four numbers with dots between them */
  char hwcode[32];
  char odm[16];
  int32_t install_type;
  int32_t cloudrecord;
  char area[8];
} iot_init_info_t;

/* Who uses a client, on what machine and network: for the connection log. */
typedef struct iot_client_info_t {
  char user_name[32];
  char phone_model[32];
  char system_name[32];
  char system_version[32];
  char app_name[32];
  char app_version[32];
  char network_type[32];
  char network_provider[32];
} iot_client_info_t;

typedef struct iot_conn_info_t {
  iot_addr_t peer;
  uint32_t sid;
  uint32_t link_type;
  /* Milliseconds of the connect and of its steps. */
  uint32_t total;
  uint32_t total_ip;
  uint32_t total_hole;
  uint32_t total_turn;
  uint32_t search_ip;
  uint32_t connect_ip;
  uint32_t resolve;
  uint32_t connect_p2p;
  uint32_t request_hole; /* not measured */
  uint32_t hole_punch;   /* not measured */
  uint32_t request_turn;
  uint32_t connect_turn;
  uint32_t login_turn;
  uint32_t open_link;
} iot_conn_info_t;

/* Bytes a second of the last ten intervals, the newest first, and since the link was made. */
typedef struct iot_bandwidth_stat_t {
  int32_t rx_rate[10];
  int32_t rx_avg;
  int32_t rx_max;
  int32_t rx_min;
  int32_t rx_total; /* bytes */
  int32_t tx_rate[10];
  int32_t tx_avg;
  int32_t tx_max;
  int32_t tx_min;
  int32_t tx_total;
} iot_bandwidth_stat_t;

typedef struct iot_t iot_t;
typedef struct iot_link_t iot_link_t;

/* Each may be null. The user is the one given to IOT_LINK_Create; a device's links have none.
 * The code comes with its text. */
typedef struct iot_link_ops_t {
  void (*on_connect)(void* user, iot_link_t*, const iot_conn_info_t*, int32_t kind,
                     const char* text);
  void (*on_close)(void* user, iot_link_t*, int32_t code, const char* text);
  void (*on_error)(void* user, iot_link_t*, int32_t code, const char* text); /* link may be null */
  void (*on_data)(void* user, iot_link_t*, const void* data, unsigned long size);
  void (*on_bandwidth_stat)(void* user, iot_link_t*, const iot_bandwidth_stat_t*, int32_t code,
                            const char* text);
} iot_link_ops_t;

const char* IOT_GetVersion(void);
const char* IOT_Strerror(int32_t code);
int IOT_GetLastError(void); /* 0 */

/* What the library's log tells from the next IOT_Init on: 0, 1 and 6 everything, 2 results, 3 and 4
 * errors. It goes to VURUD.log in the folder, or to standard error without one. -1 for a level
 * above 6. */
int IOT_SetLog(uint32_t level, const char* folder);

/* A device takes links over TCP on the port, or on any free one for 0, and by datagrams on the same
 * one, if it is free. The address isn't used. Null when the instance can't start. */
iot_t* IOT_Init(const char* address, int32_t port, const iot_init_info_t*, const iot_link_ops_t*);
/* Closes its links, and makes the caller's pointer null. */
int IOT_Deinit(iot_t**);

/* Links of a client; at most 100. The address is "host:port". IOT_LINK_Connect tries one way after
 * the other, which may take a minute; the time-out, in milliseconds, is for a relay to let the
 * client in. */
iot_link_t* IOT_LINK_Create(iot_t*, void* user);
int IOT_LINK_Connect(iot_link_t*, const char* uid, const char* address, int32_t timeout);

/* Links of both ends. The payload of IOT_LINK_Send must have IOT_GetLinkHdrSize() bytes in front
 * of it into which the library may write; nothing is sent before that has been asked. The
 * result is the number of bytes taken: 0 while there is no room. With prior set to 1 there always
 * is some.
 * A link takes several MB before it has no room, which is half a minute of live video for a slow receiver.
 * Have it answer each key frame, and while an answer is missing leave out what comes from the next key
 * frame on: then it is a few seconds behind at most. */
int IOT_GetLinkHdrSize(void);
int IOT_LINK_Send(iot_link_t*, void* payload, uint64_t size, uint64_t prior);
int IOT_LINK_Close(iot_link_t**);
int IOT_LINK_GetConnInfo(iot_link_t*, iot_conn_info_t*);
/* The first hook takes the place of on_data. */
int IOT_LINK_SetShellHooks(iot_t*, void** hooks);

/* For the connects that follow. The type is the way that links may take: 0 any, 1 straight to
 * the device by datagrams, 2 straight over TCP, 4 through a punched hole, 8 through a relay, 16
 * the same over TCP. Servers are dotted addresses, with a port behind a colon or without. */
int IOT_SetLinkType(iot_t*, int32_t type);
int IOT_SetForceTcp(iot_t*, int32_t on);
int IOT_SetHole(iot_t*, int32_t on); /* changes nothing */
int IOT_SetClientInfo(iot_t*, const iot_client_info_t*);
int IOT_SetP2PSvr(iot_t*, const char* address); /* changes nothing */
int IOT_SetTurnSvr(iot_t*, const char* address);
int IOT_SetNgw(iot_t*, const char* address);
int IOT_SetPingPong(iot_t*, int32_t on);
int IOT_SetBandwithStatInterval(iot_t*, int32_t seconds);
int IOT_UpdatePeerInfo(iot_t*, const iot_init_info_t*);

/* Calls once a second for every device on the local network that has answered so far. -1 while that
 * goes on already, -2 for an instance that isn't there. */
typedef void (*iot_found_device_t)(const char* uid, void* user);
int IOT_SearchDeviceStart(iot_t*, iot_found_device_t, void* user);
int IOT_SearchDeviceStop(iot_t*);

/* What the router in front of this machine lets in, found out with a STUN server: 0 everything,
 * 1 and 2 what has been written to, 3 the same with a port for each partner, -1 unknown. Takes
 * some seconds. */
int GetNatType(const char* server);
const char* GetNatTypeStr(int type);

#ifdef __cplusplus
}
#endif
