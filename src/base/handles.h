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

// A table of objects of type T. All functions are thread-safe. A removed object is destroyed when
// the last thread that uses it has released its shared_ptr.
template <class T>
class Handles {
 public:
  explicit Handles(size_t capacity = SIZE_MAX) : capacity_(capacity) {}

  size_t capacity() const { return capacity_; }
  bool IsFull() const {
    const std::lock_guard lock(mutex_);
    return objects_.size() == capacity_ && std::ranges::find(objects_, nullptr) == objects_.end();
  }

  // Adds the object and returns its id, which is the lowest free number. Returns -1 if the table is
  // full.
  int AddWithLowestFreeId(std::shared_ptr<T> object) {
    const std::lock_guard lock(mutex_);
    auto free = std::ranges::find(objects_, nullptr);
    if (free == objects_.end()) {
      if (objects_.size() == capacity_) return -1;
      free = objects_.emplace(free);
    }
    *free = std::move(object);
    return static_cast<int>(free - objects_.begin());
  }

  // Adds the object and returns its id, or -1 if the table is full. The id of a removed object
  // isn't reused until all other ids have been used. An application that still uses an old id
  // therefore gets an error instead of a newer object.
  int AddWithoutReusingId(std::shared_ptr<T> object) {
    const std::lock_guard lock(mutex_);
    for (size_t i = 0; i < capacity_; ++i) {
      const size_t id = (nextId_ + i) % capacity_;
      if (id == objects_.size()) objects_.emplace_back();
      if (objects_[id]) continue;
      objects_[id] = std::move(object);
      nextId_ = id + 1;
      return static_cast<int>(id);
    }
    return -1;
  }

  std::shared_ptr<T> Get(int id) const {
    const std::lock_guard lock(mutex_);
    return IsInRange(id) ? objects_[id] : nullptr;
  }

  std::shared_ptr<T> Remove(int id) {
    const std::lock_guard lock(mutex_);
    return IsInRange(id) ? std::exchange(objects_[id], nullptr) : nullptr;
  }

  // Removes the object with this id, but only if it is still the given object. Returns false if the
  // id is free or belongs to a newer object.
  bool RemoveIfSame(int id, const std::shared_ptr<T>& expected) {
    const std::lock_guard lock(mutex_);
    if (!expected || !IsInRange(id) || objects_[id] != expected) return false;
    objects_[id] = nullptr;
    return true;
  }

  // Adds the object and returns its address, which the caller uses as the handle. Returns null if
  // the table is full.
  T* AddAndGetAddress(std::shared_ptr<T> object) {
    T* const address = object.get();
    return AddWithLowestFreeId(std::move(object)) < 0 ? nullptr : address;
  }

  // Returns the object with this address, or null if the table doesn't contain it. The address may
  // be invalid: it is only compared, never used to access memory.
  std::shared_ptr<T> Find(const T* address) const {
    const std::lock_guard lock(mutex_);
    const auto found = std::ranges::find(objects_, address, &std::shared_ptr<T>::get);
    return found == objects_.end() ? nullptr : *found;
  }

  std::shared_ptr<T> Remove(const T* address) {
    const std::lock_guard lock(mutex_);
    const auto found = std::ranges::find(objects_, address, &std::shared_ptr<T>::get);
    return found == objects_.end() ? nullptr : std::exchange(*found, nullptr);
  }

  std::vector<std::shared_ptr<T>> RemoveAll() {
    const std::lock_guard lock(mutex_);
    std::vector<std::shared_ptr<T>> all = objects_;
    std::ranges::fill(objects_, nullptr);
    std::erase(all, nullptr);
    return all;
  }

  // Returns all objects. The index of an object is its id, and the entries of free ids are null.
  std::vector<std::shared_ptr<T>> GetAll() const {
    const std::lock_guard lock(mutex_);
    return objects_;
  }

 private:
  bool IsInRange(int id) const { return id >= 0 && static_cast<size_t>(id) < objects_.size(); }

  const size_t capacity_;

  mutable std::mutex mutex_;
  // Guarded by mutex_:
  std::vector<std::shared_ptr<T>> objects_;
  size_t nextId_ = 0;
};

}  // namespace base
