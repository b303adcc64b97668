#include "connection/connectors/device_link_connector.h"
#include "connection/connectors/p2p_link_connector.h"
#include "connection/connectors/uidl_connector.h"
#include "connection/environment.h"

namespace connection {

std::unique_ptr<DED2UManager> MakeConnector(DeviceLibrary library,
                                            std::shared_ptr<DeviceEvents> events) {
  switch (library) {
    case DeviceLibrary::kP2pLink:
      return std::make_unique<RUV2OVonnectorVLNKSDK>(std::move(events));
    case DeviceLibrary::kP2pLinkOwnSession:
      return std::make_unique<RUV2OVonnector2>(std::move(events));
    case DeviceLibrary::kUidlDevices:
      return std::make_unique<DED2ORazevavuz3>(std::move(events));
    case DeviceLibrary::kDeviceLink:
      break;
  }
  return std::make_unique<RUV2OVonnector>(std::move(events));
}

}  // namespace connection
