// Tests the library's log, and the tools that applications can use besides endpoints and streams,
// such as files, events and queues.
#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <string>
#include <thread>

#include "rux.h"

namespace {

unsigned char* Bytes(std::string& text) {
  return reinterpret_cast<unsigned char*>(text.data());
}

TEST(Tools, ReturnTheTextsAndHashesOfTheirVersion) {
  IRuxTools* const toolsOne = GetRuxTools();
  IRuxTools* const toolsTwo = RUX2::GetRuxTools();
  const struct {
    long long bytes;
    const char* text;
  } kSpeeds[] = {{1023, "1023B"},     {1024, "1.00KB"},       {1536, "1.50KB"},
                 {1048576, "1.00MB"}, {1610612736, "1.50GB"}, {1LL << 42, "4096.00GB"}};
  char text[40];
  for (const auto& speed : kSpeeds) {
    toolsOne->GetSpeedStr(text, speed.bytes);
    EXPECT_STREQ(text, speed.text);
  }
  std::string abc = "abc";
  EXPECT_EQ(toolsOne->GetMD5(Bytes(abc), 3, text), 32);
  EXPECT_STREQ(text, "900150983cd24fb0d6963f7d28e17f72");
  EXPECT_EQ(toolsOne->GetHashLong(abc.data()), 1191631263u);
  EXPECT_NE(toolsTwo->GetHashLong(abc.data()), 1191631263u);

  sockaddr_in address{};
  address.sin_addr.s_addr = inet_addr("10.0.0.1");
  address.sin_port = htons(8080);
  auto* const generic = reinterpret_cast<sockaddr*>(&address);
  EXPECT_EQ(toolsOne->Addr2Int64(generic, 0), 0x0100000A'901F0000u);
  EXPECT_EQ(toolsTwo->Addr2Int64(generic, 7), 0x00000007'901F0000u ^ 0x0100000Au);

  std::string empty;
  for (IRuxTools* const tools : {toolsOne, toolsTwo}) {
    EXPECT_EQ(tools->Addr2Int64(nullptr, 0), 0u);
    tools->TraceAddr(nullptr);
    EXPECT_EQ(tools->GetHashLong(nullptr), tools->GetHashLong(empty.data()));
  }
}

TEST(Log, ReachesTheSinkUnlessItIsTurnedOff) {
  struct LogRecorder : IRuxLogSink {
    void OnLog(const char* line) override { text += line; }
    std::string text;
  } recorder;
  for (const auto& [settings, writeLog, expected] :
       {std::tuple{GetRuxGlobalCfg(), &DebugStr, "7%s\n"},
        {RUX2::GetRuxGlobalCfg(), &RUX2::DebugStr, "rux** 7%s\n"}}) {
    recorder.text = "";
    settings->logSink = &recorder;
    writeLog("%d%%s\n", 7);
    settings->logSilent = 1;
    writeLog("silent\n");
    settings->logSink = nullptr;
    settings->logSilent = 0;
    EXPECT_EQ(recorder.text, expected);
  }
  GetRuxGlobalCfg()->logSink = &recorder;
  recorder.text = "";
  DebugStr("%s", std::string(5000, 'x').c_str());
  GetRuxGlobalCfg()->logSink = nullptr;
  EXPECT_EQ(recorder.text.size(), 2047u);
}

TEST(Objects, FifoListPassesBytesBetweenThreads) {
  struct Writer : IRuxThreadSink {
    void OnRun() override {
      std::string text = "0123456789";
      for (int i = 0; i < 100; ++i) list->AddBuff(Bytes(text), 10);
    }
    IRuxFifoList* list;
  } writer;
  IRuxFifoList* const list = writer.list = CreateRuxList();
  EXPECT_EQ(list->Wait(1), 0);
  list->EnableEvent(0);
  IRuxThread* const thread = CreateRuxThread();
  thread->SetCB(&writer);
  thread->Start();
  std::string read;
  while (read.size() < 1000) {
    unsigned char part[7];
    const int size = list->GetBuff(part, sizeof part);
    if (size == 0) list->Wait(1000);
    read.append(reinterpret_cast<char*>(part), size);
  }
  thread->Destroy();
  for (size_t i = 0; i < read.size(); ++i) ASSERT_EQ(read[i], static_cast<char>('0' + i % 10));

  unsigned char* copy;
  int length;
  EXPECT_EQ(list->GetBuff(&copy, length), 0);
  IRuxBuff* const buffer = CreateRuxBuff(0);
  std::string text = "abcdef";
  buffer->Bind(Bytes(text), 6);
  buffer->AppendBuff(Bytes(text), 2);
  EXPECT_EQ(buffer->Pop(copy = Bytes(text), 9), 0);
  list->AddBuff(buffer);
  EXPECT_EQ(list->GetBuffSize(), 8);
  ASSERT_EQ(list->GetBuff(&copy, length), 1);
  EXPECT_EQ(std::string(reinterpret_cast<char*>(copy), length), "abcdefab");
  list->FreeBuff(copy);
  list->AddBuff(Bytes(text), 3);
  list->Destroy();
}

TEST(Objects, ReferenceCounterReturnsItsValue) {
  IRuxRef* const object = CreateRuxRef();
  EXPECT_EQ(object->Release(), 0);  // has no effect before AddRef
  EXPECT_EQ(object->AddRef(), 1);
  EXPECT_EQ(object->AddRef(), 2);
  EXPECT_EQ(object->Release(), 1);
  EXPECT_EQ(object->Release(), 0);
}

TEST(Objects, EventWakesOnlyThreadsThatAreWaiting) {
  IRuxEvent* const event = CreateRuxEvent();
  event->SetEvent();
  EXPECT_EQ(event->Wait(1), 0);
  std::atomic<bool> isAwake = false;
  std::thread caller([&] {
    while (!isAwake) {
      event->SetEvent();
      event->ResetEvent();  // has no effect
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
  });
  EXPECT_EQ(event->Wait(-1), 1);
  isAwake = true;
  caller.join();
  event->Destroy();
}

TEST(Objects, FileReturnsTheDataThatWasWritten) {
  std::string path = testing::TempDir() + "rux_file." + std::to_string(getpid());
  IRuxFile* const file = CreateRuxFile();
  EXPECT_EQ(file->OpenFile(path.data(), 0), 0);
  std::string text = "0123456789";
  EXPECT_EQ(file->Write(Bytes(text), 10), 0);
  EXPECT_EQ(file->CreateFile(path.data()), 1);
  EXPECT_EQ(file->Write(Bytes(text), 10), 10);
  file->Close();
  std::wstring wide(path.begin(), path.end());
  EXPECT_EQ(file->OpenFileW(wide.data(), 1), 1);
  EXPECT_EQ(file->GetFileLength(), 10);
  EXPECT_EQ(file->SeekTo(1, -3), 0);
  EXPECT_EQ(file->Read(Bytes(text), 10), 3);
  EXPECT_EQ(text.substr(0, 3), "789");
  file->Destroy();
  std::remove(path.c_str());
}

}  // namespace
