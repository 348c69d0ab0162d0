// Lets a package run on a host with an old C library. With this file, its program and its library ask for version 2.17
// at most: what only moved within the C library since then is asked for by its old version, and what an old one lacks
// is made of what it has.
#include <dlfcn.h>
#include <link.h>
#include <pthread.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <ctime>
#include <random>
#include <span>

// A hidden function of the same name jumps to the old one.
asm(R"(
  .macro moved names:vararg
  .irp name, \names
  .symver old_\name, \name@GLIBC_2.2.5
  .globl \name
  .hidden \name
  .type \name, @function
\name:
  jmp *old_\name@GOTPCREL(%rip)
  .endr
  .endm

  .pushsection .text
  moved pthread_create, pthread_join, pthread_detach, pthread_once, pthread_mutex_trylock, pthread_sigmask
  moved pthread_key_create, __pthread_key_create, pthread_key_delete, pthread_getspecific, pthread_setspecific
  moved sem_open, sem_close, sem_unlink, sem_post, sem_wait, sem_trywait
  moved dlopen, dlsym, dlclose, dlerror
  .popsection
)");

#define HIDDEN __attribute__((visibility("hidden")))

extern "C" {

// The start of a program. An old C library runs the program's own constructors only by the function that it is given
// for them, and today's start code gives it none.
using Main = int(int, char**, char**);
asm(".symver old_libc_start_main, __libc_start_main@GLIBC_2.2.5");
int old_libc_start_main(Main*, int, char**, Main*, void (*)(), void (*)(), void*);
HIDDEN __attribute__((weak)) extern Main* const __init_array_start[];  // a library has neither
HIDDEN __attribute__((weak)) extern Main* const __init_array_end[];

static int construct(int count, char** words, char** environment) {
  for (Main* const* each = __init_array_start; each != __init_array_end; ++each) (*each)(count, words, environment);
  return 0;
}

HIDDEN int __libc_start_main(Main* main, int count, char** words, Main*, void (*at_end)(), void (*loader_at_end)(),
                             void* stack) {
  return old_libc_start_main(main, count, words, construct, at_end, loader_at_end, stack);
}

// Files. An old C library wants to be told which version of the record it fills.
constexpr int record_version = 1;
int __xstat(int, const char*, struct stat*);
int __lxstat(int, const char*, struct stat*);
int __fxstat(int, int, struct stat*);
int __fxstat64(int, int, struct stat64*);
HIDDEN int stat(const char* path, struct stat* record) noexcept { return __xstat(record_version, path, record); }
HIDDEN int lstat(const char* path, struct stat* record) noexcept { return __lxstat(record_version, path, record); }
HIDDEN int fstat(int file, struct stat* record) noexcept { return __fxstat(record_version, file, record); }
HIDDEN int fstat64(int file, struct stat64* record) noexcept { return __fxstat64(record_version, file, record); }

// Waits with a time limit. An old C library measures them by the clock that the condition was made with, and that of a
// std::condition_variable would be the wall clock: when that is set back by an hour, a wait of a second takes an hour.
// So all of them are made with the steady clock: CMakeLists.txt has the linker call this constructor. The engine waits
// by no other, which tests/layout.sh checks.
asm(".symver old_condattr_setclock, pthread_condattr_setclock@GLIBC_2.3.3");
int old_condattr_setclock(pthread_condattr_t*, clockid_t);
asm(".symver old_cond_timedwait, pthread_cond_timedwait@GLIBC_2.3.2");
int old_cond_timedwait(pthread_cond_t*, pthread_mutex_t*, const timespec*);

HIDDEN void __wrap__ZNSt18condition_variableC1Ev(pthread_cond_t* condition) {
  pthread_condattr_t attributes;
  pthread_condattr_init(&attributes);
  old_condattr_setclock(&attributes, CLOCK_MONOTONIC);
  pthread_cond_init(condition, &attributes);
  pthread_condattr_destroy(&attributes);
}

HIDDEN int pthread_cond_clockwait(pthread_cond_t* condition, pthread_mutex_t* mutex, clockid_t, const timespec* limit) {
  return old_cond_timedwait(condition, mutex, limit);
}

// Random bytes. expat mixes its tables with them and can't do without, but an old system may not know the call.
HIDDEN void arc4random_buf(void* bytes, size_t size) noexcept {
  if (syscall(SYS_getrandom, bytes, size, GRND_NONBLOCK) == static_cast<long>(size)) return;
  std::mt19937_64 numbers(std::chrono::steady_clock::now().time_since_epoch().count());
  std::generate_n(static_cast<std::uint8_t*>(bytes), size, [&] { return static_cast<std::uint8_t>(numbers()); });
}

HIDDEN std::uint32_t arc4random() noexcept {
  std::uint32_t number;
  arc4random_buf(&number, sizeof number);
  return number;
}

HIDDEN int getentropy(void* bytes, size_t size) {
  arc4random_buf(bytes, size);
  return 0;
}

// What the C++ runtime asks: whether it can do without locks, and where the code is that an exception passes through.
HIDDEN char __libc_single_threaded = 0;

HIDDEN int _dl_find_object(void* address, dl_find_object* object) noexcept {
  const auto look = [](dl_phdr_info* file, size_t, void* result) {
    auto& found = *static_cast<dl_find_object*>(result);
    const auto wanted = reinterpret_cast<std::uintptr_t>(found.dlfo_map_start);
    found.dlfo_eh_frame = nullptr;
    bool is_here = false;
    for (const ElfW(Phdr) & part : std::span(file->dlpi_phdr, file->dlpi_phnum)) {
      const std::uintptr_t start = file->dlpi_addr + part.p_vaddr;
      if (part.p_type == PT_LOAD && wanted - start < part.p_memsz) is_here = true;
      if (part.p_type == PT_GNU_EH_FRAME) found.dlfo_eh_frame = reinterpret_cast<void*>(start);
    }
    return is_here ? 1 : 0;
  };
  *object = {.dlfo_map_start = address};
  return dl_iterate_phdr(look, object) && object->dlfo_eh_frame ? 0 : -1;  // the runtime reads no other field
}
}
