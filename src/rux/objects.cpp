// Locks, events, threads, buffers and files for applications. The library itself doesn't use them.
#include <atomic>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

#include "base/clock.h"
#include "base/thread.h"
#include "rux.h"
#include "rux/tools.h"

namespace {

class CRuxLock final : public IRuxLock {
 public:
  void Lock() override { mutex_.lock(); }
  void Unlock() override { mutex_.unlock(); }
  void Destroy() override { delete this; }

 private:
  std::recursive_mutex mutex_;
};

class CRuxEvent final : public IRuxEvent {
 public:
  // If "keepsSignal" is true and no thread is waiting, SetEvent wakes the next thread that waits.
  explicit CRuxEvent(bool remembers = false) : remembers_(remembers) {}

  void SetEvent() override {
    const std::lock_guard lock(mutex_);
    ++calls_;
    isPending_ = remembers_ && waiting_ == 0;
    called_.notify_all();
  }
  // Does nothing: the events that applications create never keep a signal.
  void ResetEvent() override {}
  int Wait(int ms) override {
    std::unique_lock lock(mutex_);
    if (std::exchange(isPending_, false)) return 1;
    ++waiting_;
    const base::milliseconds limit(static_cast<unsigned>(ms));  // -1 (no limit) becomes 49 days
    const bool isCalled =
        called_.wait_for(lock, limit, [this, before = calls_] { return calls_ != before; });
    --waiting_;
    return isCalled;
  }
  void Destroy() override { delete this; }

 private:
  const bool remembers_;

  std::mutex mutex_;
  std::condition_variable called_;
  // Guarded by mutex_:
  uint64_t calls_ = 0;
  int waiting_ = 0;
  bool isPending_ = false;
};

class CRuxTime final : public IRuxTime {
 public:
  unsigned GetTickCount() override { return base::clock_ms(); }
  void Destroy() override { delete this; }
};

class CRuxThread final : public IRuxThread {
 public:
  void Start() override {
    Stop();
    if (IRuxThreadSink* const sink = sink_) {
      base::StartThread(thread_, "rux application", [sink] { sink->OnRun(); });
    }
  }
  void Stop() override {
    if (!thread_.joinable()) return;
    if (thread_.get_id() == std::this_thread::get_id()) {
      thread_.detach();  // a thread can't join itself
    } else {
      thread_.join();
    }
  }
  void SetCB(IRuxThreadSink* sink) override { sink_ = sink; }
  void Destroy() override {
    Stop();
    delete this;
  }

 private:
  std::thread thread_;
  IRuxThreadSink* sink_ = nullptr;
};

class CRuxRef final : public IRuxRef {
 public:
  long AddRef() override { return ++count_; }
  long Release() override {
    const long left = --count_;
    if (left == 0) delete this;
    if (left >= 0) return left;
    ++count_;
    DebugStr("an object is released more often than held\n");
    return 0;
  }

 private:
  std::atomic<long> count_ = 0;
};

class CRuxBuff final : public IRuxBuff {
 public:
  unsigned char* ChangePoint(int length) override {
    length_ = std::max(length, 0);
    const size_t size = static_cast<size_t>(length_) + kSpare;
    if (data_.size() < size) data_.resize(size);
    return data_.data();
  }
  unsigned char* GetBuff() override { return data_.data(); }
  int GetLen() override { return length_; }
  int GetMaxLen() override { return static_cast<int>(data_.size()); }
  void Zero() override { std::fill_n(data_.begin(), length_, 0); }
  void FreeMem() override {
    data_ = {};
    length_ = 0;
  }
  void Reset() override {}
  void Bind(unsigned char* data, int length) override {
    if (unsigned char* const to = ChangePoint(length); length_ > 0) std::memcpy(to, data, length_);
  }
  int Pop(unsigned char* to, int length) override {
    if (length < 0 || length > length_) return 0;
    std::copy_n(data_.begin(), length, to);
    std::copy(data_.begin() + length, data_.begin() + length_, data_.begin());
    length_ -= length;
    return 1;
  }
  void AppendBuff(unsigned char* data, int length) override {
    if (length <= 0) return;
    const int end = length_;
    std::memcpy(ChangePoint(end + length) + end, data, length);
  }
  void Destroy() override {
    if (--lives_ == 0) delete this;
  }
  void AddLife() override { ++lives_; }

 private:
  // Allocated beyond the length, because some callers write a few bytes past the end.
  static constexpr size_t kSpare = 9;

