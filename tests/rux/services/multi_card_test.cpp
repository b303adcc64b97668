// Streams over several network cards.
#include <gmock/gmock.h>

#include <future>
#include <set>

#include "rux/core/message_buffer.h"
#include "test_rux/raw_peer.h"

namespace rux {
namespace {

class MultiCardTest : public testing::TestWithParam<Version> {};

INSTANTIATE_TEST_SUITE_P(Versions, MultiCardTest, testing::Values(Version::kOne, Version::kTwo),
                         VersionName);

class MultiCardEndpoint : public TestEndpoint {
 public:
  using TestEndpoint::TestEndpoint;
  ~MultiCardEndpoint() override { Destroy(); }

  void OnStreamConnect(IRuxTcp* stream, int result) override {
    TestEndpoint::OnStreamConnect(stream, result);
    ChangeAndNotify([&] { streams_.push_back(stream); });
  }
  void OnMultCardConnect(IMultCardTcp* card, int, int members) override {
    ChangeAndNotify([&] { card_ = card, members_ = members; });
  }
  void OnMultCardRead(IMultCardTcp*, unsigned char* data, int length) override {
    ChangeAndNotify([&] { blocks_.emplace_back(data, data + length); });
  }
  void OnMultCardBroken(IMultCardTcp*) override {
    ChangeAndNotify([&] { ++brokenCards_; });
  }

  IMultCardTcp* WaitForCard(int members) {
    EXPECT_TRUE(WaitUntil([&] { return card_ != nullptr; }));
    EXPECT_EQ(members_, members);
    return card_;
  }
  std::vector<std::string> WaitForBlocks(size_t count) {
    EXPECT_TRUE(WaitUntil([&] { return blocks_.size() >= count; }));
    return blocks_;
  }
  size_t CountBlocks() {
    size_t count = 0;
    ChangeAndNotify([&] { count = blocks_.size(); });
    return count;
  }
  std::vector<IRuxTcp*> WaitForStreams(size_t count) {
    EXPECT_TRUE(WaitUntil([&] { return streams_.size() >= count; }));
    return streams_;
  }
  size_t brokenCards() {
    size_t count = 0;
    ChangeAndNotify([&] { count = brokenCards_; });
    return count;
  }
  void WaitForBrokenCards(size_t count = 1) {
    EXPECT_TRUE(WaitUntil([&] { return brokenCards_ >= count; }));
  }

