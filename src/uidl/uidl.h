// The device link for devices with a 20-character id, as far as the page's commands use it.
#pragma once

#include <cstdint>

struct UIDL_LanSearchResult {
  char uid[21];
  char ip[47];
  uint16_t port;
  char deviceName[132];
  uint8_t isNew;
};

// 0, or a negative error. Results are collected until the search is stopped.
int UIDL_Initialize2(uint16_t localPort);
int UIDL_Search_Device_Start(int timeoutMs, int probePeriodMs);
int UIDL_Search_Device_Result(UIDL_LanSearchResult* results, int max, int mode);
int UIDL_Search_Device_Stop();

struct _roza_device_login_s {
  char uid[64];
  char user[64];
  char pwd[64];
};

// Called when a device was found online (status 1, its number of channels) and when its session
// ended (status 0), on a thread of the link's own.
using _roza_callback_online_s = void (*)(char* uid, unsigned status, unsigned channels, int);

void initCallBack(_roza_callback_online_s callback);
int roza_online(_roza_device_login_s* device);  // 0 when the check was started
