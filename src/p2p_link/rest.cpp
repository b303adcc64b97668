// Not there yet.
#include "p2p_link/vlnk.h"

namespace {
constexpr int kNoSession = -1;
}

int vlnk_ptz_ctrl(proc_context_t*, uint32_t, uint32_t, uint32_t, uint32_t) {
  return kNoSession;
}
int vlnk_remote_setup(proc_context_t*, const void*, uint64_t) {
  return kNoSession;
}

int vlnk_vop2p_call(proc_context_t*, uint32_t) {
  return kNoSession;
}
int vlnk_vop2p_hangup(proc_context_t*) {
  return kNoSession;
}
int vlnk_vop2p_send(proc_context_t*, const void*, uint64_t, uint64_t, const char*, uint32_t,
                    uint32_t, uint32_t, float) {
  return kNoSession;
}