  std::vector<unsigned char> data_;
  int length_ = 0;
  std::atomic<int> lives_ = 1;
};

class CRuxFifoList final : public IRuxFifoList {
 public:
  void AddBuff(IRuxBuff* buffer) override {
    const std::lock_guard lock(mutex_);
    buffers_.push_back(buffer);
    if (event_) event_->SetEvent();
  }
  IRuxBuff* GetBuff() override {
    const std::lock_guard lock(mutex_);
    return Take();
  }
  void AddBuff(unsigned char* data, int length) override {
    IRuxBuff* const buffer = new CRuxBuff;
    buffer->Bind(data, length);
    AddBuff(buffer);
  }
  int GetBuff(unsigned char** data, int& length) override {
    *data = nullptr;
    length = 0;
    IRuxBuff* const buffer = GetBuff();
    if (!buffer) return 0;
    length = buffer->GetLen();
    *data = static_cast<unsigned char*>(std::malloc(std::max(length, 1)));
    buffer->Pop(*data, length);
    buffer->Destroy();
    return 1;
  }
  void FreeBuff(unsigned char* data) override { std::free(data); }
  int GetBuff(unsigned char* to, int room) override {
    const std::lock_guard lock(mutex_);
    int size = 0;
    while (size < room && !buffers_.empty()) {
      IRuxBuff* const first = buffers_.front();
      const int part = std::min(first->GetLen(), room - size);
      first->Pop(to + size, part);
      size += part;
      if (first->GetLen() == 0) Take()->Destroy();
    }
    return size;
  }
  int GetBuffSize() override {
    const std::lock_guard lock(mutex_);
    int size = 0;
    for (IRuxBuff* const buffer : buffers_) size += buffer->GetLen();
    return size;
  }
  int GetBuffCount() override {
    const std::lock_guard lock(mutex_);
    return static_cast<int>(buffers_.size());
  }
  void EnableEvent(int) override {
    const std::lock_guard lock(mutex_);
    if (!event_) event_ = &ownEvent_;
  }
  int Wait(int ms) override {
    IRuxEvent* event;
    {
      const std::lock_guard lock(mutex_);
      event = event_;
    }
    return event && event->Wait(ms);
  }
  void Clear() override {
    const std::lock_guard lock(mutex_);
    while (IRuxBuff* const buffer = Take()) buffer->Destroy();
  }
  void Destroy() override {
    Clear();
    delete this;
  }
  void SetWaitEvent(IRuxEvent* event) override {
    const std::lock_guard lock(mutex_);
    event_ = event;
  }

 private:
  IRuxBuff* Take() {
    if (buffers_.empty()) return nullptr;
    IRuxBuff* const first = buffers_.front();
    buffers_.pop_front();
    return first;
  }

  std::mutex mutex_;
  // Guarded by mutex_:
  std::deque<IRuxBuff*> buffers_;
  IRuxEvent* event_ = nullptr;

  // This event keeps its signal. Otherwise, a buffer that is added just before a thread calls Wait
  // wouldn't wake the thread.
  CRuxEvent ownEvent_{true};
};

class CRuxFile final : public IRuxFile {
 public:
  ~CRuxFile() { Close(); }

  int OpenFile(char* path, int forWriting) override {
    return Open(path, forWriting ? "r+b" : "rb");
  }
  int OpenFileW(wchar_t* path, int forWriting) override {
    return OpenFile(rux::NarrowPath(path).data(), forWriting);
  }
  int CreateFile(char* path) override { return Open(path, "wb"); }
  int Close() override { return file_ ? std::fclose(std::exchange(file_, nullptr)) : 0; }
  int IsOpen() override { return file_ != nullptr; }
  long long GetFileLength() override {
    const long long length = Seek(1) == 0 && file_ ? ftello(file_) : 0;
    Seek(0);
    return std::max(length, 0LL);
  }
  int Write(unsigned char* data, int length) override {
    return file_ && length > 0 ? static_cast<int>(std::fwrite(data, 1, length, file_)) : 0;
  }
  int Read(unsigned char* to, int room) override {
    return file_ && room > 0 ? static_cast<int>(std::fread(to, 1, room, file_)) : 0;
  }
  int Seek(int toEnd) override { return SeekTo(toEnd, 0); }
  int SeekTo(int fromEnd, long long offset) override {
    return file_ ? fseeko(file_, offset, fromEnd == 1 ? SEEK_END : SEEK_SET) : 0;
  }
  void Destroy() override { delete this; }

 private:
  int Open(const char* path, const char* mode) {
    if (!path || !*path) return 0;
    Close();
    file_ = std::fopen(path, mode);
    return file_ != nullptr;
  }

  std::FILE* file_ = nullptr;
};

}  // namespace

IRuxLock* CreateRuxLock() {
  return new CRuxLock;
}
IRuxEvent* CreateRuxEvent() {
  return new CRuxEvent;
}
IRuxFifoList* CreateRuxList() {
  return new CRuxFifoList;
}
IRuxTime* CreateRuxTime() {
  return new CRuxTime;
}
IRuxThread* CreateRuxThread() {
  return new CRuxThread;
}
IRuxFile* CreateRuxFile() {
  return new CRuxFile;
}
IRuxRef* CreateRuxRef() {
  return new CRuxRef;
}
IRuxBuff* CreateRuxBuff(int) {
  return new CRuxBuff;
}

namespace RUX2 {

IRuxLock* CreateRuxLock() {
  return ::CreateRuxLock();
}
IRuxEvent* CreateRuxEvent() {
  return ::CreateRuxEvent();
}
IRuxFifoList* CreateRuxList() {
  return ::CreateRuxList();
}
IRuxTime* CreateRuxTime() {
  return ::CreateRuxTime();
}
IRuxThread* CreateRuxThread() {
  return ::CreateRuxThread();
}
IRuxFile* CreateRuxFile() {
  return ::CreateRuxFile();
}
IRuxRef* CreateRuxRef() {
  return ::CreateRuxRef();
}
IRuxBuff* CreateRuxBuff(int flag) {
  return ::CreateRuxBuff(flag);
}

}  // namespace RUX2
