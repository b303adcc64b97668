/* The link library sends messages between a client and a device, over a direct connection or a
 * relay. The client finds the device by its address or its id. Use this header to write a device,
 * or a client that sends messages of its own. To use a recorder or camera that somebody else has
 * made, use vlnk.h, which is based on this library.
 *
 * A program creates an instance (iot_t) for each device or client that it contains. A client:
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
 * A device calls IOT_Init with the role IOT_DEVICE and its port. The callback on_connect receives a
 * link for each client that connects.
 *
 * Results: unless a comment says otherwise, functions return 0 if they succeed, and a negative code
 * if they fail. -1 also means that the instance or the link doesn't exist.
 *
 * Threads: all functions may be called from any thread. Callbacks run on threads of the
 * library, except a client's on_connect, which runs inside IOT_LINK_Connect. A callback can
 * close its own link, but can't connect it again. While a callback runs, its link receives no
 * data. On a device, this applies to all links.
 *
 * Locks: IOT_Deinit, IOT_LINK_Close and IOT_SearchDeviceStop wait until a running callback has
 * returned, unless they are called inside it. So does IOT_LINK_Connect if it connects a lost link
 * again. Don't hold a lock that the callback needs while calling these functions. When an instance
 * or a link is closed, none of its callbacks runs any more. */
#pragma once

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* The IPv4 address and the ports of a peer. */
typedef struct iot_addr_t {
  int32_t family;      /* always 2, for IPv4 */
  uint8_t address[16]; /* begins with the address as a 32-bit number in the machine's byte order */
  int32_t udp_port;
  int32_t tcp_port;
} iot_addr_t;

/* The roles of an instance. */
enum { IOT_DEVICE = 0, IOT_CLIENT = 1 };

/* Describes the device or the client that IOT_Init creates. A client only has to set "role". A
 * device also sets the other members, and sends them to its servers. */
