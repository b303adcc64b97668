/*
 * Runs camera sessions on top of a LinkDevice. Incoming messages reach a session through the
 * device's callback, and the play thread asks the device about every 5 ms to let the sessions send
 * due frames. Both paths run on the device's thread and take mutex_, which SetFaults also takes to
 * change the faults from another thread.
 */
#include "test_devices/link_camera.h"

namespace test_devices {

// A client's link, with the session that serves this client.
struct LinkCamera::Peer final : Link {
  Peer(LinkClient& client, CameraState& state, bool numbersFrames)
      : client(client), session(state, *this, numbersFrames) {}

  void Send(std::string_view head, std::string_view payload) override {
    client.Send(std::string(head) + std::string(payload));
  }
  size_t GetUnsentSize() const override { return 0; }
  void Close() override {}

  LinkClient& client;
  LinkSession session;
};

LinkCamera::LinkCamera(CameraOptions options, bool numbersFrames)
    : numbersFrames_(numbersFrames),
      state_{std::move(options), {}, {}},
      device_(
          [this](LinkClient& client, std::string_view message) {
            const std::lock_guard lock(mutex_);
            GetPeer(client).session.Receive(message);
          },
          {}, {}, "127.0.0.1", state_.options.port),
      playThread_([this] { RunPlayThread(); }) {}

LinkCamera::~LinkCamera() {
  {
    const std::lock_guard lock(stopMutex_);
    stop_ = true;
  }
  stopped_.notify_all();
  // device_ must still be running here, because the play thread may be waiting inside ForEachLink
  // for the device's thread.
  playThread_.join();
}

LinkCamera::Peer& LinkCamera::GetPeer(LinkClient& client) {
  // The caller holds mutex_. The first use of a session number creates the peer, which then keeps
  // a reference to that client.
  std::unique_ptr<Peer>& peer = peers_[client.session];
  if (!peer) peer = std::make_unique<Peer>(client, state_, numbersFrames_);
  return *peer;
}

// Repeatedly makes the device's thread send the frames that are due.
void LinkCamera::RunPlayThread() {
  std::unique_lock lock(stopMutex_);
  while (!stopped_.wait_for(lock, base::milliseconds(5), [this] { return stop_; })) {
    device_.ForEachLink([this](LinkClient& client) {
      const std::lock_guard lock(mutex_);
      GetPeer(client).session.SendDueData(base::Clock::now());
    });
  }
}

bool LinkCamera::WaitForRequest(std::string_view text, int count) const {
  return state_.requests.WaitForRequest(text, count, std::chrono::seconds(20));
}

void LinkCamera::SetFaults(const Faults& faults) {
  const std::lock_guard lock(mutex_);
  state_.faults = faults;
}

void LinkCamera::Send(std::string_view message) {
  device_.ForEachLink([&](LinkClient& client) { client.Send(message); });
}

}  // namespace test_devices
