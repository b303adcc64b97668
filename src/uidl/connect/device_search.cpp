#include "uidl/connect/device_search.h"

#include <algorithm>
#include <utility>

namespace uidl {

DeviceSearch::DeviceSearch(std::shared_ptr<Endpoint> endpoint, milliseconds timeout,
                           milliseconds interval, uint32_t searchGroups)
    : endpoint_(std::move(endpoint)),
      interval_(interval),
      searchGroups_(searchGroups),
      endTime_(timeout == milliseconds(0) ? Clock::time_point::max() : Clock::now() + timeout) {}

std::vector<DeviceSearch::Device> DeviceSearch::GetFoundDevices(size_t maxCount,
                                                                bool includeReturned) {
  std::vector<Device> taken;
  const std::lock_guard lock(mutex_);
  for (Device& device : foundDevices_) {
    if (taken.size() == maxCount) break;
    if (includeReturned || device.isNew) taken.push_back(device);
    device.isNew = false;
  }
  return taken;
}

bool DeviceSearch::AcceptsMessage(const Message& message) const {
  return message.command() == MSG_LAN_SEARCH_R;
}

// Handles a device's answer. Fields of the message, by byte offset:
//    16  uid
//    52  name; missing in the answers of the oldest devices
//   196  u32 SearchType; missing in the answers of older devices
void DeviceSearch::OnMessage(const Message& message, const Peer& from) {
  constexpr size_t kSizeWithoutName = 52;
  constexpr size_t kNameLength = 129;
  constexpr size_t kMaxDevices = 10'000;  // limits the memory that forged answers can use
  if (message.size() < kSizeWithoutName || message.Number32(196) != 0) return;
  Device device{message.Text(16, kUidLength), from.address,
                message.size() == kSizeWithoutName ? " " : message.Text(52, kNameLength)};
  const auto isIt = [&](const Device& other) {
    return other.uid == device.uid && IsSameAddress(other.address, device.address);
  };
  const std::lock_guard lock(mutex_);
  if (foundDevices_.size() >= kMaxDevices || std::ranges::any_of(foundDevices_, isIt)) return;
  foundDevices_.push_back(std::move(device));
}

// Sends the next search message. Fields of the message, by byte offset:
//   15  u8: 1, because the search is for all devices
//   52  u32 library version
//   68  u32 number of the search message; missing for number 0
Clock::time_point DeviceSearch::RunDueTasks(Clock::time_point now) {
  if (now >= endTime_) return Clock::time_point::max();
  if (now < nextSearchTime_) return nextSearchTime_;
  const uint32_t group = searchCount_++ % searchGroups_;
  Message message(group == 0 ? MSG_LAN_SEARCH : MSG_LAN_SEARCH2, kToDevice, group == 0 ? 68 : 88);
  message.SetByte(15, 1);
  message.SetNumber32(52, kLibraryVersion);
  if (group != 0) message.SetNumber32(68, group);
  endpoint_->Broadcast(message);
  return nextSearchTime_ = now + interval_;
}

}  // namespace uidl
