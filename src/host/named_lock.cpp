#include "host/named_lock.hpp"

#include <fcntl.h>
#include <semaphore.h>

#include <cerrno>
#include <memory>

#include "host/watch.hpp"

namespace host {

namespace {

struct Close {
  void operator()(sem_t* semaphore) const { ::sem_close(semaphore); }
};
using Semaphore = std::unique_ptr<sem_t, Close>;

std::string path_of(const std::string& name) { return name.starts_with('/') ? name : '/' + name; }

/// Null, with the reason in errno, when there is none.
Semaphore find(const std::string& name) { return Semaphore(::sem_open(path_of(name).c_str(), 0)); }

/// The same for one that is made when there is none.
Semaphore signal_of(const std::string& name) { return Semaphore(::sem_open(path_of(name).c_str(), O_CREAT, 0644, 0)); }

int wait_for(sem_t* semaphore) {
  while (::sem_wait(semaphore) != 0)
    if (errno != EINTR) return errno;
  return 0;
}

int result(int returned) { return returned == 0 ? 0 : errno; }

}  // namespace

bool take_lock(const std::string& name) {
  return Semaphore(::sem_open(path_of(name).c_str(), O_CREAT | O_EXCL, 0644, 0)) != nullptr;
}

int free_lock(const std::string& name) {
  const Semaphore lock = find(name);
  if (!lock || ::sem_unlink(path_of(name).c_str()) != 0) return errno;
  return ::sem_post(lock.get());  // whoever waits for it still has it open
}

int await_lock(const std::string& name) {
  const Semaphore lock = find(name);
  if (!lock) return errno == ENOENT ? 0 : errno;
  return watched(name, {}, [&] {
    if (const int error = wait_for(lock.get())) return error;
    return ::sem_post(lock.get());  // for the next who waits
  });
}

int send_signal(const std::string& name) {
  const Semaphore signal = signal_of(name);
  return signal ? result(::sem_post(signal.get())) : errno;
}

int await_signal(const std::string& name) {
  const Semaphore signal = signal_of(name);
  if (!signal) return errno;
  while (::sem_trywait(signal.get()) == 0) continue;
  return watched(name, {}, [&] { return wait_for(signal.get()); });
}

int forget_signal(const std::string& name) { return result(::sem_unlink(path_of(name).c_str())); }

}  // namespace host
