// Callbacks that the browser runs on its main thread once something is done.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

namespace pp {

// Runs once, with PP_OK (0) or a negative PP_ERROR_ value.
using CompletionCallback = std::function<void(int32_t result)>;

// Callbacks may be made on any thread.
struct ThreadSafeThreadTraits {};

// Makes callbacks that call methods of one object, whose member the factory is: what is still
// waiting when the factory goes is never called. The factory must go on the main thread.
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
  const std::shared_ptr<T> object_;  // doesn't own the object: it only tells callbacks of its end
};

}  // namespace pp
