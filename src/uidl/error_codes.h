#pragma once

namespace uidl {

enum ErrorCode : int {
  kNoMasters = -2,  // known, and the device isn't on the networks around
  kAlreadyInitialised = -3,
  kNoSocket = -6,
  kInvalidUid = -10,
  kNotInitialised = -12,
  kDeviceIsOffline = -19,
  kChannelIsOff = -26,
  kStopped = -27,
  kNoFreeChannel = -31,
  kServersAreSilent = -33,
  kDeviceDenied = -40,
  kNoRoad = -42,
  kRelayLimit = -43,
  kRefusedByServer = -45,
  kInvalidArgument = -46,
  kNoFreeSession = -48,  // the device has none left
  kNoSearch = -56,
  kSearchRuns = -57,
  kDeviceIsAsleep = -64,
  kUnknownDevice = -90,
};

}  // namespace uidl
