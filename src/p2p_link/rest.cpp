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

replay_search_context_t* vlnk_rec_find_file_start(proc_context_t*, uint32_t, const uint8_t*,
                                                  uint64_t, uint64_t, uint8_t) {
  return nullptr;
}
replay_page_t* vlnk_rec_find_file_next(replay_search_context_t*) {
  return nullptr;
}
uint32_t vlnk_rec_find_file_count(replay_search_context_t*) {
  return 0;
}
int vlnk_rec_find_file_stop(replay_search_context_t*) {
  return kNoSession;
}

replay_play_context_t* vlnk_rec_play_start(proc_context_t*, uint32_t, const uint8_t*, uint64_t,
                                           uint64_t, uint32_t) {
  return nullptr;
}
replay_play_context_t* vlnk_rec_play_start2(proc_context_t*, uint32_t, const uint8_t*, uint64_t,
                                            uint64_t, uint32_t, uint32_t) {
  return nullptr;
}
int vlnk_rec_play_pause(replay_play_context_t*) {
  return kNoSession;
}
int vlnk_rec_play_continue(replay_play_context_t*) {
  return kNoSession;
}
int vlnk_rec_play_stop(replay_play_context_t*) {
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
