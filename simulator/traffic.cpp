/*
 * Carries commands and driver calls to the simulated devices, logs them, and spoils or replaces
 * their answers as a test has asked. The shorter forms of pass lead to the one that takes the
 * lock, logs the command, looks for a disturbance and a prepared answer, and moves the simulated
 * clock on. The match functions judge a command by its logged bytes. One mutex guards the log,
 * both lists, the clock and the flags; a hanging command gives it up while it waits for end().
 */
#include "simulator/traffic.hpp"

#include <algorithm>
#include <ostream>
#include <random>

namespace simulator {
namespace {

constexpr std::uint16_t fewer_bytes = 2;

// Stands in the log for a driver call, which has no command block: request 0x1234 becomes 00 00 12
// 34. driver_ioctl compares with the same form.
Bytes block_of(unsigned long ioctl) { return bytes_of(be32(static_cast<std::uint32_t>(ioctl))); }

bool is_bmic(const Bytes& block) { return block.size() >= 10 && (block[0] == 0x26 || block[0] == 0x27); }

/// The same command always gets the same nonsense, so that a test doesn't depend on those before it.
void distort(Answer& answer, const Command& command) {
  std::seed_seq seed(command.block.begin(), command.block.end());
  std::minstd_rand random(seed);
  // An answer without data where some was wanted, such as a refusal, is replaced whole, so that
  // its status doesn't outlive it beside the nonsense.
  if (answer.data.empty() && command.wanted != 0) answer = {};
  answer.data.resize(command.wanted);
  for (std::uint8_t& byte : answer.data) byte = static_cast<std::uint8_t>(random() >> 8);
}

}  // namespace

std::ostream& operator<<(std::ostream& stream, const Passage& passage) {
  stream << passage.device << ":" << std::hex;
  for (const unsigned byte : passage.block) stream << (byte < 16 ? " 0" : " ") << byte;
  return stream << std::dec << ", " << passage.sent << " bytes sent, " << passage.wanted << " wanted, "
                << passage.timeout << " s";
}

Match bmic(std::uint8_t opcode) {
  return [=](const Passage& passage) { return is_bmic(passage.block) && passage.block[6] == opcode; };
}

// BMIC commands are left out: their first byte is 0x26 or 0x27 whatever they ask for, and bmic
// looks for their opcode in byte 6.
Match scsi(std::uint8_t opcode) {
  return [=](const Passage& passage) { return !is_bmic(passage.block) && passage.block.at(0) == opcode; };
}

Match ata(std::uint8_t command) {
  return [=](const Passage& passage) {
    const Bytes& block = passage.block;
    return (block.size() == 16 && block[0] == 0x85 && block[14] == command) ||
           (block.size() == 12 && block[0] == 0xA1 && block[9] == command);
  };
}

Match nvme(std::uint8_t opcode) {
  return [=](const Passage& passage) { return passage.block.size() == 64 && passage.block[0] == opcode; };
}

Match megaraid(MegaraidCommand command) {
  return [=](const Passage& passage) {
    return passage.block.size() == 16 && record_at<le32>(passage.block) == static_cast<std::uint32_t>(command);
  };
}

Match driver_ioctl(unsigned long request) {
  return [block = block_of(request)](const Passage& passage) { return passage.block == block; };
}

Match any_command() {
  return [](const Passage&) { return true; };
}

void Traffic::disturb(Fault fault, Match match, unsigned times, std::size_t left) {
  const std::lock_guard lock(mutex_);
  disturbances_.push_back({fault, std::move(match), times, left});
}

void Traffic::answer(Match match, Answer answer) {
  const std::lock_guard lock(mutex_);
  answers_.emplace_back(std::move(match), std::move(answer));
}

// The earliest prepared answer that matches wins, and it isn't used up.
const Answer* Traffic::answer_for(const Passage& passage) const {
  const auto prepared = std::ranges::find_if(answers_, [&](const auto& each) { return each.first(passage); });
  return prepared == answers_.end() ? nullptr : &prepared->second;
}

std::vector<Passage> Traffic::log() const {
  const std::lock_guard lock(mutex_);
  return log_;
}

// The first match with turns left wins and loses one. If any_command() is given one fault once and
// then another twice, the first command meets the former, the next two the latter, and the fourth
// none. The caller must hold the lock, since the pointer leads into the list.
const Traffic::Disturbance* Traffic::disturbance_of(const Passage& passage) {
  const auto disturbance = std::ranges::find_if(
      disturbances_, [&](const Disturbance& candidate) { return candidate.times > 0 && candidate.match(passage); });
  if (disturbance == disturbances_.end()) return nullptr;
  --disturbance->times;
  return &*disturbance;
}

std::optional<Answer> Traffic::pass(Device& device, const Command& command) {
  return pass(device, command, [&] { return device.answer(command); });
}

std::optional<Answer> Traffic::pass(const Device& device, unsigned long ioctl, const Bytes& reply) {
  const Bytes block = block_of(ioctl);
  return pass(device, {.block = block, .wanted = reply.size()}, [&] { return Answer{reply}; });
}

// The faults up to not_ready answer without the device. ignored and left_over skip it too, but
// with unheard the command is carried out before the time-out is reported.
Answer Traffic::disturbed(const Disturbance* disturbance, const Command& command,
                          const std::function<Answer()>& execute) {
  const auto fault = disturbance ? std::optional(disturbance->fault) : std::nullopt;
  if (fault == Fault::refused) return {.command_status = driver_refuses};
  if (fault == Fault::timed_out) return {.command_status = out_of_time};
  if (fault == Fault::busy) return {.command_status = try_again};
  if (fault == Fault::failed) return Answer::refusal(hardware_error);
  if (fault == Fault::not_ready) return Answer::refusal(becoming_ready);

  Answer answer = fault == Fault::ignored || fault == Fault::left_over ? Answer{} : execute();
  if (fault == Fault::unheard) return {.command_status = out_of_time};
  if (fault == Fault::nonsense) distort(answer, command);
  if (fault == Fault::cut_short) answer.data.resize(std::min(answer.data.size(), disturbance->left));
  const bool goes_out = fault == Fault::left_over;
  const std::size_t wanted = goes_out ? command.sent.size() : command.wanted,
                    moved = goes_out ? disturbance->left : answer.data.size();
  // A transfer that falls short is marked even without a fault. An answer of 4096 wanted bytes
  // that is cut to 512 gets a rest of 3584; left_over counts the bytes sent instead.
  if (answer.status == good && answer.command_status == 0 && moved < wanted) {
    answer.command_status = fewer_bytes;
    answer.rest = static_cast<std::uint32_t>(wanted - moved);
  }
  return answer;
}

std::optional<Answer> Traffic::pass(const Device& device, const Command& command,
                                    const std::function<Answer()>& execute) {
  std::unique_lock lock(mutex_);
  if (ended_) return std::nullopt;
  Passage& passage = log_.emplace_back(device.name, Bytes(command.block.begin(), command.block.end()),
                                       command.sent.size(), command.wanted, command.timeout);
  const Disturbance* const disturbance = disturbance_of(passage);
  if (disturbance && disturbance->fault == Fault::unanswered) {
    hanging_ = true;
    change_.notify_all();
    // The lock is free during the wait, so other calls can change the log and the lists. The
    // passage and the disturbance aren't used after it for that reason.
    change_.wait(lock, [this] { return ended_; });
    return std::nullopt;
  }
  const Answer* const prepared = answer_for(passage);
  Answer answer = disturbed(disturbance, command, prepared ? [&] { return *prepared; } : execute);

  constexpr std::uint8_t unit_attention = 6;
  passage.interrupted = SenseData::parse(answer.sense).key == unit_attention;

  // A driver that isn't told how long to wait has a time limit of its own.
  const bool was_sent = answer.command_status < finds_none;
  const Clock::Time limit = std::chrono::seconds(command.timeout != 0 ? command.timeout : 30),
                    took = was_sent ? device.command_time + answer.took : Clock::Time();
  // With a timeout of 0, a command_time of 1 s and an answer that took 40 s, the limit is 30 s:
  // the answer becomes a time-out although the command was carried out, and the clock moves by 30
  // s, not 41.
  if (took > limit) answer = {.command_status = out_of_time};
  clock_->pass(answer.command_status == out_of_time ? limit : took);
  // An empty result stands for a driver that refuses as well as for a host that has ended.
  return answer.command_status == driver_refuses ? std::nullopt : std::optional(answer);
}

// pass sets the flag under the lock, so a command that hangs before this call isn't missed.
void Traffic::wait_for_hang() {
  std::unique_lock lock(mutex_);
  change_.wait(lock, [this] { return hanging_; });
}

Clock::Time Traffic::now() const {
  const std::lock_guard lock(mutex_);
  return clock_->now();
}

void Traffic::let_pass(Clock::Time time) {
  const std::lock_guard lock(mutex_);
  clock_->pass(time);
}

void Traffic::end() {
  const std::lock_guard lock(mutex_);
  ended_ = true;
  change_.notify_all();
}

bool Traffic::ended() const {
  const std::lock_guard lock(mutex_);
  return ended_;
}

}  // namespace simulator
