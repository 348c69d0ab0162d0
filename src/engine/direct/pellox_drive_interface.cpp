/*
 * Lists the drives of the boot controller, flashes them and looks for them again, by running a
 * command-line tool and searching its printed text for keys. CreatePelloxDeviceTree has to come
 * first, since its search for the tool sets tool_, which the later calls run. Each run goes
 * through call, which also keeps track of whether the tool hangs; ask adds a retry and starts
 * nothing once it does. Drives are read afresh before a flash, because their numbers and state may
 * have changed since they were listed.
 */
#include "engine/direct/pellox_drive_interface.hpp"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <stdexcept>

#include "base/search_gaps.hpp"
#include "base/text.hpp"
#include "engine/runtime/ask_until.hpp"
#include "engine/runtime/extensions.hpp"
#include "engine/runtime/files.hpp"

using namespace FileManager::FileInterface;
using host::ChildResult;
using End = ChildResult::End;
using enum ComponentLogger::Output;

namespace {

constexpr const char* in_current_folder = "./mnv_cli";
// The limits are handled differently: a query is killed at the end of its minute, a flash is left
// running.
constexpr std::chrono::minutes query_limit(1), flash_limit(30);
constexpr const char* all_drives = "Total # of PD:";
constexpr unsigned most_drives = 32;  ///< several times what such controllers have room for

std::string in_words(const ChildResult& result) {
  switch (result.end) {
    case End::exit: return "It ended with status " + std::to_string(result.number);
    case End::signal: return std::string("It was ended by a signal: ") + strsignal(result.number);
    case End::not_started: return std::string("It can't be run: ") + strerror(result.number);
    case End::out_of_time: return "It didn't end in time";
    case End::unseen: break;
  }
  return "It ended, and nobody knows how";
}

/// What the tool printed, or why that is no answer. It isn't known with which exit statuses a good one can come. One
/// that an old C library couldn't start seems to end without a word.
std::string answer_in(const ChildResult& result) {
  // Since a failure comes back as text too, callers find no key in it and log the reason as they
  // would log a bad answer.
  return result.end == End::exit && !result.output.empty() ? result.output : in_words(result);
}

/// The beginning and the end of what may be nonsense, for a log.
std::string excerpt(std::string text) {
  constexpr std::size_t most = 1000;
  // Of 3000 characters, the 2000 from position 500 on are replaced, so the first and the last 500
  // stay.
  if (text.size() > most) text.replace(most / 2, text.size() - most, "\n...\n");
  // Tabs and bytes outside ASCII become question marks as well. Where char is signed such bytes
  // are negative and meet the first test, elsewhere the second.
  std::ranges::replace_if(
      text, [](char c) { return c != '\n' && (c < ' ' || c > '~'); }, '?');
  return text;
}

std::string printPelloxTree(const std::vector<PelloxDrive>& drives) {
  const std::string rule = "\n\t" + Extensions::String::times("=", 115) + "\n";
  std::string text;
  for (const PelloxDrive& drive : drives) text += rule + drive.getDrivedata() + rule;
  return text;
}

}  // namespace

PelloxDriveInterface::PelloxDriveInterface(ComponentLogger& logger, const std::string& folder)
    : logger_(logger), places_{join(folder, "mnv_cli")} {
  // The places are tried in this order. The test avoids a double entry when the package's folder
  // is already written as the current one.
  if (places_.front() != in_current_folder) places_.push_back(in_current_folder);
}

std::vector<PelloxDrive> PelloxDriveInterface::CreatePelloxDeviceTree() {
  std::vector<PelloxDrive> drives;
  if (!isPelloxFound()) {
    logger_.printf(engineering, " QNV Durvix Boot Controller not found\n");
    return drives;
  }
  const PelloxController controller(ask({"info", "-o", "hba"}, "Slot ID:"));
  logger_.printf(engineering, "%s, firmware %s, in slot %s\n", controller.name.c_str(), controller.firmware.c_str(),
                 controller.slot.c_str());
  // The tool counts the drives of all controllers together.
  const unsigned last = std::min(number(ask({"info", "-o", "pd"}, all_drives), all_drives), most_drives);
  for (unsigned i = 1; i <= last && !hangs_; ++i) {
    if (const auto drive = read(std::to_string(i)))
      drives.push_back(*drive);
    else
      search_gaps::add("drive " + std::to_string(i) + " of the boot controller", unseen::only_itself);
  }
  logger_.printf(engineering, "%s", printPelloxTree(drives).c_str());
  return drives;
}