 private:
  std::vector<IRuxTcp*> streams_;
  IMultCardTcp* card_ = nullptr;
  int members_ = 0;
  std::vector<std::string> blocks_;
  size_t brokenCards_ = 0;
};

bool SendBlock(IMultCardTcp* card, std::string block) {
  const auto end = base::Clock::now() + std::chrono::seconds(60);
  while (base::Clock::now() < end) {
    if (card->SendBuff(reinterpret_cast<unsigned char*>(block.data()),
                       static_cast<int>(block.size()))) {
      return true;
    }
    card->GetWaitEvent()->Wait(100);
  }
  return false;
}

TEST_P(MultiCardTest, BlocksArriveInOrderWhenAMemberIsClosed) {
  MultiCardEndpoint server(GetParam()), client(GetParam());
  IMultCardTcp* const card = client->CreateMultCard();
  char firstIp[] = "127.0.0.1", secondIp[] = "127.0.0.3";
  EXPECT_TRUE(card->AddBinding(0, firstIp, 0));
  EXPECT_TRUE(card->AddBinding(0, secondIp, 0));
  EXPECT_EQ(card->AddBinding(0, firstIp, ntohs(client.address().sin_port)), 0);
  EXPECT_EQ(card->Connect(firstIp, ntohs(server.address().sin_port)), 1);
  client.WaitForCard(2);
  IMultCardTcp* const accepted = server.WaitForCard(1);
  EXPECT_TRUE(card->IsConnected());
  EXPECT_EQ(card->GetMultCardDesID(), accepted->GetMultCardID());
  EXPECT_EQ(card->SendBuff(nullptr, 0), 0);
  EXPECT_EQ(card->SendBuff(nullptr, 5), 0);
  std::string tooLong(64 << 20, 'l');  // no member could ever send this block
  EXPECT_EQ(card->SendBuff(reinterpret_cast<unsigned char*>(tooLong.data()), 64 << 20), 0);

  std::vector<std::string> blocks;
  for (int i = 0; i < 400; ++i) blocks.push_back(std::to_string(i) + std::string(i * 7, 'p'));
  for (size_t i = 0; i < blocks.size(); ++i) {
    if (i == blocks.size() / 2) server.WaitForStream()->Close();
    ASSERT_TRUE(SendBlock(card, blocks[i]));
  }
  EXPECT_THAT(server.WaitForBlocks(blocks.size()), testing::ElementsAreArray(blocks));
  EXPECT_TRUE(SendBlock(accepted, "back"));
  EXPECT_THAT(client.WaitForBlocks(1), testing::ElementsAre("back"));
  card->Destroy();
  server.WaitForBrokenCards();
}

// The members have their own endpoints. So the endpoint of the multi-card stream can be closed.
TEST_P(MultiCardTest, ConnectsWhileItsEndpointIsClosed) {
  MultiCardEndpoint server(GetParam()), client(GetParam());
  client->Dettach();
  IMultCardTcp* const card = client->CreateMultCard();
  char localhost[] = "127.0.0.1";
  EXPECT_EQ(card->Connect(localhost, ntohs(server.address().sin_port)), 0);
  EXPECT_TRUE(card->AddBinding(0, localhost, 0));
  EXPECT_EQ(card->Connect(nullptr, 0), 1);
  client.WaitForBrokenCards();
  card->Connect(localhost, ntohs(server.address().sin_port));
  client.WaitForCard(1);
  server.WaitForCard(1);
  client.Destroy();
  EXPECT_FALSE(card->IsConnected());
  card->Destroy();
  server.WaitForBrokenCards();
}

TEST_P(MultiCardTest, ConnectsAgainAfterClose) {
  MultiCardEndpoint server(GetParam()), client(GetParam());
  IMultCardTcp* const card = client->CreateMultCard();
  char localhost[] = "127.0.0.1";
  EXPECT_TRUE(card->AddBinding(0, localhost, 0));
  for (size_t count = 1; count <= 2; ++count) {
    card->Connect(localhost, ntohs(server.address().sin_port));
    EXPECT_TRUE(SendBlock(card, "there"));
    EXPECT_EQ(server.WaitForBlocks(count).size(), count);
    EXPECT_TRUE(SendBlock(server.WaitForCard(1), "back"));
    EXPECT_EQ(client.WaitForBlocks(count).size(), count);
    card->Close();
    client.WaitForBrokenCards(count);
  }
  card->Destroy();
}

// Normal streams of a low-cost endpoint don't report when data has arrived. Members must report
// this, or the multi-card stream would stop sending.
TEST_P(MultiCardTest, LowCostEndpointDoesNotStopSending) {
  MultiCardEndpoint server(GetParam()), client(GetParam());
  server->LowCost();
  IMultCardTcp* const card = client->CreateMultCard();
  char localhost[] = "127.0.0.1";
  EXPECT_TRUE(card->AddBinding(0, localhost, 0));
  card->Connect(localhost, ntohs(server.address().sin_port));
  IMultCardTcp* const accepted = server.WaitForCard(1);
  constexpr int kBlocks = 5000;  // more blocks than SendBuff accepts before the first has arrived
  for (int i = 0; i < kBlocks; ++i) ASSERT_TRUE(SendBlock(accepted, "piece"));
  client.WaitForBlocks(kBlocks);
  card->Destroy();
}

// Simulates a client with one member of a multi-card stream, that is, one of the streams that a
// multi-card stream consists of. The test decides which blocks the client sends over this member.
class RawMember {
 public:
  // Connects to the server. If "firstMember" is null, the server creates a new multi-card stream
  // for this member. Otherwise, the member is added to the multi-card stream of "firstMember". If
  // "isConfirmed" is false, the client doesn't choose a stream yet. Call JoinStreamOf later.
  RawMember(Version version, const sockaddr_in& to, const RawMember* firstMember = nullptr,
            bool isConfirmed = true)
      : version_(version),
        peer_(version, to, "127.0.0.77"),
        stream_(peer_.Connect({.streamId = 1, .isMultiCard = true})) {
    // Announce the member.
    Send(0, AddLengthPrefix(EncodeWord(0) + '\1' + EncodeWord(kId) + EncodeWord(0)));
    std::string answer;  // 4 bytes for the length and 7 bytes, which end with the server's new id
    while (answer.size() != 4 + 7) {
      const Packet packet = peer_.Receive();
      if (packet.type == Packet::kData) answer = packet.payload;
    }
    id_ = answer.substr(9);
    if (!isConfirmed) return;
    firstMember ? JoinStreamOf(*firstMember, 1) : ConfirmOwnStream(1);
  }

