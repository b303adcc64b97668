// Until the kit has media channels, no device is asked for its number of channels.
#include "uidl/error_codes.h"
#include "uidl/uidl.h"

void initCallBack(_roza_callback_online_s) {}
int roza_online(_roza_device_login_s*) {
  return uidl::kNotInitialised;
}
