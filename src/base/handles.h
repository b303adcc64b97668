// A table of objects that applications refer to by a handle: a small number or the object's
// address.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

namespace base {

// Any thread may call these functions. An object that is removed while another thread still uses it
// is destroyed only when that thread releases its shared_ptr.
template <class T>
class Handles {
 public:
  // Limits how many objects the table can hold at the same time.
  explicit Handles(size_t size = SIZE_MAX) : size_(size) {}

  size_t size() const { return size_; }
  bool IsFull() const {
    const std::lock_guard lock(mutex_);
    return things_.size() == size_ && std::ranges::find(things_, nullptr) == things_.end();
  }

  // Adds the object and returns its id, which is the lowest free number. Returns -1 if the table is
  // full.
  int Add(std::shared_ptr<T> thing) {
    const std::lock_guard lock(mutex_);
    auto free = std::ranges::find(things_, nullptr);
    if (free == things_.end()) {
      if (things_.size() == size_) return -1;
      free = things_.emplace(free);
    }
    *free = std::move(thing);
    return static_cast<int>(free - things_.begin());
  }

  // Like Add, but doesn't reuse the ids of recently removed objects. A caller that still uses an
  // old id then gets an error instead of another object.
  int AddBehindLast(std::shared_ptr<T> thing) {
    const std::lock_guard lock(mutex_);
    for (size_t i = 0; i < size_; ++i) {
      const size_t id = (next_ + i) % size_;
      if (id == things_.size()) things_.emplace_back();
      if (things_[id]) continue;
      things_[id] = std::move(thing);
      next_ = id + 1;
      return static_cast<int>(id);
    }
    return -1;
  }

  std::shared_ptr<T> Get(int id) const {
    const std::lock_guard lock(mutex_);
    return Has(id) ? things_[id] : nullptr;
  }

  std::shared_ptr<T> Remove(int id) {
    const std::lock_guard lock(mutex_);
    return Has(id) ? std::exchange(things_[id], nullptr) : nullptr;
  }

  // Removes the object, unless the id belongs to another object by now. Returns whether it was
  // removed.
  bool Remove(int id, const std::shared_ptr<T>& thing) {
    const std::lock_guard lock(mutex_);
    if (!thing || !Has(id) || things_[id] != thing) return false;
    things_[id] = nullptr;
    return true;
  }

  // Adds the object and returns its address, which the caller uses as the handle. Returns null if
  // the table is full.
  T* AddPointer(std::shared_ptr<T> thing) {
    T* const address = thing.get();
    return Add(std::move(thing)) < 0 ? nullptr : address;
  }

  // Returns the object with this address, or null if the table doesn't contain it. The address may
  // be invalid: it is only compared, never used to access memory.
  std::shared_ptr<T> Find(const T* address) const {
    const std::lock_guard lock(mutex_);
    const auto found = std::ranges::find(things_, address, &std::shared_ptr<T>::get);
    return found == things_.end() ? nullptr : *found;
  }

  std::shared_ptr<T> Remove(const T* address) {
    const std::lock_guard lock(mutex_);
    const auto found = std::ranges::find(things_, address, &std::shared_ptr<T>::get);
    return found == things_.end() ? nullptr : std::exchange(*found, nullptr);
  }

  std::vector<std::shared_ptr<T>> RemoveAll() {
    const std::lock_guard lock(mutex_);
    std::vector<std::shared_ptr<T>> all = things_;
    std::ranges::fill(things_, nullptr);
    std::erase(all, nullptr);
    return all;
  }

  // Returns the objects in the order of their ids. Free ids have a null entry.
  std::vector<std::shared_ptr<T>> All() const {
    const std::lock_guard lock(mutex_);
    return things_;
  }

 private:
  bool Has(int id) const { return id >= 0 && static_cast<size_t>(id) < things_.size(); }

  const size_t size_;

  mutable std::mutex mutex_;
  // Guarded by mutex_:
  std::vector<std::shared_ptr<T>> things_;
  size_t next_ = 0;
};

}  // namespace base
