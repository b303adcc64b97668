// The page's search for devices on the networks around.
#include <algorithm>
#include <optional>

#include "uidl/error_codes.h"
#include "uidl/kit.h"
#include "uidl/uidl.h"

namespace uidl {
namespace {

template <size_t Size>
void Copy(char (&to)[Size], const std::string& text) {
  to[text.copy(to, Size - 1)] = '\0';
}

class LanSearch final : private Member {
 public:
  LanSearch(std::shared_ptr<Kit> kit, milliseconds limit, milliseconds period)
      : kit_(std::move(kit)), period_(period), end_(Clock::now() + limit) {
    kit_->Join(*this);
  }
  ~LanSearch() { kit_->Leave(*this); }

  bool isOver() const { return Clock::now() >= end_; }

  int Take(UIDL_LanSearchResult* results, int max, bool all) {
    const std::lock_guard lock(mutex_);
    int count = 0;
    for (UIDL_LanSearchResult& device : found_) {
      if (count == max) break;
      if (all || device.isNew) results[count++] = device;
      device.isNew = 0;
    }
    return count;
  }

 private:
  bool Takes(const Message& message) const override {
    return message.command() == MSG_LAN_SEARCH_R;
  }

  // 16 uid, 52 name, 196 u32 key. Older devices end behind the name, or before it.
  void OnMessage(const Message& message, const Peer& from) override {
    constexpr size_t kSizeWithoutName = 52;
    if (message.size() < kSizeWithoutName || message.Number(196) != 0) return;
    UIDL_LanSearchResult device{};
    Copy(device.uid, message.Text(16, kUidLength));
    Copy(device.ip, base::AddressText(from.address));
    device.port = ntohs(from.address.sin_port);
    Copy(device.deviceName, message.size() == kSizeWithoutName ? " " : message.Text(52, 129));
    device.isNew = 1;

    const auto isIt = [&](const UIDL_LanSearchResult& other) {
      return std::string_view(other.uid) == device.uid && std::string_view(other.ip) == device.ip &&
             other.port == device.port;
    };
    const std::lock_guard lock(mutex_);
    if (std::ranges::none_of(found_, isIt)) found_.push_back(device);
  }

  // 15 u8 1, 52 u32 version, 68 u32 number. Without a number the message is shorter, and all
  // devices answer; with one, those that have drawn it.
  Clock::time_point OnTime(Clock::time_point now) override {
    if (now >= end_) return Clock::time_point::max();
    if (now < next_) return next_;
    const uint32_t number = count_++ % 16;
    Message message(number == 0 ? MSG_LAN_SEARCH : MSG_LAN_SEARCH2, kToDevice,
                    number == 0 ? 68 : 88);
    message.SetByte(15, 1);
    message.Set(52, kKitVersion);
    if (number != 0) message.Set(68, number);
    kit_->Broadcast(message);
    return next_ = now + period_;
  }

  const std::shared_ptr<Kit> kit_;
  const milliseconds period_;
  const Clock::time_point end_;

  // Used by the kit's thread alone:
  Clock::time_point next_;
  uint32_t count_ = 0;

  std::mutex mutex_;
  // Guarded by mutex_:
  std::vector<UIDL_LanSearchResult> found_;
};

struct SearchState {
  std::mutex mutex;
  // Guarded by mutex:
  bool isInitialised = false;
  std::optional<LanSearch> search;
};

SearchState& State() {
  static SearchState& state = *new SearchState;
  return state;
}

}  // namespace
}  // namespace uidl

using namespace uidl;

int UIDL_Initialize2(uint16_t localPort) {
  SearchState& state = State();
  const std::lock_guard lock(state.mutex);
  if (state.isInitialised) return kAlreadyInitialised;
  state.isInitialised = true;
  Kit::SetLocalPort(localPort);
  return 0;
}

int UIDL_Search_Device_Start(int timeoutMs, int probePeriodMs) {
  constexpr int kShortestPeriodMs = 10;
  constexpr int kUsualPeriodMs = 50;
  SearchState& state = State();
  const std::lock_guard lock(state.mutex);
  if (!state.isInitialised) return kNotInitialised;
  if (timeoutMs < 0 || probePeriodMs < 0) return kInvalidArgument;
  if (state.search && !state.search->isOver()) return kSearchRuns;
  state.search.reset();
  std::shared_ptr<Kit> kit = Kit::Get();
  if (!kit) return kNoSocket;
  const int period =
      probePeriodMs == 0 ? kUsualPeriodMs : std::max(probePeriodMs, kShortestPeriodMs);
  state.search.emplace(std::move(kit), milliseconds(timeoutMs), milliseconds(period));
  return 0;
}

int UIDL_Search_Device_Result(UIDL_LanSearchResult* results, int max, int mode) {
  if (!results || max < 1 || mode < 0 || mode > 1) return kInvalidArgument;
  SearchState& state = State();
  const std::lock_guard lock(state.mutex);
  if (state.search && state.search->isOver()) state.search.reset();
  if (!state.search) return kNoSearch;
  return state.search->Take(results, max, mode == 1);
}

int UIDL_Search_Device_Stop() {
  SearchState& state = State();
  const std::lock_guard lock(state.mutex);
  const bool runs = state.search && !state.search->isOver();
  state.search.reset();
  return runs ? 0 : kNoSearch;
}