  // Both functions ask the server to add this member to a multi-card stream: to the stream of
  // another member, or to the stream that the server has created for this member. "index" is the
  // number of the packet that contains the request.
  void JoinStreamOf(const RawMember& other, uint16_t index) {
    Send(index, AddLengthPrefix(other.id_ + '\3' + EncodeWord(kId) + id_));
  }
  void ConfirmOwnStream(uint16_t index) {
    Send(index, AddLengthPrefix(id_ + '\4' + EncodeWord(kId) + id_));
  }

  std::string MakeBlock(int number, const std::string& data) const {
    const std::string bigEndian = EncodeWord(number);
    const std::string encodedNumber =
        version_ == Version::kOne ? bigEndian : std::string(bigEndian.rbegin(), bigEndian.rend());
    return AddLengthPrefix(encodedNumber + '\5' + data);
  }
  // Sends a packet with this index. "blocks" contains one or more blocks that MakeBlock has
  // returned. The constructor has already used the indexes 0 and 1.
  void Send(uint16_t index, const std::string& blocks) { peer_.SendData(stream_, index, blocks); }
  void Close() { peer_.Send({.type = Packet::kClose, .streamId = stream_}); }

 private:
  static constexpr int kId = 3;

  static std::string EncodeWord(int number) {
    return {static_cast<char>(number >> 8), static_cast<char>(number)};
  }

