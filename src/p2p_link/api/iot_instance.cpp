#include "p2p_link/api/iot_instance.h"

#include "base/never_destroyed_singleton.h"
#include "p2p_link/api/iot_link.h"

using namespace p2p_link;

base::Handles<iot_t>& p2p_link::instances() {
  return base::NeverDestroyedSingleton<base::Handles<iot_t>>();
}

iot_t::iot_t(const iot_init_info_t& info, const iot_link_ops_t& callbacks) : ops(callbacks) {
  if (info.role == IOT_DEVICE) device.emplace(*this, library, info);
}

void iot_t::StopThreads() {
  if (device) device->StopThreads();
  library->lanSearch().StopSearch();
}

bool iot_t::AddLink(const std::shared_ptr<iot_link_t>& link) {
  if (!links.AddAndGetAddress(link)) return false;
  // If IOT_Deinit has already removed this instance from instances(), it may have missed the new
  // link. So remove the link here.
  if (instances().Find(this)) return true;
  links.Remove(link.get());
  return false;
}

void iot_t::OnLinkOpen(const std::shared_ptr<AcceptedLink>& link) {
  auto opened = std::static_pointer_cast<iot_link_t>(link->sink);
  if (!opened) {
    opened = std::make_shared<iot_link_t>(instances().Find(this), link);
    if (!opened->iot || !AddLink(opened)) return link->Close();
    link->sink = opened;
  }
  opened->CallOnConnect();
}

void iot_t::OnError(int code, const std::string& text) {
  callbackGate.RunIfOpen([&] { RunCallback(ops.on_error, nullptr, nullptr, code, text.c_str()); });
}
