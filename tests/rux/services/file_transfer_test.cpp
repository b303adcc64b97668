/*
 * Runs a sending and a receiving CFileBase against each other in one process, with real files in a
 * temporary folder but without a network. Each side writes commands and data to its own
 * FakeStream, and Transfer carries them across: commands in both directions first, then data from
 * the sender to the receiver, with a report of delivery after each piece. The tests control the
 * order of events by stopping this loop early, by cancelling while something is still queued, or
 * by acting inside a sink's event. They then check the files on disk and the event letters that
 * each Sink has collected.
 */
#include "rux/services/file_transfer.h"

#include <gmock/gmock.h>
#include <signal.h>
#include <sys/resource.h>
#include <unistd.h>

#include <deque>
#include <filesystem>
#include <fstream>
#include <iterator>

namespace rux {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// This is 2,097,152 bytes. A transfer that breaks off 100,000 bytes after the first block must
// resume at exactly this position.
constexpr int64_t kBlockSize = 2 << 20;

std::string ReadFile(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

std::string MakeContent(size_t size) {
  std::string content(size, '\0');
  // The shift binds tighter than the XOR, so this is (i * 31) ^ (i >> 11), cut to its low byte.
  // The product alone repeats after 256 bytes, but the second term changes every 2048 bytes: byte
  // 0 is 0, and byte 2048 is 0 ^ 1 = 1. So data at a slightly wrong position is noticed.
  for (size_t i = 0; i < size; ++i) content[i] = static_cast<char>(i * 31 ^ i >> 11);
  return content;
}

// A simulated stream. It stores what one side sends until the test passes it to the other side.
class FakeStream : public StreamOutput {
 public:
  bool IsConnected() override { return isConnected; }
  // Four pieces fill the stream. With a longer file, the sender has to stop and continue later.
  bool CanSendData() override { return data.size() < 4; }
  bool HasUndeliveredData() override { return !data.empty(); }
  bool SendData(std::string_view piece) override {
    if (!CanSendData()) return false;
    data.emplace_back(piece);
    return true;
  }
  void SendMessage(std::string_view message) override { messages.emplace_back(message); }

  bool isConnected = true;
  std::deque<std::string> data, messages;
};

// Answers every offer, and records all other events as letters: s started, d done, b broken, e
// error, p position.
struct Sink : IRuxFSink {
  // For a resumable file, the answer is always 2, which asks to continue it. Otherwise, 1 accepts
  // the offer and 0 refuses it.
  int OnFileOffer(FileOffer*, int isResumable) override { return isResumable ? 2 : answer; }
  void OnFileStart(const char*, int) override { events += "s"; }
  int OnFileBroken(int) override {
    events += "b";
    return 0;
  }
  void OnFileDone(const char* path, int) override {
    events += "d";
    donePath = path;
  }
  void OnFilePosition(long long newPosition, int) override {
    events += "p";
    position = newPosition;
  }
  void OnFileError(int) override { events += "e"; }
  // Transfer compares this sum with its limit. It counts only bytes that came over the stream, not
  // those that a resumed file already had.
  void OnFileReadData(const unsigned char*, long long size) override { receivedBytes += size; }
  void OnFileSendProgress(long long bytes) override { sentBytes += bytes; }

  int answer = 1;
  std::string events, donePath;
  long long position = 0, receivedBytes = 0, sentBytes = 0;
};

class FileTransfer : public testing::TestWithParam<Version> {
 protected:
  // The stream is declared before "files", which refers to it and so must be destroyed first. The
  // callback holds "this", so a Peer must stay where it was constructed. MakeReceiver can still
  // return one by value, because the result is built directly in the caller's variable.
  struct Peer {
    explicit Peer(
        Version version, std::function<void(CFileBase&)> onOffer = [](CFileBase&) {})
        : files(stream, version, [this, onOffer] { onOffer(files); }) {}
    FakeStream stream;
    CFileBase files;
  };

  void SetUp() override {
    RuxGlobalInit();
    RUX2::RuxGlobalInit();
    std::filesystem::create_directories(folder_ + "/to");
    std::filesystem::create_directories(folder_ + "/from");
  }
  void TearDown() override { std::filesystem::remove_all(folder_); }

  std::string MakeFile(const std::string& name, const std::string& content) const {
    // The temporary stream is closed at the end of this statement, so the content is written
    // before the path is returned. An existing file with this name is replaced.
    std::ofstream(folder_ + "/from/" + name, std::ios::binary) << content;
    return folder_ + "/from/" + name;
  }

  static void DeliverMessages(FakeStream& from, Peer& to) {
    while (!from.messages.empty()) {
      const std::string message = from.messages.front();
      from.messages.pop_front();
      EXPECT_TRUE(IsFileCommand(message));
      to.files.OnFileCommand(message);
    }
  }

  // Passes messages and data to the other side until nothing is left, or until "sink" has received
  // "size" bytes.
  void Transfer(Peer& sender, Peer& receiver, const Sink* sink = nullptr,
                long long size = 0) const {
    // After both deliveries, only the sender can have something new in its queues, as its reaction
    // to the receiver's messages. So if these queues are empty, nothing is left on either side.
    for (;;) {
      DeliverMessages(sender.stream, receiver);
      DeliverMessages(receiver.stream, sender);
      if (sender.stream.data.empty() && sender.stream.messages.empty()) return;
      while (!sender.stream.data.empty()) {
        // The limit is checked before each piece. So the piece that reaches it is still delivered,
        // and the rest stays in the stream.
        if (sink && sink->receivedBytes >= size) return;
        const std::string piece = sender.stream.data.front();
        sender.stream.data.pop_front();
        receiver.files.OnFileData(piece);
        // FakeStream can't report a delivery itself, so the loop does it. The piece has already
        // left the stream, because the sender may use the free place at once.
        sender.files.OnDataDelivered(piece.size());
      }
    }
  }

  // The sink must live as long as the receiver. It may be null: then the folder alone is enough to
  // accept files.
  Peer MakeReceiver(Sink* sink) const {
    return Peer(GetParam(), [this, sink](CFileBase& files) {
      files.SetSaveFileDir(folder_ + "/to");
      files.SetFSink(sink);
    });
  }

  std::vector<std::string> ListReceivedFiles() const {
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(folder_ + "/to")) {
      names.push_back(entry.path().filename());
    }
    std::sort(names.begin(), names.end());
    return names;
  }

  // The process id separates test programs that run at the same time. Tests of one process share
  // this folder, so TearDown must delete it before the next test.
  const std::string folder_ = testing::TempDir() + "rux_files." + std::to_string(getpid());
};

INSTANTIATE_TEST_SUITE_P(Versions, FileTransfer, testing::Values(Version::kOne, Version::kTwo));

TEST_P(FileTransfer, TransfersFilesOfDifferentLengths) {
  Sink senderSink, receiverSink;
  Peer sender(GetParam());
  Peer receiver(GetParam(), [&](CFileBase& files) {
    files.SetSaveFileDir(folder_ + "/to/new");
    files.SetFSink(&receiverSink);
  });
  sender.files.SetFSink(&senderSink);
  // The last file is 10 bytes longer than a block. The receiver adds a trailer of 57 bytes to an
  // incomplete file. The last 10 bytes overwrite only a part of this trailer, so the receiver must
  // remove the rest.
  for (const int64_t size : {0, 19, 20480, static_cast<int>(kBlockSize + 10)}) {
    senderSink.events = receiverSink.events = "";
    const std::string name = "file" + std::to_string(size), content = MakeContent(size);
    ASSERT_TRUE(sender.files.SendFile(MakeFile(name, content)));
    Transfer(sender, receiver);
    EXPECT_EQ(senderSink.events, "sd") << size;
    EXPECT_EQ(receiverSink.events, "d") << size;
    EXPECT_EQ(receiverSink.donePath, folder_ + "/to/new/" + name);
    EXPECT_TRUE(ReadFile(receiverSink.donePath) == content) << size;
    EXPECT_TRUE(sender.files.IsDone(true) && receiver.files.IsDone(false));
    // The result is a fraction, so 1 means complete. The empty file must give 1 too, although its
    // sent bytes divided by its length would be 0 / 0.
    EXPECT_EQ(sender.files.GetPercent(true), 1);
  }
  EXPECT_THAT(ListReceivedFiles(), ElementsAre("new"));
}

// If a file stayed open, deleting it wouldn't free its disk space.
TEST_P(FileTransfer, SenderClosesFilesAfterTheTransfer) {
  // On Linux, this folder has one link for each open descriptor of the process. The links contain
  // resolved paths, so "path" is resolved too. This works only while the file exists.
  const auto isOpen = [](const std::string& path) {
    return std::ranges::any_of(
        std::filesystem::directory_iterator("/proc/self/fd"), [&](const auto& entry) {
          std::error_code error;
          return std::filesystem::read_symlink(entry, error) == std::filesystem::canonical(path);
        });
  };
  Sink receiverSink;
  Peer sender(GetParam());
  Peer receiver = MakeReceiver(&receiverSink);
  const std::string path = MakeFile("file", MakeContent(50'000));
  ASSERT_TRUE(sender.files.SendFile(path));
  EXPECT_TRUE(isOpen(path));
  Transfer(sender, receiver);
  EXPECT_FALSE(isOpen(path));
  receiverSink.answer = 0;  // refuse the next file
  const std::string another = MakeFile("another", "another");
  ASSERT_TRUE(sender.files.SendFile(another));
  Transfer(sender, receiver);
  EXPECT_FALSE(isOpen(another));
  ASSERT_TRUE(sender.files.SendFile(path));
  // The offer is still in the stream. Cancel must close the file by itself, without an answer from
  // the receiver.
  sender.files.Cancel(true);
  EXPECT_FALSE(isOpen(path));
}

// In any event, the application may remove its sink and delete it. No other event may follow.
TEST_P(FileTransfer, SendsNoEventsAfterTheSinkIsRemoved) {
  struct SelfRemovingSink : Sink {
    void RemoveSink() {
      ++eventCount;
      files->SetFSink(nullptr);
    }
    void OnFileStart(const char*, int) override { RemoveSink(); }
    void OnFileDone(const char*, int) override { RemoveSink(); }
    void OnFileReadProgress(long long) override { RemoveSink(); }
    void OnFileReadData(const unsigned char*, long long) override { RemoveSink(); }
    CFileBase* files = nullptr;
    int eventCount = 0;
  };
  // In the second pass, the receiver already has a file with the same name and content, so the
  // sinks are also tested when an existing copy is offered.
  for (const char* fileExists : {"no", "yes"}) {
    SelfRemovingSink senderSink, receiverSink;
    Peer sender(GetParam()), receiver = MakeReceiver(&receiverSink);
    senderSink.files = &sender.files;
    receiverSink.files = &receiver.files;
    sender.files.SetFSink(&senderSink);
    ASSERT_TRUE(sender.files.SendFile(MakeFile("file", MakeContent(50'000))));
    Transfer(sender, receiver);
    EXPECT_EQ(senderSink.eventCount, 1) << fileExists;
    EXPECT_EQ(receiverSink.eventCount, 1) << fileExists;
    EXPECT_THAT(ListReceivedFiles(), ElementsAre("file"));
  }
}

// The receiver has no folder for files, so only its sink can accept an offer. After the sink is
// removed, the offer must be refused.
TEST_P(FileTransfer, RefusesOfferIfTheSinkIsRemovedInOnFileCheck) {
  struct SelfRemovingSink : Sink {
    int OnFileCheck(FileOffer*) override {
      files->SetFSink(nullptr);
      return 0;
    }
    int OnFileOffer(FileOffer*, int) override {
      ADD_FAILURE() << "the sink was removed";
      return 1;
    }
    CFileBase* files = nullptr;
  } receiverSink;
  Sink senderSink;
  Peer sender(GetParam());
  Peer receiver(GetParam(), [&](CFileBase& files) { files.SetFSink(&receiverSink); });
  receiverSink.files = &receiver.files;
  sender.files.SetFSink(&senderSink);
  ASSERT_TRUE(sender.files.SendFile(MakeFile("file", "file")));
  Transfer(sender, receiver);
  EXPECT_EQ(senderSink.events, "b");
}

TEST_P(FileTransfer, CancellingAnEarlierFileDoesNotStopTheNextFile) {
  Sink receiverSink;
  Peer sender(GetParam());
  Peer receiver = MakeReceiver(&receiverSink);
  ASSERT_TRUE(sender.files.SendFile(MakeFile("former", MakeContent(kBlockSize))));
  Transfer(sender, receiver, &receiverSink, 20'000);
  EXPECT_FALSE(sender.files.SendFile(MakeFile("next", "next")))
      << "another file is still being sent";
  sender.files.Cancel(true);
  ASSERT_TRUE(sender.files.SendFile(MakeFile("next", "next")));  // not offered yet
  // The sender has already begun "next" when this cancellation reaches it. It must understand that
  // "former" is meant.
  receiver.files.Cancel(false);
  Transfer(sender, receiver);
  EXPECT_EQ(ReadFile(folder_ + "/to/next"), "next");
  EXPECT_TRUE(sender.files.IsDone(true));
}

TEST_P(FileTransfer, ResumesAnInterruptedTransfer) {
  const std::string content = MakeContent(3 * kBlockSize);
  const std::string path = MakeFile("film", content);
  Sink receiverSink;
  {
    // Both peers are destroyed at the end of this block, so the next receiver can learn the
    // position only from the partial file on disk.
    Peer sender(GetParam());
    Peer receiver = MakeReceiver(&receiverSink);
    ASSERT_TRUE(sender.files.SendFile(path));
    Transfer(sender, receiver, &receiverSink, kBlockSize + 100'000);
    receiver.stream.isConnected = sender.stream.isConnected = false;
    receiver.files.OnStreamBroken();
    EXPECT_EQ(receiverSink.events, "b");
  }
  EXPECT_THAT(ListReceivedFiles(), ElementsAre("film.TRUX"));
  receiverSink.events = "";
  receiverSink.receivedBytes = 0;
  Sink senderSink;
  Peer sender(GetParam());
  Peer receiver = MakeReceiver(&receiverSink);
  sender.files.SetFSink(&senderSink);
  ASSERT_TRUE(sender.files.SendFile(path));
  Transfer(sender, receiver);
  EXPECT_EQ(receiverSink.events, "pd");
  EXPECT_EQ(senderSink.events, "spd");
  // The 100,000 bytes after the first block are not used. The position is one whole block, and the
  // sender sends the other two again from there, 4,194,304 bytes.
  EXPECT_EQ(receiverSink.position, kBlockSize);
  EXPECT_EQ(receiverSink.receivedBytes, 2 * kBlockSize);
  EXPECT_TRUE(ReadFile(folder_ + "/to/film") == content);
  EXPECT_THAT(ListReceivedFiles(), ElementsAre("film"));

  // When the file is sent again, the receiver recognises its copy by the length and three samples.
  receiverSink.receivedBytes = 0;
  ASSERT_TRUE(sender.files.SendFile(path));
  Transfer(sender, receiver);
  EXPECT_EQ(receiverSink.receivedBytes, 0);
  EXPECT_TRUE(sender.files.IsDone(true));
}

TEST_P(FileTransfer, DoesNotResumeWithADifferentFile) {
  const std::string first = MakeFile("film", MakeContent(3 * kBlockSize));
  const std::string second(3 * kBlockSize, '2');
  Sink receiverSink;
  const auto interruptTransfer = [&] {
    Peer sender(GetParam());
    Peer receiver = MakeReceiver(&receiverSink);
    ASSERT_TRUE(sender.files.SendFile(first));
    // Without this reset, the second call would stop before its first piece, because the sink's
    // sum would already be above the limit of 2,197,152 bytes.
    receiverSink.receivedBytes = 0;
    Transfer(sender, receiver, &receiverSink, kBlockSize + 100'000);
    receiver.stream.isConnected = false;
    receiver.files.OnStreamBroken();
  };
  interruptTransfer();
  Peer sender(GetParam());
  Peer receiver = MakeReceiver(&receiverSink);
  // The receiver answers the first offer with a position. The sender must not use it for the second
  // file.
  ASSERT_TRUE(sender.files.SendFile(first));
  sender.files.Cancel(true);
  ASSERT_TRUE(sender.files.SendFile(MakeFile("other", second)));
  Transfer(sender, receiver);
  EXPECT_TRUE(ReadFile(folder_ + "/to/other") == second);

  interruptTransfer();
  ASSERT_TRUE(sender.files.SendFile(MakeFile("film", second)));  // same name and length
  Transfer(sender, receiver);
  EXPECT_TRUE(ReadFile(folder_ + "/to/film") == second);
}

// The receiver cancels before the first file is offered, and again after this file has arrived. By
// then, the sender has already offered the next file.
TEST_P(FileTransfer, CancellingWithoutATransferDoesNotStopTheNextFile) {
  struct : Sink {
    void OnFileDone(const char* path, int isSent) override {
      Sink::OnFileDone(path, isSent);
      // The member is emptied before the call, so each callback runs only for the first file.
      // Otherwise, every finished file would make the sender send "next" again.
      if (onDone) std::exchange(onDone, nullptr)();
    }
    std::function<void()> onDone;
  } senderSink, receiverSink;
  Peer sender(GetParam());
  Peer receiver = MakeReceiver(&receiverSink);
  sender.files.SetFSink(&senderSink);
  // The next file is sent from within the event. So the sender must be finished with the first
  // file before it reports this, or SendFile would return false.
  senderSink.onDone = [&] { EXPECT_TRUE(sender.files.SendFile(MakeFile("next", "next"))); };
  receiverSink.onDone = [&] { receiver.files.Cancel(false); };
  // There is nothing to cancel yet. The receiver must not remember this call and apply it to the
  // first offer.
  receiver.files.Cancel(false);
  ASSERT_TRUE(sender.files.SendFile(MakeFile("first", MakeContent(50'000))));
  Transfer(sender, receiver);
  EXPECT_EQ(ReadFile(folder_ + "/to/next"), "next");
  EXPECT_EQ(senderSink.events, "sdsd");
}

// The receiver cancels an offer before or during the event OnFileOffer. In both cases, the sender
// must receive only one answer.
TEST_P(FileTransfer, CancelledOfferIsAnsweredOnlyOnce) {
  struct : Sink {
    int OnFileBroken(int isReceived) override {
      // The next file is sent from within the first OnFileBroken. Only then are the events empty,
      // because the base class adds its letter afterwards.
      if (events.empty()) sendNext();
      return Sink::OnFileBroken(isReceived);
    }
    std::function<void()> sendNext;
  } senderSink;
  struct : Sink {
    int OnFileOffer(FileOffer*, int) override {
      if (cancel) std::exchange(cancel, nullptr)();
      // The sink accepts the offer even if it has just cancelled it. This second answer must not
      // be sent, since the sender may already be offering the next file.
      return 1;
    }
    std::function<void()> cancel;
  } receiverSink;
  const std::string next = MakeContent(50'000);
  for (const bool isEarly : {true, false}) {
    senderSink.events = "";
    Peer sender(GetParam());
    Peer receiver(GetParam(), [&](CFileBase& files) {
      files.SetSaveFileDir(folder_ + "/to");
      files.SetFSink(&receiverSink);
      if (isEarly) files.Cancel(false);
    });
    sender.files.SetFSink(&senderSink);
    senderSink.sendNext = [&] { EXPECT_TRUE(sender.files.SendFile(MakeFile("next", next))); };
    if (!isEarly) receiverSink.cancel = [&] { receiver.files.Cancel(false); };
    ASSERT_TRUE(sender.files.SendFile(MakeFile("first", "first")));
    Transfer(sender, receiver);
    EXPECT_EQ(senderSink.events, "bsd") << isEarly;
    EXPECT_TRUE(ReadFile(folder_ + "/to/next") == next);
    EXPECT_THAT(ListReceivedFiles(), ElementsAre("next"));
    // Without this, the receiver would find a complete copy in the second pass and need no data.
    std::filesystem::remove(folder_ + "/to/next");
  }
}

// The receiver confirms the file before the sender's stream reports that the last data has arrived.
TEST_P(FileTransfer, ReportedProgressAddsUpToTheFileLength) {
  Sink senderSink, receiverSink;
  Peer sender(GetParam());
  Peer receiver = MakeReceiver(&receiverSink);
  sender.files.SetFSink(&senderSink);
  ASSERT_TRUE(sender.files.SendFile(MakeFile("file", MakeContent(100'000))));
  std::vector<size_t> pieceSizes;
  // Transfer would report each delivery at once. This loop only keeps the sizes, so that they can
  // be reported after the file is done.
  while (senderSink.events != "sd") {
    DeliverMessages(sender.stream, receiver);
    DeliverMessages(receiver.stream, sender);
    while (!sender.stream.data.empty()) {
      receiver.files.OnFileData(sender.stream.data.front());
      pieceSizes.push_back(sender.stream.data.front().size());
      sender.stream.data.pop_front();
    }
    sender.files.OnStreamHasFreeSpace();
  }
  // No delivery has been reported yet. The sender has counted the bytes because the receiver
  // confirmed the file.
  EXPECT_EQ(senderSink.sentBytes, 100'000);
  // These bytes are already counted. If the late reports were added, the sum would be 200,000.
  for (const size_t size : pieceSizes) sender.files.OnDataDelivered(size);
  EXPECT_EQ(senderSink.sentBytes, 100'000);
}

// Data of the cancelled file hasn't arrived yet when the sender begins the next file.
TEST_P(FileTransfer, DataOfACancelledFileIsNotWrittenToTheNextFile) {
  Sink senderSink, receiverSink;
  Peer sender(GetParam());
  Peer receiver = MakeReceiver(&receiverSink);
  sender.files.SetFSink(&senderSink);
  ASSERT_TRUE(sender.files.SendFile(MakeFile("first", MakeContent(kBlockSize))));
  Transfer(sender, receiver, &receiverSink, 100'000);
  sender.files.Cancel(true);
  ASSERT_TRUE(sender.stream.HasUndeliveredData());
  const std::string content(200'000, '2');
  ASSERT_TRUE(sender.files.SendFile(MakeFile("second", content)));
  Transfer(sender, receiver);
  EXPECT_TRUE(ReadFile(folder_ + "/to/second") == content);
  EXPECT_EQ(senderSink.events, "ssd");
  // Pieces of the first file were also delivered during the second transfer. They must not count
  // as progress of the second file.
  EXPECT_EQ(sender.files.GetPercent(true), 1);
}

TEST_P(FileTransfer, TrailersAreCompatibleWithOtherPrograms) {
  Sink receiverSink;
  Peer sender(GetParam());
  Peer receiver = MakeReceiver(&receiverSink);
  ASSERT_TRUE(sender.files.SendFile(MakeFile("film", MakeContent(5'000'000))));
  Transfer(sender, receiver, &receiverSink, kBlockSize);
  const std::string partial = ReadFile(folder_ + "/to/film.TRUX");
  // The trailer has 8 bytes for the mark, 16 for two numbers, 32 characters and a zero byte, which
  // makes 57.
  ASSERT_EQ(partial.size(), kBlockSize + 57);
  const std::string mark = GetParam() == Version::kOne ? "\xEF\xEF\xEF\xFE\xEF\xEF\xEF\xFE"
                                                       : std::string("\xEF\xEF\xEF\xFE\0\0\0\0", 8);
  // Both numbers are little-endian with 8 bytes each. The file length 5,000,000 is 0x4C4B40, so it
  // begins with 40 4B 4C. The position 2,097,152 is 0x200000, so its third byte is 20.
  EXPECT_EQ(partial.substr(kBlockSize),
            mark + std::string("\x40\x4B\x4C\0\0\0\0\0\0\0\x20\0\0\0\0\0", 16) +
                (GetParam() == Version::kOne ? "ab9559c3a3a6f2906cc5705f8e84312b"
                                             : "2f3a3c34e03c116f61461fd310c1ffb7") +
                '\0');
}

TEST_P(FileTransfer, PeersCannotChooseTheFolder) {
  const std::string content = MakeContent(100);
  MakeFile("x", content);
  const auto offer = [&](const std::string& name, Peer& receiver) {
    Peer sender(GetParam());
    ASSERT_TRUE(sender.files.SendFile(folder_ + "/from/x"));
    std::string& message = sender.stream.messages.front();
    // The name takes 256 bytes after the first 40. They are cleared first, so that zeros follow
    // the new name. Neither replacement changes the length of the message.
    message.replace(32 + 8, 256, 256, '\0').replace(32 + 8, name.size(), name);
    Transfer(sender, receiver);
  };
  Peer unprepared(GetParam());
  offer("x", unprepared);
  EXPECT_FALSE(unprepared.files.IsInFileMode());
  EXPECT_FALSE(std::filesystem::exists("x") || std::filesystem::exists("x.TRUX"));
  // After the last slash or backslash, these names have nothing, one dot or two dots. None of this
  // can name a file, so nothing may be created.
  for (const std::string name : {"..", ".", "", "a/..", "b\\", "/"}) {
    Peer receiver = MakeReceiver(nullptr);
    offer(name, receiver);
    EXPECT_THAT(ListReceivedFiles(), IsEmpty()) << name;
  }
  Peer receiver = MakeReceiver(nullptr);
  // Only the part after the last separator is used, so both files land in the receiver's folder.
  offer("../../x", receiver);
  offer("..\\y", receiver);
  EXPECT_THAT(ListReceivedFiles(), ElementsAre("x", "y"));
}

TEST_P(FileTransfer, OfferedNamesCannotForgeLogLines) {
  // The global settings keep a pointer to this recorder and outlive it, so the pointer is reset at
  // the end of the test.
  struct LogRecorder : IRuxLogSink {
    void OnLog(const char* line) override { lines.emplace_back(line); }
    std::vector<std::string> lines;
  } recorder;
  (GetParam() == Version::kOne ? GetRuxGlobalCfg : RUX2::GetRuxGlobalCfg)()->logSink = &recorder;
  // The line break and the escape character must each appear as a question mark in the log, while
  // the Cyrillic letters stay readable.
  const std::string path = MakeFile("фильм\n\x1B[2J", "film");
  Sink receiverSink;
  for (const char* folder : {"/to", "/from/file"}) {  // the second path is a file, not a folder
    MakeFile("file", "");
    Peer sender(GetParam());
    Peer receiver(GetParam(), [&](CFileBase& files) {
      files.SetSaveFileDir(folder_ + folder);
      files.SetFSink(&receiverSink);
    });
    ASSERT_TRUE(sender.files.SendFile(path));
    recorder.lines.clear();
    Transfer(sender, receiver);
    EXPECT_THAT(recorder.lines, testing::Contains(testing::HasSubstr("/фильм??[2J")).Times(2));
    for (const std::string& line : recorder.lines)
      EXPECT_EQ(line.find('\n'), line.size() - 1) << line;
  }
  (GetParam() == Version::kOne ? GetRuxGlobalCfg : RUX2::GetRuxGlobalCfg)()->logSink = nullptr;
}

TEST_P(FileTransfer, BothSidesReportThatAFileCannotBeWritten) {
  Sink senderSink, receiverSink;
  Peer sender(GetParam());
  sender.files.SetFSink(&senderSink);
  {
    Peer receiver(GetParam(), [&](CFileBase& files) {
      files.SetFSink(&receiverSink);
      // The parent of this path is an ordinary file, so the receiver can't create the file.
      files.SetSaveFileName(MakeFile("file", "") + "/a");
    });
    ASSERT_TRUE(sender.files.SendFile(MakeFile("x", MakeContent(100))));
    Transfer(sender, receiver);
    EXPECT_EQ(senderSink.events, "eb");
    EXPECT_EQ(receiverSink.events, "e");
  }
  // Simulate a disk that is full after 1 MB.
  senderSink.events = receiverSink.events = "";
  const std::string path = MakeFile("y", MakeContent(2 * kBlockSize));
  rlimit originalLimit{};
  getrlimit(RLIMIT_FSIZE, &originalLimit);
  // Only the soft limit is lowered. A process without privileges can raise it again up to the hard
  // limit, but it couldn't raise the hard limit.
  const rlimit smallLimit{1 << 20, originalLimit.rlim_max};
  // By default, this signal ends the process. When it is ignored, the write fails with an error
  // that the receiver can report.
  signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &smallLimit);
  Peer receiver = MakeReceiver(&receiverSink);
  ASSERT_TRUE(sender.files.SendFile(path));
  Transfer(sender, receiver);
  // The limit applies to the whole process, so it must not stay in force for other tests.
  setrlimit(RLIMIT_FSIZE, &originalLimit);
  // This time the receiver could open the file, so the start comes before the error.
  EXPECT_EQ(senderSink.events, "seb");
  EXPECT_EQ(receiverSink.events, "e");
}

TEST_P(FileTransfer, IgnoresTruncatedCommands) {
  Peer sender(GetParam());
  ASSERT_TRUE(sender.files.SendFile(MakeFile("x", MakeContent(100))));
  const std::string offer = sender.stream.messages.front();
  for (size_t size = 8; size < offer.size(); ++size) {
    std::string part = offer.substr(0, size);
    Peer receiver = MakeReceiver(nullptr);
    receiver.files.OnFileCommand(part);
    // Byte 15 holds the command, so each truncated message is tried with all of these values.
    // Parts that end before this byte are repeated unchanged.
    for (const char command : {20, 51, 52, 53, 54, 55, 56, 57, 58, 59}) {
      if (size > 15) part[15] = command;
      receiver.files.OnFileCommand(part);
    }
  }
  EXPECT_THAT(ListReceivedFiles(), IsEmpty());

  // If the receiver asks for a position outside the file, the sender cancels the transfer.
  std::string resume = offer.substr(0, 32) + std::string(8, '\x7F');
  // The command 52 asks the sender to continue at a position. The eight bytes after the header
  // give one far beyond the 100 bytes of the file.
  resume[15] = 52;
  // The offer is removed, so that only the sender's reaction is counted.
  sender.stream.messages.clear();
  sender.files.OnFileCommand(resume);
  ASSERT_EQ(sender.stream.messages.size(), 1u);
  EXPECT_EQ(sender.stream.messages.front()[15], 53);
}

}  // namespace
}  // namespace rux
