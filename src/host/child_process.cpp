#include "host/child_process.hpp"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include "host/file.hpp"

extern char** environ;

namespace host {
namespace {

using End = ChildResult::End;
using Clock = std::chrono::steady_clock;

constexpr std::size_t longest_output = 1 << 20;

/// Starts the program, which writes to the one file, and keeps the other open if there is one. Returns 0, or the error
/// number.
int start(const std::vector<std::string>& words, const File& output, const File* kept, pid_t& child) {
  std::vector<char*> arguments;
  for (const std::string& word : words) arguments.push_back(const_cast<char*>(word.c_str()));
  arguments.push_back(nullptr);

  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  posix_spawn_file_actions_addopen(&files, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
  posix_spawn_file_actions_adddup2(&files, output.descriptor(), STDOUT_FILENO);
  posix_spawn_file_actions_adddup2(&files, output.descriptor(), STDERR_FILENO);
  if (kept) posix_spawn_file_actions_adddup2(&files, kept->descriptor(), kept->descriptor() + 1);
  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETPGROUP);
  const int error = ::posix_spawnp(&child, arguments[0], &files, &attributes, arguments.data(), environ);
  posix_spawnattr_destroy(&attributes);
  posix_spawn_file_actions_destroy(&files);
  return error;
}

ChildResult result_of(int status, bool killed, std::string output) {
  if (WIFEXITED(status)) return {End::exit, WEXITSTATUS(status), std::move(output)};
  if (killed) return {End::out_of_time, 0, std::move(output)};
  return {End::signal, WTERMSIG(status), std::move(output)};
}

}  // namespace

ChildResult run_child(const std::vector<std::string>& words, std::chrono::milliseconds time_limit, AtLimit at_limit) {
  int ends[2];
  if (words.empty()) return {End::not_started, EINVAL};
  if (::pipe2(ends, O_CLOEXEC) != 0) return {End::not_started, errno};
  File output(ends[0]), input(ends[1]);
  ::fcntl(output.descriptor(), F_SETFL, O_NONBLOCK);
  // Perhaps nobody will be left to read what the child writes. It has the reading end too and never waits for room, so
  // that neither ends nor stops it.
  const bool may_stay = at_limit == AtLimit::left_running;
  if (may_stay) ::fcntl(input.descriptor(), F_SETFL, O_NONBLOCK);
  pid_t child = 0;
  if (const int error = start(words, input, may_stay ? &output : nullptr, child)) return {End::not_started, error};
  input.close();

  Clock::time_point limit = Clock::now() + time_limit;
  std::string text;
  bool killed = false;
  for (bool open = true;;) {
    pollfd more{output.descriptor(), POLLIN, 0};
    ::poll(&more, open, open ? 100 : 10);
    int status = 0;
    const pid_t ended = ::waitpid(child, &status, WNOHANG);
    // After the question, so that what the child wrote before it ended is there.
    if (open) open = !output.read_into(text, longest_output);
    if (ended < 0) return {End::unseen, 0, text};
    if (ended == child) return result_of(status, killed, text);
    if (Clock::now() < limit) continue;
    if (may_stay || killed) return {End::out_of_time, 0, text};
    ::kill(-child, SIGKILL);
    killed = true;
    limit += std::chrono::seconds(1);  // a child that hangs in a driver doesn't end
  }
}

}  // namespace host