bool PelloxDriveInterface::isPelloxFound() {
  std::error_code error;
  for (const std::string& place : places_) {
    if (place == in_current_folder && !is_own(place)) {  // a run may be called from anywhere
      if (exists(place))
        logger_.printf(everywhere, "%s wasn't run: %s. Put it beside the package's description\n",
                       std::filesystem::absolute(place).lexically_normal().c_str(),
                       std::filesystem::is_symlink(place, error)
                           ? "it is a link, and may lead anywhere"
                           : "it or its folder can be changed by others than root");
      continue;
    }
    // This must precede the call, which puts tool_ in front of the words.
    tool_ = place;
    // ask would return mere text, but the way it ended is needed here to tell a tool that can't be
    // started from one that answers badly.
    const ChildResult result = call({"adapter", "--list"}, query_limit, host::AtLimit::killed);
    // A tool that is there and isn't found lacks the program that it is written for.
    if (result.end == End::not_started && result.number == ENOENT && !std::filesystem::exists(place, error)) continue;
    std::string answer = answer_in(result);
    // "No NVMe Controller is found" contains these words too, so it counts as an answer and isn't
    // asked for again.
    if (answer.find("NVMe Controller") == answer.npos) answer = ask({"adapter", "--list"}, "NVMe Controller");
    // The order matters: number notes a gap when there is no count, and a plain "none found" isn't
    // a gap.
    return answer.find("No NVMe Controller is found") == answer.npos &&
           number(answer, "Total number of NVMe Controllers:") != 0;
  }
  logger_.printf(engineering, "There is no mnv_cli here, the tool of such controllers\n");
  return false;
}

std::optional<PelloxDrive> PelloxDriveInterface::read(const std::string& number) {
  const std::string slots = ask({"flash", "-o", "pd", "-i", number, "-q", "firmware"}, "Active Slot:"),
                    answer = ask({"info", "-o", "pd", "-i", number}, "Firmware version:");
  const PelloxDrive drive(answer, slots);
  // A missing serial number or active slot doesn't exclude a drive from the list. runPelloxFlash
  // and finds deal with those themselves.
  if (!drive.id.empty() && !drive.model.empty() && !drive.firmware.empty()) return drive;
  logger_.printf(logs, "Drive %s of the boot controller is left out. All that %s tells of it is this:\n%s\n",
                 number.c_str(), tool_.c_str(), excerpt(answer).c_str());
  return std::nullopt;
}

hal::Flashed PelloxDriveInterface::runPelloxFlash(const PelloxDrive& drive, const std::string& image,
                                                  const std::function<bool(const PelloxDrive&)>& may_be_flashed) {
  logger_.printf(engineering, "Firmware File : %s \n", image.c_str());
  const auto nothing_sent = [&](const char* reason) {
    return std::runtime_error("Nothing was sent to the drive: " + tool_ + " " + reason);
  };
  // This record holds just what the tool tells, so its component_firmware and action are empty
  // when may_be_flashed gets it.
  const auto now = read(drive.id);
  // A hang also makes read return nothing, so it is tested first. Otherwise the drive would be
  // blamed for it.
  if (hangs_) throw nothing_sent("hangs, and isn't called again");
  if (!now) throw nothing_sent("doesn't tell of it any more");
  if (now->active_slot.empty()) throw nothing_sent("doesn't tell which slot its firmware is in");
  if (!may_be_flashed(*now)) return false;
  // The slot passed is the one that holds the firmware now. At the limit the tool is left running,
  // as ending it might cut off a write to the drive.
  const ChildResult result = call({"flash", "-o", "pd", "-i", now->id, "-f", image, "-s", now->active_slot, "-c", "1"},
                                  flash_limit, host::AtLimit::left_running);
  const bool succeeded = result.end == End::exit && result.number == 0;
  logger_.printf(succeeded ? engineering : logs, "%s was called to flash. %s, and printed this:\n%s\n", tool_.c_str(),
                 in_words(result).c_str(), excerpt(result.output).c_str());
  // With left_running a single timeout sets hangs_. count() gives 30 here because flash_limit is
  // in minutes; in another unit the message would be wrong.
  if (hangs_)
    throw std::runtime_error("The flash may still be running: " + tool_ + " hasn't ended after " +
                             std::to_string(flash_limit.count()) +
                             " minutes. Don't reboot the host, and don't run this package again, before it has");
  logger_.printf(logs, succeeded ? "Flashed successfully : %d \n" : "Failed to flash : %d \n", result.number);
  return {succeeded, "", !succeeded};
}

