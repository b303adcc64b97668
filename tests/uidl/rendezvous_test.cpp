// Tests which requests the servers get at which time. The time is simulated.
#include "uidl/connect/rendezvous.h"

#include <gtest/gtest.h>

#include "base/udp.h"

namespace uidl {
namespace {

using std::chrono::seconds;

constexpr char kUid[] = "DEVICEWITHSERVERS002";
constexpr size_t kServers = 2;

// An attempt to connect to a device that is registered with two simulated servers.
class RendezvousTest : public testing::Test {
 protected:
  // Starts the attempt, and continues it until the first server reports the device online.
  void StartUntilDeviceOnline(const ConnectTimeouts& timeouts, uint32_t deviceVersion,
                              uint8_t deviceRouter) {
    Endpoint::Options options;
    options.masters = {};
    endpoint_ = Endpoint::Start(options);
    link_ = Link::Create(endpoint_, Role::kClient, kUid, Link::MakeRandomId(), {},
                         endpoint_->ReserveSessionSlot());
    const auto masters = std::make_shared<MasterAddresses>(1, std::vector<sockaddr_in>{});
    masters->AddResolvedAddresses(0, {Address(master_)});
    portSearch_.emplace(endpoint_);
    lanSearch_.emplace(endpoint_, link_, false);
    rendezvous_.emplace(endpoint_, link_, masters, Rendezvous::Options{timeouts, {}, false},
                        *portSearch_, *lanSearch_);
    endpoint_->publicAddresses().SetRouterType(kKeepsPort);
    rendezvous_->RunDueTasks(now_);

    // The answer's fields: number of items at offset 70, type of the item at 72 (2 for servers),
    // size of the item at 74, addresses of the servers at 76.
    Message masterAnswer(MSG_QUERY_DEVICE5_R, kToClient, 76 + kServers * kAddressSize);
    masterAnswer.SetByte(70, 1);
    masterAnswer.SetByte(72, 2);
    masterAnswer.SetByte(74, kServers * kAddressSize);
    for (size_t i = 0; i < kServers; ++i) {
      masterAnswer.SetAddress(76 + i * kAddressSize, Address(servers_[i]));
    }
    rendezvous_->OnMessage(masterAnswer, {nullptr, Address(master_)});
    for (const base::UdpSocket& server : servers_) {
      rendezvous_->OnMessage(Message(MSG_HELLO_R, kToClient, 32), {nullptr, Address(server)});
    }
    Message presenceAnswer(MSG_PRECHECK_R, kToClient, 60);
    presenceAnswer.SetByte(52, deviceRouter);
    presenceAnswer.SetNumber32(56, deviceVersion);
    rendezvous_->OnMessage(presenceAnswer, {nullptr, Address(servers_[0])});
  }
  void TearDown() override { link_->Close(); }

  // Advances the simulated time.
  void AdvanceTime(milliseconds time) { rendezvous_->RunDueTasks(now_ += time); }
  // Returns how many messages with this command each server has received since the last call.
  std::vector<int> CountMessages(Command command) {
    std::vector<int> counts;
    for (base::UdpSocket& server : servers_) {
      int& count = counts.emplace_back();
      while (const auto datagram = server.Receive(Clock::now())) {
        const auto message = Message::Read(datagram->data);
        if (message && message->command() == command) ++count;
      }
    }
    return counts;
  }
  void OfferRelay(size_t server) {
    rendezvous_->OnMessage(Message(MSG_RLY_REQUEST_R, kToClient, 40),
                           {nullptr, Address(servers_[server])});
  }

  static sockaddr_in Address(const base::UdpSocket& socket) {
    return *base::ParseIpv4("127.0.0.1", socket.port());
  }

  static constexpr uint32_t kOldDevice = 0x010D0104;

  base::UdpSocket master_;
  std::array<base::UdpSocket, kServers> servers_;
  std::shared_ptr<Endpoint> endpoint_;
  std::shared_ptr<Link> link_;
  std::optional<PortSearch> portSearch_;
  std::optional<LanSearch> lanSearch_;
  std::optional<Rendezvous> rendezvous_;
  Clock::time_point now_ = Clock::now();
};

using Counts = std::vector<int>;

// If the device's router changes ports, only one server gets a request. If the device can be
// reached only over TCP, none does.
TEST_F(RendezvousTest, RequestsHolePunchingDependingOnTheRouterType) {
  for (const auto& [deviceRouter, expected] :
       {std::pair(kKeepsPort, Counts{1, 1}), std::pair(kChangesPort, Counts{1, 0}),
        std::pair(kOnlyTcp, Counts{0, 0})}) {
    StartUntilDeviceOnline({}, kLibraryVersion, deviceRouter);
    EXPECT_EQ(CountMessages(MSG_P2P_REQUEST), expected) << int(deviceRouter);
    link_->Close();
  }
}

// Each relay request makes an older device reserve a session. Once a server accepts, the other
// servers get no more requests.
TEST_F(RendezvousTest, UsesOnlyOneRelayForOlderDevices) {
  StartUntilDeviceOnline({.p2p = seconds(0)}, kOldDevice, kKeepsPort);
  EXPECT_EQ(CountMessages(MSG_RLY_REQUEST), (Counts{1, 1}));
  OfferRelay(1);
  OfferRelay(0);
  EXPECT_EQ(CountMessages(MSG_RLY_SESSION_INFO_REQUEST), (Counts{0, 1}));
  for (const auto& [command, expected] : {std::pair(MSG_RLY_REQUEST, Counts{0, 0}),
                                          std::pair(MSG_RLY_SESSION_INFO_REQUEST, Counts{0, 3})}) {
    for (int i = 0; i < 3; ++i) AdvanceTime(milliseconds(500));
    EXPECT_EQ(CountMessages(command), expected);
  }
}

// Hole punching has a time limit, after which relays are requested. Relays over TCP are slower, and
// must not be tried before.
TEST_F(RendezvousTest, RequestsRelaysForOlderDevicesOnlyAfterHolePunching) {
  StartUntilDeviceOnline({.p2pBeforeRelay = milliseconds(5500)}, kOldDevice, kKeepsPort);
  AdvanceTime(milliseconds(5400));
  EXPECT_EQ(CountMessages(MSG_RLY_REQUEST), (Counts{0, 0}));
  EXPECT_FALSE(rendezvous_->HasWaitedForRelays(milliseconds(0)));
  AdvanceTime(milliseconds(200));
  EXPECT_EQ(CountMessages(MSG_RLY_REQUEST), (Counts{1, 1}));
}

}  // namespace
}  // namespace uidl
