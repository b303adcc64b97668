#include "uidl/connect/device_search.h"

#include <algorithm>
#include <utility>

namespace uidl {

DeviceSearch::DeviceSearch(std::shared_ptr<Kit> kit, milliseconds limit, milliseconds period,
                           uint32_t numbers)
    : kit_(std::move(kit)),
      period_(period),
      numbers_(numbers),
      end_(limit == milliseconds(0) ? Clock::time_point::max() : Clock::now() + limit) {}

std::vector<DeviceSearch::Device> DeviceSearch::Take(size_t most, bool all) {
  std::vector<Device> taken;
  const std::lock_guard lock(mutex_);
  for (Device& device : found_) {
    if (taken.size() == most) break;
    if (all || device.isNew) taken.push_back(device);
    device.isNew = false;
  }
  return taken;
}

bool DeviceSearch::Takes(const Message& message) const {
  return message.command() == MSG_LAN_SEARCH_R;
}

// Handles a device's answer. Fields of the message, by byte offset:
//    16  uid
//    52  name; missing in the answers of the oldest devices
//   196  u32 SearchType; missing in the answers of older devices
void DeviceSearch::OnMessage(const Message& message, const Peer& from) {
  constexpr size_t kSizeWithoutName = 52;
  constexpr size_t kNameLength = 129;
  constexpr size_t kMostDevices = 10'000;  // so that forged answers can't use up the memory
  if (message.size() < kSizeWithoutName || message.Number(196) != 0) return;
  Device device{message.Text(16, kUidLength), from.address,
                message.size() == kSizeWithoutName ? " " : message.Text(52, kNameLength)};
  const auto isIt = [&](const Device& other) {
    return other.uid == device.uid && IsSame(other.address, device.address);
  };
  const std::lock_guard lock(mutex_);
  if (found_.size() >= kMostDevices || std::ranges::any_of(found_, isIt)) return;
  found_.push_back(std::move(device));
}

// Sends the next search. Fields of the message, by byte offset:
//   15  u8 1
//   52  u32 library version
//   68  u32 number of the search; missing in a search for all devices
Clock::time_point DeviceSearch::OnTime(Clock::time_point now) {
  if (now >= end_) return Clock::time_point::max();
  if (now < next_) return next_;
  const uint32_t number = count_++ % numbers_;
  Message message(number == 0 ? MSG_LAN_SEARCH : MSG_LAN_SEARCH2, kToDevice, number == 0 ? 68 : 88);
  message.SetByte(15, 1);
  message.Set(52, kKitVersion);
  if (number != 0) message.Set(68, number);
  kit_->Broadcast(message);
  return next_ = now + period_;
}

}  // namespace uidl
