#include "host/child_process.hpp"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>

#include "host/file.hpp"

extern char** environ;

namespace host {
namespace {

using End = ChildResult::End;
using Clock = std::chrono::steady_clock;

/// What a child wrote. It may write without end, so the middle of a long text is left out: an answer stands at its
/// beginning, and at its end why the child failed.
class Output {
 public:
  /// Takes what is there now. Returns whether more can come.
  bool read(File& pipe) {
    std::string part;
    const bool ended = pipe.read_into(part, most_in_a_pipe) && part.size() < most_in_a_pipe;
    const std::size_t room = ChildResult::longest_output / 2 - beginning_.size();
    beginning_.append(part, 0, room);
    if (part.size() > room) end_.append(part, room);
    if (end_.size() > ChildResult::longest_output) end_.erase(0, end_.size() - ChildResult::longest_output / 2);
    return !ended;
  }

  std::string text() const {
    const std::size_t left_out = end_.size() - std::min(end_.size(), ChildResult::longest_output / 2);
    return beginning_ + end_.substr(left_out);
  }

 private:
  static constexpr std::size_t most_in_a_pipe = 1 << 20;

  std::string beginning_, end_;
};

/// Starts the program, which writes to the one file, and keeps the other open if there is one. Returns 0, or the error
/// number.
int start(const std::vector<std::string>& words, const File& output, const File* kept, pid_t& child) {
  // An old C library starts also what isn't there, and has it end with 127.
  if (words[0].find('/') != std::string::npos && ::access(words[0].c_str(), X_OK) != 0) return errno;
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
  // Perhaps nobody will be left to read what the child writes. It has the reading end too, so that writing doesn't end
  // it.
  const bool may_stay = at_limit == AtLimit::left_running;
  pid_t child = 0;
  if (const int error = start(words, input, may_stay ? &output : nullptr, child)) return {End::not_started, error};
  if (!may_stay) input.close();

  Clock::time_point limit = Clock::now() + time_limit;
  Output text;
  bool killed = false;
  for (bool open = true;;) {
    pollfd more{output.descriptor(), POLLIN, 0};
    ::poll(&more, open, open ? 100 : 10);
    int status = 0;
    const pid_t ended = ::waitpid(child, &status, WNOHANG);
    // After the question, so that what the child wrote before it ended is there.
    if (open) open = text.read(output);
    if (ended < 0) return {End::unseen, 0, text.text()};
    if (ended == child) return result_of(status, killed, text.text());
    if (Clock::now() < limit) continue;
    if (may_stay) {  // from now on it mustn't wait for room either
      ::fcntl(input.descriptor(), F_SETFL, O_NONBLOCK);
      text.read(output);  // wakes it if it does
    }
    if (may_stay || killed) return {End::out_of_time, 0, text.text()};
    ::kill(-child, SIGKILL);
    killed = true;
    limit += std::chrono::seconds(1);  // a child that hangs in a driver doesn't end
  }
}

}  // namespace host
