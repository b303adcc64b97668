// Tests many honest clients that together nearly reach the limits of an endpoint. Both versions
// have the same limits, so the tests use only version 2.
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>

#include "test_rux/test_endpoint.h"

namespace rux {
namespace {

using std::chrono::milliseconds;

constexpr Version kVersion = Version::kTwo;
constexpr size_t kRecordingSize = 12'000'000;  // each recording is sent as one message

struct Server : TestEndpoint {
  Server() : TestEndpoint(kVersion) {}
  ~Server() override { Destroy(); }
  void OnStreamRead(IRuxTcp*, unsigned char*, int length) override {
    if (length == 1) std::this_thread::sleep_for(milliseconds(1500));
    ChangeAndNotify([&] { recordingCount += length == kRecordingSize; });
  }
  bool WaitForRecordings(size_t count) {
    return WaitUntil([&] { return recordingCount == count; });
  }
  size_t recordingCount = 0;
};

// Changes a setting of a stream, which may read the setting at the same time.
void StoreSetting(int& setting, int value) {
  std::atomic_ref<int>(setting).store(value);
}

void SendRecording(IRuxTcp* stream, int bytesPerSecond) {
  StoreSetting(stream->GetRuxCfg()->maxDatagramSize, 8000);
  StoreSetting(stream->GetRuxCfg()->writeEventsOn, 0);
  StoreSetting(stream->GetRuxCfg()->fixedRate, bytesPerSecond);
  EXPECT_TRUE(Send(stream, std::string(kRecordingSize, 'r')));
}

// Clients behind one router send 240 MB together, and clients behind another one 72 MB.
TEST(ManyClients, CanSendLongMessagesAtOnce) {
  constexpr int kRate = 5'000'000;
  Server server;
  TestEndpoint office(kVersion), home(kVersion);
  char otherAddress[] = "127.0.0.5";
  EXPECT_TRUE(home->Create(otherAddress, 0));
  std::vector<IRuxTcp*> streams;
  for (int i = 0; i < 20; ++i) streams.push_back(office.Connect(server.address()));
  for (int i = 0; i < 6; ++i) streams.push_back(home.Connect(server.address()));
  for (IRuxTcp* const stream : streams) SendRecording(stream, kRate);
  // Stop each stream just before its message is complete, until all streams have come that far.
  const auto isNearlyDone = [](IRuxTcp* stream) {
    const bool isNearEnd = stream->GetAppBuffAndRuxWndBuffSize() < 1'000'000;
    if (isNearEnd) StoreSetting(stream->GetRuxCfg()->fixedRate, 1);
    return isNearEnd;
  };
  while (server.brokenCount() == 0 &&
         std::ranges::count_if(streams, isNearlyDone) < std::ssize(streams)) {
    std::this_thread::sleep_for(milliseconds(1));
  }
  ASSERT_EQ(server.brokenCount(), 0);
  for (IRuxTcp* const stream : streams) StoreSetting(stream->GetRuxCfg()->fixedRate, kRate);
  EXPECT_TRUE(server.WaitForRecordings(streams.size()));
}

// Five messages of 48 MB stop before their last part. The server then has no memory for another
// long message.
TEST(ManyClients, CanCompleteLongMessagesWhenMemoryRunsOut) {
  constexpr int kRate = 20'000'000;
  constexpr size_t kLastPart = 14'000'000;
  TestEndpoint server(kVersion), office(kVersion);
  const auto send = [&](size_t length, int bytesPerSecond) {
    IRuxTcp* const stream = office.Connect(server.address());
    stream->AddLife();
    StoreSetting(stream->GetRuxCfg()->maxDatagramSize, 8000);
    // With a small window, the server receives little more data after the rate is set to 1.
    StoreSetting(stream->GetRuxCfg()->dataWindowSize, 100);
    StoreSetting(stream->GetRuxCfg()->fixedRate, bytesPerSecond);
    EXPECT_TRUE(Send(stream, std::string(length, 'r')));
    return stream;
  };
  std::vector<IRuxTcp*> early;
  for (int i = 0; i < 5; ++i) early.push_back(send(48'000'000, 1));
  for (IRuxTcp* const stream : early) StoreSetting(stream->GetRuxCfg()->fixedRate, kRate);
  const auto stopsBeforeLastPart = [](IRuxTcp* stream) {
    const bool onlyLastPartLeft = stream->GetAppBuffAndRuxWndBuffSize() < kLastPart;
    if (onlyLastPartLeft) StoreSetting(stream->GetRuxCfg()->fixedRate, 1);
    return onlyLastPartLeft;
  };
  while (std::ranges::count_if(early, stopsBeforeLastPart) < std::ssize(early)) {
    std::this_thread::sleep_for(milliseconds(1));
  }
  IRuxTcp* const late = send(40'000'000, kRate);
  office.WaitForBroken();
  EXPECT_FALSE(late->IsConnected());
  for (IRuxTcp* const stream : early) StoreSetting(stream->GetRuxCfg()->fixedRate, kRate);
  server.WaitForData(early.size());
  late->ReleaseLife();
  for (IRuxTcp* const stream : early) stream->ReleaseLife();
}

// While an event blocks one of the server's two threads, more data arrives than can be queued for
// this thread.
TEST(ManyClients, CanSendToASlowApplication) {
  constexpr size_t kStreams = 16;
  Server server;
  TestEndpoint office(kVersion);
  char localhost[] = "127.0.0.1";
  server->SetServerBlockSize(0);  // the server uses two threads
  EXPECT_TRUE(server->Create(localhost, 0));
  std::vector<IRuxTcp*> streams;
  for (size_t i = 0; i < kStreams; ++i) streams.push_back(office.Connect(server.address()));
  EXPECT_TRUE(Send(streams[0], "x"));
  for (IRuxTcp* const stream : streams) SendRecording(stream, 50'000'000);
  EXPECT_TRUE(server.WaitForRecordings(kStreams));
}

}  // namespace
}  // namespace rux
