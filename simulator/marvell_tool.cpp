/*
 * Runs the tool as a child process that works on a temporary host file, then carries its changes
 * back to the simulated drives. A call enters through run, which packs the words into one command
 * block and sends it through the traffic; execute unpacks them and starts the child. The file has
 * one line for each drive in the order of attachment, and that order is the only link between a
 * line and its drive.
 */
#include "simulator/marvell_tool.hpp"

#include <stdlib.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <fstream>
#include <stdexcept>

#include "base/text.hpp"
#include "host/child_process.hpp"
#include "simulator/devices.hpp"
#include "simulator/firmware.hpp"

namespace simulator {
namespace {

using End = host::ChildResult::End;

class MarvellDrive : public Device {
 public:
  explicit MarvellDrive(Declaration& declaration)
      : Device(declaration),
        model_(declaration.get("model", "BOOT480")),
        serial_(declaration.serial()),
        firmware_(declaration, "MV01", 8) {}

  void replace(const std::string& model, const std::string& serial) override {
    model_ = model;
    serial_ = serial;
  }

  /// Only the tool reaches the drive.
  Answer execute(const Command&) override { return Answer::refusal(invalid_opcode); }

  /// The drive's line in a host file that leaves nothing out.
  std::string line() const {
    Declaration all(declaration_.line());
    all.set("model", model_);
    all.set("serial", serial_);
    all.set("firmware", firmware_.running());
    return all.line();
  }

 private:
  std::string model_;
  std::string serial_;
  Firmware firmware_;
};

/// A host file for the tool, with a line for each drive.
class StateFile {
 public:
  explicit StateFile(const std::vector<Device*>& drives)
      : path_(std::filesystem::temp_directory_path() / "marvell_drives.XXXXXX") {
    // mkstemp replaces the six X in path_ itself, so path_ names the real file from here on.
    const int file = mkstemp(path_.data());
    if (file < 0) throw std::runtime_error("can't create " + path_);
    ::close(file);
    std::ofstream stream(path_);
    for (const Device* drive : drives) stream << dynamic_cast<const MarvellDrive&>(*drive).line() << '\n';
  }
  StateFile(const StateFile&) = delete;
  ~StateFile() { std::filesystem::remove(path_); }

  const std::string& path() const { return path_; }

 private:
  std::string path_;
};

}  // namespace

std::unique_ptr<Device> make_marvell_drive(Declaration& declaration) {
  return std::make_unique<MarvellDrive>(declaration);
}

Match tool_call(std::string words) {
  for (char& c : words)
    if (c == ' ') c = '\0';
  // The spaces become NULs to match how run joins words: "info -o pd" also matches a call with
  // more words behind it, as only the beginning is compared.
  return [words](const Passage& passage) {
    return passage.device == "mnv_cli" && std::string(passage.block.begin(), passage.block.end()).starts_with(words);
  };
}

host::ChildResult MarvellTool::run(const std::vector<std::string>& words, std::chrono::seconds time_limit,
                                   Traffic& traffic) {
  if (drives_.empty() || std::filesystem::path(words.at(0)).filename() != name) return {End::not_started, ENOENT};
  std::string block;
  for (std::size_t i = 1; i < words.size(); ++i) block += words[i] + '\0';
  const std::optional<Answer> answer = traffic.pass(
      *this, {.block = bytes_in(block), .wanted = 300, .timeout = static_cast<std::uint32_t>(time_limit.count())});
  if (!answer) return {End::not_started, EACCES};
  if (answer->command_status == try_again) return {End::not_started, EAGAIN};
  if (answer->command_status == out_of_time) return {End::out_of_time};
  return {End::exit, answer->status, std::string(answer->data.begin(), answer->data.end())};
}

Answer MarvellTool::execute(const Command& command) {
  const StateFile state(drives_);
  std::vector<std::string> words = {"env", "SIMULATED_HOST=" + state.path(), MARVELL_TOOL};
  for (auto word = command.block.begin(); word != command.block.end();) {
    const auto end = std::find(word, command.block.end(), 0);
    words.emplace_back(word, end);
    // Stepping past the NUL relies on each word having one, the last included.
    word = end + 1;
  }
  // The child has its own limit of one minute; the caller's limit travels only as the command's
  // timeout.
  const host::ChildResult result = host::run_child(words, std::chrono::minutes(1), host::AtLimit::killed);
  std::ifstream file(state.path());
  Clock::Time took{};
  // A changed pending value means that the tool handed this drive an image, so image-time is
  // added. If the first drive takes 1 s plus 5 s for an image and the second 2 s without one, the
  // result stays 6 s.
  for (Device* drive : drives_) {
    took = std::max(took, drive->command_time);
    std::string line;
    std::getline(file, line);
    const std::string pending = Declaration(line).get("pending", "");
    if (pending == drive->declaration().get("pending", "")) continue;
    drive->declaration().set("pending", pending);
    took += drive->declaration().seconds("image-time");
  }
  return {.data = Bytes(result.output.begin(), result.output.end()),
          .status = static_cast<std::uint8_t>(result.end == End::exit ? result.number : 1),
          .took = took};
}

}  // namespace simulator
