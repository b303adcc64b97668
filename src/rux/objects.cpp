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
  // If "keepsSignal" is true and SetEvent is called while no thread is waiting, the next call of
  // Wait returns immediately.
  explicit CRuxEvent(bool keepsSignal = false) : keepsSignal_(keepsSignal) {}

  void SetEvent() override {
    const std::lock_guard lock(mutex_);
    ++signalCount_;
    isPending_ = keepsSignal_ && waitingThreads_ == 0;
    signalled_.notify_all();
  }
  // Does nothing. Applications can call this only for events whose keepsSignal_ is false. For these
  // events, SetEvent only wakes the threads that are already waiting and never sets isPending_.
  void ResetEvent() override {}
  int Wait(int ms) override {
    std::unique_lock lock(mutex_);
    if (std::exchange(isPending_, false)) return 1;
    ++waitingThreads_;
    const base::milliseconds timeout(static_cast<unsigned>(ms));  // -1 (no limit) becomes 49 days
    const bool isSignalled = signalled_.wait_for(
        lock, timeout, [this, before = signalCount_] { return signalCount_ != before; });
    --waitingThreads_;
    return isSignalled;
  }
  void Destroy() override { delete this; }

 private:
  const bool keepsSignal_;

  std::mutex mutex_;
  std::condition_variable signalled_;
  // Guarded by mutex_:
  uint64_t signalCount_ = 0;
  int waitingThreads_ = 0;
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
    const long remaining = --count_;
    if (remaining == 0) delete this;
    if (remaining >= 0) return remaining;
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
    const size_t size = static_cast<size_t>(length_) + kSpareBytes;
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
    if (--referenceCount_ == 0) delete this;
  }
  void AddLife() override { ++referenceCount_; }

 private:
  // This many bytes are allocated after the buffer's end, because some callers write past the end.
  static constexpr size_t kSpareBytes = 9;

  std::vector<unsigned char> data_;
  int length_ = 0;
  std::atomic<int> referenceCount_ = 1;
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
    return RemoveFirst();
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
  int GetBuff(unsigned char* to, int capacity) override {
    const std::lock_guard lock(mutex_);
    int size = 0;
    while (size < capacity && !buffers_.empty()) {
      IRuxBuff* const first = buffers_.front();
      const int count = std::min(first->GetLen(), capacity - size);
      first->Pop(to + size, count);
      size += count;
      if (first->GetLen() == 0) RemoveFirst()->Destroy();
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
    while (IRuxBuff* const buffer = RemoveFirst()) buffer->Destroy();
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
  IRuxBuff* RemoveFirst() {
    if (buffers_.empty()) return nullptr;
    IRuxBuff* const first = buffers_.front();
    buffers_.pop_front();
    return first;
  }

  std::mutex mutex_;
  // Guarded by mutex_:
  std::deque<IRuxBuff*> buffers_;
  IRuxEvent* event_ = nullptr;

  // This event must remember SetEvent until the next Wait. Otherwise, a buffer that is added just
  // before a thread calls Wait wouldn't wake the thread.
  CRuxEvent ownEvent_{true};
};

class CRuxFile final : public IRuxFile {
 public:
  ~CRuxFile() { Close(); }

  int OpenFile(char* path, int forWriting) override {
    return Open(path, forWriting ? "r+b" : "rb");
  }
  int OpenFileW(wchar_t* path, int forWriting) override {
    return OpenFile(rux::PathToUtf8(path).data(), forWriting);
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
  int Read(unsigned char* to, int length) override {
    return file_ && length > 0 ? static_cast<int>(std::fread(to, 1, length, file_)) : 0;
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
