/* The link library: sends messages between a client and a device, over a direct connection or a
 * relay. The client finds the device by its address or its id. vlnk.h builds on it; use this header
 * to write a device, or a client with messages of its own.
 *
 * A program creates an instance (iot_t) for each end. A client:
 *
 *   iot_init_info_t info = {.role = IOT_CLIENT};
 *   iot_link_ops_t ops = {.on_data = OnData};
 *   iot_t* client = IOT_Init(NULL, 0, &info, &ops);
 *   int header = IOT_GetLinkHdrSize();
 *   iot_link_t* link = IOT_LINK_Create(client, user);
 *   if (IOT_LINK_Connect(link, NULL, "192.168.1.9:8000", 5000) == 0) {
 *     memcpy(buffer + header, "hello", 5);
 *     IOT_LINK_Send(link, buffer + header, 5, 0);
 *   }
 *   IOT_LINK_Close(&link);
 *   IOT_Deinit(&client);
 *
 * A device calls IOT_Init with the role IOT_DEVICE and gets its links with on_connect.
 *
 * Results: unless a comment says otherwise, functions return 0 if they succeed, and a negative code
 * if they fail. IOT_Strerror returns the text of a code. -1 also means that the instance or the
 * link doesn't exist.
 *
 * Threads: all functions may be called from any thread. Callbacks are called on threads of the
 * library; a client's on_connect is called inside IOT_LINK_Connect. A callback may call all
 * functions, and may close its own link, but can't connect that link again. While a callback runs,
 * the link receives nothing else. On a device, this holds for all links of the instance.
 *
 * Locks: IOT_Deinit, IOT_LINK_Close, IOT_SearchDeviceStop and the IOT_LINK_Connect that follows a
 * lost connection wait until a running callback has returned, unless they are called inside it.
 * Don't hold a lock that the callback needs while calling them. No callback of a closed object runs
 * after the function that closes it has returned. */
#pragma once

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct iot_addr_t {
  int32_t family;      /* always 2, for IPv4 */
  uint8_t address[16]; /* begins with the address as a 32-bit number in the machine's byte order */
  int32_t udp_port;
  int32_t tcp_port;
} iot_addr_t;

enum { IOT_DEVICE = 0, IOT_CLIENT = 1 };

/* Describes an instance. A client sets only "role", to IOT_CLIENT. */
typedef struct iot_init_info_t {
  uint32_t role;
  uint32_t reserved;
  char sn[32]; /* model name of six characters, followed by the device's id */
  int32_t max_ch;
  char module[32];
  char fwversion[32]; /* four numbers, separated by dots */
  char hwcode[32];
  char odm[16];
  int32_t install_type;
  int32_t cloudrecord;
  char area[8];
} iot_init_info_t;

/* Describes a client's user, machine and network for the cloud's connection log. */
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

