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
    while (::sem_wait(lock.get()) != 0)
      if (errno != EINTR) return errno;
    return ::sem_post(lock.get());  // for the next who waits
  });
}

}  // namespace host
