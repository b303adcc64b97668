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

// Creates callbacks that call methods of one object. The factory should be a member of that object,
// because callbacks that are still waiting when the factory is destroyed do nothing. It must be
// destroyed on the main thread.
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
  // This pointer doesn't own the object. It only lets callbacks find out whether the factory has
  // been destroyed.
  const std::shared_ptr<T> object_;
};

}  // namespace pp
