/*
 * Starts a std::thread while a SignalBlock is in scope, because a new thread inherits the signal
 * mask of its creator.
 */
#include "engine/runtime/thread.hpp"

#include <system_error>
#include <utility>

#include "engine/runtime/signals.hpp"

CommonThread::CommonThread(std::function<void()> function) try {
  const SignalBlock inherited;
  thread_ = std::thread(std::move(function));
} catch (const std::system_error& error) {
  throw FailedCreateThreadException() << "Exit with exit code " << error.code().value();
}

CommonThread& CommonThread::operator=(CommonThread&& other) {
  // Moving into a std::thread that is still joinable calls std::terminate.
  abandon();
  thread_ = std::move(other.thread_);
  return *this;
}
