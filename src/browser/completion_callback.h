// Callbacks that the browser calls on its main thread when an operation has finished.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

namespace pp {

// Called once, with PP_OK (0) or a negative PP_ERROR_ value.
using CompletionCallback = std::function<void(int32_t result)>;

// Marks a CompletionCallbackFactory whose NewCallback may be called on any thread.
struct ThreadSafeThreadTraits {};

// Creates callbacks that call methods of one object. Make the factory a member of this object: once
// the factory has been destroyed, its callbacks do nothing, so they never use a destroyed object.
// The factory must be destroyed on the main thread.
template <class T, class Traits = ThreadSafeThreadTraits>
class CompletionCallbackFactory {
 public:
  explicit CompletionCallbackFactory(T* object) : object_(object, [](T*) {}) {}

  CompletionCallbackFactory(const CompletionCallbackFactory&) = delete;
  CompletionCallbackFactory& operator=(const CompletionCallbackFactory&) = delete;

  CompletionCallback NewCallback(void (T::*method)(int32_t)) const {
    return [object = std::weak_ptr<T>(object_), method](int32_t result) {
      if (const std::shared_ptr<T> target = object.lock()) (target.get()->*method)(result);
    };
  }

 private:
  // This pointer doesn't own the object. It only tells the callbacks whether the factory still
  // exists.
  const std::shared_ptr<T> object_;
};

}  // namespace pp
