// Until the kit is part of this system, no device is found or reached through it, and every call
// says so.
#include "uidl/session.h"
#include "uidl/uidl.h"

namespace {
constexpr int kNotInitialised = -12;
}

int UIDL_Initialize2(uint16_t) {
  return kNotInitialised;
}
int UIDL_Search_Device_Start(int, int) {
  return kNotInitialised;
}
int UIDL_Search_Device_Result(UIDL_LanSearchResult*, int, int) {
  return kNotInitialised;
}
int UIDL_Search_Device_Stop() {
  return kNotInitialised;
}

uidl::Connected uidl::Connect(const std::string&, const std::atomic<bool>&) {
  return {.result = kNotInitialised};
}
