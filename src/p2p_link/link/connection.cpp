#include "p2p_link/link/connection.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/settings.h"
#include "p2p_link/log.h"

namespace p2p_link {

// Logs when a connection is opened, and when an open connection is closed. Failed attempts to open
// a connection aren't logged, because unknown hosts could fill the log with them.
void Connection::SetState(State state) {
  State before = state_;
  do {
    if (before == state || before == State::kClosed) return;
  } while (!state_.compare_exchange_weak(before, state));
  if (before != State::kOpen && state != State::kOpen) return;
  const char* const event = state == State::kOpen ? "ArqConnSuccss" : closeReason_.load();
  linkLog(base::kLogResult, "%s key:%u proto:%d", event, connectionKey(), isTcp() ? 2 : 1);
}

std::string MakeConnectionRequest(uint32_t key) {
  std::string request = base::settings().linkOpenText;
  base::AppendLittleEndian32(request, key);
  return request;
}

std::optional<uint32_t> ReadConnectionRequestKey(std::span<const uint8_t> message) {
  const std::string& text = base::settings().linkOpenText;
  if (message.size() != text.size() + 4 ||
      !std::ranges::equal(message.first(text.size()), base::AsBytes(text))) {
    return std::nullopt;
  }
  return base::ReadLittleEndian32(&message[text.size()]);
}

}  // namespace p2p_link