typedef struct iot_init_info_t {
  uint32_t role; /* IOT_DEVICE or IOT_CLIENT */
  uint32_t reserved;
  /* Model name of six characters, followed by the device's id, such as "MODEL_12345678". Clients on
   * the local network only find the device if the id is a number. They ignore leading zeros. */
  char sn[32];
  int32_t max_ch; /* number of cameras */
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

/* Describes how a link was connected, and how long this has taken. */
typedef struct iot_conn_info_t {
  iot_addr_t peer;
  uint32_t sid;       /* number of the session */
  uint32_t link_type; /* one of the types that IOT_SetLinkType lists */
  /* The following members say how many milliseconds IOT_LINK_Connect and its steps have taken. */
  uint32_t total;        /* all steps together */
  uint32_t total_ip;     /* all attempts to connect directly */
  uint32_t total_hole;   /* hole punching */
  uint32_t total_turn;   /* all attempts to connect over a relay */
  uint32_t search_ip;    /* searching the local network for the device */
  uint32_t connect_ip;   /* connecting to the device directly */
  uint32_t resolve;      /* asking the address gateway for the device */
  uint32_t connect_p2p;  /* connecting to the server that arranges hole punching and relays */
  uint32_t request_hole; /* not measured */
  uint32_t hole_punch;   /* not measured */
  uint32_t request_turn; /* asking for a relay */
  uint32_t connect_turn; /* connecting to the relay */
  uint32_t login_turn;   /* logging in to the relay */
  uint32_t open_link;    /* opening the link over the finished connection */
} iot_conn_info_t;

/* Describes how much a link has received (rx) and sent (tx). Rates are in bytes per second. */
typedef struct iot_bandwidth_stat_t {
  int32_t rx_rate[10]; /* rates of the last ten intervals, beginning with the newest */
  int32_t rx_avg;      /* average rate since the link was connected */
  int32_t rx_max;      /* highest rate since the link was connected */
  int32_t rx_min;      /* lowest rate since the link was connected */
  int32_t rx_total;    /* received bytes since the link was connected */
  int32_t tx_rate[10];
  int32_t tx_avg;
  int32_t tx_max;
  int32_t tx_min;
  int32_t tx_total;
} iot_bandwidth_stat_t;

typedef struct iot_t iot_t;           /* an instance: a device or a client */
typedef struct iot_link_t iot_link_t; /* a connection between a client and a device */

/* The functions that the application provides to receive events and data. Each pointer may be null.
 * "user" is the pointer that was given to IOT_LINK_Create. For a device's links it is null. "text"
 * explains the parameter "code" or "kind" in English. Data is valid until the callback returns. */
typedef struct iot_link_ops_t {
  /* A link is connected. "kind" is 100 for a direct connection over UDP, 101 for one over TCP, 102
   * for hole punching, and 103 to 106 for a relay. */
  void (*on_connect)(void* user, iot_link_t* link, const iot_conn_info_t* info, int32_t kind,
                     const char* text);
  /* The peer has closed the link, or the link is lost. If the peer disappears without closing the
   * link, on_close is called within a minute. A client can connect the link again or close it. A
   * device's link is freed after this callback. */
  void (*on_close)(void* user, iot_link_t* link, int32_t code, const char* text);
  /* Reports an error. "link" is null for errors that concern the complete instance. */
  void (*on_error)(void* user, iot_link_t* link, int32_t code, const char* text);
  /* Receives the messages that the peer has sent. A message of more than 10208 bytes can arrive in
   * several parts, with one call for each part. Nothing marks the last part, so applications should
   * begin such messages with their length. */
  void (*on_data)(void* user, iot_link_t* link, const void* data, unsigned long size);
  /* Reports a link's statistics once a second. IOT_SetBandwithStatInterval changes this interval.
   * "code" is always 0. */
  void (*on_bandwidth_stat)(void* user, iot_link_t* link, const iot_bandwidth_stat_t* statistics,
                            int32_t code, const char* text);
} iot_link_ops_t;

/* Returns the library's version: four numbers in a string, such as "1.2.3.2". */
const char* IOT_GetVersion(void);

/* Returns a short name for a result or a "code" of a callback, for a log. The comment of
 * IOT_LINK_Connect explains the most important results. */
const char* IOT_Strerror(int32_t code);
int IOT_GetLastError(void); /* always returns 0 */

/* Sets what the library logs. Takes effect at the next IOT_Init. The levels are:
 *    0, 1, 6  everything            3, 4  only errors
 *    2        results and errors    5     nothing
 * The log is written to the file VURUD.log in "folder", or to standard error if "folder" is null.
 * Returns -1 if the level is above 6. */
int IOT_SetLog(uint32_t level, const char* folder);

/* Creates an instance. "info" says whether it is a device or a client, and "ops" contains its
 * callbacks. Both are copied. "address" isn't used. Returns null if the instance can't start.
 *
 * A device accepts links over TCP and UDP on "port", or on any free port if "port" is 0. Then
 * clients must connect by the device's id, because no function returns the free port. If "port" is
 * already in use, the device calls on_error with the code -1 and starts without TCP. Most clients
 * can then connect only by hole punching or over a relay.
 *
 * A device can have up to 100 links at the same time. */
iot_t* IOT_Init(const char* address, int32_t port, const iot_init_info_t* info,
                const iot_link_ops_t* ops);

/* Closes all links of an instance, frees it, and sets the caller's pointer to null. */
int IOT_Deinit(iot_t** instance);

/* Creates a link for a client. "user" is passed to the callbacks. Returns null if the client
 * already has 100 links. */
iot_link_t* IOT_LINK_Create(iot_t* instance, void* user);

/* Connects a client's link to a device and waits for the result. The device is given by its id, by
 * its address ("host:port"), or by both: "uid" or "address" can be null. The function tries one
 * kind of connection after another, which can take a minute. "timeout" only limits how long it
 * waits for a relay's answer to the login: in milliseconds, or 0 for 10 seconds. The results are:
 *      0  connected
 *     -1  the link is already connected, "address" has no port, or the device refuses the link
 *     -2  the link doesn't exist, or both "uid" and "address" are null
 *   -310  the device isn't on the local network, and asking the address gateway has failed
 *   -311, -380 or -381  the device is unknown or offline
 *   -321  the device uses another protocol: connect to it with ke_p2p.h
 *   -332  the device doesn't respond at its address
 *   other codes  a server, hole punching or a relay has failed */
int IOT_LINK_Connect(iot_link_t* link, const char* uid, const char* address, int32_t timeout);

/* Returns how many bytes of memory IOT_LINK_Send needs before each message. Must be called once
 * before the first message is sent. */
int IOT_GetLinkHdrSize(void);

/* Sends a message of "size" bytes. "payload" must point into a buffer that has IOT_GetLinkHdrSize()
 * more bytes before the message, because the library writes a header there. Returns "size" if the
 * message was accepted, 0 if the send buffer is full, and -1 if the link is closed. If "prior" is
 * 1, accepts the message even if the buffer is full. Long messages can arrive in several parts: see
 * on_data.
 *
 * The send buffer can store half a minute of live video. To keep the delay short, let the
 * receiver acknowledge each key frame. Don't send the next key frame, or any frame after it,
 * before the acknowledgement has arrived. */
int IOT_LINK_Send(iot_link_t* link, void* payload, uint64_t size, uint64_t prior);

/* Closes a link, frees it, and sets the caller's pointer to null. */
int IOT_LINK_Close(iot_link_t** link);

/* Stores in "info" how a link was connected. */
int IOT_LINK_GetConnInfo(iot_link_t* link, iot_conn_info_t* info);

/* Makes all links of an instance call the function hooks[0] instead of on_data. The other elements
 * of "hooks" aren't used. */
int IOT_LINK_SetShellHooks(iot_t* instance, void** hooks);

/* --- Settings */
/* These settings apply to links that are connected afterwards. A server is given by its IP address,
 * or by its IP address and port, such as "192.168.1.9:8000". */

/* Sets how links can be connected:
 *    0  in any way             4  by hole punching
 *    1  directly over UDP      8  over a relay
 *    2  directly over TCP     16  over a relay, using TCP */
int IOT_SetLinkType(iot_t* instance, int32_t type);

/* Makes the instance connect to servers over TCP (1), or over the protocol that the address gateway
 * recommends (0). */
int IOT_SetForceTcp(iot_t* instance, int32_t on);
int IOT_SetHole(iot_t* instance, int32_t on); /* does nothing */

/* Describes a client's user and machine for the cloud's connection log. */
int IOT_SetClientInfo(iot_t* instance, const iot_client_info_t* info);
int IOT_SetP2PSvr(iot_t* instance, const char* address); /* does nothing */

/* Sets the address of the relay server that a client uses. */
int IOT_SetTurnSvr(iot_t* instance, const char* address);

/* Sets the address of the address gateway. This server knows where each device can be reached. */
int IOT_SetNgw(iot_t* instance, const char* address);

/* Turns keep-alive messages on (1) or off (0). Initially they are on. */
int IOT_SetPingPong(iot_t* instance, int32_t on);

/* Sets how often on_bandwidth_stat is called. */
int IOT_SetBandwithStatInterval(iot_t* instance, int32_t seconds);

/* Changes the description of a device, and registers the device again with its servers. */
int IOT_UpdatePeerInfo(iot_t* instance, const iot_init_info_t* info);

/* --- Searching the local network */

/* Receives the id of a device. */
typedef void (*iot_found_device_t)(const char* uid, void* user);

/* Starts to search the local network for devices, and returns immediately. Until
 * IOT_SearchDeviceStop is called, "found" is called once a second for each device that has
 * answered. Only clients can search. Returns -1 if a search is already running, and -2 if the
 * instance doesn't exist or isn't a client. */
int IOT_SearchDeviceStart(iot_t* instance, iot_found_device_t found, void* user);

/* Ends the search. */
int IOT_SearchDeviceStop(iot_t* instance);

/* --- Router */

/* Finds out which packets this machine's router accepts from the internet. "server" is the address
 * of a STUN server. Takes several seconds. Returns:
 *    0  the router accepts packets from every host
 *    1  only from hosts to which this machine has sent packets
 *    2  only from ports to which this machine has sent packets
 *    3  as 2, and the router uses another public port for each peer
 *   -1  unknown */
int GetNatType(const char* server);

/* Returns the name of a router type that GetNatType has returned. */
const char* GetNatTypeStr(int type);

#ifdef __cplusplus
}
#endif
