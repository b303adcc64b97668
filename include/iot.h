/* The link library: message channels between a client and a device, which meet by address or by the
 * device's id. */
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

#ifdef __cplusplus
}
#endif