  const Version version_;
  RawPeer peer_;
  const uint16_t stream_;  // the id that the server has given the stream
  std::string id_;
};

// The server doesn't tell a removed stream that the endpoint is destroyed. So if the application
// still used this stream, it would use freed memory.
TEST_P(MultiCardTest, ClientCannotRemoveAStreamInUse) {
  for (const bool joinsItself : {true, false}) {
    MultiCardEndpoint server(GetParam());
    RawMember member(GetParam(), server.address(), joinsItself ? &member : nullptr);
    if (joinsItself) member.ConfirmOwnStream(2);
    IMultCardTcp* const card = server.WaitForCard(1);
    card->AddLife();
    if (!joinsItself) {
      const RawMember other(GetParam(), server.address());
      member.JoinStreamOf(other, 2);
    }
    member.Send(3, member.MakeBlock(0, "data"));
    server.WaitForBlocks(1);
    server.Destroy();
    card->Destroy();
  }
}

// The application keeps a stream whose connection has ended. Then the client removes this stream.
TEST_P(MultiCardTest, ClientRemovesAStreamThatTheApplicationKeeps) {
  MultiCardEndpoint server(GetParam());
  RawMember first(GetParam(), server.address(), nullptr, false);
  RawMember second(GetParam(), server.address(), &first);
  IMultCardTcp* const card = server.WaitForCard(1);
  card->AddLife();
  second.Close();
  server.WaitForBrokenCards();
  unsigned char data[] = "data";
  while (card->SendBuff(data, sizeof data)) {
  }
  const RawMember third(GetParam(), server.address());
  first.JoinStreamOf(third, 1);
  first.Send(2, first.MakeBlock(0, "data"));
  server.WaitForBlocks(1);
  EXPECT_TRUE(card->GetWaitEvent()->Wait(0));
  server.Destroy();
  EXPECT_FALSE(card->SendBuff(data, sizeof data));
  card->Destroy();
}

// After a restart of the server, a client must not join the stream of another client. The server
// distinguishes them by their ids.
TEST_P(MultiCardTest, ClientsHaveDifferentIds) {
  std::set<int> ids;
  for (int i = 0; i < 4; ++i) {
    MultiCardEndpoint client(GetParam());
    IMultCardTcp* const card = client->CreateMultCard();
    ids.insert(card->GetMultCardID());
    card->Destroy();
  }
  EXPECT_GT(ids.size(), 1);
}

// The client connects again before it has noticed that its old connection is dead. So it still
// names its old stream. The restarted server doesn't know the id of this stream, or has given the
// id to a new stream.
TEST_P(MultiCardTest, ConnectsAgainAfterARestartOfTheServer) {
  for (const bool hasOtherClient : {false, true}) {
    MultiCardEndpoint server(GetParam()), restartedServer(GetParam()), client(GetParam());
    std::optional<RawMember> otherClient;
    if (hasOtherClient) otherClient.emplace(GetParam(), server.address());
    IMultCardTcp* const card = client->CreateMultCard();
    char localhost[] = "127.0.0.1";
    EXPECT_TRUE(card->AddBinding(0, localhost, 0));
    card->Connect(localhost, ntohs(server.address().sin_port));
    EXPECT_TRUE(SendBlock(card, "old"));
    server.WaitForBlocks(1);
    for (int attempt = 0; attempt < 100 && restartedServer.CountBlocks() == 0; ++attempt) {
      card->Connect(localhost, ntohs(restartedServer.address().sin_port));
      SendBlock(card, "new");
      std::this_thread::sleep_for(std::chrono::milliseconds(200));
      server.Destroy();
    }
    EXPECT_GT(restartedServer.CountBlocks(), 0);
    card->Destroy();
  }
}

// Block 0 never arrives. The server can't refuse the later blocks, because it has acknowledged
// them.
TEST_P(MultiCardTest, ClosesWhenTooMuchDataWaitsForALostBlock) {
  MultiCardEndpoint server(GetParam());
  RawMember member(GetParam(), server.address());
  server.WaitForCard(1);
  const std::string data(59'000, 'p');
  const auto isClosed = [&] { return server.brokenCards() > 0; };
  // The blocks are repeated, because some are lost when the socket's receive buffer is full.
  for (int round = 0; round < 100 && !isClosed(); ++round) {
    for (uint16_t number = 1; number < 1500 && !isClosed(); ++number) {
      member.Send(number + 1, member.MakeBlock(number, data));
      if (number % 20 == 0) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
  }
  server.WaitForBrokenCards();
}

// The thread of the first member is blocked in an event. Meanwhile, the second member must not
// acknowledge blocks that the server can't store.
TEST_P(MultiCardTest, LosesNoBlocksWhileAnEventBlocks) {
  struct BlockingServer : MultiCardEndpoint {
    using MultiCardEndpoint::MultiCardEndpoint;
    ~BlockingServer() override { Destroy(); }
    void OnMultCardRead(IMultCardTcp* card, unsigned char* data, int length) override {
      MultiCardEndpoint::OnMultCardRead(card, data, length);
      if (length == 5) eventMayEnd.get_future().wait();
    }
    std::promise<void> eventMayEnd;
  } server(GetParam());
  RawMember first(GetParam(), server.address()), second(GetParam(), server.address(), &first);
  first.Send(2, first.MakeBlock(0, "sleep"));
  server.WaitForBlocks(1);
  constexpr int kPackets = 200, kBlocksPerPacket = 100;
  const auto sendAll = [&] {
    for (int packet = 0; packet < kPackets; ++packet) {
      std::string blocks;
      for (int i = 1; i <= kBlocksPerPacket; ++i)
        blocks += second.MakeBlock(packet * kBlocksPerPacket + i, "p");
      second.Send(static_cast<uint16_t>(packet + 2), blocks);
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
  };
  sendAll();
  server.eventMayEnd.set_value();
  constexpr size_t kAllBlocks = kPackets * kBlocksPerPacket + 1;
  for (int round = 0; round < 100 && server.CountBlocks() < kAllBlocks; ++round) sendAll();
  EXPECT_EQ(server.CountBlocks(), kAllBlocks);
}

TEST_P(MultiCardTest, DistributesBlocksAmongItsMembers) {
  MultiCardEndpoint server(GetParam()), client(GetParam());
  RuxTcpCfg* const settings = server->GetPreCreateRuxTcpCfg();
  settings->applyToNewStreams = 1;
  settings->fixedRate = 2'000'000;
  IMultCardTcp* const card = client->CreateMultCard();
  char firstIp[] = "127.0.0.1", secondIp[] = "127.0.0.3";
  EXPECT_TRUE(card->AddBinding(0, firstIp, 0));
  EXPECT_TRUE(card->AddBinding(0, secondIp, 0));
  card->Connect(firstIp, ntohs(server.address().sin_port));
  client.WaitForCard(2);
  const std::vector<IRuxTcp*> members = server.WaitForStreams(2);
  IMultCardTcp* const accepted = server.WaitForCard(1);
  // The server uses a member only after it has received two messages from the client over it: the
  // announcement and the confirmation.
  constexpr int kSetupMessages = 2;
  const auto end = base::Clock::now() + std::chrono::seconds(30);
  for (IRuxTcp* member : members) {
    while (std::atomic_ref(member->GetRuxInfo()->dataRead) < kSetupMessages &&
           base::Clock::now() < end) {
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
  }
  for (int i = 0; i < 300; ++i) ASSERT_TRUE(SendBlock(accepted, std::string(10'000, 'p')));
  client.WaitForBlocks(300);
  // Each of the two members should carry about 150 blocks, but a busy machine can delay one member.
  for (IRuxTcp* member : members) EXPECT_GT(std::atomic_ref(member->GetRuxInfo()->dataSent), 50);
  card->Destroy();
}

// A gateway forwards pictures to a viewer over two slow network cards. The gateway drops a picture
// after it has waited 100 times for free space.
TEST_P(MultiCardTest, EventsCanWaitForFreeSpace) {
  struct Gateway : TestEndpoint {
    using TestEndpoint::TestEndpoint;
    ~Gateway() override { Destroy(); }
    void OnStreamRead(IRuxTcp*, unsigned char* data, int length) override {
      for (int waits = 0; waits < 100 && !viewer->SendBuff(data, length); ++waits) {
        viewer->GetWaitEvent()->Wait(1000);
      }
    }
    IMultCardTcp* viewer = nullptr;
  } gateway(GetParam());
  MultiCardEndpoint gatewayOutput(GetParam()), viewer(GetParam());
  TestEndpoint camera(GetParam());
  RuxTcpCfg* const settings = gatewayOutput->GetPreCreateRuxTcpCfg();
  settings->applyToNewStreams = 1;
  settings->fixedRate = 1'000'000;
  IMultCardTcp* const card = viewer->CreateMultCard();
  char firstIp[] = "127.0.0.1", secondIp[] = "127.0.0.3";
  EXPECT_TRUE(card->AddBinding(0, firstIp, 0));
  EXPECT_TRUE(card->AddBinding(0, secondIp, 0));
  card->Connect(firstIp, ntohs(gatewayOutput.address().sin_port));
  viewer.WaitForCard(2);
  gateway.viewer = gatewayOutput.WaitForCard(1);
  gateway.viewer->SetFloatSize(50'000);
  IRuxTcp* const stream = camera.Connect(gateway.address());
  std::vector<std::string> pictures;
  for (int i = 0; i < 200; ++i) {
    pictures.push_back(std::to_string(i) + std::string(5000, 'p'));
    EXPECT_TRUE(SendWhenPossible(stream, pictures.back()));
  }
  EXPECT_THAT(viewer.WaitForBlocks(pictures.size()), testing::ElementsAreArray(pictures));
  card->Destroy();
}

}  // namespace
}  // namespace rux
