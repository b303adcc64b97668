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