bool PelloxDriveInterface::finds(const PelloxDrive& drive) {
  const auto is_it = [&](const std::string& number) {
    const PelloxDrive told(ask({"info", "-o", "pd", "-i", number}, "PD ID:"));
    // Without the test of the id, an answer that tells of no drive would match a drive without a
    // serial number, as both are empty.
    return !told.id.empty() && told.serial_number == drive.serial_number;
  };
  if (is_it(drive.id)) return true;
  // Without a drive the tool counts the others anew.
  const bool has_name = !drive.serial_number.empty();
  // A drive without a serial number can't be recognized under another number, so the count isn't
  // even asked for. findValue is used directly, so a missing count leaves no gap noted.
  const std::string count = has_name ? PelloxDrive::findValue(ask({"info", "-o", "pd"}, all_drives), all_drives) : "";
  for (unsigned i = std::min(leading_number<unsigned>(count), most_drives); i > 0; --i)
    if (is_it(std::to_string(i))) return true;
  // During a hang is_it is false for any number, which must not pass for a missing drive. A match
  // found before it still counts.
  if (hangs_) throw std::runtime_error(tool_ + " hangs, and isn't called again");
  return false;
}

ChildResult PelloxDriveInterface::call(Words words, std::chrono::milliseconds time_limit, host::AtLimit at_limit) {
  words.insert(words.begin(), tool_);
  ChildResult result = host::machine().run(words, time_limit, at_limit);
  const bool is_out_of_time = result.end == End::out_of_time;
  // Two timeouts in a row mean a hang, or one of a flash. A query that times out and is followed
  // by one that ends doesn't. The previous result is read here, so it may be replaced only
  // afterwards.
  hangs_ = is_out_of_time && (was_out_of_time_ || at_limit == host::AtLimit::left_running);
  was_out_of_time_ = is_out_of_time;
  return result;
}

std::string PelloxDriveInterface::ask(const Words& words, std::string_view key) {
  if (hangs_) return "Nothing: it hangs, and isn't called again.";
  // The second try may be the second timeout in a row. If the call before this one timed out
  // already, the first try sets hangs_, and the test of it prevents another.
  return ask_until(
      once_more, [&] { return answer_in(call(words, query_limit, host::AtLimit::killed)); },
      [&](const std::string& answer) { return hangs_ || answer.find(key) != answer.npos; });
}

unsigned PelloxDriveInterface::number(const std::string& answer, const char* key) {
  const std::string value = PelloxDrive::findValue(answer, key);
  // The test for a digit tells a printed 0, which is a good answer, from no number at all.
  if (!value.empty() && value[0] >= '0' && value[0] <= '9') return leading_number<unsigned>(value);
  logger_.printf(logs, "%s was asked for the \"%s\" and didn't tell:\n%s\n", tool_.c_str(), key,
                 excerpt(answer).c_str());
  // The log gets the longer excerpt, the list of gaps at most 100 characters of the first line.
  const std::string line = answer.substr(0, answer.find('\n'));
  search_gaps::add(tool_, unseen::direct_drives, excerpt(line.substr(0, 100)));
  return 0;
}