/* Describes how a link was connected. */
typedef struct iot_conn_info_t {
  iot_addr_t peer;
  uint32_t sid;       /* number of the session */
  uint32_t link_type; /* one of the types that IOT_SetLinkType lists */
  /* How many milliseconds the connect and its steps have taken: */
  uint32_t total;
  uint32_t total_ip;   /* all attempts at a direct connection */
  uint32_t total_hole; /* hole punching */
  uint32_t total_turn; /* all attempts to use a relay */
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

/* Describes how much a link has received (rx) and sent (tx). Rates are in bytes per second. */
typedef struct iot_bandwidth_stat_t {
  int32_t rx_rate[10]; /* rates of the last ten intervals, beginning with the newest */
  int32_t rx_avg;      /* since the link was connected, as the following members */
  int32_t rx_max;
  int32_t rx_min;
  int32_t rx_total; /* in bytes */
  int32_t tx_rate[10];
  int32_t tx_avg;
  int32_t tx_max;
  int32_t tx_min;
  int32_t tx_total;
} iot_bandwidth_stat_t;

typedef struct iot_t iot_t;
typedef struct iot_link_t iot_link_t;

/* The functions that the application provides to receive events and data. Each pointer may be null.
 * "user" is the pointer that was given to IOT_LINK_Create, and null for a device's links. "text"
 * explains the code or the kind before it. Data is valid until the callback returns. */
typedef struct iot_link_ops_t {
  /* A link is connected. "kind" is 100 for a direct connection over UDP, 101 for one over TCP, 102
   * for hole punching, and 103 to 106 for a relay. */
  void (*on_connect)(void* user, iot_link_t* link, const iot_conn_info_t* info, int32_t kind,
                     const char* text);
  /* The peer has closed the link, or the link is lost. A client can connect the link again or close
   * it. A device's link is freed after this callback. */
  void (*on_close)(void* user, iot_link_t* link, int32_t code, const char* text);
  /* Reports an error. "link" is null for errors that concern the whole instance. */
  void (*on_error)(void* user, iot_link_t* link, int32_t code, const char* text);
  void (*on_data)(void* user, iot_link_t* link, const void* data, unsigned long size);
  /* Reports a link's statistics once a second, or as IOT_SetBandwithStatInterval has set. */
  void (*on_bandwidth_stat)(void* user, iot_link_t* link, const iot_bandwidth_stat_t* statistics,
                            int32_t code, const char* text);
} iot_link_ops_t;

const char* IOT_GetVersion(void);
const char* IOT_Strerror(int32_t code);
int IOT_GetLastError(void); /* always returns 0 */

/* Sets what the library logs from the next IOT_Init on: levels 0, 1 and 6 everything, 2 results and
 * errors, 3 and 4 only errors. The log is written to the file VURUD.log in this folder, or to
 * standard error if "folder" is null. Returns -1 if the level is above 6. */
int IOT_SetLog(uint32_t level, const char* folder);

/* Creates an instance. A device accepts links over TCP and UDP on this port, or on any free port if
 * "port" is 0. "address" isn't used. Returns null if the instance can't start. */
iot_t* IOT_Init(const char* address, int32_t port, const iot_init_info_t* info,
                const iot_link_ops_t* ops);

/* Closes all links of an instance, frees it, and sets the caller's pointer to null. */
int IOT_Deinit(iot_t** instance);

/* Creates a link for a client. "user" is passed to the callbacks. Returns null if the client
 * already has 100 links. */
iot_link_t* IOT_LINK_Create(iot_t* instance, void* user);

/* Connects a client's link to a device, by the device's id, by its address ("host:port"), or by
 * both. "uid" or "address" can be null. Tries one kind of connection after another, which can take
 * a minute. "timeout" is how many milliseconds a relay has to accept the client. */
int IOT_LINK_Connect(iot_link_t* link, const char* uid, const char* address, int32_t timeout);

/* Returns how many bytes must be free in memory before each message that is given to IOT_LINK_Send.
 * Must be called once before the first message is sent. */
int IOT_GetLinkHdrSize(void);

/* Sends a message. The library overwrites the IOT_GetLinkHdrSize() bytes before "payload". Returns
 * "size" if the message was accepted, 0 if the send buffer is full, and -1 if the link is closed.
 * If "prior" is 1, the message is accepted even if the buffer is full.
 *
 * The buffer holds several MB, which can be half a minute of live video if the receiver is slow.
 * To keep the delay at a few seconds, let the receiver acknowledge each key frame. While an
 * acknowledgement is missing, don't send anything from the next key frame on. */
int IOT_LINK_Send(iot_link_t* link, void* payload, uint64_t size, uint64_t prior);

/* Closes a link, frees it, and sets the caller's pointer to null. */
int IOT_LINK_Close(iot_link_t** link);
int IOT_LINK_GetConnInfo(iot_link_t* link, iot_conn_info_t* info);

/* Replaces on_data with the function hooks[0] for all links of an instance. The other hooks aren't
 * used. */
int IOT_LINK_SetShellHooks(iot_t* instance, void** hooks);

/* The following functions change settings for the links that are connected afterwards. Servers are
 * IP addresses, optionally followed by a colon and the port. */

/* Chooses how links may be connected: 0 in any way, 1 directly over UDP, 2 directly over TCP, 4 by
 * hole punching, 8 over a relay, 16 over a relay by TCP. */
int IOT_SetLinkType(iot_t* instance, int32_t type);

/* If "on" isn't 0, connects to servers over TCP, even if the address gateway recommends UDP. */
int IOT_SetForceTcp(iot_t* instance, int32_t on);
int IOT_SetHole(iot_t* instance, int32_t on); /* does nothing */
int IOT_SetClientInfo(iot_t* instance, const iot_client_info_t* info);
int IOT_SetP2PSvr(iot_t* instance, const char* address); /* does nothing */

/* Sets the relay server that a client uses. */
int IOT_SetTurnSvr(iot_t* instance, const char* address);

/* Sets the address gateway. This is the server that knows where a device can be reached. */
int IOT_SetNgw(iot_t* instance, const char* address);

/* Turns the keep-alive messages on (1) or off (0). They are on at first. */
int IOT_SetPingPong(iot_t* instance, int32_t on);
int IOT_SetBandwithStatInterval(iot_t* instance, int32_t seconds);

/* Changes the description of a device, and registers the device again with its servers. */
int IOT_UpdatePeerInfo(iot_t* instance, const iot_init_info_t* info);

/* Searches the local network for devices. Calls "found" once a second for each device that has
 * answered so far, until IOT_SearchDeviceStop is called. Only clients can search. Returns -1 if a
 * search is already running, and -2 if the instance doesn't exist. */
typedef void (*iot_found_device_t)(const char* uid, void* user);
int IOT_SearchDeviceStart(iot_t* instance, iot_found_device_t found, void* user);
int IOT_SearchDeviceStop(iot_t* instance);

/* Asks a STUN server which packets this machine's router accepts from outside. Takes some seconds.
 * Returns 0 if the router accepts packets from everybody, 1 and 2 if only from hosts or ports that
 * the machine has sent to, 3 if it also uses another port for each of them, and -1 if the type is
 * unknown. */
int GetNatType(const char* server);
const char* GetNatTypeStr(int type);

#ifdef __cplusplus
}
#endif
