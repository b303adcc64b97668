#include "rux/services/file_transfer.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>

#include "base/bytes.h"
#include "rux/kit.h"
#include "rux/tools.h"

namespace rux {
namespace {

enum Command {
  kError = 20,  // of the receiver; with a byte
  kOffer = 50,  // with a FileOffer
  kAgree = 51,
  kResume = 52,  // with a position, i64, little-endian
  kCancelSend = 53,
  kCancelReceive = 54,
  kDone = 55,
  kIsThere = 56,
  kSendCancelled = 57,
  kReceiveCancelled = 58,
};

constexpr std::string_view kCommandMark{"\x00\x01\x77\x00\x01\x02\x03\x04", 8};
constexpr size_t kCommandHead = 32;
constexpr char kCantCreate = 1;  // and can't write
constexpr char kCantResume = 3;

constexpr size_t kPiece = 10240;
constexpr int64_t kLeastBlock = 1024;
constexpr size_t kTrailerSize = 57;

// The samples of a file by which a copy of it is known.
constexpr size_t kSample = 10;
constexpr int64_t kLeastSampled = 20;
constexpr int64_t kLeastRecognised = 30;

void AppendLittle64(std::string& to, int64_t number) {
  base::AppendLittle32(to, static_cast<uint32_t>(number));
  base::AppendLittle32(to, static_cast<uint32_t>(number >> 32));
}

int64_t ReadPosition(std::string_view payload) {
  constexpr int64_t kNone = -1;
  return payload.size() < 8
             ? kNone
             : static_cast<int64_t>(base::ReadLittle64(base::AsBytes(payload).data()));
}

std::string LastComponent(const std::string& path) {
  return path.substr(path.find_last_of("/\\") + 1);
}

void TakeSamples(const PlainFile& file, FileOffer& offer) {
  const auto sample = [&](int64_t position, char* to) {
    const std::string data = file.Read(position, kSample);
    std::copy(data.begin(), data.end(), to);
  };
  sample(0, offer.headsample);
  sample(offer.filelen / 2, offer.midsample);
  sample(offer.filelen - static_cast<int64_t>(kSample), offer.tailsample);
}

bool IsCopy(const std::string& path, const FileOffer& offer) {
  const PlainFile file(path, PlainFile::kRead);
  if (!file || offer.filelen < kLeastRecognised || file.Length() != offer.filelen) return false;
  FileOffer copy = offer;
  TakeSamples(file, copy);
  return std::memcmp(&copy, &offer, sizeof copy) == 0;
}

}  // namespace

bool IsCommand(std::string_view message) {
  return message.starts_with(kCommandMark);
}

CFileBase::CFileBase(Carrier& stream, Version version, std::function<void()> onFirstOffer)
    : stream_(stream), version_(version), onFirstOffer_(std::move(onFirstOffer)) {}

void CFileBase::Tell(const Reports& reports) {
  for (const auto& report : reports) {
    std::unique_lock lock(mutex_);
    IRuxFSink* const sink = sink_;
    lock.unlock();
    if (sink) report(*sink);
  }
}

void CFileBase::SendCommand(int command, std::string_view payload) {
  if (!stream_.IsConnected()) return;
  std::string message(kCommandMark);
  base::AppendBig32(message, 1);
  base::AppendBig32(message, command);
  message.append(12, '\0');
  base::AppendBig32(message, static_cast<uint32_t>(payload.size()));
  message += payload.empty() ? std::string_view("\0", 1) : payload;
  stream_.SendMessage(message);
}

// --- For applications

float CFileBase::GetPercent(bool isSend) {
  const std::lock_guard lock(mutex_);
  const bool isUnderWay = isSend ? sending_.isAgreed : receiving_.isRunning;
  const int64_t length = isSend ? sending_.length : receiving_.length;
  if (!isUnderWay) return 0;
  if (length == 0) return 1;
  return static_cast<float>(isSend ? sending_.written : receiving_.received) / length;
}

bool CFileBase::SendFile(const std::string& path) {
  if (!stream_.IsConnected()) {
    Log(version_, "RUX not connected\n");
    return false;
  }
  PlainFile file(path, PlainFile::kRead);
  if (!file) {
    const bool isThere = access(path.c_str(), F_OK) == 0;
    if (!isThere) Log(version_, "RUX access %d - %s faild \n", errno, path.c_str());
    if (isThere) Log(version_, "OpenFile file %s faild\n", path.c_str());
    return false;
  }
  Log(version_, "start send file %s \n", path.c_str());
  FileOffer offer{};
  offer.filelen = file.Length();
  LastComponent(path).copy(offer.name, sizeof offer.name - 1);
  if (offer.filelen >= kLeastSampled) TakeSamples(file, offer);

  {
    const std::lock_guard lock(mutex_);
    if (IsSending()) {
      Log(version_, "RUX still sends %s\n", sending_.path.c_str());
      return false;
    }
    if (sending_.isOffered) ++formerAnswers_;
    sending_ = Sending{.file = std::move(file),
                       .path = path,
                       .length = offer.filelen,
                       .piece = {},
                       .isStopped = false};
    isInFileMode_ = true;
    offer_.assign(reinterpret_cast<const char*>(&offer), sizeof offer);
  }
  SendOffer();
  return true;
}

// The other end couldn't tell data that is still on its way, of the application or of a cancelled
// file, from the new file.
void CFileBase::SendOffer() {
  const std::lock_guard lock(mutex_);
  if (offer_.empty() || stream_.HasData()) return;
  SendCommand(kOffer, offer_);
  offer_.clear();
  sending_.isOffered = true;
}

bool CFileBase::IsDone(bool isSend) {
  const std::lock_guard lock(mutex_);
  return isSend ? sending_.isDone : receiving_.isDone;
}

void CFileBase::SetSaveFileDir(const std::string& folder) {
  const std::lock_guard lock(mutex_);
  saveFolder_ = folder;
}

void CFileBase::SetSaveFileName(const std::string& path) {
  const std::lock_guard lock(mutex_);
  savePath_ = path;
}

void CFileBase::SetFSink(IRuxFSink* sink) {
  const std::lock_guard lock(mutex_);
  sink_ = sink;
}

void CFileBase::Cancel(bool isSend) {
  Reports reports;
  {
    const std::lock_guard lock(mutex_);
    isSend ? StopSending() : StopReceiving(reports);
  }
  Tell(reports);
}

int64_t CFileBase::GetTotalLength(bool isSend) {
  const std::lock_guard lock(mutex_);
  return isSend ? sending_.length : receiving_.length;
}

void CFileBase::SetBPLength(int64_t length) {
  const std::lock_guard lock(mutex_);
  blockLength_ = std::max(length, kLeastBlock);
}

int64_t CFileBase::GetBPLength() {
  const std::lock_guard lock(mutex_);
  return blockLength_;
}

const char* CFileBase::GetFileName(bool isSend) {
  const std::lock_guard lock(mutex_);
  if (!isInFileMode_) return "";
  if (isSend) return sending_.path.c_str();
  return (receiving_.isDone ? receiving_.target : receiving_.path).c_str();
}

// --- For the stream

void CFileBase::OnCommand(std::string_view message) {
  if (message.size() < kCommandHead) return;
  const int command = static_cast<int>(base::ReadBig32(base::AsBytes(message).data() + 12));
  const std::string_view payload = message.substr(kCommandHead);
  if (command == kOffer) return OnOffer(payload);

  Reports reports;
  const auto report = [&](auto event) { reports.push_back(std::move(event)); };
  {
    const std::lock_guard lock(mutex_);
    if (IsAnswerToFormer(command)) {
      if (command == kCancelReceive) SendCommand(kReceiveCancelled);
      return;
    }
    switch (command) {
      case kAgree:
        Log(version_, "Remote agree to send file\n");
        OnAgreed(0, reports);
        break;
      case kResume:
        OnAgreed(ReadPosition(payload), reports);
        break;
      case kIsThere:
        OnAgreed(sending_.length, reports);
        break;
      case kDone:
        if (!sending_.isAgreed || sending_.isDone) break;
        Log(version_, "send done \n");
        sending_.isDone = true;
        if (const int64_t rest = sending_.length - sending_.written; rest > 0) {
          report([=](IRuxFSink& sink) { sink.OnFileSendProgress(rest); });  // the stream is late
        }
        report([path = sending_.path](IRuxFSink& sink) { sink.OnFileDone(path.c_str(), 1); });
        sending_.written = sending_.length;
        break;
      case kCancelSend:
        Finish(reports);
        receiving_.file.Close();
        receiving_.isStopped = true;
        SendCommand(kSendCancelled);
        Log(version_, "remote cancle send ok\n");
        report([](IRuxFSink& sink) { sink.OnFileBroken(1); });
        break;
      case kCancelReceive:
        sending_.isStopped = true;
        SendCommand(kReceiveCancelled);
        Log(version_, "remote cancle read ok\n");
        report([](IRuxFSink& sink) { sink.OnFileBroken(0); });
        break;
      case kSendCancelled:
      case kReceiveCancelled:
        report([=](IRuxFSink& sink) { sink.OnFileCancelAck(command == kSendCancelled); });
        break;
      case kError:
        if (payload.empty()) break;
        Log(version_, "erro code %d\n", static_cast<signed char>(payload[0]));
        sending_.isStopped = true;
        report([](IRuxFSink& sink) { sink.OnFileError(kError); });
        report([](IRuxFSink& sink) { sink.OnFileBroken(0); });
        break;
    }
  }
  Tell(reports);
  Pump();
}

void CFileBase::OnData(std::string_view data) {
  {
    const std::lock_guard lock(mutex_);
    if (!receiving_.isRunning || receiving_.isStopped || receiving_.isDone) return;
  }
  const auto size = static_cast<int64_t>(data.size());
  Tell({[=](IRuxFSink& sink) { sink.OnFileReadProgress(size); },
        [=](IRuxFSink& sink) {
          sink.OnFileReadData(reinterpret_cast<const unsigned char*>(data.data()), size);
        }});
  Reports reports;
  {
    const std::lock_guard lock(mutex_);
    if (receiving_.isStopped) return;  // by the sink
    receiving_.waiting += data;
    receiving_.received += static_cast<int64_t>(data.size());
    Write(reports);
  }
  Tell(reports);
}

void CFileBase::OnWritten(size_t size) {
  bool isOfFile;
  {
    const std::lock_guard lock(mutex_);
    isOfFile = sending_.isAgreed && !sending_.isDone;
    if (isOfFile) sending_.written += static_cast<int64_t>(size);
  }
  if (isOfFile) {
    Tell({[=](IRuxFSink& sink) { sink.OnFileSendProgress(static_cast<int64_t>(size)); }});
  }
  Pump();
}

void CFileBase::OnRoom() {
  Pump();
}

void CFileBase::OnBroken() {
  Reports reports;
  {
    const std::lock_guard lock(mutex_);
    if (receiving_.isRunning && !receiving_.isStopped && !receiving_.isDone) {
      reports.push_back([](IRuxFSink& sink) { sink.OnFileBroken(1); });
    }
    if (sending_.isAgreed && !sending_.isStopped && !sending_.isDone) {
      reports.push_back([](IRuxFSink& sink) { sink.OnFileBroken(0); });
    }
    receiving_.isStopped = sending_.isStopped = true;
    receiving_.file.Close();
    sending_.file.Close();
  }
  Tell(reports);
}

// --- Receiving

void CFileBase::OnOffer(std::string_view payload) {
  FileOffer offer;
  if (payload.size() < sizeof offer) return;
  std::memcpy(&offer, payload.data(), sizeof offer);
  offer.name[sizeof offer.name - 1] = '\0';
  if (!IsInFileMode()) onFirstOffer_();

  IRuxFSink* sink;
  {
    const std::lock_guard lock(mutex_);
    receiving_ = {};
    sink = sink_;
  }
  const auto refuse = [this] { Cancel(false); };
  std::string target = TargetOf(offer);
  if (!TakesFiles() || target.empty() || offer.filelen < 0) return refuse();
  isInFileMode_ = isOffered_ = true;

  int answer = 1;
  if (sink) {
    const bool looks = sink->OnFileCheck(&offer) != 1;
    if (looks && access(target.c_str(), R_OK) != 0) {
      Log(version_, "Open Local file %s faild\n", target.c_str());
    }
    if (looks && IsCopy(target, offer)) {
      answer = sink->OnFileOffer(&offer, 0);
      if (answer == 1 || answer == 2) return KeepCopy(target, offer);
      Log(version_, "cancle read %d\n", answer);
      return refuse();
    }
    const bool hasRest = looks && FindRest(target + Suffix(), offer);
    answer = sink->OnFileOffer(&offer, hasRest);
    if (!hasRest) std::remove((target + Suffix()).c_str());
    target = TargetOf(offer);  // the sink may have chosen another one
  }
  if ((answer != 1 && answer != 2) || target.empty()) return refuse();
  Receive(target, offer, answer == 2);
}

bool CFileBase::TakesFiles() {
  const std::lock_guard lock(mutex_);
  return sink_ || !saveFolder_.empty() || !savePath_.empty();
}

// Empty when the offered name is none.
std::string CFileBase::TargetOf(const FileOffer& offer) {
  const std::lock_guard lock(mutex_);
  if (!savePath_.empty()) return savePath_;
  // The peer names the file, but not its place.
  const std::string name = LastComponent(offer.name);
  if (name.empty() || name == "." || name == "..") return {};
  return std::filesystem::path(saveFolder_.empty() ? "." : saveFolder_) / name;
}

std::string CFileBase::Suffix() const {
  return Settings(version_).tempFileSuffix;
}

std::string CFileBase::TrailerMark() const {
  return version_ == Version::kOne ? "\xEF\xEF\xEF\xFE\xEF\xEF\xEF\xFE"
                                   : std::string("\xEF\xEF\xEF\xFE\0\0\0\0", 8);
}

// The position from which that file, begun before, can go on.
std::optional<int64_t> CFileBase::FindRest(const std::string& path, const FileOffer& offer) {
  const PlainFile file(path, PlainFile::kRead);
  if (!file || file.Length() < GetBPLength()) return std::nullopt;
  const int64_t end = file.Length() - static_cast<int64_t>(kTrailerSize);
  const std::string trailer = file.Read(end, kTrailerSize);
  if (trailer.size() < kTrailerSize || !trailer.starts_with(TrailerMark()) ||
      trailer.substr(24, 32) != Md5Text(trailer.substr(0, 24)) ||
      ReadPosition(trailer.substr(8)) != offer.filelen) {
    return std::nullopt;
  }
  const int64_t position = ReadPosition(trailer.substr(16));
  if (position < 0 || position > end || position > offer.filelen) return std::nullopt;
  // Another file may have had the same name and length.
  const auto isSame = [&](int64_t place, const char* sample) {
    const auto size = static_cast<int64_t>(kSample);
    return place + size > position || file.Read(place, kSample) == std::string(sample, kSample);
  };
  if (!isSame(0, offer.headsample) || !isSame(offer.filelen / 2, offer.midsample)) {
    return std::nullopt;
  }
  return position;
}

// The whole file is here already.
void CFileBase::KeepCopy(const std::string& target, const FileOffer& offer) {
  {
    const std::lock_guard lock(mutex_);
    receiving_.target = target;
    receiving_.length = receiving_.received = receiving_.written = offer.filelen;
    receiving_.isRunning = receiving_.isDone = true;
    SendCommand(kIsThere);
  }
  Tell({[&](IRuxFSink& sink) { sink.OnFileStart(target.c_str(), 0); },
        [&](IRuxFSink& sink) { sink.OnFileDone(target.c_str(), 0); }});
  SendCommand(kDone);
}

void CFileBase::Receive(const std::string& target, const FileOffer& offer, bool resume) {
  std::error_code ignored;  // the file can't be made then
  std::filesystem::create_directories(std::filesystem::path(target).parent_path(), ignored);
  const std::string path = target + Suffix();
  const std::optional<int64_t> rest = resume ? FindRest(path, offer) : 0;

  Reports reports;
  {
    const std::lock_guard lock(mutex_);
    receiving_.target = target;
    receiving_.path = path;
    receiving_.length = offer.filelen;
    if (rest) receiving_.file = PlainFile(path, resume ? PlainFile::kUpdate : PlainFile::kNew);
    if (!receiving_.file) {
      Log(version_, resume ? "OpenFile file faild %s\n" : "create file faild %s\n", path.c_str());
      FailToReceive(resume ? kCantResume : kCantCreate, reports);
    } else if (resume) {
      receiving_.isRunning = true;
      receiving_.received = receiving_.written = *rest;
      std::string position;
      AppendLittle64(position, *rest);
      SendCommand(kResume, position);
      Log(version_, "AGREE CONTINUE READ FILE %s\n", path.c_str());
      reports.push_back([from = *rest](IRuxFSink& sink) { sink.OnFileReadProgress(from); });
      reports.push_back([from = *rest](IRuxFSink& sink) { sink.OnFilePosition(from, 0); });
    } else {
      receiving_.isRunning = true;
      SendCommand(kAgree);
      Log(version_, "AGREE READ FILE %s\n", path.c_str());
    }
    Finish(reports);  // an empty file
  }
  Tell(reports);
}

void CFileBase::Write(Reports& reports) {
  const auto block = static_cast<size_t>(blockLength_);
  bool isWritten = true;
  while (isWritten && receiving_.waiting.size() >= block) isWritten = WriteBlock(block);
  if (isWritten && receiving_.received >= receiving_.length) {
    isWritten = WriteBlock(receiving_.waiting.size());
  }
  if (isWritten) {
    Finish(reports);
  } else {
    FailToReceive(kCantCreate, reports);
  }
}

// With its trailer in one piece: the same file may be offered again at any moment, over another stream.
bool CFileBase::WriteBlock(size_t size) {
  Receiving& file = receiving_;
  const int64_t position = file.written;
  const auto left = static_cast<size_t>(file.length - position);
  std::string block = file.waiting.substr(0, std::min(size, left));
  file.waiting.erase(0, size);
  file.written += static_cast<int64_t>(block.size());
  if (file.written < file.length) block += Trailer(file.length, file.written);
  return file.file.Write(position, block) &&
         file.file.Cut(position + static_cast<int64_t>(block.size()));
}

std::string CFileBase::Trailer(int64_t length, int64_t position) const {
  std::string trailer = TrailerMark();
  AppendLittle64(trailer, length);
  AppendLittle64(trailer, position);
  trailer += Md5Text(trailer);
  return trailer += '\0';
}

// Puts the file into its place once it is complete.
void CFileBase::Finish(Reports& reports) {
  Receiving& file = receiving_;
  if (!file.isRunning || file.isStopped || file.isDone || file.written < file.length) return;
  if (!file.file.Close() || std::rename(file.path.c_str(), file.target.c_str()) != 0) {
    return FailToReceive(kCantCreate, reports);
  }
  file.isDone = true;
  SendCommand(kDone);
  reports.push_back([path = file.target](IRuxFSink& sink) { sink.OnFileDone(path.c_str(), 0); });
}

void CFileBase::FailToReceive(char code, Reports& reports) {
  receiving_.isStopped = true;
  receiving_.file.Close();
  SendCommand(kError, {&code, 1});
  reports.push_back([](IRuxFSink& sink) { sink.OnFileError(kError); });
}

void CFileBase::StopReceiving(Reports& reports) {
  Finish(reports);
  receiving_.file.Close();
  const bool wasStopped = std::exchange(receiving_.isStopped, true);
  // What is complete can't be cancelled: the peer would take it for an answer to its next offer.
  if (!wasStopped && !receiving_.isDone) SendCommand(kCancelReceive);
}

// --- Sending

// Each offer is answered once, and in their order.
bool CFileBase::IsAnswerToFormer(int command) {
  constexpr int kAnswers[] = {kAgree, kResume, kIsThere, kCancelReceive, kError};
  if (std::ranges::count(kAnswers, command) == 0) return false;
  if (formerAnswers_ > 0) {
    --formerAnswers_;
    return true;
  }
  if (!offer_.empty()) return true;  // the other end doesn't know of the new file yet
  sending_.isOffered = false;
  return false;
}

void CFileBase::OnAgreed(int64_t position, Reports& reports) {
  if (sending_.isStopped || sending_.isAgreed) return;
  if (position < 0 || position > sending_.length) return StopSending();
  sending_.isAgreed = true;
  sending_.read = sending_.written = position;
  reports.push_back([path = sending_.path](IRuxFSink& sink) { sink.OnFileStart(path.c_str(), 1); });
  if (position == 0 || position == sending_.length) return;
  reports.push_back([=](IRuxFSink& sink) { sink.OnFilePosition(position, 1); });
  reports.push_back([=](IRuxFSink& sink) { sink.OnFileSendProgress(position); });
}

bool CFileBase::IsSending() const {
  return !sending_.isStopped && !sending_.isDone;
}

void CFileBase::StopSending() {
  offer_.clear();
  if (!std::exchange(sending_.isStopped, true)) SendCommand(kCancelSend);
}

// Never waits: the stream calls again when it has room.
void CFileBase::Pump() {
  SendOffer();
  while (SendPiece()) {
  }
}

bool CFileBase::SendPiece() {
  std::unique_lock lock(mutex_);
  Sending& file = sending_;
  if (!file.isAgreed || file.isStopped || file.isDone || !stream_.IsConnected()) return false;
  if (file.piece.empty()) {
    if (file.read == file.length || !stream_.HasRoom()) return false;
    const auto left = static_cast<size_t>(file.length - file.read);
    file.piece = file.file.Read(file.read, std::min(left, kPiece));
    if (file.piece.empty()) {  // the file has shrunk, and the peer would wait for ever
      StopSending();
      return false;
    }
    file.read += static_cast<int64_t>(file.piece.size());
    if (sink_) {
      const std::string piece = file.piece;
      lock.unlock();
      Tell({[&](IRuxFSink& sink) {
        sink.OnFileSendData(reinterpret_cast<const unsigned char*>(piece.data()),
                            static_cast<int64_t>(piece.size()));
      }});
      lock.lock();
    }
  }
  if (file.piece.empty()) return true;  // the sink has begun another file
  if (file.isStopped || !stream_.SendData(file.piece)) return false;
  file.piece.clear();
  return true;
}

}  // namespace rux
