#include "simulator/traffic.hpp"

#include <algorithm>
#include <ostream>
#include <random>

namespace simulator {
namespace {

constexpr std::uint16_t fewer_bytes = 2;

Bytes block_of(unsigned long ioctl) { return bytes_of(be32(static_cast<std::uint32_t>(ioctl))); }

bool is_bmic(const Bytes& block) { return block.size() >= 10 && (block[0] == 0x26 || block[0] == 0x27); }

/// The same command always gets the same nonsense, so that a test doesn't depend on those before it.
void distort(Answer& answer, const Command& command) {
  std::seed_seq seed(command.block.begin(), command.block.end());
  std::minstd_rand random(seed);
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

const Answer* Traffic::answer_for(const Passage& passage) const {
  const auto prepared = std::ranges::find_if(answers_, [&](const auto& each) { return each.first(passage); });
  return prepared == answers_.end() ? nullptr : &prepared->second;
}

std::vector<Passage> Traffic::log() const {
  const std::lock_guard lock(mutex_);
  return log_;
}

const Traffic::Disturbance* Traffic::disturbance_of(const Passage& passage) {
  const auto disturbance = std::ranges::find_if(
      disturbances_, [&](const Disturbance& candidate) { return candidate.times > 0 && candidate.match(passage); });
  if (disturbance == disturbances_.end()) return nullptr;
  --disturbance->times;
  return &*disturbance;
}

std::optional<Answer> Traffic::pass(Device& device, const Command& command) {
  return pass(device, command, [&] { return device.execute(command); });
}

std::optional<Answer> Traffic::pass(const Device& device, unsigned long ioctl, const Bytes& reply) {
  const Bytes block = block_of(ioctl);
  return pass(device, {.block = block, .wanted = reply.size()}, [&] { return Answer{reply}; });
}

std::optional<Answer> Traffic::pass(const Device& device, const Command& command,
                                    const std::function<Answer()>& execute) {
  std::unique_lock lock(mutex_);
  if (ended_) return std::nullopt;
  const Passage& passage = log_.emplace_back(device.name, Bytes(command.block.begin(), command.block.end()),
                                             command.sent.size(), command.wanted, command.timeout);
  const Disturbance* const disturbance = disturbance_of(passage);
  const auto fault = disturbance ? std::optional(disturbance->fault) : std::nullopt;
  if (fault == Fault::refused) return std::nullopt;
  if (fault == Fault::timed_out) return Answer{.command_status = out_of_time};
  if (fault == Fault::busy) return Answer{.command_status = try_again};
  if (fault == Fault::failed) return Answer::refusal(hardware_error);
  if (fault == Fault::not_ready) return Answer::refusal(becoming_ready);
  if (fault == Fault::unanswered) {
    hanging_ = true;
    change_.notify_all();
    change_.wait(lock, [this] { return ended_; });
    return std::nullopt;
  }

  const Answer* const prepared = answer_for(passage);
  const bool does_nothing = fault == Fault::ignored || fault == Fault::left_over;
  Answer answer = does_nothing ? Answer{} : prepared ? *prepared : execute();
  if (fault == Fault::unheard) return Answer{.command_status = out_of_time};
  if (fault == Fault::nonsense) distort(answer, command);
  if (fault == Fault::cut_short) answer.data.resize(std::min(answer.data.size(), disturbance->left));
  const bool goes_out = fault == Fault::left_over;
  const std::size_t wanted = goes_out ? command.sent.size() : command.wanted,
                    moved = goes_out ? disturbance->left : answer.data.size();
  if (answer.status == good && moved < wanted) {
    answer.command_status = fewer_bytes;
    answer.rest = static_cast<std::uint32_t>(wanted - moved);
  }
  return answer;
}

void Traffic::wait_for_hang() {
  std::unique_lock lock(mutex_);
  change_.wait(lock, [this] { return hanging_; });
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
