#pragma once

namespace uidl {

enum ErrorCode : int {
  kNoAnswer = -2,
  kAlreadyInitialised = -3,
  kNoSocket = -6,
  kInvalidUid = -10,
  kNotInitialised = -12,
  kChannelIsOff = -26,
  kStopped = -27,
  kNoFreeChannel = -31,
  kInvalidArgument = -46,
  kNoFreeSession = -48,  // the device has none left
  kNoSearch = -56,
  kSearchRuns = -57,
};

}  // namespace uidl
